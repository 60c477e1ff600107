// Lets clients in this process play a camera that has no live table, because nobody has recorded it yet, or because the
// disk of the live table is away.
//
// Archives can only be read through their live table, so an empty one stands in for it. It lies in a private temporary
// folder, which goes with its last user. It is in no bank and in no list, so a recorder can take its name at any time.
// Its players then have to open the table again.
//
// Thread-safe. Failures throw NmError::CmError.
#pragma once

#include <memory>
#include <string>

#include "Database/Engine/EngineContext.h"

namespace NmDatabase {

class CmMissingTables final : public ImTableSource {
public:
    explicit CmMissingTables(CmEngineContext& context) : mContext(context) {}

    // Opens the table of that name, or one that stands in for it.
    CmTablePtr OpenTableToPlay(const std::string& name);

    // For cursors. These also find a stand-in that is open.
    CmTablePtr OpenTable(const std::string& name) override;
    void CloseTable(const CmTablePtr& table) override { mContext.tables.CloseTable(table); }
    bool TableExists(const std::string& name, SmArchives archives) const override;

private:
    CmTablePtr FindStandIn(const std::string& name) const;
    CmTablePtr MakeStandIn(const std::string& name) const;

    CmEngineContext& mContext;
    mutable NmThread::CmCriticalSection mLock{"CmMissingTables"};
    CmNameMap<std::weak_ptr<CmTable>> mStandIns NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
