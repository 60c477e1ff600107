#include "Toolkits/Framework/Playback/PlaybackCache.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <exception>
#include <iterator>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/SharedData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmThread::CmDeadline;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSpan;

constexpr std::size_t WantedSize = 8;
constexpr std::uint64_t LargestItemsAhead = 15;
// A record at the end of a growing recording may gain a neighbour, so it is read again after this time.
constexpr auto OpenEndLifetime = CmTimeSpan::FromMilliseconds(100);

std::int64_t ReadTime(const ImData& data, const char* name) {
    const auto* property = dynamic_cast<const ImUTCTimeProperty*>(data.GetProperty(name));
    return property != nullptr ? property->GetValue() : 0;
}

SmPlaybackCacheEntry MakeEntry(std::shared_ptr<ImData> data) {
    SmPlaybackCacheEntry entry;
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(data.get()))
        entry.itemCount = std::max<std::size_t>(1, vector->GetMediaDataVector().size());
    entry.goodUntil = CmDeadline::After(OpenEndLifetime);
    entry.next = ReadTime(*data, PropertyKeys::NextBeginTime);
    entry.previous = ReadTime(*data, PropertyKeys::PreviousBeginTime);
    // Beyond a long interval, only the source knows which record is next in time.
    const std::int64_t begin = data->GetBeginTimeStamp(), end = data->GetEndTimeStamp();
    const std::int64_t previousEnd = ReadTime(*data, PropertyKeys::PreviousEndTime);
    const bool isNextFar = entry.next <= begin || entry.next > end + LongestProvenInterval;
    const bool isPreviousFar =
        entry.previous >= begin || (previousEnd != 0 && previousEnd < begin - LongestProvenInterval);
    if (entry.next != 0 && isNextFar) entry.next = end + 1;
    if (entry.previous != 0 && isPreviousFar) entry.previous = begin - 1;
    entry.data = std::move(data);
    return entry;
}

}  // namespace

CmPlaybackCache::CmPlaybackCache(ImSourceToolkit* source)
    : mSource(source),
      mLive(dynamic_cast<ImLiveSourceToolkit*>(source)),
      mPlayback(dynamic_cast<ImPlaybackSourceToolkit*>(source)) {
    if (source == nullptr)
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
            "Cannot create cache with null source toolkit");
}

CmPlaybackCache::~CmPlaybackCache() { SetPlaybackRate(0); }

// --- The source's operations ---

void CmPlaybackCache::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                              std::uint64_t timeout) {
    if (mPlayback == nullptr) return mSource->Connect(requested, provided, timeout);
    std::set<std::string> withTimes = requested;
    withTimes.insert({PropertyKeys::NextBeginTime, PropertyKeys::PreviousBeginTime, PropertyKeys::PreviousEndTime});
    mSource->Connect(withTimes, provided, timeout);
    // A source that is connected already reports nothing new.
    if (provided.empty()) provided = mProvided;
    for (const char* name : {PropertyKeys::NextBeginTime, PropertyKeys::PreviousBeginTime}) {
        if (provided.count(name) != 0) continue;
        mProvided.clear();
        mSource->Disconnect();
        throw CmNotSupportedError<ImNotSupportedError::Setting>(
            "The underlying playback source toolkit does not support the " + std::string(name) + " property!");
    }
    mProvided = provided;
}

void CmPlaybackCache::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmPlaybackCache::Disconnect() {
    SetPlaybackRate(0);
    Forget();
    mProvided.clear();
    mSource->Disconnect();
}

void CmPlaybackCache::UpdateConfigurationList(const ConfigurationList& settings) {
    const CmUsersTurn turn(*this);
    mSource->UpdateConfigurationList(settings);
}

void CmPlaybackCache::UpdateConfiguration(const std::string& name, const std::string& value) {
    const CmUsersTurn turn(*this);
    mSource->UpdateConfiguration(name, value);
}

ImLiveSourceToolkit& CmPlaybackCache::Live() const {
    if (mLive == nullptr)
        throw CmNotSupportedError<ImNotSupportedError::Method>("The underlying source toolkit does not support live!");
    return *mLive;
}

void CmPlaybackCache::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    const CmUsersTurn turn(*this);
    Live().StartLiveStream(std::move(selection));
}

// Does not take mSourceLock, because GetLiveData holds it while it waits for data.
void CmPlaybackCache::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    Live().UpdateLiveStreamSelection(std::move(selection));
}

void CmPlaybackCache::StopLiveStream() {
    const CmUsersTurn turn(*this);
    Live().StopLiveStream();
}

std::uint32_t CmPlaybackCache::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    const CmUsersTurn turn(*this);
    return Live().GetLiveData(data, timeout);
}

// --- Moves ---

