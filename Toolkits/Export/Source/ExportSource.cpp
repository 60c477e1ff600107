/*
 * Opens, interrupts and reads the playback sources of an export, and finds out which recorded
 * tables were lost on the way. The factory shares the list of sources, the configuration updates
 * and the unfinished tables among threads under one lock, while each source is driven by one
 * thread, which fetches new updates before it connects or moves. After Connect, a caller positions
 * the source with MoveTo or SkipTo and goes on with MoveNext or GetNextData. As the reading
 * advances, tables leave the source's own map, and those passed without their last record go to
 * the factory, where FindLosses compares them at the end with what is still recorded.
 */
#include "Toolkits/Export/Source/ExportSource.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <future>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "Primitives/Thread/Signals.h"
#include "Toolkits/Framework/Break/RepeatedBreak.h"
#include "Toolkits/Framework/Data/ExportPermission.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/VideoReader.h"
#include "Toolkits/Storage/Source/RecordReader.h"

using NmDatabase::SmRecordedTable;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

constexpr std::uint64_t NoTimeLimit = ~std::uint64_t{0};
// A cancellation is noticed after about this time at the latest, whereas the end of an attempt
// wakes the waiting thread at once.
constexpr std::chrono::milliseconds CancelPollInterval{20};
constexpr int MostReturns = 10;  // A camera that reconnects can send a group several times.

}  // namespace

// The lock is held during the Breaks, so that Delete cannot destroy a source that is still being
// interrupted: it must first take it off this list under the same lock.
void CmExportSourceFactory::BreakAll() {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    for (ImPlaybackSourceToolkit* source : mSources) source->Break();
}

void CmExportSourceFactory::Update(const ConfigurationList& settings) {
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    // The list and its count change under one lock, so a source that copies both gets a count that
    // fits its copy.
    mUpdates.Add({settings});
    ++mUpdateCount;
}

void CmExportSourceFactory::FindLosses(const std::vector<std::string>& sources, const CmTimeSlice& span,
                                       const std::function<bool()>& isCancelled, SmFoundRuns& found) {
    std::map<CmTimeStamp, CmTimeSlice> unfinished;
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        // Swapping keeps the lock short, since the search below may take long, and leaves the map
        // empty for the next export.
        unfinished.swap(mUnfinished);
    }
    std::erase_if(unfinished, [&](const auto& each) { return !each.second.Overlaps(span); });
    if (unfinished.empty() || isCancelled()) return;
    SmFoundRuns left = FindRecordingRuns(sources, span, isCancelled);
    // The tables of a bank that was away for a moment are there again, but the sources have passed them over.
    if (left.absences != found.absences) left.runs.clear();
    // A table that is still found has not been lost, even if its last record was never delivered.
    // What remains after this loop was deleted or is out of reach.
    for (const SmRecordingRun& run : left.runs)
        for (const auto& source : run.tables)
            for (const SmRecordedTable& each : source.second) unfinished.erase(each.recordingPlace);
    for (const auto& each : unfinished) mPassed.Add(each.second);
    found.missingBanks.merge(left.missingBanks);
}

// The toolkit is made before the lock is taken, so a slow creation does not hold up BreakAll. One
// of another kind is deleted at once and never enters the list.
ImPlaybackSourceToolkit* CmExportSourceFactory::Create(const std::string& description) {
    ImToolkit* const toolkit = mFactory.CreateToolkit(description);
    auto* const source = dynamic_cast<ImPlaybackSourceToolkit*>(toolkit);
    if (source == nullptr) {
        mFactory.DeleteToolkit(toolkit);
        return nullptr;
    }
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    return mSources.emplace_back(source);
}

void CmExportSourceFactory::Delete(ImPlaybackSourceToolkit* source) {
    {
        // The source leaves the list before it is disconnected and deleted, so BreakAll can no
        // longer reach it and need not wait for the Disconnect.
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        std::erase(mSources, source);
    }
    try {
        source->Disconnect();
    } catch (const std::exception&) {  // Nothing more is needed from the source.
    }
    mFactory.DeleteToolkit(source);
}

CmExportSource::CmExportSource(CmExportSourceFactory& factory, const std::string& description,
                               const SmRecordingRun& run, std::size_t number)
    : mFactory(factory), mSource(factory.Create(LimitToRun(description, run))) {
    // Only the tables of this source are taken, sorted by their last record, which NoteTablesUntil
    // relies on. With the default run there are none, and nothing is noted.
    if (const auto tables = run.tables.find(number); tables != run.tables.end())
        for (const SmRecordedTable& each : tables->second) mTables.emplace(each.lastRecord, each);
}

CmExportSource::~CmExportSource() {
    if (mSource != nullptr) mFactory.Delete(mSource);
}

