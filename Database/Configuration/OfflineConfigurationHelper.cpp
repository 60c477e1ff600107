/*
 * Holds one update per table in a map behind a single lock; reading merges the entry into the
 * caller's update and leaves it in the map until it is replaced or removed.
 */
#include "Database/Configuration/OfflineConfigurationHelper.h"

using NmThread::CmScopedCriticalSectionLock;

namespace NmDatabase::NmInternal {

void CmSimpleOfflineConfigurationHelper::SetTableConfiguration(const std::string& tableName,
                                                               const SmTableConfigurationUpdate& update) {
    const CmScopedCriticalSectionLock lock(mLock);
    mUpdates[tableName] = update;
}

bool CmSimpleOfflineConfigurationHelper::GetTableConfiguration(const std::string& tableName,
                                                               SmTableConfigurationUpdate& update) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto kept = mUpdates.find(tableName);
    // False for an unknown table and also for an entry in which no setting is set.
    return kept != mUpdates.end() && kept->second.MergeInto(update);
}

void CmSimpleOfflineConfigurationHelper::RemoveTableConfiguration(const std::string& tableName) {
    const CmScopedCriticalSectionLock lock(mLock);
    mUpdates.erase(tableName);
}

}  // namespace NmDatabase::NmInternal
