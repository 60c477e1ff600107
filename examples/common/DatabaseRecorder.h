// Records into the database through its TCP port, as doc/database-protocol.md describes. No toolkit does this, so every
// host that records needs a client like this one.
//
// Not thread-safe; use one connection for each thread. Failures: std::runtime_error with the server's description.
#pragma once

#include <Ostrakit/Ostrakit.h>
#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <deque>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

namespace NmExamples {

// Returns a port that is not in use at the moment.
std::uint16_t FindFreePort();

struct SmDatabaseEvent {
    std::uint32_t id = 0;        // See doc/database-events.md, also for the severity.
    std::uint32_t severity = 0;  // 1 is a warning, and 2 an error.
    std::int64_t time = 0;
    std::string message, bank, table;  // The last two may be empty.
};

// An authenticated connection to a server on this machine. If the server is silent for a minute, the call fails and the
// connection is lost. Each call renews a lost connection first, so a host need not do that. If it has called
// SetNoStickers or ListenForEvents, the new connection repeats that.
class CmDatabaseConnection {
public:
    static constexpr int AnySession = 0;

    // Without a token, the server must let everybody in; see "Logins" in doc/database-server.md. This fails if the
    // server does not run yet.
    explicit CmDatabaseConnection(std::uint16_t port, const std::string& token = {});
    CmDatabaseConnection(const CmDatabaseConnection&) = delete;
    CmDatabaseConnection& operator=(const CmDatabaseConnection&) = delete;

    // Tells the server that this client has no list of locked periods. After each start, the server archives and
    // deletes nothing until a client has said so or has sent its list. This unlocks nothing. Leave it out if another
    // client keeps such a list.
    void SetNoStickers();
    // Protects a period of a table from being deleted, also after a restart, until Unlock is called with the same
    // names. Each lock of a table needs a name of its own. The times are milliseconds since 1970. Both calls fail until
    // a client has called SetNoStickers.
    void Lock(const std::string& table, const std::string& name, std::int64_t begin, std::int64_t end);
    void Unlock(const std::string& table, const std::string& name);
    // The document is described in doc/database-documents.md.
    void ApplyConfiguration(const std::string& document);

    // From now on, the server keeps the latest events until ReadEvent takes them.
    void ListenForEvents();
    // Returns the next event, or nothing after the timeout in milliseconds, which must be less than a minute.
    std::optional<SmDatabaseEvent> ReadEvent(std::int64_t timeout);

    // Connects again if the connection was lost. Returns how many times it has connected. Another number means that the
    // server has closed all tables and cursors, and gives their identifiers to others.
    int Renew();
    // Sends a whole request and returns the number at the start of the response's block. If the request has
    // identifiers, pass what Renew returned before they were made. The call then fails if they are not valid any more.
    std::uint64_t Call(const std::string& request, int session = AnySession);
    // Sends a request for one record and returns its sub-records, or its payload if it has none.
    std::vector<std::string> GetRecord(const std::string& request);

private:
    struct SmSocket {
        SmSocket();
        ~SmSocket();
        const int descriptor;
    };
    friend std::uint16_t FindFreePort();

    std::uint64_t Exchange(const std::string& request);
    std::string Receive(std::size_t size);
    // Returns the number of bytes that were sent or received. A failure ends the connection, because the next call must
    // neither complete a request that was cut off nor read an answer that comes late.
    std::size_t CheckTransfer(ssize_t count, const char* action);

    const std::uint16_t mPort;
    const std::string mLogin;
    std::set<std::string> mRepeated;  // Requests that follow each login.
    std::optional<SmSocket> mSocket;
    bool mIsLoggedIn = false;
    int mCount = 0;
};

enum class SmSigning { Off, On };

// Writes one table, which is created in the bank if necessary. If it was moved to another bank, it is recorded there,
// as long as that can be written. The connection must outlive this object. Give each camera a table of its own: if two
// recorders write to one table, both lose pictures.
//
// A record of video holds consecutive pictures of one group of pictures. It begins with the group's key frame, or
// continues the record of video before it. doc/packets.md has the details, and the recorder toolkit delivers its
// vectors in that form.
class CmTableRecorder {
public:
    CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                    SmSigning signing);

    // Stores the packets as one record, and notes where their Has_Motion changes. If this throws, the record is lost,
    // unless the host passes it again. The next call opens everything anew that a restart of the server, a lost
    // connection or a full disk has closed, so a host only has to go on. Pictures whose key frame was lost are refused.
    //
    // Packets that have been stored before are skipped, because cameras repeat their current group after a
    // reconnection, also of a host that was restarted. The database ignores what is not later than the packet before
    // it, so such packets get the next free millisecond, and after the camera's clock has been set back, the table
    // continues in a new archive.
    //
    // After a crash of the server, what it still has to repair is not recognized. If the camera repeats that, it is
    // stored twice.
    void Add(const std::vector<NmToolkit::ImMediaData*>& packets);
    // When this has returned, the recording is safe from a power cut.
    void Close();

private:
    // What has to be known of a packet to continue after it, and to recognize it when the camera repeats it.
    struct SmMedia {
        explicit SmMedia(std::string_view packet);
        explicit SmMedia(const NmToolkit::ImMediaData* packet);

        bool isVideo = false, isKeyFrame = false, hasTime = false, isNumbered = false;
        std::size_t content = 0;        // A hash without the times.
        std::int64_t time = 0;          // As the camera has stamped it.
        std::int64_t storedTime = 0;    // The same or later.
        std::int64_t keyFrameTime = 0;  // Of the key frame that a picture depends on.
        std::int64_t sequence = 0;      // Sequence_Number, or 0 if it is unknown.
    };

    std::uint64_t Call(const std::string& request) { return mConnection.Call(request, mSession); }
    // Begins an archive: the first one, and each one after a failure or after the clock was set back.
    void Open();
    // Creates what is missing in the bank, if the mode allows that.
    void OpenTable(std::uint16_t mode);
    // Reads the last group of pictures, which the camera may repeat.
    void ReadEnd();
    void CloseTable();
    // Returns null if none of the latest packets is of this kind.
    const SmMedia* FindLast(bool isVideo) const;
    bool IsStored(const SmMedia& packet) const;
    // Returns the packet's time. After the clock was set back, sound from before that can follow the first pictures. It
    // is put behind them, because its own time would move the next pictures. So is a single packet that is stamped far
    // ahead.
    std::int64_t GetTime(const SmMedia& packet) const;
    // Tells the database if there is a gap before this packet, or if the clock was set back.
    void Continue(const SmMedia& packet);
    void Store(const std::vector<NmToolkit::ImMediaData*>& packets);

    CmDatabaseConnection& mConnection;
    const std::string mBank, mName;
    const SmSigning mSigning;
    // These identifiers are valid only in this session of the connection.
    int mSession = 0;
    std::optional<std::uint64_t> mTable;
    std::uint64_t mCursor = 0, mMediaColumn = 0, mMotionColumn = 0;
    bool mIsOpen = true, mHasMotion = false;
    std::deque<SmMedia> mPackets;    // The latest ones since the clock was last set back.
    std::int64_t mPreviousEnd = 0;   // The end of what was stored before that.
    std::int64_t mLostKeyFrame = 0;  // Its time, if the latest key frame was not stored.
};

}  // namespace NmExamples
