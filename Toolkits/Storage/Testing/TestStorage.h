// A running storage server, a recorder and a player for the tests of the storage toolkits. Link
// toolkit::StorageTesting, which also defines CreateInstance for these toolkits, the dictionary, the fork, the
// recorder, the renderer, the processing chain and the scripted source.
//
//     CmTestServer server;
//     CmTestRecording(server, "gate").Add(MakePictures(0, 10), 5);
//     EXPECT_EQ(CmTestPlayer(server.DescribeSource("<name>gate</name>")).PlayAll(), MakePictures(0, 10));
#pragma once

#include <Ostrakit/PropertyKeys.h>
#include <Ostrakit/WorkToolkits.h>

#include <memory>
#include <optional>
#include <ostream>
#include <set>
#include <string>
#include <vector>

#include "Testing/ClipTimes.h"
#include "Testing/Clips.h"
#include "Testing/DataItems.h"
#include "Testing/TemporaryFolder.h"
#include "Testing/Text.h"
#include "Toolkits/Storage/Server/StorageConnection.h"

namespace NmTesting {

inline bool operator==(const SmClipPacket& a, const SmClipPacket& b) { return a.time == b.time && a.bytes == b.bytes; }
inline void PrintTo(const SmClipPacket& packet, std::ostream* out) { *out << packet.time - ClipBeginTime; }

// Makes the pictures from `first` up to `end`. They cannot be decoded. Every fifth is a key frame.
CmClip MakePictures(int first, int end, std::size_t size = 64);
CmClip Join(CmClip first, const CmClip& second);

// Creates a toolkit as a host does, and throws std::bad_cast if it lacks the interface.
std::unique_ptr<NmToolkit::ImToolkit> CreateToolkit(const std::string& description);
template <class Interface>
std::unique_ptr<Interface> Create(const std::string& description) {
    std::unique_ptr<NmToolkit::ImToolkit> toolkit = CreateToolkit(description);
    Interface& result = dynamic_cast<Interface&>(*toolkit);
    toolkit.release();
    return std::unique_ptr<Interface>(&result);
}

// Describes a source with a server of its own. `bank` is the rest of the <bank> element.
std::string DescribeBankSource(const std::string& path, const std::string& table, const std::string& bank = {});

// A server toolkit with one bank, registered in the dictionary as "db".
class CmTestServer {
public:
    // Port 0 stands for no port.
    explicit CmTestServer(std::uint16_t port = 0);
    ~CmTestServer();
    // The sources of the server must be gone. With a copy of the bank, the server finds that in its place, as after a
    // kill at the moment of the copy.
    void Restart(const std::string& copy = {});

    std::string GetBank() const { return mFolder / "bank"; }
    NmDatabase::CmServer* GetServer() const;
    // `table` is the content of the <table> element.
    std::string DescribeSource(const std::string& table, const std::string& attributes = {}) const;

private:
    void Start();

    const std::uint16_t mPort;
    CmTemporaryFolder mFolder;
    std::unique_ptr<NmToolkit::ImDictionaryToolkit> mDictionary;
};

// Records into a table as a recorder does. The table is closed when the object is destroyed.
class CmTestRecording {
public:
    enum SmOptions { Plain, Signed };

    CmTestRecording(const CmTestServer& server, const std::string& table, SmOptions options = Plain);

    // Makes one record of each `length` packets. A length of 0 makes records without sub-records.
    CmTestRecording& Add(const CmClip& packets, std::size_t length = 5);
    CmTestRecording& AddMotion(std::int64_t begin, std::int64_t end);
    CmTestRecording& AddRecord(const char* column, std::int64_t time, std::span<const std::uint8_t> payload,
                               bool state = false);

    NmToolkit::CmStorageConnection connection;

private:
    void Write(const char* column, NmDatabase::CmRecord record, bool state = false);

    NmDatabase::CmClientTableWriteCursor* mCursor;
};

// A connected playback source.
class CmTestPlayer {
public:
    explicit CmTestPlayer(const std::string& description, const std::set<std::string>& requested = {});

    NmToolkit::ImPlaybackSourceToolkit* operator->() { return source.get(); }
    std::unique_ptr<NmToolkit::ImData> Get();
    // Returns the number of the picture with which the current record begins, or -1 if the move has found nothing.
    std::int64_t At(std::uint32_t moveStatus);
    std::vector<std::unique_ptr<NmToolkit::ImData>> Walk();
    CmClip PlayAll();
    // Returns the numbers of the pictures that have "Has_Motion" set.
    std::vector<int> FindMotion();

    std::unique_ptr<NmToolkit::ImPlaybackSourceToolkit> source;
    std::set<std::string> provided;
};

// Plays a source with the given "column" attribute, and returns its periods as picture numbers, such as "0-9 20-29".
std::string ListPeriods(const std::string& description, const std::string& column);

}  // namespace NmTesting
