// Keeps the settings that a client sent for tables that are not open, until the tables are opened.
//
// Table names are compared without regard to case. Thread-safe; no other lock is taken while the helper's is held.
#pragma once

#include <map>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Primitives/Common/Strings.h"
#include "Primitives/Lock/CriticalSection.h"

namespace NmDatabase {

class ImOfflineConfigurationHelper {
public:
    virtual ~ImOfflineConfigurationHelper() = default;
    // Replaces everything that is kept for the table.
    virtual void SetTableConfiguration(const std::string& tableName, const SmTableConfigurationUpdate& update) = 0;
    // Merges the kept settings into `update`. Returns true if there was at least one.
    virtual bool GetTableConfiguration(const std::string& tableName, SmTableConfigurationUpdate& update) = 0;
    virtual void RemoveTableConfiguration(const std::string& tableName) = 0;
};

namespace NmInternal {

class CmSimpleOfflineConfigurationHelper : public ImOfflineConfigurationHelper {
public:
    void SetTableConfiguration(const std::string& tableName, const SmTableConfigurationUpdate& update) override;
    bool GetTableConfiguration(const std::string& tableName, SmTableConfigurationUpdate& update) override;
    void RemoveTableConfiguration(const std::string& tableName) override;

private:
    NmThread::CmCriticalSection mLock;
    std::map<NmCommon::cistring_t, SmTableConfigurationUpdate> mUpdates NM_GUARDED_BY(mLock);
};

}  // namespace NmInternal
}  // namespace NmDatabase
