/*
 * Copies the set fields of one configuration update over another and reports whether there were
 * any. Unset fields leave the target as it was.
 */
#include "Database/Configuration/DatabaseConfiguration.h"

namespace NmDatabase {

// The path is neither copied nor counted, so the target stays the update of its own bank.
bool SmBankConfigurationUpdate::MergeInto(SmBankConfigurationUpdate& target) const {
    bool merged = description.CopyTo(target.description);
    merged |= maxSize.CopyTo(target.maxSize);
    merged |= maxTime.CopyTo(target.maxTime);
    merged |= archiveSchedule.CopyTo(target.archiveSchedule);
    merged |= archiveSkipTime.CopyTo(target.archiveSkipTime);
    merged |= archiveLink.CopyTo(target.archiveLink);
    return merged;
}

bool SmTableConfigurationUpdate::MergeInto(SmTableConfigurationUpdate& target) const {
    // Joining with |= runs each CopyTo; with || the first field that is set would keep the later
    // ones from being copied.
    bool merged = description.CopyTo(target.description);
    merged |= group.CopyTo(target.group);
    merged |= preBufferMode.CopyTo(target.preBufferMode);
    merged |= bufferedTimeToKeep.CopyTo(target.bufferedTimeToKeep);
    merged |= pruneDataDuringArchiving.CopyTo(target.pruneDataDuringArchiving);
    merged |= monitorLiveTableForOldData.CopyTo(target.monitorLiveTableForOldData);
    return merged;
}

}  // namespace NmDatabase
