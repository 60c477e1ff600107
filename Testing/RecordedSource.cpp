/*
 * Stands in for a media source in tests: toolkits answer from records, live items, properties and
 * faults that a test keeps in a shared SmState. The test fills it through CmSourceScript, and
 * CreateScriptedSource finds it by the id in the description. A typical toolkit call goes through
 * Enter, which runs the hook and counts, then through PlayFault, and only then touches the data.
 * One mutex guards the script and its toolkits, and its condition variable wakes calls and tests
 * that wait for a change.
 */
#include "Testing/RecordedSource.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Thread/Deadline.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmTesting {

using namespace NmToolkit;
using NmThread::CmDeadline;
using CmLock = std::unique_lock<std::mutex>;

// Shared by a script and its toolkits. The mutex also guards the fields of the toolkits.
struct CmSourceScript::SmState {
    // PlayFault uses up the counters in this object. Its address is its identity: a blocked call
    // notices that the pointer in faults has changed.
    struct SmFault {
        SmWhen when;
        std::optional<std::int64_t> delay;  // Negative for a hang; absent for a failure.
        std::exception_ptr error;           // Null for the usual error of the call.
    };
    struct SmLiveItem {
        SmClipPacket packet;
        std::unique_ptr<ImData> data;  // If set, it is delivered instead of the packet.
    };

    // Runs the work under the mutex and returns the result by value, so a reference is copied
    // before the unlock. The mutex is not recursive, so the work must not call Locked again.
    template <class Work>
    auto Locked(Work work) {
        const CmLock lock(mutex);
        changed.notify_all();  // Waiters cannot proceed before the work is done.
        return work();
    }
    // Blocks a test until other threads have made the predicate true. The limit turns a missing
    // call into an exception instead of a test that hangs.
    template <class Predicate>
    void Await(Predicate predicate) {
        CmLock lock(mutex);
        if (!changed.wait_for(lock, std::chrono::minutes(1), predicate))
            throw std::runtime_error("The scripted source was not called as expected");
    }
    void SetFault(SmCall call, std::shared_ptr<SmFault> fault) {
        Locked([&] { faults[call] = std::move(fault); });
    }

    SmSourceKind kind{};
    int id = 0;

    std::mutex mutex;
    std::condition_variable changed;
    std::map<std::int64_t, CmClip> records;  // By begin time.
    std::set<std::int64_t> damaged;          // Begin times.
    std::int64_t sequenceGap = 2000;
    std::deque<SmLiveItem> live;
    std::map<std::string, std::map<std::int64_t, std::unique_ptr<ImProperty>>> properties;
    std::map<SmCall, std::shared_ptr<SmFault>> faults;
    std::function<void(SmCall)> hook;
    std::map<SmCall, int> calls;
    int toolkits = 0;
    std::set<std::string> requested;
    ConfigurationList updates;
};

namespace {

using SmState = CmSourceScript::SmState;

constexpr char IdTag[] = "<script_id>";

// Maps the ids in descriptions to scripts. Ids only grow, so the description of a destroyed script
// finds nothing rather than a newer script.
struct SmRegistry {
    std::mutex mutex;
    std::map<int, std::shared_ptr<SmState>> scripts;
    int lastId = 0;
};

SmRegistry& GetRegistry() {
    static SmRegistry registry;
    return registry;
}

// Anything below -1 becomes -1, which stands for no deadline, and 5000000000 becomes 4294967295.
CmDeadline DeadlineAfter(std::int64_t milliseconds) {
    return CmDeadline::After(
        NmTimeStamp::CmTimeSpan::FromMilliseconds(std::clamp<std::int64_t>(milliseconds, -1, UINT32_MAX)));
}

std::exception_ptr UsualErrorOf(SmCall call) {
    const std::string details = "Scripted failure";
    switch (call) {
        case SmCall::Connect:
        case SmCall::Update:
            return std::make_exception_ptr(CmNotConnectedError<ImNotConnectedError::ConnectFailed>(details));
        case SmCall::StartLiveStream:
            return std::make_exception_ptr(CmStreamError<ImStreamError::StartLive>(details));
        case SmCall::Move:
            return std::make_exception_ptr(CmStreamError<ImStreamError::Position>(details));
        default:
            return std::make_exception_ptr(CmStreamError<ImStreamError::Read>(details));
    }
}

// The common part of all toolkits. It is a virtual base, so a toolkit with live and playback parts
// has one connection, one break flag and one live mode for both.
class CmSource : public virtual ImSourceToolkit {
public:
    explicit CmSource(std::shared_ptr<SmState> script) : mScript(std::move(script)) {
        mScript->Locked([&] { ++mScript->toolkits; });
    }
    ~CmSource() override {
        mScript->Locked([&] { --mScript->toolkits; });
    }

