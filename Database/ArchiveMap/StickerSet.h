// All stickers of a server, as its banks store them. Plain values.
#pragma once

#include <compare>
#include <list>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "Database/TableRegistry/TableStickerHandler.h"

namespace NmDatabase {

// Pairs of a live table's name and one of its stickers.
using CmStickerList = std::list<std::pair<std::string, SmSticker>>;

struct SmStoredSticker {
    std::string liveName;
    SmSticker sticker;
    NmTimeStamp::CmTimeStamp changed;
    bool deleted = false;  // Only the names and the time of the change are of interest then.
};

// A live table whose archives a sticker of another live table locks. See CmArchiveMap::InheritStickers.
struct SmInheritedSticker {
    auto operator<=>(const SmInheritedSticker&) const = default;

    std::string liveName;
    std::string owner;
    std::string id;
};

struct SmStickerSet {
    // The runs of servers whose stickers are in the list, oldest first. The last one has stored it. Each start of a
    // server makes up a new id, so one can tell whether another server has used a disk meanwhile.
    std::vector<std::string> runs;
    std::list<SmStoredSticker> stickers;
    std::set<SmInheritedSticker> inherited;
    // The bank's sync key when the set was stored. Each program that opens the bank for writing makes up another one.
    // Earlier versions stored none.
    std::optional<std::string> syncKey = {};
};

}  // namespace NmDatabase
