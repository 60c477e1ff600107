// The video of one camera. A stream belongs to a session but has a connection of its own, which it opens when it
// starts. It is either idle, or pushing live video to a handler, or in playback, where each move is followed by
// GetData.
//
// Threads: one at a time; the connection's Cancel ends a call from another thread. Failures: CmMobileServerStreamError.
// Close, StopLive and StopPlayback do not fail, and do not wait for the server.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "Primitives/TimeStamp/TimeSlice.h"
#include "Toolkits/MobileServerClient/ClientSettings.h"

namespace NmMobileServerCommunication {

enum class SmStreamStatus : std::uint32_t {
    Ready = 0,
    MovedToPort = 1,  // The stream runs, on another port of the same host.
    Redirected = 2,   // The stream has not started. The caller must log in to another server and ask there.
};

struct SmStreamRequestResult {
    SmStreamStatus Status = SmStreamStatus::Ready;
    std::string RedirectingHost;  // The name by which the other server knows this one.
    std::string Host;             // The destination, unless the status is Ready.
    std::uint16_t Port = 0;
};

enum class SmSeekKind : std::uint32_t { Time = 0, TimeBefore = 1, TimeOrBefore = 2, TimeAfter = 3, TimeOrAfter = 4 };
enum class SmBlocking { No, Yes };  // Only blocking moves are implemented.

class ImClientStream {
public:
    virtual ~ImClientStream() = default;
    // Sends nothing.
    virtual void Open(const std::string& connectionId, const std::string& cameraId) = 0;
    virtual void Close() = 0;

    // The handler must live until StopLive or Close.
    virtual void StartLivePush(SmStreamRequestResult& result, ImResponseHandler& handler) = 0;
    virtual void StopLive() = 0;
    virtual void StartPlayback(SmStreamRequestResult& result) = 0;
    virtual void StopPlayback() = 0;

    virtual void MoveFirst(SmBlocking blocking) = 0;
    virtual void MoveLast(SmBlocking blocking) = 0;
    virtual void MoveNext(SmBlocking blocking) = 0;
    virtual void MovePrevious(SmBlocking blocking) = 0;
    virtual void MoveNextSequence(SmBlocking blocking) = 0;
    virtual void MovePrevSequence(SmBlocking blocking) = 0;
    virtual void MoveTo(const NmTimeStamp::CmTimeStamp& time, SmSeekKind kind, SmBlocking blocking) = 0;
    // Fetches the record at the server's cursor. Where there is none, the response has no payload.
    virtual std::unique_ptr<CmMediaResponse> GetData() = 0;

    // These apply from the next start on. An empty URI selects the default.
    virtual void SetCommunicationRequestUri(const std::string& uri) = 0;
    virtual void SetMediaRequestUri(const std::string& uri) = 0;
};

// Video in the camera's own coding. The options apply to every later StartPlayback.
class ImClientNativeStream : public ImClientStream {
public:
    virtual void SetTimeRestriction(const NmTimeStamp::CmTimeSlice& slice) = 0;
    virtual void SetRequestPrevNextSyncTime(bool on) = 0;
    virtual void SetRequestMotionAndSequenceId(bool on) = 0;
    virtual void SetRequestSignatures(bool on) = 0;
};

class ImClientTranscodedStream : public ImClientStream {};

class CmStreamFactory {
public:
    static std::unique_ptr<ImClientNativeStream> CreateNativeStream(const SmServerAddress& server,
                                                                    const SmClientOptions& options);
    // Every method of this stream throws NmError::CmError.
    static std::unique_ptr<ImClientTranscodedStream> CreateTranscodedStream();
};

}  // namespace NmMobileServerCommunication
