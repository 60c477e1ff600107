// The request packets, as plain structures with their layouts (see Codec.h and doc/database-protocol.md).
//
// A structure may serve several request ids. Times are milliseconds since 1970, and modes are the numbers that the
// client sent: a value that is out of range fails the operation, not the reading of the packet.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Database/Packets/Codec.h"
#include "Database/Packets/RecordPackets.h"

namespace NmDatabase {

inline constexpr SmPacketLimit StringLimit{MaxTextSize, "characters are allowed in strings!"};
inline constexpr SmPacketLimit TableNameLimit{MaxTextSize, "characters are allowed in table names!"};
inline constexpr SmPacketLimit ColumnNameLimit{MaxTextSize, "characters are allowed in column names!"};
inline constexpr SmPacketLimit BankDirectoryLimit{MaxTextSize, "characters are allowed in bank directory names!"};
inline constexpr SmPacketLimit DirectoryLimit{MaxTextSize, "characters are allowed in directory names!"};
inline constexpr SmPacketLimit PasswordLimit{MaxTextSize, "characters are allowed in passwords!"};
inline constexpr SmPacketLimit AlgorithmLimit{MaxTextSize, "characters are allowed in encryption algorithm names!"};
inline constexpr SmPacketLimit MasterPasswordLimit{MaxTextSize, "characters are allowed in master password!"};
inline constexpr SmPacketLimit KeyLimit{MaxTextSize, "characters are allowed in key string!"};
inline constexpr SmPacketLimit ValueLimit{MaxTextSize, "characters are allowed in value string!"};
inline constexpr SmPacketLimit StickerTableNameLimit{MaxLongTextSize, TableNameLimit.tail};
// Only the size of the request limits these counts.
inline constexpr SmPacketLimit StickerCountLimit{UINT32_MAX, "stickers are allowed in a single request!"};

// --- Structures that serve many operations ---

struct SmInfoRequest {
    std::uint64_t value = 0;
    std::string text{};

    static constexpr SmLayout Layout{16, "info request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.value);
        f.Text(8, p.text, StringLimit);
    }
};

struct SmByteArrayRequest {
    std::string bytes{};

    static constexpr SmLayout Layout{8, "byte array request!"};
    static void Fields(auto& p, auto& f) { f.Bytes(0, p.bytes, ByteArrayLimit); }
};

struct SmTableInfoRequest {
    std::int32_t table = 0;
    std::int64_t value = 0;
    std::int64_t secondValue = 0;

    static constexpr SmLayout Layout{24, "table info request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(16, p.table);
        f.Number(0, p.value);
        f.Number(8, p.secondValue);
    }
};

struct SmCursorInfoRequest {
    std::int32_t cursor = 0;
    std::uint64_t value = 0;
    std::string text{};

    static constexpr SmLayout Layout{16, "cursor info request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(8, p.cursor);
        f.Number(0, p.value);
        f.Text(12, p.text, StringLimit);
    }
};

struct SmVersionRequest {
    static constexpr SmLayout Layout{0, "version request!"};
    static void Fields(auto&, auto&) {}
};

// --- Banks and directories ---

struct SmAddBankRequest {
    enum SmOption : std::uint16_t { OpenInBackground = 4 };

    std::string path{};
    std::string alternateId{};
    std::string password{};
    std::uint16_t options = 0;
    std::uint16_t bankValue = 0;
    bool readOnly = false;

    static constexpr SmLayout Layout{16, "add bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.path);
        f.Text(2, p.alternateId);
        f.Text(8, p.password);
        f.Number(4, p.options);
        f.Number(6, p.bankValue);
        f.Flag(10, p.readOnly);
    }
};

struct SmRemoveBankRequest {
    std::string bank{};
    bool deleteFiles = false;

    static constexpr SmLayout Layout{8, "remove bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(4, p.bank, BankDirectoryLimit);
        f.Flag(0, p.deleteFiles);
    }
};

struct SmVerifyDirectoryAsBankRequest {
    std::string directory{};
    bool probe = false;