    void Break() override {
        const CmLock lock = Enter(SmCall::Break);
        // Waiters cannot look at the flag before the lock is released. If no call waits, the flag
        // stays set for the next Wait, unless Connect, StartLiveStream or StopLiveStream clears
        // it.
        mBreak = true;
    }
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override {
        CmLock lock = Enter(SmCall::Connect);
        mBreak = false;
        // Stored before the fault is played, so a test can see the request while Connect hangs or
        // after it has failed.
        mScript->requested = requested;
        if (!PlayFault(lock, SmCall::Connect, DeadlineAfter(static_cast<std::int64_t>(timeout))))
            throw CmNotConnectedError<ImNotConnectedError::ConnectFailed>("Scripted timeout");
        const std::set<std::string> neighbours{PropertyKeys::NextBeginTime, PropertyKeys::NextEndTime,
                                               PropertyKeys::PreviousBeginTime, PropertyKeys::PreviousEndTime};
        for (const std::string& name : requested)
            if (mScript->properties.contains(name) ||
                (mScript->kind != SmSourceKind::Live && neighbours.contains(name)))
                provided.insert(name);
        mConnected = true;
    }
    void ConnectSimple(std::uint64_t timeout) override {
        std::set<std::string> provided;
        Connect({}, provided, timeout);
    }
    void Disconnect() override {
        CmLock lock = Enter(SmCall::Disconnect);
        // Cleared before the fault, so the toolkit is disconnected even if the fault throws, and a
        // GetLiveData that waits in another thread returns StatusNone.
        mConnected = mLive = false;
        PlayFault(lock, SmCall::Disconnect);
    }
    void UpdateConfigurationList(const ConfigurationList& settings) override {
        {
            // This lock must be gone before the loop, because Locked takes the same mutex for each
            // setting.
            CmLock lock = Enter(SmCall::Update);
            PlayFault(lock, SmCall::Update);
        }
        for (const auto& setting : settings) {
            // The settings before a refused one stay recorded, and those after it are not looked
            // at.
            if (setting.second == CmSourceScript::RefusedValue)
                throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(setting.first, setting.second);
            mScript->Locked([&] { mScript->updates.push_back(setting); });
        }
    }
    void UpdateConfiguration(const std::string& name, const std::string& value) override {
        UpdateConfigurationList({{name, value}});
    }

protected:
    CmSource() = default;  // For intermediate classes, which never initialize this virtual base.

