// Changes the stickers in the archive map, and stores them. A live table whose records a sticker overlaps is split
// before the call returns, so that the rest of the table can be deleted.
//
// Thread-safe. A failure is posted as an event and thrown as CmDatabaseError.
#pragma once

#include <cstdint>
#include <string>

#include "Database/Engine/TableSplitter.h"

namespace NmDatabase {

class CmStickerOperations {
public:
    CmStickerOperations(CmEngineContext& context, CmTableSplitter& splitter) : mContext(context), mSplitter(splitter) {}

    void SetStickers(const CmStickerList& stickers);
    void CreateSticker(const std::string& liveName, const SmSticker& sticker);
    void UpdateSticker(const std::string& liveName, const SmSticker& sticker);
    void DeleteSticker(const std::string& liveName, const std::string& id);
    std::int64_t GetStickerSize(const std::string& liveName, const std::string& id);

private:
    void ReportDropped(const CmStickerList& previous);
    template <class Work>
    auto Report(const std::string& liveName, SmEventId id, const char* eventText, const char* message,
                const Work& work);

    CmEngineContext& mContext;
    CmTableSplitter& mSplitter;
};

}  // namespace NmDatabase
