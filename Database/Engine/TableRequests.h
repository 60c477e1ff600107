// The arguments and results of the database's client operations. Plain values.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Encryption/Algorithms.h"
#include "Primitives/File/Directory.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmDatabase {

// The columns that a table gets when it is created. Clients may send other numbers, which count as Standard.
enum class SmColumnSet : std::uint32_t { None = 0, Standard = 1, StandardWithSignature = 2 };

struct SmCreateTable {
    std::string name;
    NmFile::CmDirectory bankDirectory;
    std::string description{};
    std::string group{};
    SmColumnSet columns = SmColumnSet::None;
    std::string deviceType{};
};

// An empty password turns encryption off.
struct SmEncryptionRequest {
    std::string password{};
    encryption_algorithm_t algorithm = encryption_algorithm_t::Disabled;
    std::uint64_t sizeToEncrypt = 0;  // The leading bytes of each record, or 0 for all.
};

enum class SmSignTable { No, Yes };
enum class SmCreateColumn { OrOpen, Exclusively };
enum class SmBankFiles { Keep, Delete };
enum class SmImport { Commit, Discard };

// The caller keeps one for each write cursor and passes it to every write.
struct SmWriteCheckState {
    std::uint32_t postponedSplits = 0;
    // The next check is due when either has been reached: the time of the records, or the server's own.
    NmTimeStamp::CmTimeStamp nextCheckTime;
    NmThread::CmDeadline nextCheck = NmThread::CmDeadline::ExactlyAfter({});
    bool areMissingPacketsReported = false, isFailedSplitReported = false;
    // Records of these times fit into the table. Any others could stretch it too far.
    NmTimeStamp::CmTimeSlice fitting;
    // The cursor writes one piece, such as an export. Only configured limits split it.
    bool isOnePiece = false;
    // Whoever writes has asked the table to buffer. The first media that another recorder stores beside it ends that.
    bool isBuffering = false;
};

// All sizes are in bytes. A locked size is the part that stickers keep from being deleted.
struct SmBankDiskUsage {
    std::string storageId;
    std::uint64_t used = 0;
    std::uint64_t available = 0;
    std::uint64_t locked = 0;
};

// The share of a table and its archives in one bank.
struct SmTableDiskUsage {
    std::uint64_t used = 0;
    std::uint64_t available = 0;
    std::uint64_t locked = 0;
    std::string bankPath;
};

struct SmFilesystemDiskUsage {
    std::uint64_t database = 0;
    std::uint64_t available = 0;
    std::uint64_t locked = 0;
    NmFile::CmDirectory root;
    std::uint64_t used = 0;
    std::uint64_t total = 0;
};

}  // namespace NmDatabase
