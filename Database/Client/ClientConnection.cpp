#include "Database/Client/ClientConnection.h"

#include <algorithm>
#include <map>

#include "Database/Client/ClientSupport.h"
#include "Database/Merge/MergeTableReadCursorContext.h"

namespace NmDatabase {
namespace {

using NmClient::Wrap;
using NmInterface::ImTableReadCursor;

// Opens a table with the first cursor on it, and closes it with the last.
class CmClientConnectionDrivenTableReadCursorContext final : public ImTableReadCursorContext {
public:
    CmClientConnectionDrivenTableReadCursorContext(CmClientConnection& connection, SmMissingTables missing,
                                                   const SmRecordedSpan& recorded)
        : mConnection(connection), mMissing(missing), mRecorded(recorded) {}
    ~CmClientConnectionDrivenTableReadCursorContext() override {
        for (const auto& each : mTables) mConnection.CloseTable(each.second);
    }

    ImTableReadCursor* OpenTableReadCursor(const std::string& tableName, bool includeArchives) override {
        auto table = mTables.find(tableName);
        if (table == mTables.end()) table = mTables.emplace(tableName, Open(tableName)).first;
        try {
            ImTableReadCursor* const cursor = table->second->OpenTableReadCursor(
                includeArchives ? SmArchives::Include : SmArchives::Exclude, mRecorded);
            mCursors.emplace(cursor, table);
            return cursor;
        } catch (...) {
            CloseTableIfUnused(table);
            throw;
        }
    }

    void CloseTableReadCursor(ImTableReadCursor* cursor) override {
        const auto entry = mCursors.extract(cursor);
        if (!entry) return;
        entry.mapped()->second->CloseTableReadCursor(cursor);
        CloseTableIfUnused(entry.mapped());
    }

private:
    using CmTables = CmNameMap<CmClientTable*>;

    CmClientTable* Open(const std::string& name) {
        return mMissing == SmMissingTables::AreEmpty ? mConnection.OpenTableToPlay(name) : mConnection.OpenTable(name);
    }

    void CloseTableIfUnused(CmTables::iterator table) {
        if (std::any_of(mCursors.begin(), mCursors.end(), [&](const auto& each) { return each.second == table; }))
            return;
        mConnection.CloseTable(table->second);
        mTables.erase(table);
    }

    CmClientConnection& mConnection;
    const SmMissingTables mMissing;
    const SmRecordedSpan mRecorded;
    CmTables mTables;
    std::map<const ImTableReadCursor*, CmTables::iterator> mCursors;
};

}  // namespace

void CmClientConnection::StartListeningForEvents(std::uint32_t maxQueuedEvents,
                                                 const std::set<std::int32_t>& eventIds) {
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
    std::unique_ptr<NmError::CmError> failure = found->Close();
    mTables.erase(found);
    return failure;
}

std::unique_ptr<ImTableReadCursor> CmClientConnection::OpenTableReadCursor(const std::list<std::string>& names,
                                                                           SmArchives archives, SmMissingTables missing,
                                                                           const SmRecordedSpan& recorded) {
    return std::make_unique<CmMergeTableReadCursorContext>(
        std::make_unique<CmClientConnectionDrivenTableReadCursorContext>(*this, missing, recorded), names,
        archives == SmArchives::Include);
}

bool CmClientConnection::TableExists(const std::string& name, SmArchives archives) {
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

NmTimeStamp::CmTimeStamp CmClientConnection::GetEarliestMediaTime(const std::string& name) {
    return Wrap<CmClientTableError>(NM_LOCATION, CmClientTableError::GetEarliestMediaTime,
                                    "Error getting earliest media time!",
                                    [&] { return mSession.GetEarliestMediaTime(name); });
}

std::list<SmTableDiskUsage> CmClientConnection::GetDiskUsage(const std::string& name) {
    return Wrap<CmClientTableError>(NM_LOCATION, CmClientTableError::GetDiskUsage, "Error getting disk usage of table!",
                                    [&] { return mSession.GetDiskUsageOfTable(name); });
}

void CmClientConnection::SetStickers(const CmStickerList& stickers) {
    Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::SetStickers, "Error setting stickers!",
                                  [&] { mSession.SetStickers(stickers); });
}

void CmClientConnection::CreateSticker(const std::string& name, const SmSticker& sticker) {
    Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::OpenSticker, "Error creating sticker!",
                                  [&] { mSession.CreateSticker(name, sticker); });
}

void CmClientConnection::UpdateSticker(const std::string& name, const SmSticker& sticker) {
    Wrap<CmClientConnectionError>(NM_LOCATION, CmClientConnectionError::OpenSticker, "Error updating sticker!",
                                  [&] { mSession.UpdateSticker(name, sticker); });
}

void CmClientConnection::DeleteSticker(const std::string& name, const std::string& stickerId) {
    Wrap<CmClientConnectionError>(
        NM_LOCATION, CmClientConnectionError::DeleteSticker,
        [&] { return "Error deleting sticker '" + stickerId + "'!"; },
        [&] { mSession.DeleteSticker(name, stickerId); });
}

}  // namespace NmDatabase