    // Runs the hook, takes the lock and counts the call.
    CmLock Enter(SmCall call) {
        // The hook is copied under the lock but called without it, so it may use the script. The
        // call is counted after the hook has returned and before the connection is checked, so
        // rejected calls count too.
        if (const auto hook = mScript->Locked([&] { return mScript->hook; })) hook(call);
        CmLock lock(mScript->mutex);
        ++mScript->calls[call];
        mScript->changed.notify_all();
        return lock;
    }
    void RequireConnection() const {
        if (!mConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    }

    // Returns false if the deadline passes first. Throws for a Break.
    template <class Predicate>
    bool Wait(CmLock& lock, const CmDeadline& deadline, Predicate predicate) {
        const NmThread::CmTimedWait wait(deadline);
        for (;;) {
            // Checked before the predicate, so a Break wins over data that is ready. Resetting the
            // flag makes one Break end one wait.
            if (std::exchange(mBreak, false)) throw CmBreakError<ImBreakError::Requested>();
            if (predicate()) return true;
            if (deadline.IsOver()) return false;
            if (deadline.IsNever())
                mScript->changed.wait(lock);
            else
                mScript->changed.wait_for(lock, std::chrono::milliseconds(deadline.GetPollTimeout()));
        }
    }

    // Throws, blocks or does nothing, as the script says. Returns false if the caller's timeout expires meanwhile.
    bool PlayFault(CmLock& lock, SmCall call, const CmDeadline& timeout = CmDeadline::Never()) {
        for (;;) {
            // The copied pointer keeps the fault alive while Wait releases the mutex and a test
            // replaces it.
            const auto fault = mScript->faults[call];
            // With after 1 and times 1, the first call passes and lowers after to 0, the second
            // plays the fault and lowers times to 0, and the third passes.
            if (!fault || fault->when.after-- > 0 || fault->when.times-- <= 0) return true;
            if (!fault->delay) std::rethrow_exception(fault->error ? fault->error : UsualErrorOf(call));
            const CmDeadline end = DeadlineAfter(*fault->delay);
            // If the fault is replaced or healed, the loop starts over with what is set now.
            // Otherwise the earlier end decides: with a timeout of 200, a delay of 100 lets the
            // call go on, and one of 500 returns false.
            if (!Wait(lock, std::min(end, timeout), [&] { return mScript->faults[call] != fault; }))
                return end <= timeout;
        }
    }

    std::unique_ptr<CmPropertySet> PropertiesAt(std::int64_t time) const {
        auto set = std::make_unique<CmPropertySet>();
        for (const auto& [name, changes] : mScript->properties) {
            // The last change at or before the time counts. A property set at 1000 and cleared at
            // 3000 is present at 2999, but not at 999 or 3000.
            auto change = changes.upper_bound(time);
            if (change != changes.begin() && (--change)->second) set->SetProperty(name, change->second->Clone());
        }
        return set;
    }

    std::shared_ptr<SmState> mScript;
    bool mBreak = false;
    bool mConnected = false;
    bool mLive = false;
};

// Delivers the live queue. It belongs to the script, so an item reaches only one of the toolkits
// that share it.
class CmLivePart : public virtual CmSource, public ImLiveSourceToolkit {
public:
    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection>) override {
        CmLock lock = Enter(SmCall::StartLiveStream);
        // Forgets a Break meant for an earlier call. The hook has already run, so a Break from
        // there is dropped too.
        mBreak = false;
        RequireConnection();
        PlayFault(lock, SmCall::StartLiveStream);
        mLive = true;
    }
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {}
    void StopLiveStream() override {
        CmLock lock = Enter(SmCall::StopLiveStream);
        mBreak = mLive = false;
        PlayFault(lock, SmCall::StopLiveStream);
    }
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override {
        data = nullptr;
        CmLock lock = Enter(SmCall::GetLiveData);
        const CmDeadline deadline = DeadlineAfter(timeout);
        RequireConnection();
        if (!mLive) throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
        for (;;) {
            // A fault that is set during the wait applies to this call too.
            if (!PlayFault(lock, SmCall::GetLiveData, deadline)) return StatusNone;
            const auto fault = mScript->faults[SmCall::GetLiveData];
            const auto isNewFault = [&] { return mScript->faults[SmCall::GetLiveData] != fault; };
            // Wakes for an item, a new fault or the end of live mode. In the last case, the items
            // stay in the queue.
            if (!Wait(lock, deadline, [&] { return isNewFault() || !mLive || !mScript->live.empty(); }) || !mLive)
                return StatusNone;
            if (!isNewFault()) break;
        }
        SmState::SmLiveItem item = std::move(mScript->live.front());
        mScript->live.pop_front();
        mScript->changed.notify_all();
        if (!item.data)
            item.data = CmMediaDataFactory().CreateSingleMediaData(item.packet.bytes.data(), item.packet.bytes.size(),
                                                                   {}, PropertiesAt(item.packet.time));
        data = item.data.release();
        return data != nullptr ? StatusSuccess : StatusNone;
    }
};

// Plays the records back. The public moves pass Move a function that finds the target, because
// records and mPosition may be read only under the lock that Move takes.
class CmPlaybackPart : public virtual CmSource, public ImPlaybackSourceToolkit {
public:
    std::uint32_t MoveFirst() override {
        return Move([&] { return Records().begin(); });
    }
    std::uint32_t MoveLast() override {
        return Move([&] { return Before(Records().end()); });
    }
    std::uint32_t MoveNext() override {
        return Move([&] { return mPosition ? Records().upper_bound(*mPosition) : Records().begin(); });
    }
    std::uint32_t MovePrevious() override {
        return Move([&] { return mPosition ? Before(Records().lower_bound(*mPosition)) : Records().end(); });
    }
    std::uint32_t MoveNextSequence() override {
        return Move([&] {
            // With a gap of 2000 and single packets at 0, 1000 and 5000, the search from 0 passes
            // over 1000 and stops at 5000.
            auto record = mPosition ? Records().upper_bound(*mPosition) : Records().begin();
            while (record != Records().end() && !BeginsSequence(record)) ++record;
            return record;
        });
    }
    std::uint32_t MovePreviousSequence() override {
        return Move([&] {
            // Finds the start of the current sequence, then the start of the sequence that holds
            // the record before it. With packets at 0, 1000 and 5000, the way from 5000 leads over
            // 1000 to 0.
            const auto current =
                mPosition ? FirstOfSequence(Before(Records().upper_bound(*mPosition))) : Records().end();
            return current == Records().end() ? current : FirstOfSequence(Before(current));
        });
    }
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override {
        return Move([&] { return Find(time, mode); });
    }

