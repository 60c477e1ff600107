// The input is everything that an authenticated client sends to a real server with the bank "a". Paths are moved into a
// temporary folder first. Every request must get a well-formed answer or end the conversation, nothing may appear
// outside that folder, and the server must stop afterwards.
#include <cstdlib>
#include <filesystem>

#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "Database/SocketServer/SecureRequestHandler.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/TemporaryFolder.h"

using namespace NmDatabase;
using Id = SmRequestId;

namespace {

// Takes the place of both the client and the event sink of the handler. Events and log lines are
// dropped, and there is no description of a connection to show.
class CmNobody : public ImPeer, public ImEventSink {
    const SmConnectionDescription* Describe() override { return nullptr; }
    bool HasLeft() override { return true; }
    void PostEvent(const CmDatabaseEvent&) override {}
    CmLastingProblems& GetProblems() override { return mProblems; }
    void LogInfo(const std::string&) override {}
    void LogError(const std::string&) override {}
    void LogFatal(const std::string&) override {}

    CmLastingProblems mProblems;
};

class CmConfiner {
public:
    explicit CmConfiner(std::string root) : mRoot(std::move(root)) {}

    // If the next request has a path, consumes it and returns it with the path changed. Otherwise returns nothing.
    // Request 10 is left alone, because its paths only select banks that have been added.
    std::string TakeRequestWithPath(CmStringInput& input) const {
        // Reads the header from a copy, so the input still stands at the start of the request when
        // its kind has been found.
        CmStringInput ahead = input;
        switch (Id{CmPacketReader(ahead, SmPacketKind::Request).ReadHeader()}) {
            case Id::AddBank:
                return Take(input, &SmAddBankRequest::path);
            case Id::RemoveBank:
                return Take(input, &SmRemoveBankRequest::bank);
            case Id::ListTableNames:
                return Take(input, &SmListTableNamesRequest::bank);
            case Id::OpenTable:
                return Take(input, &SmOpenTableRequest::bank);
            case Id::VerifyDirectoryAsBank:
                return Take(input, &SmVerifyDirectoryAsBankRequest::directory);
            case Id::VerifyDirectoryAsNewBank:
                return Take(input, &SmVerifyDirectoryAsNewBankRequest::directory);
            case Id::VerifyDirectoryExistence:
                return Take(input, &SmVerifyDirectoryExistenceRequest::directory);
            case Id::SetMasterPasswordOfBank:
                return Take(input, &SmSetMasterPasswordOfBankRequest::bank);
            case Id::MoveTableToOtherBank:
                return Take(input, &SmMoveTableToOtherBankRequest::targetBank);
            case Id::MoveAllTablesToOtherBank:
                // The only request here with two paths. Both must be moved, or one would still
                // lead out of the folder.
                return Take(input, &SmMoveAllTablesToOtherBankRequest::sourceBank,
                            &SmMoveAllTablesToOtherBankRequest::targetBank);
            case Id::GetDiskUsageOfBank:
            case Id::TriggerArchivingOfBank:
                return Take(input, &SmByteArrayRequest::bytes);
            case Id::ListDirectories:
            case Id::MakeDirectory:
            case Id::HasTables:
            case Id::BankHasData:
            case Id::IsBankMasterPasswordValid:
            case Id::GetEvent:  // Its timeout becomes 0 that way.
                return Take(input, &SmInfoRequest::text);
            default:
                // Nothing has been consumed, so the handler can read the request from the original
                // input.
                return {};
        }
    }

private:
    // Takes pointers to the members that hold paths. The first one determines the request type,
    // and the others must point into the same type.
    template <class Request, class... Others>
    std::string Take(CmStringInput& input, std::string Request::*first, Others... others) const {
        CmPacketReader reader(input, SmPacketKind::Request);
        // Reads from the real input this time, which consumes the request. A malformed body throws
        // and thereby ends the conversation.
        const Id id{reader.ReadHeader()};
        Request request;
        ReadBody(reader, request);
        for (std::string Request::*const member : {first, others...}) {
            std::string& path = request.*member;
            // Without dots no ".." can climb out: "../x" becomes root + "/__/x". An absolute path
            // stays below the root too, because the root is put before it. A plain "a" leads to
            // the bank that the server has opened.
            std::replace(path.begin(), path.end(), '.', '_');
            path = mRoot + "/" + path;
        }
        // Encoded anew because the path has changed its length.
        return Encode(id, request);
    }

    const std::string mRoot;
};

// Handles one request per round, each with a fresh output. The loop has no condition: it ends when
// reading or processing throws, which also happens at the end of the input.
void Converse(CmSecureRequestHandler& handler, const CmConfiner& confiner, CmStringInput& input) {
    // A request for the same record many times over is legitimate, but too large to keep.
    struct SmBoundedOutput : CmStringOutput {
        std::size_t Write(const void* data, std::size_t count, std::uint32_t mode) override {
            // The size is checked before writing, so the last accepted piece may exceed the limit.
            // After that, 0 tells the writer that nothing was taken.
            return bytes.size() > MaxChunkSize ? 0 : CmStringOutput::Write(data, count, mode);
        }
    };
    for (;;) {
        SmBoundedOutput output;
        try {
            const std::string confined = confiner.TakeRequestWithPath(input);
            CmStringInput confinedInput(confined);
            // An empty string means that the request has no path to change and is still in the
            // input.
            handler.Process(confined.empty() ? input : confinedInput, output);
        } catch (const std::exception&) {
            return;
        }
        CmStringInput answer(output.bytes);
        // Stands outside the try block, so an exception about a malformed answer leaves the fuzz
        // target and counts as a finding. Bytes left after the response do so as well.
        ReadResponse(answer);
        if (!answer.rest.empty()) std::abort();
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const NmTesting::CmSkippedSyncs skippedSyncs;
    // Waits inside the server pass at once, which keeps each input fast.
    const NmTesting::CmManualClock clock(NmTesting::SmSleeps::AdvanceTheClock);
    const NmTesting::CmTemporaryFolder folder;
    // Two levels deep, so that a path escaping by one or two steps lands in a folder that is
    // checked at the end.
    const std::string root = folder / "outer/root";
    std::filesystem::create_directories(root);
    CmServer server;
    // A ready certificate spares the server from generating one for each input.
    server.Start("<database_server>" + NmTesting::ReadText(SAMPLE_CERTIFICATE) + "<banks><bank><path>" + root +
                     "/a</path></bank></banks></database_server>",
                 SmMaintenance::With);
    {
        CmNobody nobody;
        const SmLogins logins{SmAuthenticationMethod::Anonymous};
        // The handler is destroyed before "nobody" and "logins", which were declared earlier, and
        // the block ends before the server stops.
        CmSecureRequestHandler handler(server.Connect()->Clone(), logins, nobody, nobody);
        // Puts the login before the fuzzed bytes, so that they are not spent on getting past it.
        const std::string bytes =
            Encode(Id::Authenticate, SmInfoRequest{1}) + std::string(reinterpret_cast<const char*>(data), size);
        CmStringInput input(bytes);
        Converse(handler, CmConfiner(root), input);
    }
    // Stopping is part of the test: a hang or crash here is a finding too.
    server.Stop();
    // The outer folder may contain only "outer", and that only "root". A second entry in either
    // was created outside the root. Checking after the stop includes what the server writes while
    // it shuts down.
    for (const std::string& each : {folder.GetPath(), folder / "outer"})
        if (std::distance(std::filesystem::directory_iterator(each), {}) > 1) std::abort();
    return 0;
}
