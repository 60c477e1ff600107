#include "Database/Engine/StickerOperations.h"

using NmError::CmError;

namespace NmDatabase {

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
        mContext.archiveMap.SetStickers(stickers);
        CmNameSet done;
        for (const auto& each : stickers)
            if (done.insert(each.first).second) mSplitter.SplitTableIfStickered(each.first);
    } catch (const CmError& cause) {
        PostErrorEvent(mContext.events, SmEventId::SetStickersFailed, "Setting stickers failed", cause);
        NM_THROW(CmDatabaseError, "Error setting stickers", cause);
    }
}

void CmStickerOperations::CreateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::CreateStickerFailed, "Create sticker failed", "Error creating sticker", [&] {
        mContext.archiveMap.CreateSticker(liveName, sticker);
        mSplitter.SplitTableIfStickered(liveName);
    });
}

void CmStickerOperations::UpdateSticker(const std::string& liveName, const SmSticker& sticker) {
    Report(liveName, SmEventId::UpdateStickerFailed, "Update sticker failed", "Error updating sticker", [&] {
        mContext.archiveMap.UpdateSticker(liveName, sticker);
        mSplitter.SplitTableIfStickered(liveName);
    });
}

void CmStickerOperations::DeleteSticker(const std::string& liveName, const std::string& id) {
    Report(liveName, SmEventId::DeleteStickerFailed, "Deleting sticker failed", "Error deleting sticker",
           [&] { mContext.archiveMap.DeleteSticker(liveName, id); });
}

std::int64_t CmStickerOperations::GetStickerSize(const std::string& liveName, const std::string& id) {
    return Report(liveName, SmEventId::GetStickerSizeFailed, "Getting sticker size failed",
                  "Error getting sticker size", [&] { return mContext.archiveMap.GetStickerSize(liveName, id); });
}

}  // namespace NmDatabase