    static constexpr SmLayout Layout{8, "verify directory as bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(2, p.directory, DirectoryLimit);
        f.Flag(0, p.probe);
    }
};

struct SmVerifyDirectoryAsNewBankRequest {
    std::string directory{};

    static constexpr SmLayout Layout{8, "verify directory as bank request!"};
    static void Fields(auto& p, auto& f) { f.Text(0, p.directory, DirectoryLimit); }
};

struct SmVerifyDirectoryExistenceRequest {
    std::string directory{};

    static constexpr SmLayout Layout{8, "verify directory existence request!"};
    static void Fields(auto& p, auto& f) { f.Text(0, p.directory, DirectoryLimit); }
};

struct SmSetMasterPasswordOfBankRequest {
    std::string bank{};
    std::string password{};

    static constexpr SmLayout Layout{8, "set master password of bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.bank, BankDirectoryLimit);
        f.Text(2, p.password, MasterPasswordLimit);
    }
};

// --- Tables ---

struct SmListTableNamesRequest {
    std::string bank{};
    bool withArchives = false;

    static constexpr SmLayout Layout{8, "list table names request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(2, p.bank, BankDirectoryLimit);
        f.Flag(0, p.withArchives);
    }
};

struct SmOpenTableRequest {
    std::uint16_t createMode = 0;
    std::string name{};
    std::string bank{};
    std::string description{};
    std::string group{};
    std::string deviceType{};
    std::uint16_t columnSet = 0;

    static constexpr SmLayout Layout{16, "open table request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.createMode);
        f.Text(2, p.name);
        f.Text(4, p.bank);
        f.Text(6, p.description);
        f.Text(8, p.group);
        f.Text(10, p.deviceType);
        f.Number(12, p.columnSet);
    }
};

struct SmCloseTableRequest {
    std::int32_t table = 0;

    static constexpr SmLayout Layout{8, "close table request!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.table); }
};

struct SmDeleteTableRequest {
    std::string name{};
    std::uint16_t options = 0;

    static constexpr SmLayout Layout{6, "delete table request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.name);
        f.Number(2, p.options);
    }
};

struct SmGetMetaDataOfTableRequest {
    std::int32_t table = 0;
    std::string key{};

    static constexpr SmLayout Layout{16, "get meta data of table request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.table);
        f.Bytes(4, p.key, KeyLimit);
    }
};

struct SmSetMetaDataOfTableRequest {
    std::int32_t table = 0;
    std::string key{};
    std::string value{};

    static constexpr SmLayout Layout{16, "set meta data of table request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.table);
        f.Bytes(4, p.key, KeyLimit);
        f.Bytes(8, p.value, ValueLimit);
    }
};

struct SmMoveTableToOtherBankRequest {
    std::string name{};
    std::string targetBank{};
    std::string password{};
    std::string algorithm{};
    std::uint16_t sizeToEncrypt = 0;
    bool signing = false;

    static constexpr SmLayout Layout{16, "move table to other bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.name);
        f.Text(2, p.targetBank);
        f.Text(4, p.password);
        f.Text(6, p.algorithm);
        f.Number(8, p.sizeToEncrypt);
        f.Flag(10, p.signing);
    }
};

struct SmMoveAllTablesToOtherBankRequest {
    std::string sourceBank{};
    std::string targetBank{};

    static constexpr SmLayout Layout{8, "move all tables to other bank request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.sourceBank);
        f.Text(2, p.targetBank);
    }
};

struct SmEncryptTableRequest {
    std::string name{};
    std::string password{};
    std::string algorithm{};
    std::uint32_t sizeToEncrypt = 0;

    static constexpr SmLayout Layout{16, "encrypt table request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(4, p.name, TableNameLimit);
        f.Text(6, p.password, PasswordLimit);
        f.Text(8, p.algorithm, AlgorithmLimit);
        f.Number(0, p.sizeToEncrypt);
    }
};

struct SmSignTableRequest {
    std::string name{};
    bool signing = false;

