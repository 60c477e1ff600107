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
// connection is lost.
class CmDatabaseConnection {
public:
    // Without a token, the server must let everybody in; see "Logins" in doc/database-server.md.
    explicit CmDatabaseConnection(std::uint16_t port, const std::string& token = {});
    CmDatabaseConnection(const CmDatabaseConnection&) = delete;
    CmDatabaseConnection& operator=(const CmDatabaseConnection&) = delete;

    // Tells the server that no recording is to be protected, once after each start. Only the client that manages all
    // stickers of the server may do that, because recordings that others protect would be deleted. Until a client has
    // spoken, the server archives and deletes nothing.
    void SetNoStickers();
    // The document is described in doc/database-documents.md.
    void ApplyConfiguration(const std::string& document);

    // From now on, the server keeps the latest events until ReadEvent takes them.
    void ListenForEvents();
    // Returns the next event, or nothing after the timeout in milliseconds, which must be less than a minute.
    std::optional<SmDatabaseEvent> ReadEvent(std::int64_t timeout);

    // Sends a whole request and returns the number at the start of the response's block.
    std::uint64_t Call(const std::string& request);
    // Sends a request for one record and returns its sub-records, or its payload if it has none.
    std::vector<std::string> GetRecord(const std::string& request);

private:
    struct SmSocket {
        SmSocket();
        ~SmSocket();
        const int descriptor;
    };
    friend std::uint16_t FindFreePort();

    // Returns the number of bytes that were sent or received. A failure ends the connection, because the next call must
    // neither complete a request that was cut off nor read an answer that comes late.
    std::size_t CheckTransfer(ssize_t count, const char* action);
    std::string Receive(std::size_t size);

    const SmSocket mSocket;
};

enum class SmSigning { Off, On };

// Writes one table, which is created if necessary. The connection must outlive this object. Give each camera a table of
// its own: if two recorders write to one table, the database ignores what the other has overtaken.
//
// A record of video holds consecutive pictures of one group of pictures. It begins with the group's key frame, or
// continues the record of video before it. doc/packets.md has the details, and the recorder toolkit delivers its
// vectors in that form.
class CmTableRecorder {
public:
    CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                    SmSigning signing);

    // Stores the packets as one record, and notes where their Has_Motion changes.
    //
    // Packets that have been stored before are skipped, because cameras repeat their current group after a
    // reconnection, also of a host that was restarted. The database ignores what is not later than the packet before
    // it, so such packets get the next free millisecond, and after the camera's clock has been set back, the table
    // continues in a new archive. Sound that comes first and is not later than the table's last record is skipped,
    // because it would begin such an archive too. If storing fails, this throws, and the next call tries again with its
    // own packets.
    void Add(const std::vector<NmToolkit::ImMediaData*>& packets);
    // When this has returned, the recording is safe from a power cut.
    void Close();

private:
    void OpenTable(std::uint16_t mode);
    // Whatever has failed, the database may refuse all that comes through the old identifiers, even when it could store
    // it again.
    void ReopenTable();
    // Finds out where the stored recording ends, and reads its last group of pictures, which the camera may repeat.
    void ReadEnd();
    void OpenCursor();
    std::uint32_t OpenCursor(std::uint16_t kind);
    void CloseCursor(std::uint32_t cursor);
    std::uint32_t GetColumnId(std::uint16_t kind, std::uint32_t cursor, std::string_view name);
    // Returns whether the recording begins with sound from before its start, which was stored already or comes late.
    bool IsOldSound(const NmToolkit::ImMediaData& packet) const;
    // Returns how many of the first packets have been stored before.
    std::ptrdiff_t CountRepeated(const std::vector<NmToolkit::ImMediaData*>& packets) const;
    // Returns the packet's time. After the clock was set back, sound from before that can follow the first pictures. It
    // is put behind them, because its own time would move the next pictures.
    std::int64_t GetTime(const NmToolkit::ImMediaData& packet) const;
    // Makes the cursor ready for a record that begins with this packet.
    void Prepare(const NmToolkit::ImMediaData& packet);

    CmDatabaseConnection& mConnection;
    const std::string mBank, mName;
    const SmSigning mSigning;
    std::uint32_t mTable, mCursor, mMediaColumn, mMotionColumn;
    // The end of what was recorded before the clock was last set back, or before this object was made.
    std::int64_t mPreviousEnd = 0;
    bool mHasFailed = false;
    std::int64_t mSequence = 0;

    // What was stored since the clock was last set back. The times are 0 if there was nothing.
    struct SmStored {
        std::int64_t begin = 0, latest = 0;
        std::int64_t interval = 0;                      // Between the last two packets.
        std::int64_t latestVideo = 0, latestSound = 0;  // As the camera has stamped them.
        std::int64_t keyFrameShift = 0;                 // By how much its time was changed.
        int soundSinceVideo = 0;                        // Records.
        bool hasMotion = false;
    } mStored;

    // Identifies a packet by its first bytes.
    struct SmHash {
        explicit SmHash(std::string_view packet);

        std::size_t content, times = 0;  // The times in a video packet only count if the camera does not number them.
    };
    std::deque<SmHash> mHashes;  // Of the latest packets.
};

}  // namespace NmExamples
