// The stages "audio_decoder" and "conditional_audio_decoder", which turn coded audio into PCM of one format.
//
// Decoders and resamplers carry state from one packet to the next. It is kept only while the audio is continuous: live,
// and in playback from a record that was delivered to the one after it. Any other move discards that state.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>

#include "MediaProcessing/GenericAudio/GenericAudioTranscoder.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmAudioDecoder : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

protected:
    CmCommit ReadSettings() override;

private:
    CmDataPtr Process(CmDataPtr item) override;
    std::uint32_t Move(const SmMove& move) override;
    void ResetLive() override { mTranscoder->Reset(); }

    bool ContinuesAudio(const SmMove& move) const;
    CmDataPtr Transcode(const ImData& item);

    std::unique_ptr<NmMediaProcessing::CmGenericAudioTranscoder> mTranscoder;  // Exists once the stage has connected.
    std::optional<std::int64_t> mDecodedRecord;  // Its begin time, if a record has been decoded since the last move.
    CmMediaDataFactory mFactory;
};

// In playback, this stage delivers the codecs of its setting "pass_format" without decoding them.
class CmConditionalAudioDecoder : public CmAudioDecoder {
public:
    using CmAudioDecoder::CmAudioDecoder;

private:
    CmCommit ReadSettings() override;
    std::uint32_t Fetch(CmDataPtr& item) override;

    bool ShouldDecode(const ImData& item) const;

    std::set<std::uint32_t> mPassingCodecs;  // Updates only add to it.
};

}  // namespace NmToolkit
