/*
 * Reads when a response's last packet ends and decides whether the record that a "goto" found is
 * kept, left for a neighbor or given up. The caller puts the end from GetResponseEndTime into an
 * SmGotoAnswer, settles isPastData itself and passes the answer to ChooseRecord. Both functions
 * work on their arguments alone, so sending a second "goto" is left to the caller.
 */
#include "Toolkits/ImageServer/MoveToRules.h"

#include <algorithm>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericByteData/GenericByteDataMultiPacket.h"
#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

std::int64_t GetVideoEndTime(CmMediaDataByteBuffer& buffer, std::int64_t responseTime) {
    const CmGenericByteData packet(buffer.GetData(), buffer.GetSize(), SmAttach::OneThread);
    // A bare JPEG has no packet header to read a time from, so the response's own time serves as
    // its end.
    if (packet.IsPlainJPEG()) return responseTime;
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/true, nullptr);
    NmTimeStamp::CmTimeStamp end;
    if (!video.IsValid() || video.numberOfImages == 0 || !video.GetTimeStampForImage(video.numberOfImages - 1, end))
        return 0;
    return end.GetAsMilliseconds();
}

std::int64_t GetAudioEndTime(CmMediaDataByteBuffer& buffer) {
    void* data = buffer.GetData();
    std::uint64_t size = buffer.GetSize();
    const CmGenericByteDataMultiPacket multi(data, size, SmAttach::OneThread);
    if (multi.IsMultiPacket() && !multi.FindAudioPacket(data, size)) return 0;
    const CmGenericAudioStreamDataPacket audio(data, size, SmAttach::OneThread);
    return audio.IsAudioPacket() ? (audio.GetTimeStamp() + audio.GetDuration()).GetAsMilliseconds() : 0;
}

std::int64_t GetMetaDataEndTime(CmMediaDataByteBuffer& buffer) {
    const CmGenericMetaDataStreamPacket packet(buffer.GetData(), buffer.GetSize(), SmAttach::OneThread);
    return packet.IsMetadataPacket() ? packet.GetTimeStamp().GetAsMilliseconds() : 0;
}

}  // namespace

std::int64_t GetResponseEndTime(const NmImageServer::CmMediaResponse& response, SmImageServerMediaType type) {
    if (response.packets.empty()) return 0;
    CmMediaDataByteBuffer& last = *response.packets.back();
    if (type == SmImageServerMediaType::Video) return GetVideoEndTime(last, response.currentTime);
    return type == SmImageServerMediaType::Audio ? GetAudioEndTime(last) : GetMetaDataEndTime(last);
}

SmMoveToChoice ChooseRecord(std::int64_t time, MoveToMode mode, const SmGotoAnswer& answer) {
    using enum SmMoveToChoice;
    const bool covers = answer.current <= time && time <= answer.end;
    // The previous record has a later time if the camera's clock was set back.
    const bool isBeforeFirst = time < std::min(answer.previous, answer.current);
    switch (mode) {
        case MoveToMode::Time:
            if (covers || isBeforeFirst || answer.isPastData) return Keep;
            // The wider type holds the difference of any two 64-bit times. A tie keeps the record:
            // with an end of 2200 and a next begin of 3000, the time 2600 is 400 from both and
            // stays, while 2601 goes on.
            return __int128{answer.next} - time < __int128{time} - answer.end ? GoToNext : Keep;
        case MoveToMode::TimeBefore:
            // Equal times mean that there is no earlier record to go to.
            if (isBeforeFirst || answer.current == answer.previous) return GiveUp;
            // A record that does not reach the time is itself the one before it.
            return covers ? GoToPrevious : Keep;
        case MoveToMode::TimeOrBefore:
            return isBeforeFirst ? GiveUp : Keep;
        case MoveToMode::TimeAfter:
            if (answer.isPastData || answer.current == answer.next) return GiveUp;
            return isBeforeFirst ? Keep : GoToNext;
        case MoveToMode::TimeOrAfter:
            if (answer.isPastData) return GiveUp;
            return covers || isBeforeFirst ? Keep : GoToNext;
    }
    // A mode value that matches no case ends up here.
    return Keep;
}

}  // namespace NmToolkit
