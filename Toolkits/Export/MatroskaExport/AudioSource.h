// One microphone of a Matroska export. AAC is copied, and every other codec is decoded to PCM. What comes after a
// change of the codec or format is converted to those of the track.
//
// Not thread-safe. Failures: those of the sources.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "MediaProcessing/GenericAudio/GenericAudioTranscoder.h"
#include "MediaProcessing/GenericByteData/PacketFormat.h"
#include "MediaProcessing/RawAudio/RawAudioData.h"
#include "Toolkits/Export/Matroska/MatroskaSegment.h"
#include "Toolkits/Export/MatroskaExport/SourceConsumer.h"

namespace NmToolkit {

struct SmAudioTrackEntry {
    std::uint64_t number = 0;
    std::uint64_t identifier = 0;  // Becomes part of the TrackUID.
    bool isDefault = false;
    std::uint32_t codec = NmMediaProcessing::SmAudioCodec::PCM;  // Anything but AAC is declared as PCM.
    NmMediaProcessing::SmRawAudioFormat format;
};
void WriteAudioTrackEntry(CmMatroskaEmitter& emitter, const SmAudioTrackEntry& entry);

class CmAudioSource {
public:
    static constexpr std::uint64_t FirstIdentifier = 3;

    CmAudioSource(ImSourceConsumer& consumer, std::uint64_t identifier, std::string description)
        : mConsumer(&consumer), mDescription(std::move(description)) {
        mEntry.identifier = identifier;
    }

    // Opens the source to learn its format. Returns false if it has no sound in the span.
    [[nodiscard]] bool Probe(ImSourceConsumer::SmSearch search);
    const NmMediaProcessing::SmRawAudioFormat& GetFormat() const { return mEntry.format; }

    void SetTrackNumber(std::uint64_t number) { mEntry.number = number; }
    void SetDefault(bool isDefault) { mEntry.isDefault = isDefault; }
    void WriteTrackEntry(CmMatroskaEmitter& emitter) const { WriteAudioTrackEntry(emitter, mEntry); }

    // Opens the source that delivers the items for WriteItem, as they were recorded.
    SmOpenSource Open();
    // fileBegin is the instant of the file's time 0. Sound that cannot be decoded leaves a gap.
    void WriteItem(CmMatroskaSegment& segment, const ImData& item, std::int64_t fileBegin);

private:
    struct SmSound {
        std::uint32_t codec = 0;
        NmMediaProcessing::SmRawAudioFormat format = {};  // Incomplete if the packet has no known sound.
    };
    static SmSound Examine(const ImMediaData& packet);
    bool IsAAC() const;
    bool IsCopied(const ImMediaData& packet) const;
    NmMediaProcessing::CmGenericAudioTranscoder& GetTranscoder();

    ImSourceConsumer* mConsumer;
    std::string mDescription;
    SmAudioTrackEntry mEntry;
    std::shared_ptr<NmMediaProcessing::CmGenericAudioTranscoder> mTranscoder;  // Null until it is needed.
    std::int64_t mCopiedEnd = -1;  // The time of the latest block that was not transcoded.
};

}  // namespace NmToolkit
