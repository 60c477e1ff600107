// A server whose banks are broken, each in another way. It starts, records into the others, and says what is wrong with
// each, also to a client that connects later.
#include <gmock/gmock.h>

#include <cerrno>
#include <filesystem>
#include <regex>

#include "Database/Server/Server.h"
#include "Database/Server/SocketClientForTests.h"
#include "Testing/FaultyFiles.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/Text.h"

namespace NmDatabase {
namespace {

namespace fs = std::filesystem;
using namespace NmTesting;
using testing::HasSubstr;

// Refuses changes below some folders.
struct SmBrokenDisks : CmForwardingFiles {
    int Open(int folder, const char* path, int flags, mode_t mode) override {
        // Opening for reading alone sets none of these flags, so a broken bank can still be read.
        const bool changes = (flags & (O_CREAT | O_TRUNC | O_WRONLY | O_RDWR)) != 0;
        return changes && IsBroken(path) ? -1 : mNext.Open(folder, path, flags, mode);
    }
    int MakeFolder(int folder, const char* name) override {
        return IsBroken(name) ? -1 : mNext.MakeFolder(folder, name);
    }
    // Sets errno on a match, so that the callers can return -1 just as the system call would. The
    // name may stand anywhere after a slash: "dead" also covers "/x/dead/config.xml".
    bool IsBroken(const std::string& path) const {
        for (const auto& [name, reason] : reasons)
            if (path.find("/" + name) != path.npos) return errno = reason, true;
        return false;
    }
    // Empty during the first start, so that the banks can be created intact before their disks
    // break.
    std::map<std::string, int> reasons;
};

class BrokenBanks : public testing::Test {
protected:
    void Start(CmServer& server, const std::vector<std::string>& banks) {
        std::string paths;
        // The division binds more tightly than the plus, so the folder and the bank are joined to
        // a path first.
        for (const std::string& bank : banks) paths += "<bank><path>" + folder / bank + "</path></bank>";
        // Port 0 lets the system choose a free one, which GetPort then tells. Two servers can
        // therefore run side by side.
        server.Start("<database_server><logging><path>" + folder / "log" +
                         "</path><prefix>Db</prefix></logging><banks>" + paths +
                         "</banks><socket_communication><port_number>0</port_number></socket_communication>"
                         "</database_server>",
                     SmMaintenance::With);
    }
    // Goes through a socket, as a real client does, so it also shows that the server accepts
    // connections despite its broken banks.
    void Record(CmServer& server, const std::string& camera, const std::string& bank) {
        CmTestSocketClient client(server.GetPort());
        const SmOpenColumn writer = client.OpenMedia(SmCursorKind::RecordingWrite, camera, folder / bank);
        client.Ask(SmRequestId::AddRecords, AddRequest(writer, MakeGroup(0, 3, 100)));
    }
    // Returns what a client hears that connects now.
    std::map<std::string, std::string> GetProblems(CmServer& server) {
        const CmDirectConnection session = server.Connect();
        session->StartListeningForEvents(1000, {3004, 3012});
        std::map<std::string, std::string> problems;
        // A timeout of 0 takes only what is already waiting. Several messages about one bank are
        // joined under its path relative to the folder, such as "file/bank".
        for (CmDatabaseEvent event; (event = session->GetEvent(0)).GetId() != SmEventId::NoEventPending;)
            problems[fs::relative(event.GetBankDirectory().GetPath(), folder.GetPath())] += event.GetMessage();
        // The status list has to agree with the events: a bank has an error exactly if an event
        // spoke of it.
        for (const SmBankStatus& bank : session->ListBankStatus())
            EXPECT_EQ(bank.hasError, problems.contains(fs::relative(bank.directory.GetPath(), folder.GetPath())));
        server.Disconnect(session);
        return problems;
    }

