// The playback operations of the image-server source.
#include <Ostrakit/PropertyKeys.h>

#include <algorithm>

#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/ImageServer/ErrorNames.h"
#include "Toolkits/ImageServer/ImageServerSourceToolkit.h"
#include "Toolkits/ImageServer/MoveToRules.h"
#include "Toolkits/ImageServer/PropertySets.h"

namespace NmToolkit {
namespace {

using namespace NmImageServerErrors;
using NmImageServer::CmMediaResponse;
using NmTimeStamp::CmTimeStamp;
using NmTimeStamp::SmStampKind;

// All three times must be 0. A record that begins at 0 and has a later neighbor, such as 0, 0,
// 2000, still counts as a recording.
bool MeansNoRecordings(const CmMediaResponse& response) {
    return response.previousTime == 0 && response.currentTime == 0 && response.nextTime == 0;
}

// Move and MoveTo call this before they store a response, so mPosition does not get one without
// packets.
void CheckHasPackets(const CmMediaResponse& response, const char* failure) {
    if (response.packets.empty())
        throw MoveFailed(std::string(failure) + "Move response contained an empty media data packet!");
}

// TimeOrBefore needs no text of its own, because ChooseRecord answers it with Keep or GiveUp and
// so no second "goto" follows. The default serves TimeOrAfter.
const char* GetSecondGotoFailure(MoveToMode mode) {
    switch (mode) {
        case MoveToMode::Time:
            return "Failed to move to record nearest to specific time: goto request could not be sent!";
        case MoveToMode::TimeBefore:
            return "Failed to move before specific time: goto request could not be sent!";
        case MoveToMode::TimeAfter:
            return "Failed to move after specific time: goto request could not be sent!";
        default:
            return "failed to move at or after specific time: goto request could not be sent.";
    }
}

}  // namespace

// One of the six moves without arguments. It goes either to an end of the recordings or one step from the cursor.
struct CmImageServerSourceToolkit::SmMove {
    const char* name;
    const char* failure;  // the start of its error texts
    // Exactly one of toEnd and step is set. Move calls through step without a check when toEnd is
    // null.
    bool (Connection::*toEnd)(std::int32_t rate) = nullptr;
    bool (Connection::*step)(std::int64_t time, std::int32_t rate) = nullptr;
    const char* notSent;
    // If this is set, an audio device gets a "goto" at this time instead, unless a step would go the other way there.
    // The cursor may be null.
    std::int64_t (*getAudioTime)(const MediaResponse* cursor) = nullptr;
    // This must be set along with getAudioTime, since Move appends it to a std::string, which must
    // not be given a null pointer.
    const char* audioNotSent = nullptr;
};

// For audio, a "goto" at the lowest time stamp does the job, because a time before all records is
// answered with the first one.
std::uint32_t CmImageServerSourceToolkit::MoveFirst() {
    return Move({.name = "MoveFirst",
                 .failure = "Could not move first: ",
                 .toEnd = &Connection::Begin,
                 .notSent = "begin request could not be sent to server!",
                 .getAudioTime = [](auto*) { return CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds(); },
                 .audioNotSent = "Could not sent goto request for audio device!"});
}

// Audio asks for a time one year from now, so a last record that begins somewhat in the future, as
// after a wrong clock, is still found.
std::uint32_t CmImageServerSourceToolkit::MoveLast() {
    static constexpr auto Year = NmTimeStamp::CmTimeSpan::FromDays(365);
    return Move({.name = "MoveLast",
                 .failure = "Could not move last: ",
                 .toEnd = &Connection::End,
                 .notSent = "end request could not be sent!",
                 .getAudioTime = [](auto*) { return (CmTimeStamp(SmStampKind::Now) + Year).GetAsMilliseconds(); },
                 .audioNotSent = "goto request could not be sent for audio device!"});
}

// For audio without a next record, the time asked for is the cursor's own. The same record then
// comes back, and Move turns that into StatusNone.
std::uint32_t CmImageServerSourceToolkit::MoveNext() {
    return Move({.name = "MoveNext",
                 .failure = "Could not move next: ",
                 .step = &Connection::Next,
                 .notSent = "next request could not be sent!",
                 .getAudioTime = [](auto* cursor) { return cursor ? cursor->GetNextOrCurrentTime() : 0; },
                 .audioNotSent = "goto request could not be sent for audio device!"});
}

std::uint32_t CmImageServerSourceToolkit::MovePrevious() {
    return Move({.name = "MovePrevious",
                 .failure = "Could not move previous: ",
                 .step = &Connection::Previous,
                 .notSent = "previous request could not be sent!",
                 .getAudioTime = [](auto* cursor) { return cursor ? cursor->GetPreviousOrCurrentTime() : 0; },
                 .audioNotSent = "goto request could not be sent for audio device!"});
}

// Without getAudioTime, audio devices get the sequence request too.
std::uint32_t CmImageServerSourceToolkit::MoveNextSequence() {
    return Move({.name = "MoveNextSequence",
                 .failure = "Could not move to next sequence: ",
                 .step = &Connection::NextSequence,
                 .notSent = "next sequence request could not be sent!"});
}

std::uint32_t CmImageServerSourceToolkit::MovePreviousSequence() {
    return Move({.name = "MovePreviousSequence",
                 .failure = "Could not move to previous sequence: ",
                 .step = &Connection::PreviousSequence,
                 .notSent = "previous sequence request could not be sent!"});
}

// Reads the connection state, so the callers take mLock first. A missing connection is reported in
// preference to live mode.
void CmImageServerSourceToolkit::CheckPlayback(const char* operation) const {
    if (!IsConnected()) throw NotConnected();
    if (mState == SmState::Live) throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>(operation);
}

// Sends one request, waits for its answer and stores it as the new position. The media data is not
// built here but at the first GetData, so a move can succeed on a record that later proves
// unreadable.
std::uint32_t CmImageServerSourceToolkit::Move(const SmMove& move) {
    const Lock lock(mLock);
    CheckPlayback(move.name);
    mSignalling.TakeBreak();  // Only a Break during the move ends it.

    const MediaResponse* const cursor = mPosition.response.get();
    // These copies outlast the wait in ReceiveMoveResponse. That gives up the lock, so mPosition
    // may change meanwhile and `cursor` must not be used after it.
    const bool hasCursor = cursor != nullptr;
    const std::int64_t cursorTime = hasCursor ? cursor->currentTime : 0;
    const std::int32_t rate = mSettings.compressionRate;
    const bool hasGoto = mSettings.mediaType == SmImageServerMediaType::Audio && move.getAudioTime != nullptr;
    const std::int64_t audioTime = hasGoto ? move.getAudioTime(cursor) : cursorTime;
    // Where a clock was set back, the next record begins earlier, and a server may find another one at that time.
    const bool goesBack = move.step == &Connection::Next ? audioTime < cursorTime : audioTime > cursorTime;
    const bool usesGoto = hasGoto && !(hasCursor && move.step != nullptr && goesBack);
    Connection& connection = *mConnection;
    const bool isSent = usesGoto     ? connection.Goto(audioTime, rate)
                        : move.toEnd ? (connection.*move.toEnd)(rate)
                                     : (connection.*move.step)(cursorTime, rate);
    if (!isSent) throw MoveFailed(std::string(move.failure) + (usesGoto ? move.audioNotSent : move.notSent), GetLoss());

    auto response = ReceiveMoveResponse();
    // A step that returns the cursor's own record has nowhere to go, whereas a move to an end
    // succeeds even if the cursor is there already. Without a cursor, cursorTime is a mere 0 and
    // must not be compared.
    if (move.toEnd ? MeansNoRecordings(*response) : hasCursor && response->currentTime == cursorTime) return StatusNone;
    CheckHasPackets(*response, move.failure);
    // All checks are done by now, so a move that fails or finds nothing leaves the old position
    // for GetData. Replacing the whole position also drops the data built for the old record.
    mPosition = {std::move(response)};
    return StatusSuccess;
}

// Needs mLock held, gives it up while waiting and holds it again on return. The result is not
// null, as each other outcome throws.
std::unique_ptr<CmMediaResponse> CmImageServerSourceToolkit::ReceiveMoveResponse() {
    std::unique_ptr<MediaResponse> response;
    SmWait result = SmWait::Done;
    {
        // Other calls that need the lock can run during the wait. The inner scope takes the lock
        // again before the connection state is read below.
        const Lock unlock(mLock, NmThread::SmInverse::Unlock);
        result = mSignalling.WaitForMoveResponse(NmThread::CmDeadline::After(mTimeouts.response), response);
    }
    if (result == SmWait::Broken) throw BreakRequested();
    // This comes before the remaining results, so a disconnect is reported as Cancelled even if
    // the wait timed out or ended otherwise.
    if (!IsConnected())
        throw Cancelled("Toolkit was disconnected from image server while waiting for move operation response!");
    if (result == SmWait::TimedOut)
        throw ReadFailed("Timeout of 30 seconds occurred while waiting for move operation response!");
    if (result != SmWait::Done)
        throw ReadFailed(
            "Operation was cancelled while waiting for move operation response, or connection was closed by peer!",
            GetLoss());
    if (!response) throw ReadFailed("Move operation returned empty response!");
    return response;
}

// Moves the server's cursor but not mPosition. A caller that rejects the answer has to bring the
// two together again.
std::unique_ptr<CmMediaResponse> CmImageServerSourceToolkit::Goto(std::int64_t time, const char* notSent) {
    if (!mConnection->Goto(time, mSettings.compressionRate)) throw MoveFailed(notSent, GetLoss());
    return ReceiveMoveResponse();
}

// The first "goto" finds the record at or before the time, and ChooseRecord judges it. If a
// neighbor fits better, a second "goto" fetches that one, and its answer is not judged again.
std::uint32_t CmImageServerSourceToolkit::MoveTo(std::int64_t time, MoveToMode mode) {
    constexpr char Failure[] = "Could not move to specific time: ";
    const Lock lock(mLock);
    CheckPlayback("MoveTo");
    mSignalling.TakeBreak();

    // The answer stays in a local position until it is accepted, so GetData keeps serving the old
    // record if the move gives up or throws.
    SmPosition position{Goto(time, "Could not move to specific time: goto request could not be sent!")};
    const MediaResponse& response = *position.response;
    if (MeansNoRecordings(response)) return StatusNone;
    CheckHasPackets(response, Failure);

    SmGotoAnswer answer{response.GetPreviousOrCurrentTime(), response.currentTime, response.GetNextOrCurrentTime(),
                        GetResponseEndTime(response, mSettings.mediaType), false};
    // Up to the next record's begin the time cannot be past the data, so the costlier build is
    // skipped. Data built here stays with the position, and GetData does not build it again if the
    // record is kept.
    if (time > answer.next) {
        BuildMediaData(position, "MoveTo");
        // Audio data reports the start of its last packet as its end, but the record lasts until that packet is over.
        answer.isPastData = position.data && time > std::max(position.data->GetEndTimeStamp(), answer.end);
    }
    // A build that yielded no data leaves no record to judge.
    const SmMoveToChoice choice =
        position.isBuilt && !position.data ? SmMoveToChoice::GiveUp : ChooseRecord(time, mode, answer);
    if (choice == SmMoveToChoice::GiveUp) {
        MoveToCurrentPosition();
        return StatusNone;
    }
    if (choice != SmMoveToChoice::Keep) {
        // This frees the first response, so the reference `response` dangles from here on. The
        // wanted time comes from `answer`, which holds copies.
        position = {
            Goto(choice == SmMoveToChoice::GoToNext ? answer.next : answer.previous, GetSecondGotoFailure(mode))};
        CheckHasPackets(*position.response, Failure);
    }
    mPosition = std::move(position);
    return StatusSuccess;
}

// Puts the server's cursor back after a "goto" whose answer was not taken.
void CmImageServerSourceToolkit::MoveToCurrentPosition() {
    // Before the first successful move there is no cursor to restore.
    if (!mPosition.response) return;
    if (!mConnection->Goto(mPosition.response->currentTime, mSettings.compressionRate))
        throw ReadFailed(NM_LOCATION + ": Unable to move to current position");
    // The answer is awaited but dropped, since mPosition already holds this record. An error or a
    // Break during this wait reaches MoveTo's caller in place of StatusNone.
    ReceiveMoveResponse();
}

std::uint32_t CmImageServerSourceToolkit::GetData(ImData*& data) {
    data = nullptr;
    const Lock lock(mLock);
    CheckPlayback("GetData");
    if (!mPosition.response) throw ReadFailed("GetData failed: there is no data to return!");
    // Building happens once for each position. Later calls reuse the data.
    if (!mPosition.isBuilt) BuildMediaData(mPosition, "GetData");
    // A build that threw has still set isBuilt, so the first call gets the error from
    // BuildMediaData and repeated calls get this one.
    if (!mPosition.data)
        throw CmUnreadableRecordError(mPosition.span, "GetData failed: the record does not hold valid media packets!");
    // The position keeps its own data, so the same record can be fetched again.
    data = mPosition.data->Clone();
    return StatusSuccess;
}

// Turns the packets of position.response, which must be set, into position.data. On failure the
// data stays empty and the span tells which time could not be read.
void CmImageServerSourceToolkit::BuildMediaData(SmPosition& position, const std::string& operation) {
    position.isBuilt = true;  // A failed attempt has used up the packets too.
    const MediaResponse& response = *position.response;
    // GetResponseEndTime gives 0 for an unknown end. The maximum then makes the span 5000 to 5000
    // instead of 5000 to 0.
    const std::int64_t end = std::max(response.currentTime, GetResponseEndTime(response, mSettings.mediaType));
    position.span = {CmTimeStamp(response.currentTime), CmTimeStamp(end)};
    CmMediaDataFactory::SubProperties packetProperties;
    packetProperties.reserve(response.packets.size());
    // One property set for each packet, in the order of the packets, because the factory gets both
    // lists side by side.
    for (std::size_t index = 0; index < response.packets.size(); ++index)
        packetProperties.push_back(
            std::make_unique<CmSlimImageServerPropertySet>(mLastWantedProperties, response, index));

    // Signatures cover a video block as it was received, so it has to travel along when it is split.
    const bool isSigned =
        (mWantedProperties & SmSourceProperty::RecordedSignatures) != 0 && !response.signatures.IsEmpty();
    // The factory outlives this call, so the name is set for each record. Otherwise the choice
    // made for a signed record would carry over to an unsigned one.
    mFactory.SetOriginalDataPropertyName(isSigned ? PropertyKeys::OriginalDataForSigning : "");
    try {
        position.data =
            mFactory.CreateMediaData(response.packets, CmTimeStamp(response.currentTime), std::move(packetProperties),
                                     std::make_unique<CmImageServerPropertySet>(mLastWantedProperties, response));
    } catch (const NmError::CmError& error) {
        // Adds the record's time span to the factory's error, and the operation's name, as both
        // GetData and MoveTo build data.
        throw CmUnreadableRecordError(position.span, operation + " failed: " + error.GetDescription());
    }
}

}  // namespace NmToolkit