    std::uint32_t GetData(ImData*& data) override {
        data = nullptr;
        CmLock lock = Enter(SmCall::GetData);
        RequirePlayback("GetData");
        PlayFault(lock, SmCall::GetData);
        // The record may have been removed since the move. MoveNext can still go on from there, as
        // the position is a time and not an iterator.
        const auto record = mPosition ? Records().find(*mPosition) : Records().end();
        if (record == Records().end()) return StatusNone;
        if (mScript->damaged.contains(record->first)) std::rethrow_exception(UsualErrorOf(SmCall::GetData));

        std::vector<CmMediaDataFactory::ByteRange> packets;
        CmMediaDataFactory::SubProperties packetProperties;
        for (const SmClipPacket& packet : record->second) {
            packets.emplace_back(packet.bytes.data(), packet.bytes.size());
            packetProperties.push_back(PropertiesAt(packet.time));
        }
        auto properties = PropertiesAt(record->first);
        const auto addNeighbour = [&](CmRecord neighbour, const char* beginName, const char* endName) {
            if (neighbour == Records().end()) return;
            properties->SetProperty(beginName, new CmUTCTimeProperty(neighbour->first));
            properties->SetProperty(endName, new CmUTCTimeProperty(EndOf(neighbour)));
        };
        addNeighbour(Before(record), PropertyKeys::PreviousBeginTime, PropertyKeys::PreviousEndTime);
        addNeighbour(std::next(record), PropertyKeys::NextBeginTime, PropertyKeys::NextEndTime);
        data = CmMediaDataFactory()
                   .CreateMediaData(packets, {}, std::move(packetProperties), std::move(properties))
                   .release();
        return data != nullptr ? StatusSuccess : StatusNone;
    }

private:
    using CmRecord = std::map<std::int64_t, CmClip>::const_iterator;  // end() means no record.

    const std::map<std::int64_t, CmClip>& Records() const { return mScript->records; }
    // This is the time at which the last packet begins, not when it finishes.
    static std::int64_t EndOf(CmRecord record) { return record->second.back().time; }
    // Returns true if the record ends with an audio packet that has not finished at that time.
    static bool IsSounding(CmRecord record, std::int64_t time) {
        const SmClipPacket& last = record->second.back();
        const NmMediaProcessing::CmGenericAudioStreamDataPacket audio(last.bytes.data(), last.bytes.size());
        // An audio packet at 1000 that lasts 20 ms sounds at 1019 but no longer at 1020.
        return time < last.time + audio.GetDuration().GetMilliseconds();
    }
    // This also works for end(): it gives the last record, or end() again if there are no records.
    CmRecord Before(CmRecord record) const { return record == Records().begin() ? Records().end() : std::prev(record); }
    bool BeginsSequence(CmRecord record) const {
        // The first record is tested first, as it has no predecessor. A pause of exactly
        // sequenceGap does not begin a sequence.
        return record == Records().begin() || record->first - EndOf(std::prev(record)) > mScript->sequenceGap;
    }
    // The loop stops at the first record at the latest, since that begins a sequence, so the
    // decrement stays in range.
    CmRecord FirstOfSequence(CmRecord record) const {
        while (record != Records().end() && !BeginsSequence(record)) --record;
        return record;
    }

    // A record that spans the time counts as being at that time.
    CmRecord Find(std::int64_t time, MoveToMode mode) const {
        // With records from 0 to 1000 and from 3000 to 4000, time 500 gives nothing for
        // TimeBefore, the first record for TimeOrBefore and TimeOrAfter, and the second for
        // TimeAfter.
        const CmRecord after = Records().upper_bound(time), atOrBefore = Before(after);
        const bool spans = atOrBefore != Records().end() && EndOf(atOrBefore) >= time;
        switch (mode) {
            case MoveToMode::TimeBefore:
                return spans ? Before(atOrBefore) : atOrBefore;
            case MoveToMode::TimeOrBefore:
                return atOrBefore;
            case MoveToMode::TimeAfter:
                return after;
            case MoveToMode::TimeOrAfter:
                return spans || (atOrBefore != Records().end() && IsSounding(atOrBefore, time)) ? atOrBefore : after;
            case MoveToMode::Time:
                break;
        }
        if (atOrBefore == Records().end()) return after;
        // The nearer record wins, and the earlier one on a tie. Between an end at 1000 and a begin
        // at 3000, time 2000 goes back and 2001 goes forward.
        return after == Records().end() || time - EndOf(atOrBefore) <= after->first - time ? atOrBefore : after;
    }