    const CmTemporaryFolder folder;
    SmBrokenDisks disks;
};

TEST_F(BrokenBanks, KeepNeitherTheServerNorTheOthersFromRecording) {
    // Pairs each bank with a part of the message that its defect must cause. The test creates
    // sound banks, stops the server, damages them one by one and starts it again.
    const struct {
        std::string bank;
        const char* reason;
    } cases[] = {
        {"locked", "Unable to decrypt the bank passwords with the given master password"},
        {"file/bank", "Error ensuring that the parent directory"},
        {"forbidden", "Permission denied"},
        {"odd-id", "Invalid alternate id 'odd id'"},
        {"same-camera", "The table 'Gate' already exist!"},
        {"dead", "Input/output error"},
        {"read-only", "is read-only!"},
        {"theirs", "is in use by process"},
        {"good/inner", "overlaps bank"},
        {"damaged", "config.xml"},
    };
    CmServer server, other;
    std::vector<std::string> banks{"good", "last"};
    // Names with a slash are left out of the first run. "file" has to become a plain file, and
    // "good/inner" would already overlap with "good".
    for (const auto& each : cases)
        if (each.bank.find('/') == std::string::npos) banks.push_back(each.bank);
    Start(server, banks);
    // Puts a table "Gate" into this bank now, so that it clashes later with the "Gate" recorded
    // into "good".
    Record(server, "Gate", "same-camera");
    server.Connect()->SetMasterPasswordOfBank(folder / "locked", "written down");
    server.Stop();

    // Without the password file the server cannot open the bank by itself at the next start. The
    // result of the search is used unchecked, so such a file has to exist.
    fs::remove(*std::ranges::find_if(fs::directory_iterator(folder / "locked"), fs::directory_iterator(),
                                     [](const auto& e) { return e.path().string().ends_with("_password.txt"); }));
    // A plain file where the parent folder of "file/bank" would have to be.
    WriteText(folder / "file", "in the way");
    const std::string config = ReadText(folder / "odd-id/config.xml");
    WriteText(folder / "odd-id/config.xml", std::regex_replace(config, std::regex("id=\"[^\"]*\""), "id=\"odd id\""));
    // Overwrites each file directly in the folder, not only config.xml, so that none of them can
    // replace it.
    for (const auto& file : fs::directory_iterator(folder / "damaged"))
        if (file.is_regular_file()) WriteText(file.path(), "<bank");
    // Has to start before the main server, so that this bank is already in use. It keeps running
    // until the end of the test.
    Start(other, {"theirs"});
    disks.reasons = {{"forbidden", EACCES}, {"dead", EIO}, {"read-only", EROFS}};

    // "good" comes first and "last" after the broken banks, which shows that a failure stops
    // neither the banks before it nor those after it. "same-camera" is kept back for a client to
    // add.
    banks = {"good"};
    for (const auto& each : cases)
        if (each.bank != "same-camera") banks.push_back(each.bank);
    banks.push_back("last");
    Start(server, banks);
    Record(server, "Gate", "good");
    Record(server, "Yard", "last");
    {
        // The server's document may name a bank with the same cameras, but a client may not add one.
        const CmDirectConnection session = server.Connect();
        session->StartListeningForEvents(1000, {3004});
        session->AddBank({.path = folder / "same-camera", .alternateId = {}, .password = {}, .openInBackground = true});
        // The bank opens in the background, so AddBank cannot report the clash itself. Other
        // events are skipped until one names the bank.
        while (session->GetEvent(60'000).GetMessage().find("same-camera") == std::string::npos) {
        }
        server.Disconnect(session);
    }
    const std::map<std::string, std::string> problems = GetProblems(server);
    // One entry for each case and no more, so "good" and "last" are without problems.
    EXPECT_EQ(problems.size(), std::size(cases));
    for (const auto& each : cases) {
        SCOPED_TRACE(each.bank);
        // Ends the test here if the bank is missing, because at() would throw in the next line.
        ASSERT_TRUE(problems.contains(each.bank));
        EXPECT_THAT(problems.at(each.bank), HasSubstr(each.reason));
    }

    // The administrator knows the password, and says it once.
    server.Connect()->AddBank({.path = folder / "locked", .alternateId = {}, .password = "written down"});
    EXPECT_FALSE(GetProblems(server).contains("locked"));
    server.Stop();
    // The document contains no password, so "locked" opens only if the server kept the one that
    // was given above.
    Start(server, {"good", "locked"});
    EXPECT_TRUE(GetProblems(server).empty());
    server.Stop();
    other.Stop();
}

}  // namespace
}  // namespace NmDatabase