std::uint32_t CmPlaybackCache::MoveSource(SmFetchFor fetchFor, SmSearch search,
                                          const std::function<std::uint32_t()>& move, std::int64_t* storedKey) {
    std::uint64_t generation;
    bool wasPositioned;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        generation = mGeneration;
        mInvalidated = SmTimeRange();
        wasPositioned = std::exchange(mPositioned, false);  // The move or the read may fail.
    }
    const std::uint32_t status = move();
    if (status == StatusNone && fetchFor == SmFetchFor::User) {
        const CmScopedCriticalSectionLock lock(mLock);
        mPositioned = wasPositioned;
    }
    if (storedKey != nullptr) *storedKey = 0;
    if (status != StatusSuccess) return status;
    std::unique_ptr<ImData> data;
    if (!ReadDeliverableRecord(*mPlayback, search, data)) return StatusNone;
    const std::int64_t key = Store(std::move(data), fetchFor, generation);
    if (storedKey != nullptr) *storedKey = key;
    return StatusSuccess;
}

std::int64_t CmPlaybackCache::Store(std::unique_ptr<ImData> data, SmFetchFor fetchFor, std::uint64_t generation) {
    const bool isForUser = fetchFor == SmFetchFor::User;
    if (!data) {
        const CmScopedCriticalSectionLock lock(mLock);
        if (isForUser) mPosition = 0;
        return 0;
    }
    SmPlaybackCacheEntry entry = MakeEntry(std::move(data));
    const std::int64_t key = entry.data->GetBeginTimeStamp();
    const CmScopedCriticalSectionLock lock(mLock);
    // If the recording has changed since the record was read, its neighbour times may be wrong.
    const bool isOutdated = generation != mGeneration || mInvalidated.Touches(entry.previous, entry.next);
    // The replaced data is destroyed after the lock is released. If memory runs out here, the position stays as it was.
    if (!isOutdated) std::swap(mEntries[key], entry);
    if (isForUser) {
        mPosition = key;
        mWake.Set();
    }
    mPositioned = key == mPosition;
    return isOutdated ? 0 : key;
}

bool CmPlaybackCache::Reposition(SmSearch direction) {
    std::int64_t position;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        if (mPositioned || mPosition == 0) return false;
        position = mPosition;
    }
    // Both modes find the current record. If it was deleted, `behind` finds the record before it, as seen in the
    // direction of the step, and the step continues from there. If there is none, `ahead` finds the record after it,
    // which is already the result of the step.
    const bool isForward = direction == SmSearch::Forward;
    const MoveToMode behind = isForward ? MoveToMode::TimeOrBefore : MoveToMode::TimeOrAfter;
    const MoveToMode ahead = isForward ? MoveToMode::TimeOrAfter : MoveToMode::TimeOrBefore;
    return mPlayback->MoveTo(position, behind) == StatusNone && mPlayback->MoveTo(position, ahead) == StatusSuccess;
}

std::uint32_t CmPlaybackCache::MoveToEnd(SourceMove move) {
    if (mPlayback == nullptr) return StatusNone;
    const CmUsersTurn turn(*this);
    std::uint32_t status = StatusNone;
    MoveSource(SmFetchFor::User, SmSearch::Anywhere, [&] {
        status = (mPlayback->*move)();
        return status == StatusNone ? StatusNone : StatusSuccess;  // With any other status there is a record to read.
    });
    if (status == StatusNone) Forget();
    return status;
}

std::uint32_t CmPlaybackCache::MoveFirst() { return MoveToEnd(&ImPlaybackSourceToolkit::MoveFirst); }
std::uint32_t CmPlaybackCache::MoveLast() { return MoveToEnd(&ImPlaybackSourceToolkit::MoveLast); }

std::uint32_t CmPlaybackCache::MoveSequence(SmSearch direction, SourceMove move) {
    if (mPlayback == nullptr) return StatusNone;
    const CmUsersTurn turn(*this);
    Reposition(direction);
    return MoveSource(SmFetchFor::User, direction, [&] { return (mPlayback->*move)(); });
}

std::uint32_t CmPlaybackCache::MoveNextSequence() {
    return MoveSequence(SmSearch::Forward, &ImPlaybackSourceToolkit::MoveNextSequence);
}
std::uint32_t CmPlaybackCache::MovePreviousSequence() {
    return MoveSequence(SmSearch::Backward, &ImPlaybackSourceToolkit::MovePreviousSequence);
}

void CmPlaybackCache::SetCachedPosition(std::int64_t key) {
    mPositioned = false;
    mPosition = key;
    mWake.Set();
}

bool CmPlaybackCache::StepInCache(SmSearch direction) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto current = mEntries.find(mPosition);
    if (mPosition == 0 || current == mEntries.end()) return false;
    const bool isForward = direction == SmSearch::Forward;
    const std::int64_t key = isForward ? current->second.next : current->second.previous;
    // Only one of several records with the same begin time is cached. The source has to find the others.
    const bool leadsOn = isForward ? key > mPosition : key < mPosition;
    if (key == 0 || !leadsOn || mEntries.count(key) == 0) return false;
    SetCachedPosition(key);
    return true;
}

