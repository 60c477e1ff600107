/*
 * Reads times and audio properties from the packet inside a package. SmPackageTimes parses the
 * packet at once, while CmAudioPackageInfo parses it on the first getter call and keeps the result
 * for the other getters.
 */
#include "Toolkits/Audio/AudioPackageInfo.h"

#include <iterator>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

namespace NmToolkit {

using namespace NmMediaProcessing;
using NmError::CmIntegrityError;
using NmError::CmIntegrityErrorCode;
using NmTimeStamp::CmTimeStamp;

// The members are initialised in the order of their declaration, so end can use begin and
// duration. A package that begins and ends at 1000 and has a duration of 20 ms gets the end 1020.
SmPackageTimes::SmPackageTimes(const ImData& package)
    : begin(package.GetBeginTimeStamp()),
      duration(CmGenericAudioStreamDataPacket(package.GetDataPointer(), package.GetDataSize(), SmAttach::OneThread)
                   .GetDuration()),
      end(package.GetEndTimeStamp() != package.GetBeginTimeStamp() ? CmTimeStamp(package.GetEndTimeStamp())
                                                                   : begin + duration) {}

std::string CmAudioPackageInfo::GetCodecName() const {
    // Indexed by SmAudioCodec.
    constexpr const char* names[] = {"Unknown",    "PCM",        "PCM law", "G.711",   "G.721",  "G.722",
                                     "G.722.1",    "G.723",      "G.723.1", "G.726",   "G.727",  "G.728",
                                     "G.729",      "Invalid",    "Invalid", "Invalid", "MPEG-1", "MPEG-2 AAC",
                                     "MPEG-4 AAC", "Dolby AC-3", "DTS"};
    const std::uint32_t codec = ParseData().codec;
    // The table has 21 names, so a codec of 21 or more gets "Invalid" instead of a read past the
    // end.
    return codec < std::size(names) ? names[codec] : "Invalid";
}

// A vector is described by its first element alone. A failure is not stored, so the next getter
// parses and throws again. A null package fails both casts and reaches the last throw.
const CmRawAudioByteDataAccess& CmAudioPackageInfo::ParseData() const {
    if (mAudio) return *mAudio;
    const ImData* data = mPackage.get();
    if (const auto* const vector = dynamic_cast<const ImMediaDataVector*>(data)) {
        const std::vector<ImMediaData*> elements = vector->GetMediaDataVector();
        if (elements.empty()) NM_THROW(CmIntegrityError, "Empty audio package.", CmIntegrityErrorCode::InvalidState);
        data = elements.front();
    }
    if (dynamic_cast<const ImMediaData*>(data) != nullptr) {
        const CmGenericByteData packet(data->GetDataPointer(), data->GetDataSize(), SmAttach::OneThread);
        const CmRawAudioByteDataAccess audio(packet, nullptr);
        if (audio.IsValid()) return mAudio.emplace(audio);
    }
    NM_THROW(CmIntegrityError, "Not an audio package.", CmIntegrityErrorCode::InvalidState);
}

}  // namespace NmToolkit