void CmExportSource::ApplyUpdates() {
    // The count is atomic, so the usual case of nothing new costs no lock.
    if (mAppliedUpdates == mFactory.mUpdateCount) return;
    CmWaitingUpdates updates;
    {
        const NmThread::CmScopedCriticalSectionLock lock(mFactory.mSection);
        // The copy is applied after the lock is released, so a slow source does not block Update
        // or BreakAll. It holds the factory's whole list, not just what is new to this source.
        updates = mFactory.mUpdates;
        mAppliedUpdates = mFactory.mUpdateCount;
    }
    while (const auto update = updates.Take()) {
        // Each update is tried by itself, so that a refused one does not keep the later ones from
        // the source.
        try {
            mSource->UpdateConfigurationList(update->settings);
        } catch (const ImToolkitError&) {  // See CmExportSourceFactory::Update.
        }
    }
}

bool CmExportSource::NoteEnd(bool hasMore) {
    const CmTimeStamp end(NmTimeStamp::SmStampKind::Maximum);
    // With the maximum for both times, every table still ahead ends before the "record" and is
    // noted as unfinished.
    if (!hasMore) NoteTablesUntil(end, end);
    return hasMore;
}

// Tables that end before the record, and have not been noted yet, lack their last one.
void CmExportSource::NoteTablesUntil(CmTimeStamp end, CmTimeStamp record) {
    const NmThread::CmScopedCriticalSectionLock lock(mFactory.mSection);
    // The map is sorted, so the loop can stop at the first table that ends later. Say the next
    // table's last record is at 5000: if the record 5000 arrives, the table is finished, and a
    // note that another source left about it is erased. If 6000 arrives first, the table is
    // unfinished.
    for (auto next = mTables.begin(); next != mTables.end() && next->first <= end; next = mTables.erase(next))
        if (next->first < record)
            mFactory.mUnfinished.emplace(next->second.recordingPlace, next->second.slice);
        else
            mFactory.mUnfinished.erase(next->second.recordingPlace);
}

bool CmExportSource::Connect(const std::set<std::string>& requested, const std::function<bool()>& isCancelled) {
    ApplyUpdates();
    std::set<std::string> names = requested;
    // GetNextData needs this property to compare items with the tables' last records.
    names.insert(RecordBeginTime);
    while (!isCancelled()) {
        // A source discards a Break that arrives just before its Connect, so this thread stays free to repeat it.
        std::future<void> attempt = [&] {
            const NmThread::CmBlockedSignals blocked;
            return std::async(std::launch::async, [&] {
                std::set<std::string> provided;
                mSource->Connect(names, provided, NoTimeLimit);
            });
        }();
        const auto endsWithin = [&](std::chrono::milliseconds time) {
            return attempt.wait_for(time) == std::future_status::ready;
        };
        while (!endsWithin(CancelPollInterval) && !isCancelled()) {
        }
        // Cancellation wins even if the attempt has just succeeded. The Breaks must go on until
        // the thread has ended, because the future of std::async waits for it in its destructor,
        // and a hanging Connect would hold the caller there.
        if (isCancelled()) {
            BreakUntil(*mSource, [&] { return endsWithin({}); });
            break;
        }
        try {
            // This rethrows what the Connect has thrown. A break leads to another attempt, and any
            // other error goes to the caller.
            attempt.get();
            return true;
        } catch (const ImBreakError&) {  // The break was meant for an earlier user of a shared source.
        }
    }
    return false;
}

std::uint32_t CmExportSource::Search(std::int64_t time, MoveToMode mode) {
    const CmPassedRecords::CmCall call(GetPassedRecords());
    return mSource->MoveTo(time, mode);
}

// Looks first at the item at or before the time. If that is coded video that reaches the time and
// does not continue a group, the source is already in place. A decoded image needs no key frame,
// so the search simply goes forward.
bool CmExportSource::MoveTo(std::int64_t time, std::int64_t end) {
    ApplyUpdates();
    mReturns.clear();
    if (Search(time, MoveToMode::TimeOrBefore) != StatusSuccess) return SkipTo(time);
    std::optional<std::int64_t> begin;
    bool isAtTime = false;
    try {
        const std::unique_ptr<ImData> item = GetData();
        if (dynamic_cast<const ImImage*>(item.get()) != nullptr) return SkipTo(time);
        isAtTime = item && item->GetEndTimeStamp() >= time;
        if (isAtTime && IsVideoRecord(*item) && !ContinuesGroup(*item)) return true;
        begin = FindKeyFrame(time, end);
    } catch (const ImStreamError& error) {
        if (error.GetErrorCode() != ImStreamError::Read) throw;  // Reading the damaged item will report its error.
    }
    // An item that reaches the time must not be skipped, even if no key frame was found or the
    // next one is later. The source is then positioned anew, because FindKeyFrame has used it for
    // its own search.
    if (isAtTime) begin = std::min(begin.value_or(time), time);
    // With key frames at 1000 and 1200 and the next picture at 1120, a time of 1100 leads back to
    // 1000. If the next picture is the key frame at 1200 itself, there is nothing to go back for.
    if (!begin || *begin > time) return SkipTo(time);
    return Search(*begin, MoveToMode::TimeOrBefore) == StatusSuccess;
}

