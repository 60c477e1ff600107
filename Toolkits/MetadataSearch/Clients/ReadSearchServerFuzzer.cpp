// Feeds a server's bytes to a search client's session, whole and in single bytes. Both must give the same results.
#include <cstdint>
#include <cstdlib>

#include "Primitives/HTTP/StreamsForTests.h"
#include "Toolkits/MetadataSearch/Clients/RemoteSearchSession.h"
#include "Toolkits/MetadataSearch/Results/QueryError.h"

using namespace NmToolkit;

namespace {

// Plays a fixed byte string as the server's side of the connection. Requests are discarded, so the
// answers do not depend on what the session sends.
class CmRecordedServer : public ImClientConnection {
public:
    CmRecordedServer(const std::string& bytes, std::size_t longestPiece) : mInput(bytes, longestPiece) {}

    std::size_t Read(void* buffer, std::size_t count, std::uint32_t) override { return mInput.Read(buffer, count); }
    void Send(std::string_view) override {
        if (mIsShutDown) NM_THROW(NmError::CmError, "The connection is shut down.");
    }
    void SetDeadline(const NmThread::CmDeadline&) override {}
    void Shutdown() override { mIsShutDown = true; }

private:
    NmHTTP::CmTextInput mInput;
    // Atomic, because the session's receive thread can shut the connection down while the other
    // thread sends.
    std::atomic<bool> mIsShutDown{false};
};

// Writes what a host would see as text. Items that begin at 5 and 7 followed by the end mark give
// "5 7 end ". If the session throws, the text collected so far is the outcome.
std::string Search(const std::string& bytes, std::size_t longestPiece) {
    std::string outcome;
    try {
        CmRemoteSearchSession session(std::make_unique<CmRecordedServer>(bytes, longestPiece),
                                      {"d", true, {{"p", "<a/>"}}}, {});
        session.UpdateConfiguration("key", "value");
        // Repeated searches on one session show whether each leaves the parser at the same
        // position for both piece sizes.
        for (int search = 0; search < 3; ++search) {
            const auto queue = std::make_shared<CmDataQueue>(4);
            session.Start(0, 99, 99, queue);
            std::unique_ptr<ImData> item;
            while (queue->Take(item, NmThread::CmDeadline::Never()) == CmDataQueue::SmOutcome::Taken && item)
                outcome += GetQueryErrorText(*item) ? "error " : std::to_string(item->GetBeginTimeStamp()) + ' ';
            outcome += "end ";
        }
    } catch (const NmError::CmError&) {
    }
    return outcome;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string bytes(data, data + size);
    if (Search(bytes, SIZE_MAX) != Search(bytes, 1)) std::abort();
    return 0;
}