std::uint32_t CmPlaybackCache::Step(SmSearch direction, SourceMove move) {
    if (mPlayback == nullptr) return StatusNone;
    Trim();
    if (StepInCache(direction)) return StatusSuccess;
    const CmUsersTurn turn(*this);
    if (StepInCache(direction)) return StatusSuccess;  // The fill thread has fetched it meanwhile.
    const bool isThere = Reposition(direction);
    return MoveSource(SmFetchFor::User, direction, [&] { return isThere ? StatusSuccess : (mPlayback->*move)(); });
}

std::uint32_t CmPlaybackCache::MoveNext() { return Step(SmSearch::Forward, &ImPlaybackSourceToolkit::MoveNext); }
std::uint32_t CmPlaybackCache::MovePrevious() {
    return Step(SmSearch::Backward, &ImPlaybackSourceToolkit::MovePrevious);
}

bool CmPlaybackCache::MoveToInCache(std::int64_t time, MoveToMode mode, std::uint32_t& status) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto move = FindCachedMove(mEntries, time, mode);
    if (!move || mEntries.count(move->key) == 0) return false;
    SetCachedPosition(move->key);
    status = move->status;
    return true;
}

std::uint32_t CmPlaybackCache::MoveTo(std::int64_t time, MoveToMode mode) {
    if (mPlayback == nullptr) return StatusNone;
    Trim();
    std::uint32_t status;
    if (MoveToInCache(time, mode, status)) return status;
    const CmUsersTurn turn(*this);
    if (MoveToInCache(time, mode, status)) return status;
    SmMoveTarget target;
    {
        const CmScopedCriticalSectionLock cacheLock(mLock);
        target = AdjustMoveTarget(mEntries, time, mode);
    }
    return MoveSource(SmFetchFor::User, GetSearch(mode), [&] { return mPlayback->MoveTo(target.time, target.mode); });
}

std::uint32_t CmPlaybackCache::GetData(ImData*& data) {
    data = nullptr;
    const CmScopedCriticalSectionLock lock(mLock);
    const auto current = mEntries.find(mPosition);
    if (mPosition == 0 || current == mEntries.end()) return StatusNone;
    ++current->second.readCount;
    data = ShareData(current->second.data).release();
    return StatusSuccess;
}

// --- What the cache holds ---

// Keeps the position, so that the next step continues from the record that was shown.
void CmPlaybackCache::ClearEntries() {
    ++mGeneration;
    mEntries.clear();
}

void CmPlaybackCache::Clear() {
    const CmScopedCriticalSectionLock lock(mLock);
    ClearEntries();
}

void CmPlaybackCache::Forget() {
    const CmScopedCriticalSectionLock lock(mLock);
    ClearEntries();
    mPosition = 0;
    mPositioned = false;
}

void CmPlaybackCache::InvalidateTimeRange(std::int64_t a, std::int64_t b) {
    const SmTimeRange range{std::min(a, b), std::max(a, b)};
    const CmScopedCriticalSectionLock lock(mLock);
    mInvalidated = {std::min(mInvalidated.begin, range.begin), std::max(mInvalidated.end, range.end)};
    if (!mEntries.empty() && range.Touches(mEntries.begin()->second.previous, mEntries.rbegin()->second.next))
        ClearEntries();
}

// Drops records that are far behind the position in the playing direction.
void CmPlaybackCache::TrimToSize() {
    const auto current = mEntries.find(mPosition);
    if (mPosition == 0 || current == mEntries.end()) return;
    while (mEntries.size() > WantedSize) {
        auto twoBehind = current;
        for (int i = 0; i < 2 && twoBehind != mEntries.begin(); ++i) --twoBehind;
        auto twoAhead = current;
        for (int i = 0; i < 2 && twoAhead != mEntries.end(); ++i) ++twoAhead;
        const std::int64_t behind = twoBehind->first - mEntries.begin()->first;
        const std::int64_t ahead =
            twoAhead != mEntries.end() ? mEntries.rbegin()->second.data->GetEndTimeStamp() - twoAhead->first : 0;
        if (behind == 0 && ahead == 0) return;
        const bool dropFirst = mRate > 0 || (mRate == 0 && behind > ahead);
        if ((dropFirst ? behind : ahead) <= 0) return;
        mEntries.erase(dropFirst ? mEntries.begin() : std::prev(mEntries.end()));
    }
}

