/*
 * Carries out a client's operations on a session of the server and turns the session's failures
 * into client errors that name the failed operation. Operations on banks, events and tables by
 * name go straight to the session, whereas opened tables are kept in a list whose elements serve
 * as handles. A read cursor over names is separate from that list: it opens tables of its own and
 * owns them. Several tables are merged into one time line, run by run, through two callbacks given
 * to the merging cursor.
 */
#include "Database/Client/ClientConnection.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "Database/Client/ClientSupport.h"
#include "Database/Merge/MergeTableReadCursor.h"
#include "Database/Merge/MergedRunsReadCursor.h"

namespace NmDatabase {
namespace {

using NmClient::Wrap;
using NmInterface::ImTableReadCursor;
using NmTimeStamp::CmTimeStamp;

// What a read cursor of a connection keeps open.
struct SmOpenTables {
    std::list<CmClientTable> tables;
    // Declared after the tables, and so destroyed before them, because its callbacks refer to the
    // list.
    std::optional<CmMergedRunsReadCursor> merged;
};
struct SmOpenCursors {
    std::list<CmClientTableReadCursor> cursors;
    // Holds plain pointers into the list above, so it must be the member that is destroyed first.
    std::optional<CmMergeTableReadCursor> merged;
};

}  // namespace

// The order of the members matters: mSession refers to what mConnection points to. If the server
// refuses, the constructor throws, the destructor does not run, and there is nothing to
// disconnect.
CmClientConnection::CmClientConnection(CmServer& server)
    : mServer(server),
      mConnection(Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::Connect,
                                                "Error opening connection to server!",
                                                [&] { return server.Connect(); })),
      mSession(*mConnection) {}

CmClientConnection::~CmClientConnection() {
    // The tables close through the session, so they must go before the server ends it. Left to the
    // implicit destruction of members, they would close only after Disconnect.
    mTables.clear();
    mServer.Disconnect(mConnection);
}

void CmClientConnection::StartListeningForEvents(std::uint32_t maxQueuedEvents,
                                                 const std::set<std::int32_t>& eventIds) {
    // Wrap runs the last argument and rethrows its failure as the given error class and code, with
    // the session's error as the cause.
    Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::StartListening,
                                  "Error start listening for events!",
                                  [&] { mSession.StartListeningForEvents(maxQueuedEvents, eventIds); });
}

CmDatabaseEvent CmClientConnection::GetEvent(std::uint32_t timeoutMilliseconds) {
    return Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::GetEvent, "Error getting event!",
                                         [&] { return mSession.GetEvent(timeoutMilliseconds); });
}

void CmClientConnection::AddBank(const SmBankInfo& info) {
    Wrap<CmClientConnectionError>(
        NM_LOCATION, CmClientConnectionError::AddBank,
        [&] { return "Error adding bank '" + info.path + "' to database!"; }, [&] { mSession.AddBank(info); });
}

void CmClientConnection::RemoveBank(const NmFile::CmDirectory& bank, SmBankFiles files) {
    Wrap<CmClientConnectionError>(
        NM_LOCATION, CmClientConnectionError::RemoveBank,
        [&] { return "Error removing bank '" + bank.GetPath() + "' from database!"; },
        [&] { mSession.RemoveBank(bank, files); });
}

void CmClientConnection::SetMasterPasswordOfBank(const NmFile::CmDirectory& bank, const std::string& password) {
    Wrap<CmClientConnectionError>(
        NM_LOCATION, CmClientConnectionError::SetMasterPassword,
        [&] { return "Error setting master password of bank '" + bank.GetPath() + "'!"; },
        [&] { mSession.SetMasterPasswordOfBank(bank, password); });
}

// If opening throws, the list stays as it was. Otherwise the address of the new element is the
// handle, which stays valid while other tables are opened and closed, because a list does not move
// its elements.
CmClientTable* CmClientConnection::CreateTable(const SmCreateTable& table) {
    return &mTables.emplace_back(mSession, SmCreateMode::OpenOrCreate, table);
}

CmClientTable* CmClientConnection::OpenTable(const std::string& name) {
    return &mTables.emplace_back(mSession, SmCreateMode::Open, SmCreateTable{name, {}});
}

CmClientTable* CmClientConnection::OpenTableToPlay(const std::string& name) {
    return &mTables.emplace_back(mSession, SmCreateMode::Play, SmCreateTable{name, {}});
}

std::unique_ptr<NmError::CmError> CmClientConnection::CloseTable(const CmClientTable* table) {
    const auto found = NmClient::FindByAddress(mTables, table);
    if (found == mTables.end()) return nullptr;
    // Closed explicitly before the erase, because a destructor could not hand the error back to
    // the caller.
    std::unique_ptr<NmError::CmError> failure = found->Close();
    mTables.erase(found);
    return failure;
}

