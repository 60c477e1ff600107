// The scripted source: a source toolkit for the tests of everything that reads from one.
//
// A CmSourceScript holds what a camera has to offer (records, live data, properties) and how it misbehaves. The test
// keeps the script, and the code under test owns the toolkits made from it. Each toolkit has its own connection and
// position, and may outlive the script.
//
//     NmTesting::CmSourceScript camera;
//     camera.AddRecords(NmTesting::MakeVideoClip());
//     camera.SetMask(NmTesting::ClipBeginTime + 200, 7, grid);
//     camera.Hang(NmTesting::SmCall::Connect);
//     const auto source = camera.CreateSource();
//
// To nest it in another toolkit, put GetDescription() into that toolkit's XML, and define CreateInstance in the test
// program so that it tries CreateScriptedSource first.
//
// The toolkits behave like real sources. Every record is a vector, even if it has one packet, and carries the times of
// its neighbours. Calls out of order throw. A Break stays pending until a wait consumes it, but Connect,
// StartLiveStream and StopLiveStream discard it. Timeouts and delays follow the settable clock.
//
// Link toolkit::TestSource. The script is thread-safe and can be changed while its toolkits are in use.
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/Toolkit.h>

#include <climits>
#include <cstdint>
#include <exception>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "Testing/Clips.h"

namespace NmTesting {

// The calls that a script counts and can disturb. Connect includes ConnectSimple, Move is any of the
// moves, and Update includes UpdateConfiguration.
enum class SmCall { Connect, Disconnect, StartLiveStream, StopLiveStream, GetLiveData, Move, GetData, Update, Break };

// The interfaces that the toolkits implement.
enum class SmSourceKind { LiveAndPlayback, Live, Playback };

// Selects some of the coming calls: {.after = 3, .times = 1} is the fourth call from now.
struct SmWhen {
    int after = 0;
    int times = INT_MAX;
};

class CmSourceScript {
public:
    explicit CmSourceScript(SmSourceKind kind = SmSourceKind::LiveAndPlayback);
    ~CmSourceScript();
    CmSourceScript(const CmSourceScript&) = delete;
    CmSourceScript& operator=(const CmSourceScript&) = delete;

    std::unique_ptr<NmToolkit::ImSourceToolkit> CreateSource() const;
    // Returns a <toolkit> element from which CreateScriptedSource makes a toolkit of this script.
    std::string GetDescription() const;

    // Adds one record. Its packets must have rising times. Records may be added in any order but must not overlap.
    void AddRecord(const CmClip& packets);
    // Cuts a clip into records of that many key frames each: one group of pictures, or that many audio packets.
    void AddRecords(const CmClip& clip, int keyFramesPerRecord = 1);
    // Cuts a video clip into records of at most that many pictures, with metadata between them. All but the first
    // record of a group of pictures continue it.
    void AddPieces(const CmClip& clip, std::size_t picturesPerRecord);
    void RemoveRecord(std::int64_t beginTime);
    // Moves still find the record, but GetData throws ImStreamError::Read there.
    void DamageRecord(std::int64_t beginTime);
    // Records that are further apart than this belong to different sequences. The default is 2000.
    void SetSequenceGap(std::int64_t milliseconds);

    // Queues live data. Each item is delivered once, without pacing, to whichever toolkit asks next. The queue survives
    // stops and reconnections. The last overload queues any object as it is, such as an event or a live status.
    void PushLive(const CmClip& clip);
    void PushLive(const SmClipPacket& packet);
    void PushLive(std::unique_ptr<NmToolkit::ImData> data);
    void ClearLive();

    // Attaches a property to all packets from that time on, until the next change of the same name. A record also has
    // the properties of its first packet. Connect reports the name as provided if it is requested.
    void SetProperty(std::int64_t from, const std::string& name, const NmToolkit::ImProperty& property);
    void ClearProperty(std::int64_t from, const std::string& name);
    void SetMask(std::int64_t from, std::uint64_t id, const NmMediaProcessing::CmPrivacyMaskGridDefinition& grid);
    void ClearMask(std::int64_t from) { ClearProperty(from, NmToolkit::PropertyKeys::PrivacyMask); }

    // Each of these replaces the earlier fault of that call. They have no effect on Break.
    // Fail throws the given exception, or else the toolkit error that a real source would throw.
    void Fail(SmCall call, SmWhen when = {}, std::exception_ptr error = nullptr);
    // The call blocks until Break, Heal or another fault. Connect and GetLiveData still honour their timeouts.
    void Hang(SmCall call, SmWhen when = {});
    void Delay(SmCall call, std::int64_t milliseconds, SmWhen when = {});
    void Heal(SmCall call);
    // The hook runs at the start of every call, on the caller's thread and without a lock. It may use the script.
    void OnCall(std::function<void(SmCall)> hook);

    // The counts cover all toolkits of the script. A call counts when it begins; from then on no Break is lost.
    int CountCalls(SmCall call) const;
    int CountToolkits() const;                             // Those that exist now.
    std::set<std::string> GetRequestedProperties() const;  // What the latest Connect asked for.
    NmToolkit::ConfigurationList GetConfigurationUpdates() const;
    // An update to this value throws, and the rest of its list is not applied.
    static constexpr char RefusedValue[] = "refused";
    // These throw std::runtime_error after a minute of real time.
    void AwaitCalls(SmCall call, int count) const;
    void AwaitLiveQueueEmpty() const;

    struct SmState;

private:
    const std::shared_ptr<SmState> mState;
};

// Returns a new toolkit if the description is that of an existing script, and null otherwise. The caller owns it.
NmToolkit::ImToolkit* CreateScriptedSource(const std::string& description);

}  // namespace NmTesting
