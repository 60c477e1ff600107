// The one door through which the database reaches its two archive pools and its delete pool.
//
// Thread-safe, since it has no state. The pools' errors pass through.
#pragma once

#include <functional>
#include <string>

#include "Database/Workers/ArchiveThreadPool.h"
#include "Database/Workers/DeleteThreadPool.h"

namespace NmDatabase {

class ImArchiveTaskManager {
public:
    // Returns the empty string for a bank without an alternate id and for an unknown one.
    using CmAlternateIdOfBank = std::function<std::string(const NmFile::CmDirectory& bank)>;

    virtual ~ImArchiveTaskManager() = default;
    // These three return whether the task was queued. A move has low priority and drops all buffered records.
    virtual bool AddTableMoveTask(SmArchiveRequest request) = 0;
    virtual bool AddHighPriorityArchiveTask(const SmArchiveRequest& request) = 0;
    virtual bool AddLowPriorityArchiveTask(const SmArchiveRequest& request) = 0;
    virtual void AddDeleteTask(const SmArchiveTableDeletion& request) = 0;
    virtual bool IsArchiveTaskQueued(const std::string& name) const = 0;
    virtual bool IsDeleteTaskQueued(const std::string& name) const = 0;
    // Returns the document "archive_info" in UTF-16, low byte first. Throws CmDatabaseError.
    virtual std::string GetArchiveInfo(const CmAlternateIdOfBank& alternateIdOf) const = 0;
};

class CmArchiveTaskManager final : public ImArchiveTaskManager {
public:
    CmArchiveTaskManager(ImArchiveThreadPool& lowPriority, ImArchiveThreadPool& highPriority,
                         ImDeleteThreadPool& deletions)
        : mLowPriority(lowPriority), mHighPriority(highPriority), mDeletions(deletions) {}

    bool AddTableMoveTask(SmArchiveRequest request) override {
        request.dropBuffered = SmDropBuffered::All;
        return mLowPriority.AddTask(request);
    }
    bool AddHighPriorityArchiveTask(const SmArchiveRequest& request) override { return mHighPriority.AddTask(request); }
    bool AddLowPriorityArchiveTask(const SmArchiveRequest& request) override { return mLowPriority.AddTask(request); }
    void AddDeleteTask(const SmArchiveTableDeletion& request) override { mDeletions.AddDeleteTask(request); }
    bool IsArchiveTaskQueued(const std::string& name) const override {
        return mLowPriority.IsQueued(name) || mHighPriority.IsQueued(name);
    }
    bool IsDeleteTaskQueued(const std::string& name) const override { return mDeletions.IsQueued(name); }
    std::string GetArchiveInfo(const CmAlternateIdOfBank& alternateIdOf) const override;

private:
    ImArchiveThreadPool& mLowPriority;
    ImArchiveThreadPool& mHighPriority;
    ImDeleteThreadPool& mDeletions;
};

}  // namespace NmDatabase
