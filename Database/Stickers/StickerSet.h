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
    std::string run;       // Who has made this change; see SmStickerSet.
    bool deleted = false;  // Only the names and the time of the change are of interest then.
};

// A live table whose archives a sticker of another live table locks. See CmStickers::InheritStickers.
struct SmInheritedSticker {
    auto operator<=>(const SmInheritedSticker&) const = default;

    std::string liveName;
    std::string owner;
    std::string id;
};

// A camera that was deleted with all its recordings, or handed to another live table, while a bank was away. Its
// recordings in the bank follow when it returns.
struct SmDeletedCamera {
    auto operator<=>(const SmDeletedCamera&) const = default;

    std::string bank;  // Its path.
    std::string camera;
    // In the order of recording; see Table/RecordingOrder.h. It tells which recordings are older, whatever the clock
    // said.
    NmTimeStamp::CmTimeStamp place;
    std::string successor = {};  // The other live table, if there is one.
};

struct SmStickerSet {
    // The runs of the server that has stored the list, oldest first. A run begins at each start and whenever a bank
    // leaves, so one can tell whether two servers have used the banks apart from each other.
    std::vector<std::string> runs;
    std::list<SmStoredSticker> stickers;
    std::set<SmInheritedSticker> inherited;
    std::set<SmDeletedCamera> deletedCameras = {};
    // See CmArchiveMap::GetHighestPlace. The table that has it can be in a bank that is away at the next start.
    NmTimeStamp::CmTimeStamp highestPlace = {};
    // The bank's sync key when the set was stored. Each program that opens the bank for writing makes up another one.
    // Earlier versions stored none.
    std::optional<std::string> syncKey = {};
};

}  // namespace NmDatabase
