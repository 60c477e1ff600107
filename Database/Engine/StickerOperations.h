// Changes the stickers, and stores them. A live table whose records a sticker overlaps is then split, so that the rest
// of the table can be deleted. If that fails, the sticker holds anyway. A disk that does not answer is given some
// seconds.
//
// Thread-safe. A failure is posted as an event and thrown as CmDatabaseError.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Engine/TableSplitter.h"
#include "Database/Workers/BankThreads.h"

namespace NmDatabase {

class CmStickerOperations {
public:
    CmStickerOperations(CmEngineContext& context, CmTableSplitter& splitter) : mContext(context), mSplitter(splitter) {}

    void SetStickers(const CmStickerList& stickers);
    void CreateSticker(const std::string& liveName, const SmSticker& sticker);
    void UpdateSticker(const std::string& liveName, const SmSticker& sticker);
    void DeleteSticker(const std::string& liveName, const std::string& id);
    std::int64_t GetStickerSize(const std::string& liveName, const std::string& id);
    // Waits for all disks. Call it before the tables are closed.
    void Finish() { mSplits.WaitForAll(); }

private:
    void CheckNames(const CmNameSet& names);
    void SplitTables(const CmNameSet& names);
    void ReportDropped(const SmStickerSet& before);
    template <class Change>
    void ChangeStickers(const Change& change);
    template <class Work>
    auto Report(const std::string& liveName, SmEventId id, const char* eventText, const char* message,
                const Work& work);

    CmEngineContext& mContext;
    CmTableSplitter& mSplitter;
    CmBankThreads mSplits{"Splitting tables with stickers", mContext.events};
};

}  // namespace NmDatabase
