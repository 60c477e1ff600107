// Imports a sequence of hostile chunks, commits it and reads it. Nothing outside the table's folder may change, and the
// table beside it must keep its records, also after a restart.
//
// The input is a sequence of chunks, each preceded by its 16-bit big-endian length. The kept inputs are real dumps.

#include "Database/Bank/BankFiles.h"
#include "Database/Engine/DatabaseForTests.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"
#include "Testing/Require.h"

using namespace NmDatabase;
using namespace NmTesting;
namespace fs = std::filesystem;

namespace {

// The bank's own configuration and its copy are left out, because they receive the password of an encrypted import.
std::map<fs::path, std::string> ReadOtherFiles(CmTestDatabase& db) {
    std::map<fs::path, std::string> files;
    const fs::path bank = db.GetPath("a");
    for (fs::recursive_directory_iterator each(db.folder.GetPath()), end; each != end; ++each) {
        if (each->path() == bank / "Copy")
            each.disable_recursion_pending();
        else if (each->path() != bank / ConfigFileName && each->path() != bank / ConfigCopyFileName)
            files[each->path()] = each->is_regular_file() ? ReadText(each->path()) : "";
    }
    return files;
}

void Import(CmTestDatabase& db, NmBitStream::CmBigEndianReader input) {
    const auto writer = db->Public_OpenTableDumpWriter("Copy");
    std::uint16_t size = 0;
    for (std::string_view bytes; input.Read(size) && input.ReadString(size, bytes);) {
        CmChunk chunk(size);
        chunk.Write(bytes.data(), size);
        Attempt([&] { db->Public_PutNextChunkOfTableDump(*writer, chunk); });
    }
    // The given archive source replaces the dump's own, which could legitimately be the table "Other".
    db->Public_CloseTableDumpWriter("Copy", writer.get(), SmImport::Commit, "Host");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const CmSkippedSyncs skippedSyncs;
    const CmManualClock clock(SmSleeps::AdvanceTheClock);
    CmTestDatabase db(SmCatalogue::None);
    db.columns = SmColumnSet::Standard;
    db.Start({"a"});
    db.Record("Other", "a", 0, 2);
    db.Record("Host", "a", 0, 0);
    db->Public_CloseTable(db->Public_CreateTable({"Copy", db.GetPath("a")}));

    const auto before = ReadOtherFiles(db);
    const bool committed = Attempt([&] { Import(db, {data, size}); });
    Require(committed || !fs::exists(db.GetPath("a/Copy")));
    Attempt([&] { db.Read("Copy"); });
    Require(ReadOtherFiles(db) == before);
    if (!committed) return 0;

    Attempt([&] { db.Read("Host"); });
    db.Stop();
    fs::remove(db.GetPath("a") + "/" + CacheFileName);
    db.Start({"a"});
    Attempt([&] { db.Read("Host"); });
    Require(db.Read("Other") == Numbers(0, 2));
    return 0;
}