    void RequirePlayback(const char* operation) const {
        RequireConnection();
        if (mLive) throw CmInvalidOperationError<ImInvalidOperationError::InLiveMode>(operation);
    }
    // A move that finds no record keeps the position.
    template <class Target>
    std::uint32_t Move(Target target) {
        CmLock lock = Enter(SmCall::Move);
        RequirePlayback("Move");
        PlayFault(lock, SmCall::Move);
        const CmRecord record = target();
        if (record == Records().end()) return StatusNone;
        mPosition = record->first;
        return StatusSuccess;
    }

    std::optional<std::int64_t> mPosition;  // The begin time of the current record.
};

// The most derived class must initialize the virtual base itself. Otherwise CmSource would be
// default constructed and mScript would be null.
template <class... Parts>
class CmSourceWith final : public Parts... {
public:
    explicit CmSourceWith(std::shared_ptr<SmState> script) : CmSource(std::move(script)) {}
};

std::unique_ptr<ImSourceToolkit> CreateToolkit(const std::shared_ptr<SmState>& script) {
    if (script->kind == SmSourceKind::Live) return std::make_unique<CmSourceWith<CmLivePart>>(script);
    if (script->kind == SmSourceKind::Playback) return std::make_unique<CmSourceWith<CmPlaybackPart>>(script);
    return std::make_unique<CmSourceWith<CmLivePart, CmPlaybackPart>>(script);
}

}  // namespace

CmSourceScript::CmSourceScript(SmSourceKind kind) : mState(std::make_shared<SmState>()) {
    SmRegistry& registry = GetRegistry();
    const CmLock lock(registry.mutex);
    mState->kind = kind;
    mState->id = ++registry.lastId;
    registry.scripts[mState->id] = mState;
}

// Toolkits share the state, so existing ones keep working. The description can no longer create
// new ones.
CmSourceScript::~CmSourceScript() {
    const CmLock lock(GetRegistry().mutex);
    GetRegistry().scripts.erase(mState->id);
}

std::unique_ptr<ImSourceToolkit> CmSourceScript::CreateSource() const { return CreateToolkit(mState); }

std::string CmSourceScript::GetDescription() const {
    return R"(<toolkit type="source"><provider>scripted</provider><config>)" + (IdTag + std::to_string(mState->id)) +
           "</script_id></config></toolkit>";
}

ImToolkit* CreateScriptedSource(const std::string& description) {
    // The description of an outer toolkit also contains the tag, but inside a second <toolkit> element.
    const std::size_t tag = description.find(IdTag);
    if (tag == std::string::npos || description.rfind("<toolkit", tag) != description.find("<toolkit")) return nullptr;
    // Stays locked while the constructor of the toolkit takes the mutex of the script. Code that
    // takes the two in the opposite order could deadlock.
    const CmLock lock(GetRegistry().mutex);
    const auto script = GetRegistry().scripts.find(std::stoi(description.substr(tag + std::strlen(IdTag))));
    return script != GetRegistry().scripts.end() ? CreateToolkit(script->second).release() : nullptr;
}

// Replaces a record with the same begin time. An empty clip throws std::out_of_range, so EndOf can
// rely on a last packet.
void CmSourceScript::AddRecord(const CmClip& packets) {
    mState->Locked([&] { mState->records[packets.at(0).time] = packets; });
}

void CmSourceScript::AddRecords(const CmClip& clip, int keyFramesPerRecord) {
    CmClip record;
    int keyFrames = 0;
    for (const SmClipPacket& packet : clip) {
        // With 2 key frames per record, the first two share a record and the third begins a new
        // one. Packets before the first key frame form their own record. The divisor must not be
        // 0.
        if (packet.keyFrame && keyFrames++ % keyFramesPerRecord == 0 && !record.empty())
            AddRecord(std::exchange(record, {}));
        record.push_back(packet);
    }
    if (!record.empty()) AddRecord(record);
}

