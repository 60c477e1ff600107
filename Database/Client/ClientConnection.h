// One connection of a client to a server, and the owner of the tables that are opened through it. Get it from
// CmClient::Connect. Operations/DirectRequestHandler.h describes the operations.
//
// One thread at a time may use a connection and all its handles. Failures throw CmClientConnectionError or
// CmClientTableError, with the session's error as the cause. Closing never throws.
#pragma once

#include <list>
#include <memory>
#include <set>
#include <string>

#include "Database/Client/ClientTable.h"
#include "Database/Client/Transport.h"

namespace NmDatabase {

// Whether a table that does not exist is an empty one for a cursor. Its archives are then read anyway.
enum class SmMissingTables { Refuse, AreEmpty };

class CmClientConnection {
public:
    explicit CmClientConnection(const CmInProcessConnectionAttributes& attributes)
        : mTransport(attributes), mSession(mTransport.GetSession()) {}

    // Gives access to the operations that the connection does not offer itself, such as dumps.
    CmDirectTransport& GetTransport() { return mTransport; }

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
    // Reads one table, or two as one time line; see Merge/MergeTableReadCursorContext.h. Destroy the cursor before the
    // connection ends. CmClientTable::OpenTableReadCursor explains `recorded`.
    std::unique_ptr<NmInterface::ImTableReadCursor> OpenTableReadCursor(
        const std::list<std::string>& names, SmArchives archives, SmMissingTables missing = SmMissingTables::Refuse,
        const SmRecordedSpan& recorded = {});

    bool TableExists(const std::string& name, SmArchives archives);
    void DeleteTable(const std::string& name, std::uint16_t options);
    // Returns the archive's name, or an empty string if the table is empty.
    std::string CreateLocalArchive(const std::string& name, const std::string& archiveName);
    void EncryptTable(const std::string& name, const std::string& password, const std::string& algorithm,
                      std::uint64_t sizeToEncrypt);
    void SignTable(const std::string& name, SmSignTable signing);
    NmTimeStamp::CmTimeStamp GetEarliestMediaTime(const std::string& name);
    std::list<SmTableDiskUsage> GetDiskUsage(const std::string& name);

    void SetStickers(const CmStickerList& stickers);
    void CreateSticker(const std::string& name, const SmSticker& sticker);
    void UpdateSticker(const std::string& name, const SmSticker& sticker);
    void DeleteSticker(const std::string& name, const std::string& stickerId);

private:
    CmDirectTransport mTransport;
    ImDirectRequestHandler& mSession;
    std::list<CmClientTable> mTables;  // They are closed before the transport gives the session back.
};

}  // namespace NmDatabase