void CmPlaybackCache::Trim() {
    std::vector<std::int64_t> toRefresh;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        TrimToSize();
        for (auto entry = mEntries.begin(); entry != mEntries.end();) {
            const auto& [key, record] = *entry;
            const bool isOpenEnd = (record.next == 0 && mRate >= 0) || (record.previous == 0 && mRate <= 0);
            const bool isExpired = isOpenEnd && record.goodUntil.IsOver();
            // A record that was shown is kept until it has been read again, so that the picture does not vanish.
            // Reading it moves the source's cursor. Without a current record, only that cursor knows the position.
            const bool isShown = mPosition != 0 && (record.readCount > 0 || key == mPosition);
            if (isExpired && isShown) toRefresh.push_back(key);
            entry = isExpired && !isShown ? mEntries.erase(entry) : std::next(entry);
        }
    }
    for (const std::int64_t key : toRefresh) Refresh(key);
}

void CmPlaybackCache::Refresh(std::int64_t key) {
    const CmUsersTurn turn(*this);
    std::int64_t storedKey;
    try {
        MoveSource(
            SmFetchFor::Cache, SmSearch::Nowhere, [&] { return mPlayback->MoveTo(key, MoveToMode::Time); }, &storedKey);
    } catch (...) {
        PostponeRefresh(key);
        throw;
    }
    PostponeRefresh(key);
    // If the source found another record at that time, this one has been deleted.
    const CmScopedCriticalSectionLock cacheLock(mLock);
    if (storedKey != 0 && storedKey != key && key != mPosition) mEntries.erase(key);
}

// Without this, every move would try again to read a record that cannot be read.
void CmPlaybackCache::PostponeRefresh(std::int64_t key) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (const auto entry = mEntries.find(key); entry != mEntries.end())
        entry->second.goodUntil = CmDeadline::After(OpenEndLifetime);
}

bool CmPlaybackCache::FindCachedTime(std::int64_t time, MoveToMode mode, std::uint32_t& status,
                                     std::int64_t& key) const {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto move = FindCachedMove(mEntries, time, mode);
    if (!move) return false;
    status = move->status;
    key = move->key;
    return true;
}

// --- Fetching ahead ---

double CmPlaybackCache::GetPlaybackRate() const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mRate;
}

void CmPlaybackCache::SetPlaybackRate(double rate) {
    const CmScopedCriticalSectionLock threadLock(mThreadLock);
    if (rate == 0 && mRunning) {
        mStop.Set();
        mWake.Set();
        mThread.Join();  // The thread may need the other locks to end.
        mRunning = false;
    }
    {
        const CmScopedCriticalSectionLock lock(mLock);
        mRate = rate;
    }
    if (rate == 0 || mPlayback == nullptr) return;
    if (!mRunning) {
        mStop.Reset();
        mThread.Run(this);
        mRunning = true;
    }
    mWake.Set();
}

bool CmPlaybackCache::FillThreadFunction(void* argument) {
    auto& cache = *static_cast<CmPlaybackCache*>(argument);
    while (!cache.mStop.IsSet()) {
        cache.mWake.Wait();
        if (cache.mStop.IsSet()) break;
        try {
            cache.Fill();
        } catch (const std::exception&) {  // The user's own move will meet the same error.
        }
    }
    return false;
}

// Returns the first record that is missing ahead of the position, or nothing if enough records are cached.
std::optional<SmMoveTarget> CmPlaybackCache::ChooseTarget() const {
    const CmScopedCriticalSectionLock lock(mLock);
    auto entry = mEntries.find(mPosition);
    if (mPosition == 0 || mRate == 0 || entry == mEntries.end()) return std::nullopt;
    const bool isForward = mRate > 0;
    for (std::uint64_t itemsAhead = 0; itemsAhead <= LargestItemsAhead; itemsAhead += entry->second.itemCount) {
        const std::int64_t key = isForward ? entry->second.next : entry->second.previous;
        if (key == 0 || IsBeside(entry->second, key)) break;
        entry = mEntries.find(key);
        if (entry == mEntries.end())
            return SmMoveTarget{key, isForward ? MoveToMode::TimeOrAfter : MoveToMode::TimeOrBefore};
    }
    return std::nullopt;
}

void CmPlaybackCache::Fill() {
    mWake.Reset();
    if (!ChooseTarget()) return;
    mGate.Enter();
    mGate.Leave();
    const CmScopedCriticalSectionLock lock(mSourceLock);
    const auto target = ChooseTarget();  // The user may have moved meanwhile.
    if (!target) return;
    try {
        std::int64_t storedKey;
        MoveSource(
            SmFetchFor::Cache, GetSearch(target->mode), [&] { return mPlayback->MoveTo(target->time, target->mode); },
            &storedKey);
        // A record may name a neighbour that has been deleted. Without this check, the thread would ask for it forever.
        if (storedKey == target->time) mWake.Set();
    } catch (const ImBreakError&) {
        mSource->Break();  // It was meant for the user, who is waiting for the source or will call it next.
    }
}

}  // namespace NmToolkit
