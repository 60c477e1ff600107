// Records into the database through its TCP port, as doc/database-protocol.md describes. No toolkit does this, so every
// host that records needs a client like this one.
//
// Not thread-safe; use one connection for each thread. Failures: std::runtime_error with the server's description.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace NmExamples {

// Returns a port that is not in use at the moment.
std::uint16_t FindFreePort();

// An authenticated connection to a server on this machine.
class CmDatabaseConnection {
public:
    explicit CmDatabaseConnection(std::uint16_t port);
    CmDatabaseConnection(const CmDatabaseConnection&) = delete;
    CmDatabaseConnection& operator=(const CmDatabaseConnection&) = delete;

    // Once after each start of the server. Until then it archives and deletes nothing.
    void SetNoStickers();
    // The document is described in doc/database-documents.md.
    void ApplyConfiguration(const std::string& document);

    // Sends a whole request and returns the number at the start of the response's block.
    std::uint64_t Call(const std::string& request);

private:
    struct SmSocket {
        SmSocket();
        ~SmSocket();
        const int descriptor;
    };
    friend std::uint16_t FindFreePort();

    std::string Receive(std::size_t size);

    const SmSocket mSocket;
};

enum class SmSigning { Off, On };

// Writes one table, which is created if necessary. The connection must outlive this object.
class CmTableRecorder {
public:
    CmTableRecorder(CmDatabaseConnection& connection, const std::string& bank, const std::string& table,
                    SmSigning signing);

    // Stores the packets as one record, such as a group of pictures, and notes where their Has_Motion changes.
    void Add(const std::vector<NmToolkit::ImMediaData*>& packets);
    // When this has returned, the recording is safe from a power cut.
    void Close();

private:
    void OpenCursor();
    void CloseCursor();
    std::uint32_t GetColumnId(std::string_view name);

    CmDatabaseConnection& mConnection;
    std::uint32_t mTable, mCursor, mMediaColumn, mMotionColumn;
    // A cursor ignores packets that are earlier than this. After the camera's clock has been set back, a new cursor is
    // needed.
    std::int64_t mLatest = 0;
    bool mHasMotion = false;
};

}  // namespace NmExamples