// Cuts at key frames and when a piece is full, and adds a metadata record 1 ms after each piece.
// With 3 pictures per record, packets every 40 ms and key frames at 0 and 200, the first pieces
// are 0 to 80 and 120 to 160, with metadata at 81 and 161.
void CmSourceScript::AddPieces(const CmClip& clip, std::size_t picturesPerRecord) {
    CmClip record;
    const auto addRecord = [&] {
        if (record.empty()) return;
        AddRecord(record);
        AddRecord({MakeMetadataPacket("<between/>", record.back().time + 1)});
        record.clear();
    };
    for (const SmClipPacket& packet : clip) {
        if (packet.keyFrame || record.size() == picturesPerRecord) addRecord();
        record.push_back(packet);
    }
    addRecord();
}

void CmSourceScript::DamageRecord(std::int64_t beginTime) {
    mState->Locked([&] { mState->damaged.insert(beginTime); });
}

void CmSourceScript::RemoveRecord(std::int64_t beginTime) {
    mState->Locked([&] { mState->records.erase(beginTime); });
}

void CmSourceScript::SetSequenceGap(std::int64_t milliseconds) {
    mState->Locked([&] { mState->sequenceGap = milliseconds; });
}

void CmSourceScript::PushLive(const CmClip& clip) {
    for (const SmClipPacket& packet : clip) PushLive(packet);
}

void CmSourceScript::PushLive(const SmClipPacket& packet) {
    mState->Locked([&] { mState->live.push_back({packet, nullptr}); });
}

// The data is delivered as it is, without the properties of the script.
void CmSourceScript::PushLive(std::unique_ptr<ImData> data) {
    mState->Locked([&] { mState->live.push_back({{}, std::move(data)}); });
}
void CmSourceScript::ClearLive() {
    mState->Locked([&] { mState->live.clear(); });
}

void CmSourceScript::SetProperty(std::int64_t from, const std::string& name, const ImProperty& property) {
    // The script keeps a clone, so the argument may be a temporary, as in SetMask.
    mState->Locked([&] { mState->properties[name][from].reset(property.Clone()); });
}

void CmSourceScript::ClearProperty(std::int64_t from, const std::string& name) {
    // Stores null instead of erasing, because PropertiesAt would otherwise find the older value.
    // Connect still reports the name as provided.
    mState->Locked([&] { mState->properties[name][from].reset(); });
}

void CmSourceScript::SetMask(std::int64_t from, std::uint64_t id,
                             const NmMediaProcessing::CmPrivacyMaskGridDefinition& grid) {
    SetProperty(from, PropertyKeys::PrivacyMask, CmPrivacyMaskProperty(id, grid));
}

void CmSourceScript::Fail(SmCall call, SmWhen when, std::exception_ptr error) {
    mState->SetFault(call, std::make_shared<SmState::SmFault>(SmState::SmFault{when, std::nullopt, error}));
}

void CmSourceScript::Hang(SmCall call, SmWhen when) { Delay(call, -1, when); }

void CmSourceScript::Delay(SmCall call, std::int64_t milliseconds, SmWhen when) {
    mState->SetFault(call, std::make_shared<SmState::SmFault>(SmState::SmFault{when, milliseconds, nullptr}));
}

// This also frees blocked calls, since PlayFault sees a different pointer.
void CmSourceScript::Heal(SmCall call) { mState->SetFault(call, nullptr); }

void CmSourceScript::OnCall(std::function<void(SmCall)> hook) {
    mState->Locked([&] { mState->hook = std::move(hook); });
}

int CmSourceScript::CountCalls(SmCall call) const {
    return mState->Locked([&] { return mState->calls[call]; });
}

int CmSourceScript::CountToolkits() const {
    return mState->Locked([&] { return mState->toolkits; });
}

std::set<std::string> CmSourceScript::GetRequestedProperties() const {
    return mState->Locked([&] { return mState->requested; });
}

ConfigurationList CmSourceScript::GetConfigurationUpdates() const {
    return mState->Locked([&] { return mState->updates; });
}

// The count starts with the creation of the script, not with this call. Calls count on entry, so
// the last one may still be running when this returns.
void CmSourceScript::AwaitCalls(SmCall call, int count) const {
    mState->Await([&] { return mState->calls[call] >= count; });
}

void CmSourceScript::AwaitLiveQueueEmpty() const {
    mState->Await([&] { return mState->live.empty(); });
}

}  // namespace NmTesting