    static constexpr SmLayout Layout{8, "sign table request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.name);
        f.Flag(2, p.signing);
    }
};

struct SmMakeTableArchiveOfOtherTableRequest {
    std::string archiveName{};
    std::string liveName{};

    static constexpr SmLayout Layout{8, "make table archive of other table request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.archiveName, TableNameLimit);
        f.Text(2, p.liveName, TableNameLimit);
    }
};

struct SmCreateLocalArchiveOfTableRequest {
    std::string name{};
    std::string archiveName{};

    static constexpr SmLayout Layout{16, "create local archive of table request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(0, p.name, TableNameLimit);
        f.Text(2, p.archiveName, TableNameLimit);
    }
};

// --- Dumps ---

struct SmOpenTableDumpRequest {
    std::uint16_t accessMode = 0;
    std::string name{};

    static constexpr SmLayout Layout{8, "open table dump request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.accessMode);
        f.Text(2, p.name, TableNameLimit);
    }
};

struct SmCloseTableDumpRequest {
    std::int32_t dump = 0;
    std::string option{};

    static constexpr SmLayout Layout{8, "close table dump request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.dump);
        f.Text(4, p.option, TableNameLimit);
    }
};

struct SmTableDumpInfoRequest {
    std::int32_t dump = 0;
    std::unique_ptr<CmChunk> chunk{};

    static constexpr SmLayout Layout{16, "table dump info request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.dump);
        f.Chunk(4, p.chunk);
    }
};

// --- Columns ---

struct SmCreateColumnRequest {
    std::int32_t table = 0;
    std::string column{};
    bool exclusive = false;

    static constexpr SmLayout Layout{8, "open column request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.table);
        f.Text(6, p.column);
        f.Flag(4, p.exclusive);
    }
};

struct SmGetColumnTypeRequest {
    std::int32_t table = 0;
    std::string column{};

    static constexpr SmLayout Layout{8, "get column type request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.table);
        f.Text(4, p.column, ColumnNameLimit);
    }
};

struct SmColumnTimeRangesRequest {
    std::int32_t table = 0;
    std::string column{};
    bool stored = false;  // See SmRangeSource.

    static constexpr SmLayout Layout{8, "column time ranges request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.table);
        f.Text(4, p.column, ColumnNameLimit);
        f.ByteFlag(7, p.stored);
    }
};

struct SmColumnTimeRangesInTimeRangeRequest {
    std::int32_t table = 0;
    std::string column{};
    bool stored = false;
    std::int64_t begin = 0;
    std::int64_t end = 0;

    static constexpr SmLayout Layout{24, "column time ranges request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(16, p.table);
        f.Text(20, p.column, ColumnNameLimit);
        f.ByteFlag(23, p.stored);
        f.Number(0, p.begin);
        f.Number(8, p.end);
    }
};

// --- Cursors ---

struct SmOpenCursorRequest {
    std::int32_t table = 0;
    std::uint16_t kind = 0;
    std::string unused{};

    static constexpr SmLayout Layout{24, "open cursor request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(8, p.table);
        f.Number(16, p.kind);
        f.Text(18, p.unused, StringLimit);
    }
};

struct SmCloseCursorRequest {
    std::int32_t cursor = 0;

    static constexpr SmLayout Layout{8, "close cursor request!"};
    static void Fields(auto& p, auto& f) { f.Number(0, p.cursor); }
};

struct SmMoveFields {
    std::int32_t cursor = 0;
    std::uint32_t column = 0;

    static void Fields(auto& p, auto& f) {
        f.Number(0, p.cursor);
        f.Number(4, p.column);
    }
};
struct SmMoveFirstRequest : SmMoveFields {
    static constexpr SmLayout Layout{16, "move first request!"};
};
struct SmMoveLastRequest : SmMoveFields {
    static constexpr SmLayout Layout{16, "move last request!"};
};
struct SmMovePreviousRequest : SmMoveFields {
    static constexpr SmLayout Layout{16, "move previous request!"};
};
struct SmMoveNextRequest : SmMoveFields {
    static constexpr SmLayout Layout{16, "move next request!"};
};

struct SmMoveToRequest {
    std::int32_t cursor = 0;
    std::uint32_t column = 0;
    std::int64_t time = 0;
    std::uint16_t mode = 0;

