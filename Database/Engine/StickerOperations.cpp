#include "Database/Engine/StickerOperations.h"

#include <chrono>
#include <map>
#include <string>

using NmError::CmError;

namespace NmDatabase {
namespace {

constexpr std::chrono::seconds Patience(5);

}  // namespace

template <class Work>
auto CmStickerOperations::Report(const std::string& liveName, SmEventId id, const char* eventText, const char* message,
                                 const Work& work) {
    try {
        return work();
    } catch (const CmError& cause) {
        PostTableErrorEvent(mContext.events, liveName, id, eventText, cause);
        NM_THROW(CmDatabaseError, message, cause);
    }
}

void CmStickerOperations::SetStickers(const CmStickerList& stickers) {
    try {
        const SmStickerSet before = mContext.archiveMap.GetStickerSet();
        mContext.archiveMap.SetStickers(stickers);
        mContext.stickerStore.SaveStickers();
        if (!stickers.empty()) ReportDropped(before.stickers);
        CmNameSet names;
        for (const auto& each : stickers) names.insert(each.first);
        SplitTables(names);
    } catch (const CmError& cause) {
        PostErrorEvent(mContext.events, SmEventId::SetStickersFailed, "Setting stickers failed", cause);
        NM_THROW(CmDatabaseError, "Error setting stickers", cause);
    }
}

void CmStickerOperations::SplitTables(const CmNameSet& names) {
    std::map<NmFile::CmDirectory, CmNameSet> banks;
    for (const std::string& name : names)
        if (const CmTablePtr table = mContext.tables.FindTable(name)) banks[table->GetParentPath()].insert(name);
    // Another client's stickers may keep a bank busy the first time.
    for (int round = 0; round < 2 && !banks.empty(); ++round) {
        std::erase_if(banks, [this](const auto& each) {
            return mSplits.Start(each.first, [this, tables = each.second] {
                for (const std::string& name : tables) mSplitter.SplitTableIfStickered(name);
            }) == SmWorkStart::Begun;
        });
        mSplits.Wait(Patience);
    }
}

// A client that sends only some of the stickers unlocks the others, so this leaves a trace.
void CmStickerOperations::ReportDropped(const CmStickerList& previous) {
    std::map<std::string, CmNameSet, CmNameSet::key_compare> current;
    for (const auto& each : mContext.archiveMap.GetStickerSet().stickers) current[each.first].insert(each.second.id);
    std::string dropped;
    for (const auto& each : previous) {
        const auto ids = current.find(each.first);
        if (ids == current.end() || !ids->second.contains(each.second.id))
            dropped += "\n'" + each.second.id + "' of table '" + each.first + "'";
    }
    if (!dropped.empty())
        mContext.events.PostEvent({SmEventId::StickersReplaced, SmSeverity::Warning,
                                   "A client has sent all stickers. These are no longer among them:" + dropped});
}

void CmStickerOperations::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::CreateStickerFailed, "Create sticker failed", "Error creating sticker", [&] {
        mContext.archiveMap.CreateSticker(liveName, sticker);
        mContext.stickerStore.SaveStickers();
        SplitTables({liveName});
    });
}

void CmStickerOperations::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::UpdateStickerFailed, "Update sticker failed", "Error updating sticker", [&] {
        mContext.archiveMap.UpdateSticker(liveName, sticker);
        mContext.stickerStore.SaveStickers();
        SplitTables({liveName});
    });
}

void CmStickerOperations::DeleteSticker(const std::string& liveName, const std::string& id) {
    Report(liveName, SmEventId::DeleteStickerFailed, "Deleting sticker failed", "Error deleting sticker", [&] {
        mContext.archiveMap.DeleteSticker(liveName, id);
        mContext.stickerStore.SaveStickers();
    });
}

std::int64_t CmStickerOperations::GetStickerSize(const std::string& liveName, const std::string& id) {
    return Report(liveName, SmEventId::GetStickerSizeFailed, "Getting sticker size failed",
                  "Error getting sticker size", [&] { return mContext.archiveMap.GetStickerSize(liveName, id); });
}

}  // namespace NmDatabase
