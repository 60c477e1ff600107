/*
 * Carries out requests to set, create, update, delete and measure stickers, and reports a failure
 * both as an event and as an exception. A change goes into the stickers in memory first, then to
 * the sticker store, and only then are the tables it names split. SetStickers replaces the whole
 * list and goes on even if no bank can store it, while changes to one table pass through
 * ChangeStickers, which refuses them in that case. Splitting is handed to mSplits bank by bank,
 * and the request waits for it only for a limited time.
 */
#include "Database/Engine/StickerOperations.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <string>
#include <utility>

using NmError::CmError;

namespace NmDatabase {
namespace {

// Handed to mSplits.Wait once a round. SplitTables has at most two rounds, so a request spends up
// to ten seconds of patience.
constexpr std::chrono::seconds Patience(5);

}  // namespace

// Returns what the work returns, if anything. A CmError is posted as an event of the table and
// becomes the cause of a CmDatabaseError; other exceptions pass through without an event. Because
// the return type is deduced, this definition must stand before the methods that call it.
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
        // Taken before the change, because ReportDropped must know which stickers were live until
        // now.
        const SmStickerSet before = mContext.stickers.GetStickerSet();
        mContext.stickers.SetStickers(stickers);
        if (mContext.events.GetProblems().Has(SmEventId::WaitingForStickers))
            mContext.events.PostEvent(
                {SmEventId::WaitingForStickers, SmSeverity::Info, "A client has sent its stickers."});
        mContext.stickerStore.SaveStickers();
        // An empty list is set and saved by now. It names no table to check or split, and
        // ReportDropped is not reached either.
        if (stickers.empty()) return;
        // The client sends its stickers again after each start, so they are accepted even if no bank can store them.
        if (!mContext.stickerStore.CanStore())
            mContext.events.PostEvent({SmEventId::StoringStickersFailed, SmSeverity::Warning,
                                       "No bank can store the stickers, because all are read-only! They are in force "
                                       "until the server stops."});
        ReportDropped(before);
        // Gathers the names first, so a table with three stickers is checked and split once.
        CmNameSet names;
        for (const auto& each : stickers) names.insert(each.first);
        CheckNames(names);
        SplitTables(names);
    } catch (const CmError& cause) {
        PostErrorEvent(mContext.events, SmEventId::SetStickersFailed, "Setting stickers failed", cause);
        NM_THROW(CmDatabaseError, "Error setting stickers", cause);
    }
}

void CmStickerOperations::CheckNames(const CmNameSet& names) {
    for (const std::string& name : names)
        mContext.CheckName(CmEngineContext::SmNamed::Camera, name, "Its stickers are kept, but protect nothing now.");
}

// Only archives can be locked alone. But the stickers are in force already, and protect the live tables too, so a
// failure is no failure of the request.
void CmStickerOperations::SplitTables(const CmNameSet& names) {
    // Catches the error of each table by itself, so that one failure does not keep the bank's
    // other tables from being split.
    const auto split = [this](const std::string& name) {
        try {
            mSplitter.SplitTableIfStickered(name);
        } catch (const CmError& cause) {
            PostTableErrorEvent(mContext.events, name, SmEventId::ArchivingTableFailed,
                                "A sticker is in force, but its table could not be split", cause);
        }
    };
    // One piece of work per bank, keyed by the parent path of its tables. Names without a table
    // and tables on read-only banks drop out here without an event.
    std::map<NmFile::CmDirectory, CmNameSet> banks;
    for (const std::string& name : names)
        if (const CmTablePtr table = mContext.tables.FindTable(name); table && table->GetStorageBank()->IsWritable())
            banks[table->GetParentPath()].insert(name);
    // Another client's stickers may keep a bank busy the first time.
    for (int round = 0; round < 2 && !banks.empty(); ++round) {
        // A bank leaves the map once its work has begun; the others get a second try and are then
        // left alone without an error. If bank A is free and B is busy, round one starts A and
        // waits, and round two tries only B. The work holds its own copies of split and the names,
        // because the map entry is erased at once and the work may outlast the wait.
        std::erase_if(banks, [&](const auto& each) {
            return mSplits.Start(each.first, [split, tables = each.second] { std::ranges::for_each(tables, split); }) ==
                   SmWorkStart::Begun;
        });
        mSplits.Wait(Patience);
    }
}

// A client that sends only some of the stickers unlocks the others, so this leaves a trace.
void CmStickerOperations::ReportDropped(const SmStickerSet& before) {
    std::set<std::pair<std::string, std::string>> living;
    for (const SmStoredSticker& each : before.stickers)
        if (!each.deleted) living.emplace(each.liveName, each.sticker.id);
    std::string dropped;
    // Relies on the set keeping deleted stickers as marked entries. If a and b were live, c was
    // already deleted and the client sends only a, then b is reported, but c is not, as it is
    // missing from living.
    for (const SmStoredSticker& each : mContext.stickers.GetStickerSet().stickers)
        if (each.deleted && living.contains({each.liveName, each.sticker.id}))
            dropped += "\n'" + each.sticker.id + "' of table '" + each.liveName + "'";
    if (!dropped.empty())
        mContext.events.PostEvent({SmEventId::StickersReplaced, SmSeverity::Warning,
                                   "A client has sent all stickers. These are no longer among them:" + dropped});
}

// Changes the stickers of one table, unless the change would be lost with the end of the server.
template <class Change>
void CmStickerOperations::ChangeStickers(const Change& change) {
    // Asked before the change, so that a refusal leaves the stickers in memory as they were.
    if (!mContext.stickerStore.CanStore())
        NM_THROW(CmDatabaseError, "No bank can store the change, because all are read-only.");
    change(mContext.stickers);
    mContext.stickerStore.SaveStickers();
}

// If the change or its saving throws, the name is not checked and no table is split.
void CmStickerOperations::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::CreateStickerFailed, "Create sticker failed", "Error creating sticker", [&] {
        ChangeStickers([&](CmStickers& stickers) { stickers.CreateSticker(liveName, sticker); });
        CheckNames({liveName});
        SplitTables({liveName});
    });
}

// Does not check the name as CreateSticker does, but tries the split again with the changed
// sticker in force.
void CmStickerOperations::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::UpdateStickerFailed, "Update sticker failed", "Error updating sticker", [&] {
        ChangeStickers([&](CmStickers& stickers) { stickers.UpdateSticker(liveName, sticker); });
        SplitTables({liveName});
    });
}

// Ends with the save, since taking a sticker away gives no new reason to split a table.
void CmStickerOperations::DeleteSticker(const std::string& liveName, const std::string& id) {
    Report(liveName, SmEventId::DeleteStickerFailed, "Deleting sticker failed", "Error deleting sticker",
           [&] { ChangeStickers([&](CmStickers& stickers) { stickers.DeleteSticker(liveName, id); }); });
}

// Changes and saves nothing, so it does not ask CanStore and also answers when all banks are
// read-only.
std::int64_t CmStickerOperations::GetStickerSize(const std::string& liveName, const std::string& id) {
    return Report(liveName, SmEventId::GetStickerSizeFailed, "Getting sticker size failed",
                  "Error getting sticker size", [&] { return mContext.stickers.GetStickerSize(liveName, id); });
}

}  // namespace NmDatabase