    static constexpr SmLayout Layout{24, "move to request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(8, p.cursor);
        f.Number(12, p.column);
        f.Number(0, p.time);
        f.Number(16, p.mode);
    }
};

struct SmGetRecordsRequest {
    std::int32_t cursor = 0;
    std::vector<std::uint32_t> columns{};

    static constexpr SmLayout Layout{8, "get records request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.cursor);
        f.List(4, p.columns, RecordCountLimit);
    }
};

// The two lists share one count, so a sender must give them the same size.
struct SmAddRecordsRequest {
    std::int32_t cursor = 0;
    std::vector<std::uint32_t> columns{};
    std::vector<SmAddRecordRequest> records{};

    static constexpr SmLayout Layout{16, "add records request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(0, p.cursor);
        f.List(4, p.columns, RecordCountLimit);
        f.List(4, p.records, RecordCountLimit);
    }
};

// --- Stickers ---

struct SmOpenStickerRequest {
    enum SmMode : std::uint16_t { Update = 0, Create = 1 };

    std::uint16_t createMode = 0;
    std::string table{};
    std::string sticker{};
    std::int64_t begin = 0;
    std::int64_t end = 0;

    static constexpr SmLayout Layout{24, "open sticker request!"};
    static void Fields(auto& p, auto& f) {
        f.Number(16, p.createMode);
        f.Text(20, p.table);
        f.Text(18, p.sticker);
        f.Number(0, p.begin);
        f.Number(8, p.end);
    }
};

struct SmDeleteStickerRequest {
    std::string table{};
    std::string sticker{};

    static constexpr SmLayout Layout{8, "delete sticker request!"};
    static void Fields(auto& p, auto& f) {
        f.Text(2, p.table);
        f.Text(0, p.sticker);
    }
};

struct SmGetStickerSizeRequest {
    std::string table{};
    std::string sticker{};

    static constexpr SmLayout Layout{8, "get sticker size request"};
    static void Fields(auto& p, auto& f) {
        f.Text(2, p.table);
        f.Text(0, p.sticker);
    }
};

struct SmStickerEntry {
    std::string name{};
    std::int64_t begin = 0;
    std::int64_t end = 0;

    static constexpr std::size_t BlockSize = 24;
    static void Fields(auto& p, auto& f) {
        f.Text(16, p.name);
        f.Number(0, p.begin);
        f.Number(8, p.end);
    }
};

struct SmStickerGroup {
    std::string table{};
    std::vector<SmStickerEntry> stickers{};

    static constexpr std::size_t BlockSize = 8;
    static void Fields(auto& p, auto& f) {
        f.Bytes(4, p.table, StickerTableNameLimit);
        f.List(0, p.stickers, StickerCountLimit);
    }
};

void ReadElement(CmPacketReader& reader, SmStickerEntry& sticker);
void WriteElement(CmPacketWriter& writer, const SmStickerEntry& sticker);
void ReadElement(CmPacketReader& reader, SmStickerGroup& group);
void WriteElement(CmPacketWriter& writer, const SmStickerGroup& group);

struct SmSetStickersRequest {
    std::vector<SmStickerGroup> groups{};

    static constexpr SmLayout Layout{8, "set sticker request!"};
    static void Fields(auto& p, auto& f) { f.List(0, p.groups, StickerCountLimit); }
};

// Does not flush the stream.
template <class Request>
void WriteRequest(SmRequestId id, const Request& request, NmCommon::ImOutputStream& stream) {
    CmPacketWriter writer(stream, SmPacketKind::Request);
    WritePacket(writer, id, request);
}

}  // namespace NmDatabase
