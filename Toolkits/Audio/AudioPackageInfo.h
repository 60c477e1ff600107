// What the host and the modes read from an audio package, which is a data object that holds an audio stream packet.
//
// Not thread-safe. Failures: the getters of CmAudioPackageInfo throw CmIntegrityError (InvalidState) if the package is
// not audio, and SmPackageTimes throws CmTimeError if its times are out of range.
#pragma once

#include <Ostrakit/AudioToolkit.h>

#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmToolkit {

struct SmPackageTimes {
    explicit SmPackageTimes(const ImData& package);

    NmTimeStamp::CmTimeStamp begin;
    NmTimeStamp::CmTimeSpan duration;  // From the packet's header. It is zero if the package is not audio.
    NmTimeStamp::CmTimeStamp end;      // The package's own end time if it has one, and otherwise begin + duration.
};

class CmAudioPackageInfo : public ImAudioToolkit::ImAudioInformation {
public:
    explicit CmAudioPackageInfo(std::shared_ptr<ImData> package) : mPackage(std::move(package)) {}

    const std::uint8_t* GetData() const override { return ParseData().payload; }
    std::uint64_t GetChannels() const override { return ParseData().numberOfChannels; }
    std::uint64_t GetSamplingRate() const override { return ParseData().sampleRate; }
    std::uint64_t GetBitsPerSample() const override { return ParseData().bitsPerSample; }
    std::uint64_t GetDataSize() const override { return ParseData().payloadLength; }
    std::string GetCodecName() const override;

private:
    const NmMediaProcessing::CmRawAudioByteDataAccess& ParseData() const;

    const std::shared_ptr<ImData> mPackage;
    mutable std::optional<NmMediaProcessing::CmRawAudioByteDataAccess> mAudio;  // Set by the first successful read.
};

}  // namespace NmToolkit
