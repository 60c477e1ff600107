// The entry to the database for code in the server's process: a session of the server, and the tables that are opened
// through it. Closing a table or the connection closes everything below it. Operations/DirectRequestHandler.h describes
// the operations, which run on the caller's thread.
//
// The server object must outlive the connection. It may stop earlier; the session then refuses every call. One thread
// at a time may use a connection and all its handles. Failures throw CmClientConnectionError or CmClientTableError,
// with the session's error as the cause. Closing never throws.
#pragma once

#include <list>
#include <memory>
#include <set>
#include <string>

#include "Database/Client/ClientTable.h"
#include "Database/Server/Server.h"

namespace NmDatabase {

// Whether a table that does not exist is an empty one for a cursor. Its archives are then read anyway.
enum class SmMissingTables { Refuse, AreEmpty };

class CmClientConnection {
public:
    // The server must be running.
    explicit CmClientConnection(CmServer& server);
    ~CmClientConnection();
    CmClientConnection(const CmClientConnection&) = delete;
    CmClientConnection& operator=(const CmClientConnection&) = delete;

    // Gives access to the operations that the connection does not offer itself, such as dumps.
    ImDirectRequestHandler& GetSession() { return mSession; }

    // An empty set selects all events but internal ones.
    void StartListeningForEvents(std::uint32_t maxQueuedEvents, const std::set<std::int32_t>& eventIds = {});
    CmDatabaseEvent GetEvent(std::uint32_t timeoutMilliseconds);

    void AddBank(const SmBankInfo& info);
    void RemoveBank(const NmFile::CmDirectory& bank, SmBankFiles files);
    void SetMasterPasswordOfBank(const NmFile::CmDirectory& bank, const std::string& password);

    // A handle is valid until CloseTable, or until the connection ends. CreateTable opens the table if it exists.
    CmClientTable* CreateTable(const SmCreateTable& table);
    CmClientTable* OpenTable(const std::string& name);
    // Opens an empty table if there is none of that name. Its archives can be played anyway.
    CmClientTable* OpenTableToPlay(const std::string& name);
    // Also closes the table's cursors. Returns null on success, and otherwise the error, which may mean that records
    // were not stored. The handle is gone either way. A handle that is not this connection's is ignored.
    std::unique_ptr<NmError::CmError> CloseTable(const CmClientTable* table);
    // Reads one table, or two as one time line; see Merge/MergeTableReadCursor.h. The tables stay open as long as the
    // cursor. Destroy it before the connection ends. CmClientTable::OpenTableReadCursor explains `recorded`.
    std::shared_ptr<NmInterface::ImTableReadCursor> OpenTableReadCursor(
        const std::list<std::string>& names, SmArchives archives, SmMissingTables missing = SmMissingTables::Refuse,
        const SmRecordedSpan& recorded = {});

    bool TableExists(const std::string& name, SmArchives archives);
    void DeleteTable(const std::string& name, std::uint16_t options);
    // Returns the archive's name, or an empty string if the table is empty.
    std::string CreateLocalArchive(const std::string& name, const std::string& archiveName);
    void EncryptTable(const std::string& name, const std::string& password, const std::string& algorithm,
                      std::uint64_t sizeToEncrypt);
    void SignTable(const std::string& name, SmSignTable signing);

    void SetStickers(const CmStickerList& stickers);

private:
    CmServer& mServer;
    const CmDirectConnection mConnection;
    ImDirectRequestHandler& mSession;
    std::list<CmClientTable> mTables;
};

}  // namespace NmDatabase