// Returns the key frame that the next picture depends on.
std::optional<std::int64_t> CmExportSource::FindKeyFrame(std::int64_t time, std::int64_t end) {
    using TimeMatch = CmVideoReader::TimeMatch;
    const CmPassedRecords::CmCall call(GetPassedRecords());
    CmVideoReader reader(mSource);
    reader.SetEnd(end);
    NmTimeStamp::CmTimeStamp found;
    // The first call finds the next picture up to the end, and the second goes back from there to
    // the start of its sequence. The result may be later than the time, which MoveTo checks.
    if (!reader.GetVideoDataTime(NmTimeStamp::CmTimeStamp(time), TimeMatch::AtOrAfter, /*sequenceStart=*/false,
                                 found) ||
        !reader.GetVideoDataTime(found, TimeMatch::AtOrBefore, /*sequenceStart=*/true, found))
        return std::nullopt;
    return found.GetAsMilliseconds();
}

bool CmExportSource::SkipTo(std::int64_t time) {
    ApplyUpdates();
    mReturns.clear();
    return NoteEnd(Search(time, MoveToMode::TimeOrAfter) == StatusSuccess);
}

bool CmExportSource::MoveNext() {
    ApplyUpdates();
    const CmPassedRecords::CmCall call(GetPassedRecords());
    return NoteEnd(mSource->MoveNext() == StatusSuccess);
}

std::unique_ptr<ImData> CmExportSource::GetData() {
    ImData* data = nullptr;
    const CmPassedRecords::CmCall call(GetPassedRecords());
    const std::uint32_t status = mSource->GetData(data);
    // The item is owned from here on, so it is freed even if the status is not a success.
    std::unique_ptr<ImData> item(data);
    return status == StatusSuccess ? std::move(item) : nullptr;
}

std::unique_ptr<ImData> CmExportSource::GetNextData() {
    ApplyUpdates();
    std::unique_ptr<ImData> item;
    const CmPassedRecords::CmCall call(GetPassedRecords());
    // If nothing was ever delivered, GetData is called so that the source can report its error.
    // After a first item, the end is just an end.
    if (!NoteEnd(ReadDeliverableRecord(*mSource, SmSearch::Forward, item))) return mHasDelivered ? nullptr : GetData();
    mHasDelivered = mHasDelivered || item;
    // The exchange stores the new time for every item, but only a step back is counted, under the
    // time it led to. With times 100, 140, 100, 140 and so on, the eleventh return to 100 throws.
    if (item && item->GetBeginTimeStamp() < std::exchange(mLastTime, item->GetBeginTimeStamp()) &&
        ++mReturns[mLastTime] > MostReturns)
        throw CmStreamError<ImStreamError::Read>("The source leads in circles. It has gone back several times to " +
                                                 CmTimeStamp(mLastTime).GetAsRFC3339String(true));
    if (item && !mTables.empty()) {
        const auto* const property = dynamic_cast<const ImUTCTimeProperty*>(item->GetProperty(RecordBeginTime));
        const CmTimeStamp record(property != nullptr ? property->GetValue() : item->GetBeginTimeStamp());
        // Sound after the last picture is not delivered to films, so a table also counts as read
        // if its last record follows soon enough. With an item that begins at 3960 and ends at
        // 4000 and a limit of 2000 ms, a last record at 5000 is accepted.
        const auto& sound = mFactory.mLongestSound;
        NoteTablesUntil(sound ? CmTimeStamp(item->GetEndTimeStamp()) + *sound : record, record);
    }
    return item;
}

void RequireExportAllowed(const ImData& item) {
    if (IsExportDisallowed(item)) throw CmAuthorizationError<ImAuthorizationError::ExportNotAllowed>();
}

std::uint32_t GetVideoCodec(const ImData& packet) {
    using namespace NmMediaProcessing;
    const CmGenericByteData bytes(packet.GetDataPointer(), packet.GetDataSize(), SmAttach::OneThread);
    const CmRawVideoByteDataAccess video(bytes, /*lenient=*/true, nullptr);
    // A packet that cannot be parsed as video gives None, for which ThrowUndecodable has a hint
    // about the chain.
    return video.IsValid() ? video.codec : SmVideoCodec::None;
}

void ThrowUndecodable(std::uint32_t codec) {
    const std::string name = NmMediaProcessing::GetVideoCodecName(codec);
    if (!NmMediaProcessing::IsVideoCodecSupported(codec))
        throw CmNotSupportedError<ImNotSupportedError::Codec>(
            name, codec == NmMediaProcessing::SmVideoCodec::None
                      ? "The track must deliver coded video, so its chain must not end with a decoder or a mask."
                      : "");
    throw CmStreamError<ImStreamError::Read>("None of the " + name + " pictures in the span can be decoded.");
}

}  // namespace NmToolkit
