// The constants of the database's socket protocol. doc/database-protocol.md describes the bytes.
#pragma once

#include <cstddef>
#include <cstdint>

namespace NmDatabase {

// The number travels as the first two bytes of the packet header, most significant first, so an
// entry must keep its number, and gaps such as 7 and 12 must not be closed by moving later ones
// up. AddRecords = 48, for example, is sent as 00 30.
enum class SmRequestId : std::uint16_t {
    Version = 0,
    StartListeningForEvents = 1,
    StopListeningForEvents = 2,
    GetEvent = 3,
    ListBanks = 4,
    AddBank = 5,
    RemoveBank = 6,
    GetDiskUsageOfBank = 8,
    GetArchiveInfo = 9,
    ApplyConfiguration = 10,
    ListTableNames = 11,
    OpenTable = 13,
    CloseTable = 14,
    DeleteTable = 15,
    OpenTableDump = 16,
    CloseTableDump = 17,
    GetNumberOfChunksInTableDump = 18,
    GetNextChunkOfTableDump = 19,
    PutNextChunkOfTableDump = 20,
    ListColumnNames = 21,
    GetDescriptionOfTable = 22,
    GetDiskUsageOfTable = 23,
    GetArchiveSourceOfTable = 24,
    GetMetaDataOfTable = 25,
    SetMetaDataOfTable = 26,
    BeginBufferingRecordsOfTable = 27,
    CommitRecordsOfTable = 28,
    OpenCursor = 32,
    CloseCursor = 33,
    GetCurrentTimeStampOfTableReadCursor = 36,
    GetColumnIdOfTableReadCursor = 37,
    GetColumnIdOfTableWriteCursor = 38,
    GetNumberOfSubRecordsOfCursor = 39,
    MoveFirst = 40,
    MoveLast = 41,
    MovePrevious = 42,
    MoveNext = 43,
    MoveTo = 44,
    GetTimeSliceOfCursor = 45,
    GetRecords = 46,
    AddRecord = 47,  // Occurs only inside AddRecords.
    AddRecords = 48,
    VerifyDirectoryAsBank = 49,
    ListDirectories = 50,
    SetMasterPasswordOfBank = 51,
    MoveTableToOtherBank = 52,
    MoveAllTablesToOtherBank = 53,
    EncryptTable = 54,
    GetRepairInfo = 55,
    TriggerArchivingOfBank = 56,
    MakeDirectory = 57,
    ListFilesystemDiskUsage = 58,
    MakeTableArchiveOfOtherTable = 59,
    SignTable = 60,
    VerifyDirectoryExistence = 61,
    VerifyDirectoryAsNewBank = 62,
    GetTimeRangesOfColumn = 63,
    GetTimeRangesOfColumnExt = 64,
    GetTimeRangesOfColumnInTimeRange = 65,
    HasTables = 66,
    CreateLocalArchiveOfTable = 67,
    ClearBufferOfTable = 68,
    GetDataFilesOfTable = 70,
    OpenSticker = 72,
    DeleteSticker = 74,
    TableHasData = 100,
    ListBankStatus = 101,
    BankHasData = 102,
    GetAuthenticationMethods = 103,
    GetColumnTypeByIdOfTableReadCursor = 106,
    GetColumnNamesByTypeOfTheTableReadCursor = 107,
    TableExists = 108,
    BreakSequenceOfTable = 109,
    GetTypeOfColumn = 110,
    CreateTableColumn = 111,
    GetEarliestMediaTime = 112,
    ServerStopping = 113,
    IsBankMasterPasswordValid = 114,
    SetStickers = 115,
    GetStickerSize = 116,
    Authenticate = 117,
};

// These numbers overlap with those of the requests: 11 is ListTableNames there and Record here. An
// id therefore has a meaning only together with the direction of its packet.
enum class SmResponseId : std::uint16_t {
    Empty = 0,  // An element of a list that is absent. It has no body.
    Version = 1,
    Success = 2,
    Failure = 3,
    Integer = 4,
    TimeStamp = 5,
    StringList = 6,
    ByteArray = 7,
    Table = 8,
    Dump = 9,
    Cursor = 10,
    Record = 11,
    Records = 12,
    Event = 13,
    Chunk = 14,
    BankInfo = 15,
    BankInfoList = 16,
    FilesystemDiskUsage = 17,
    FilesystemDiskUsageList = 18,
    TimeSliceList = 19,
    TimeSliceListExt = 20,
    StringListList = 21,
    DiskUsage = 22,
    BankStatus = 23,
    BankStatusList = 24,
    ConfigurationOfTable = 25,
};

// Two bytes of id, then six that WriteHead sends as zero and ReadHeader consumes without using
// them.
inline constexpr std::size_t PacketHeaderSize = 8;
// Sizes the block buffers of CmFieldReader and CmFieldWriter, and ReadBody does not compile for a
// larger layout. A Record response fills it exactly: three time slices of 16 bytes, 8 bytes of
// flags and two 4-byte numbers make 64.
inline constexpr std::size_t MaxBlockSize = 64;

inline constexpr std::uint32_t MaxTextSize = 16384;
// The largest value of a 16-bit length, so as the limit of CmFieldReader::Text it lets every
// length pass. It has an effect only where the length is wider.
inline constexpr std::uint32_t MaxLongTextSize = 65535;
inline constexpr std::uint32_t MaxByteArraySize = 16 << 20;
inline constexpr std::uint32_t MaxChunkSize = 64 << 20;
inline constexpr std::uint32_t MaxRecordSize = 64 << 20;
inline constexpr std::uint32_t MaxRecordCount = 65536;
inline constexpr std::uint32_t MaxListSize = 5000;
// Applies to the sum of several 32-bit lengths, which needs a wider type: 0x80000000 twice would
// wrap to 0.
inline constexpr std::uint32_t MaxPackedTextSize = 1 << 30;
// Compared with the running total in CmPacketReader::Charge. A total of exactly 1073741824 still
// passes.
inline constexpr std::uint32_t MaxRequestSize = 1 << 30;
// A record that is not inside another one is at level 1.
inline constexpr int MaxRecordLevels = 8;

}  // namespace NmDatabase