// Opens its own tables and returns a pointer to the cursor that shares ownership of everything the
// cursor needs. One table is read directly. With more, findRuns tells the merging cursor which
// recorded tables exist, and openRun opens the cursors for one run.
std::shared_ptr<ImTableReadCursor> CmClientConnection::OpenTableReadCursor(const std::list<std::string>& names,
                                                                           SmArchives archives, SmMissingTables missing,
                                                                           const SmRecordedSpan& recorded) {
    if (names.empty()) NM_THROW(NmError::CmError, "No table to open cursors on");
    const auto mode = missing == SmMissingTables::AreEmpty ? SmCreateMode::Play : SmCreateMode::Open;
    const auto open = std::make_shared<SmOpenTables>();
    std::list<CmClientTable>& tables = open->tables;
    for (const std::string& name : names) tables.emplace_back(mSession, mode, SmCreateTable{name, {}});
    // The shared pointer points to the cursor but owns the SmOpenTables, so the table, which owns
    // the cursor, closes when the last copy is gone.
    if (tables.size() == 1) return {open, tables.front().OpenTableReadCursor(archives, recorded)};

    // Has three answers: no value if nothing has changed since the last complete search, an empty
    // list if the tables are to be played as one run, and otherwise one list of recorded tables
    // for each table. The state in `known` lives as long as the callback.
    const auto findRuns = [&tables, archives, recorded,
                           known = std::optional<std::pair<CmTimeStamp, std::vector<std::uint64_t>>>()](
                              CmTimeStamp searchedAt) mutable -> std::optional<CmMergedRunsReadCursor::CmTables> {
        std::vector<std::uint64_t> revisions;
        // The revisions are read before the tables are listed. A change in between then leaves an
        // old revision in `known`, and the next call searches again instead of missing it.
        for (CmClientTable& table : tables) revisions.push_back(table.GetRevision());
        if (known == std::pair(searchedAt, revisions)) return std::nullopt;
        // Forgotten before the search, so that after an exception or the early return below the
        // next call does not report "unchanged" on the strength of an older result.
        known.reset();
        CmMergedRunsReadCursor::CmTables all;
        for (CmClientTable& table : tables) {
            std::optional<std::vector<SmRecordedTable>> found;
            if (archives == SmArchives::Include) found = table.GetRecordedTables();
            if (!found) return CmMergedRunsReadCursor::CmTables();  // They are played as one run.
            std::erase_if(*found, [&](const SmRecordedTable& each) { return !recorded.Contains(each.recordingPlace); });
            // Added even if the filter has left nothing, so that the position in the result still
            // matches the position of the table.
            all.push_back(std::move(*found));
        }
        known.emplace(searchedAt, std::move(revisions));
        return all;
    };
    // Opens one cursor for each table and merges them. The spans must be empty, in which case the
    // whole recorded span applies to each table, or have an entry for each table, in the same
    // order.
    const auto openRun = [this, &tables, archives,
                          recorded](const std::vector<SmRecordedSpan>& spans) -> std::shared_ptr<ImTableReadCursor> {
        const auto run = std::make_shared<SmOpenCursors>();
        std::vector<ImTableReadCursor*> cursors;
        for (const CmClientTable& table : tables) {
            // One cursor is added in each round, so their number is the index of the current
            // table: 0 for the first, 1 for the second.
            const SmRecordedSpan& span = spans.empty() ? recorded : spans[cursors.size()];
            // These cursors belong to the run and not to the tables, so they close as soon as the
            // run is released.
            cursors.push_back(&run->cursors.emplace_back(mSession, table.mId, archives, span));
        }
        return {run, &run->merged.emplace(std::move(cursors), recorded.start)};
    };
    // The callbacks hold a reference to the tables and not the shared pointer. With a copy of it,
    // the SmOpenTables would own itself through `merged` and never be freed.
    return {open, &open->merged.emplace(findRuns, openRun, recorded.start.value_or(NmInterface::SmCursorPlace()))};
}

bool CmClientConnection::TableExists(const std::string& name, SmArchives archives) {
    // Operations on a table by name need no handle, but report table errors like those of an
    // opened table.
    return Wrap<CmClientTableError>(
        NM_LOCATION, CmClientTableError::Exists,
        [&] { return "Error determining whether table '" + name + "' exists!"; },
        [&] { return mSession.TableExists(name, archives); });
}

void CmClientConnection::DeleteTable(const std::string& name, std::uint16_t options) {
    Wrap<CmClientTableError>(
        NM_LOCATION, CmClientTableError::Delete, [&] { return "Error deleting table '" + name + "'!"; },
        [&] { mSession.DeleteTable(name, options); });
}

std::string CmClientConnection::CreateLocalArchive(const std::string& name, const std::string& archiveName) {
    return Wrap<CmClientTableError>(
        NM_LOCATION, CmClientTableError::CreateLocalArchive,
        [&] { return "Error creating local archive of table '" + name + "' with name '" + archiveName + "'!"; },
        [&] { return mSession.CreateLocalArchiveOfTable(name, archiveName, SmEmptyTest::AskBank); });
}

void CmClientConnection::EncryptTable(const std::string& name, const std::string& password,
                                      const std::string& algorithm, std::uint64_t sizeToEncrypt) {
    Wrap<CmClientTableError>(
        NM_LOCATION, CmClientTableError::Encrypt, [&] { return "Error encrypting table '" + name + "'!"; },
        [&] { mSession.EncryptTable(name, password, algorithm, sizeToEncrypt); });
}

void CmClientConnection::SignTable(const std::string& name, SmSignTable signing) {
    Wrap<CmClientTableError>(
        NM_LOCATION, CmClientTableError::Sign, [&] { return "Error enabling/disabling signing for table '" + name; },
        [&] { mSession.SignTable(name, signing); });
}

void CmClientConnection::SetStickers(const CmStickerList& stickers) {
    Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::SetStickers, "Error setting stickers!",
                                  [&] { mSession.SetStickers(stickers); });
}

}  // namespace NmDatabase
