/*
 * Fetches media over HTTP on a borrowed socket channel, either one response at a time or as a
 * pushed stream. PullData sends a request and parses the answer on the caller's thread. StartPush
 * sends its request there too, then gives the open answer to a receiver thread, which parses
 * responses and hands them to the handler until the body ends, a read fails or StopPush is called.
 * Socket and parser are shared without a lock, so a pull must not overlap a running push.
 */
#include <atomic>
#include <optional>

#include "Primitives/Thread/Thread.h"
#include "Toolkits/MobileServerClient/Channels.h"
#include "Toolkits/MobileServerClient/Exchange.h"
#include "Toolkits/MobileServerProtocol/MediaResponseParser.h"
#include "Toolkits/MobileServerProtocol/ProtocolFormat.h"

namespace NmMobileServerCommunication {
namespace {

using NmThread::CmDeadline;
using NmTimeStamp::CmTimeSpan;
using Error = CmMobileServerChannelError;

// Reads a pushed body until it fails or the object is destroyed. Meanwhile it is the only user of the socket channel
// and the parser.
class CmMediaResponseReceiverThread final : private NmThread::CmThread {
public:
    CmMediaResponseReceiverThread(ImBaseCommunicationChannel& socket, CmTimeSpan idle,
                                  std::unique_ptr<CmHTTPAnswer> answer, CmStatefulMediaResponseParser& parser,
                                  ImResponseHandler& handler)
        : mSocket(socket), mIdle(idle), mAnswer(std::move(answer)), mParser(parser), mHandler(handler) {}
    ~CmMediaResponseReceiverThread() override {
        // Set before the cancellation, so that the read failure it causes is not reported to the
        // handler as a closed channel.
        mIsStopping = true;
        mSocket.Cancel();
        // The thread uses the members of this object, so it has to end before they are destroyed.
        // A handler call in progress is waited for.
        Join();
    }
    void Start() { Run(nullptr); }

private:
    bool ThreadFunction(void*) override {
        SetThreadName("mobile media");
        std::exception_ptr cause;
        try {
            while (AwaitResponse()) mHandler.HandleResponse(mParser.ParseMediaResponse(*mAnswer));
            // A regular end of the body is turned into an error too, so HandleChannelClosed gets a
            // cause in either case.
            NM_THROW(NmError::CmError, "The server has ended the stream!");
        } catch (const std::exception&) {
            cause = std::current_exception();
        }
        // Closed before the handler is told, so the handler finds the socket no longer in use by
        // this stream.
        mSocket.CloseConnection();
        if (!mIsStopping) mHandler.HandleChannelClosed(std::move(cause));
        return true;
    }

    // A camera may be silent for any time, but only between two responses. Returns false at the end of the body.
    bool AwaitResponse() {
        // Lifts the limits that the request or the previous response has left on the socket. With
        // them, a quiet camera would look like a failure.
        mSocket.SetReadLimits(CmDeadline::Never(), NoTimeout);
        if (mAnswer->GetAvailable() == 0) return false;
        mSocket.Wait();
        // From here a response is under way, so a pause longer than mIdle counts as a failure. Its
        // total time stays unlimited.
        mSocket.SetReadLimits(CmDeadline::Never(), mIdle);
        return true;
    }

    ImBaseCommunicationChannel& mSocket;
    const CmTimeSpan mIdle;
    const std::unique_ptr<CmHTTPAnswer> mAnswer;
    CmStatefulMediaResponseParser& mParser;
    ImResponseHandler& mHandler;
    // Written by the destroying thread while the receiver thread may be reading it, hence atomic.
    std::atomic<bool> mIsStopping{false};
};

class CmMediaChannel final : public ImMediaChannel {
public:
    CmMediaChannel(ImBaseCommunicationChannel& socket, CmTimeSpan idle) : mSocket(socket), mIdle(idle) {}

    void SetRequestUri(const std::string& uri) override {
        // An empty URI keeps the current one, which is DefaultMediaUri at first.
        if (!uri.empty()) mUri = uri;
    }
    void SetVideoId(const std::string& videoId) override { mVideoId = videoId; }

    void StartPush(ImResponseHandler& handler, const CmDeadline& deadline) override {
        // The old receiver must be gone before the new request, since both would use the same
        // socket and parser.
        StopPush();
        RunOrClose(mSocket, NM_LOCATION, "Unable to start push mode on channel!", Error::StartPush, [&] {
            // Request runs before the thread exists, so its failures reach the caller as a
            // StartPush error. Later ones go to the handler.
            mReceiver.emplace(mSocket, mIdle, Request(SmAnswerKind::Push, deadline), mParser, handler).Start();
        });
    }
    // Destroying the receiver cancels its read and joins it, so the handler gets no more calls
    // once this returns.
    void StopPush() override { mReceiver.reset(); }

    std::unique_ptr<CmMediaResponse> PullData(const CmDeadline& deadline) override {
        return RunOrClose(mSocket, NM_LOCATION, "Unable to pull data on channel!", Error::Pull, [&] {
            const auto answer = Request(SmAnswerKind::Pull, deadline);
            auto response = mParser.ParsePulledBody(*answer);
            // When the answer says that the connection ends with it, our side is closed as well,
            // so that the next request does not go out on a dead connection.
            if (answer->ClosesConnection()) mSocket.CloseConnection();
            return response;
        });
    }
    void PullDataAsync() override { NM_THROW(Error, "Method not implemented!", Error::Pull); }

private:
    std::unique_ptr<CmHTTPAnswer> Request(SmAnswerKind kind, const CmDeadline& deadline) {
        mSocket.SendRequest(ComposeRequest("GET", mUri + "/" + mVideoId, mSocket.GetRemoteAddress(), {}), deadline);
        // Set before the answer is created on this socket, so that reading it is bound by the
        // caller's deadline and not by limits from an earlier exchange.
        mSocket.SetReadLimits(deadline, mIdle);
        return std::make_unique<CmHTTPAnswer>(mSocket, kind);
    }

    ImBaseCommunicationChannel& mSocket;
    const CmTimeSpan mIdle;
    std::string mUri = DefaultMediaUri, mVideoId;
    CmStatefulMediaResponseParser mParser;
    std::optional<CmMediaResponseReceiverThread> mReceiver;  // Declared last, so that it stops first.
};

}  // namespace

std::unique_ptr<ImMediaChannel> CmChannelFactory::CreateMediaChannel(ImBaseCommunicationChannel& socket,
                                                                     CmTimeSpan idle) {
    return std::make_unique<CmMediaChannel>(socket, idle);
}

}  // namespace NmMobileServerCommunication
