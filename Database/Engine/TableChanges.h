// Changes what a table is: its encryption, its signing, its bank, its meta data, or the live table that it belongs to.
//
// Stored records are never rewritten. A change that affects them splits the table first, so that they keep their old
// settings in a local archive. Thread-safe. Failures throw NmError::CmError.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "Database/Engine/TableSplitter.h"

namespace NmDatabase {

// Throws if no table can be created with this name.
void CheckNewTableName(const std::string& name);
// Turns a password into a key of a length that the algorithm accepts. An empty password stays empty. The result is
// stored with the table, so the rule can never change.
std::string AdjustPasswordToKeyLength(std::string password, encryption_algorithm_t algorithm);
// Returns the password's number in the bank, which stores it if it is new. An empty password has the number 0.
password_selection_t GetPasswordSelection(ImStorageBank& bank, const std::string& password);

struct SmMoveSettings {
    SmEncryptionRequest encryption;
    SmSignTable signing = SmSignTable::No;
};

// Says whether a change of settings is recorded in the table's row. A table that is still being built keeps its row.
enum class SmRowUpdate { No, Yes };

class CmTableChanges {
public:
    CmTableChanges(CmEngineContext& context, CmTableLifeCycle& lifeCycle, CmTableSplitter& splitter)
        : mContext(context), mLifeCycle(lifeCycle), mSplitter(splitter) {}

    // The caller has reserved the name. Returns the name of the local archive, or an empty string if none was made.
    std::string EncryptTableInternal(const std::string& name, const SmEncryptionRequest& request,
                                     SmRowUpdate rowUpdate);

    // These three wait for the table's name.
    std::string EncryptTable(const std::string& name, const SmEncryptionRequest& request);
    void SignTable(const std::string& name, SmSignTable signing);
    void SetMetaDataOfTable(CmTable& table, const std::string& key, const std::string& value);

    // Waits for a split of the table, but fails if something else holds its name for long. The caller must not hold the
    // main lock. Without settings, the moved table keeps its encryption and signing.
    void MoveTableToOtherBankInternal(const std::string& name, const NmFile::CmDirectory& target,
                                      const std::optional<SmMoveSettings>& settings);
    // Fails if a name is reserved.
    void MakeTableArchiveOfOtherTable(const std::string& name, const std::string& liveName);
    // For a table that was away when its camera was handed to the other live table: hands over this table alone, and
    // notes in it that it has followed the changes up to that place. Returns its name if it has records.
    std::string FollowCamera(const CmTable& table, const std::string& liveName, NmTimeStamp::CmTimeStamp place);
    // Splits a live table whose name the caller has reserved, and ends its recording. Returns the name of the archive,
    // or an empty string if none was made.
    std::string SplitToFreeName(const std::string& name);

private:
    std::string HandOver(const std::string& name, const std::string& liveName,
                         std::optional<NmTimeStamp::CmTimeStamp> followed, const CmTable* follower = nullptr);
    void ChangeSettings(CmTable& table, SmRowUpdate rowUpdate, const std::function<void()>& change);
    // After a failure, the caller discards `moved` unless it is null.
    void CreateMovedTable(CmTable& table, ImStorageBank& target, const std::optional<SmMoveSettings>& settings,
                          std::unique_ptr<CmTable>& moved);
    void LeaveSettingsTo(const std::string& liveName, const CmTablePtr& table);
    // Copies of an archive have the same place, also after a change.
    struct SmPlaces {
        std::set<NmTimeStamp::CmTimeStamp> taken;
        std::map<NmTimeStamp::CmTimeStamp, NmTimeStamp::CmTimeStamp> changed;
    };
    void PassOnStickers(const CmTable& table, const std::string& liveName);
    void ChangeLiveTable(const CmTablePtr& table, const std::string& liveName, SmPlaces& places,
                         NmTimeStamp::CmTimeStamp followed);

    CmEngineContext& mContext;
    CmTableLifeCycle& mLifeCycle;
    CmTableSplitter& mSplitter;
};

}  // namespace NmDatabase
