// All stickers of a server, as its banks store them. Plain values.
#pragma once

#include <compare>
#include <cstdint>
#include <list>
#include <set>
#include <string>
#include <utility>

#include "Database/TableRegistry/TableStickerHandler.h"

namespace NmDatabase {

// Pairs of a live table's name and one of its stickers.
using CmStickerList = std::list<std::pair<std::string, SmSticker>>;

// Tells the copies apart that the banks hold. The server with the first sticker makes up the id, and each change of a
// sticker raises the number. Without an id there has never been a sticker, and 0 means that no client has said so yet.
struct SmStickerVersion {
    bool operator==(const SmStickerVersion&) const = default;

    std::string id;
    std::uint64_t number = 0;
};

// A live table whose archives a sticker of another live table locks. See CmArchiveMap::InheritStickers.
struct SmInheritedSticker {
    auto operator<=>(const SmInheritedSticker&) const = default;

    std::string liveName;
    std::string owner;
    std::string id;
};

struct SmStickerSet {
    SmStickerVersion version;
    CmStickerList stickers;
    std::set<SmInheritedSticker> inherited;
};

}  // namespace NmDatabase
