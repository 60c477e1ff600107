/*
 * Turns a bank's sticker list into XML and back, and keeps it on disk as two equal files and a
 * marker file that stands for a list without live stickers. ToXml and ReadStickerFile mirror each
 * other, so an element or attribute changed in one needs its counterpart in the other. Reading
 * verifies the checksum before it parses, and writing appends it before a temporary file takes its
 * real name. The marker goes away before a list with live stickers appears and comes back only
 * after a list without them is in place.
 */
#include "Database/Engine/StickerFile.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <sstream>

#include "Database/Bank/BankFiles.h"
#include "Database/Formats/CacheFileChecksum.h"
#include "Database/Formats/Xml/DomElement.h"
#include "Database/Formats/Xml/ElementReader.h"
#include "Database/Formats/Xml/XmlText.h"
#include "Database/Storage/DatabaseStorage.h"

using NmError::CmError;
using NmFile::CmDirectory;
using NmFile::CmFile;

namespace NmDatabase {
namespace {

using namespace NmXml;
using NmTimeStamp::CmTimeStamp;

// Capital digits only, so Decode leaves a lower-case pair such as %0a as it stands.
constexpr char HexDigits[] = "0123456789ABCDEF";

// Clients choose the ids, and must find them unchanged. A byte that XML cannot carry in an attribute, and the percent
// sign itself, are written as a percent sign and two digits.
std::string Encode(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const std::size_t length = GetCharacterLength(text);
        const auto byte = static_cast<unsigned char>(text.front());
        // A length of zero means that no character starts here; just one byte is escaped, and the
        // rest is looked at again. A line feed, byte 10, becomes %0A. The percent sign, byte 37,
        // becomes %25, so that Decode cannot take one in an id for an escape.
        if (length == 0 || byte < ' ' || byte == '%') {
            result += {'%', HexDigits[byte / 16], HexDigits[byte % 16]};
            text.remove_prefix(1);
            continue;
        }
        // Characters with an entity are turned back by the XML parser; Decode knows only the
        // percent escapes.
        const std::string_view entity = GetEntity(text.front());
        result += entity.empty() ? text.substr(0, length) : entity;
        text.remove_prefix(length);
    }
    return result;
}

// Undoes the percent escapes in a single pass, so a percent sign it has produced is not read
// again: %2541 gives %41, not A. A percent sign without two hex digits after it is kept as text.
std::string Decode(const std::string& text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // At the last character i + 1 equals the size, which substr accepts and answers with an
        // empty view. The zero character used instead is not found, because the view of HexDigits
        // ends before its terminating zero.
        const std::string_view digits = std::string_view(text).substr(i + 1, 2);
        const std::size_t high = std::string_view(HexDigits).find(digits.empty() ? '\0' : digits.front());
        const std::size_t low = std::string_view(HexDigits).find(digits.empty() ? '\0' : digits.back());
        if (text[i] != '%' || digits.size() != 2 || high >= 16 || low >= 16) {
            result += text[i];
        } else {
            result += static_cast<char>(high * 16 + low);
            i += 2;
        }
    }
    return result;
}

std::uint64_t GetNumber(const CmDomElement& element, const char* attribute) {
    const std::string text = element.Attribute(attribute);
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be one decimal number. For an unsigned type from_chars takes neither a
    // sign nor leading space, and it reports empty text and overflow as errors. It stops at the x
    // of 12x without an error, which the comparison with the end catches.
    if (error != std::errc() || end != text.data() + text.size())
        NM_THROW(CmError, "The attribute '" + std::string(attribute) + "' is not a number!");
    return number;
}

// Earlier versions stored neither the times of changes nor who has made them.
SmStoredSticker ReadName(const CmDomElement& element, const std::string& lastRun) {
    // A missing time becomes a default CmTimeStamp, while a malformed one still throws in
    // GetNumber.
    const bool hasTime = element.FindAttribute("changed").has_value();
    return {Decode(element.Attribute("table")),
            {Decode(element.Attribute("id")), {}, {}},
            hasTime ? CmTimeStamp::FromTicks(GetNumber(element, "changed")) : CmTimeStamp(),
            element.FindAttribute("by").value_or(lastRun)};
}

// For live stickers only, since a deleted one is written without begin and end.
SmStoredSticker ReadSticker(const CmDomElement& element, const std::string& lastRun) {
    SmStoredSticker stored = ReadName(element, lastRun);
    stored.sticker.begin = CmTimeStamp::FromTicks(GetNumber(element, "begin"));
    stored.sticker.end = CmTimeStamp::FromTicks(GetNumber(element, "end"));
    TableStickerHandler::ValidateSticker(stored.sticker);
    return stored;
}

// Splits at white space and yields no empty words, so an empty text gives an empty list. A run
// must contain no white space to come back whole.
std::vector<std::string> SplitWords(const std::string& text) {
    std::istringstream words(text);
    return {std::istream_iterator<std::string>(words), {}};
}

// The set must have at least one run, because the last one becomes the server attribute.
std::string ToXml(const SmStickerSet& set) {
    const auto attribute = [](const char* name, const std::string& value) {
        return std::string(" ") + name + "=\"" + Encode(value) + '"';
    };
    std::string earlierRuns;
    // Compares addresses, not values, so only the last element is left out, even if an earlier one
    // equals it. Runs A, B and C put "A B" into after and C into server, from which
    // ReadStickerFile rebuilds the same order.
    for (const std::string& run : set.runs)
        if (&run != &set.runs.back()) earlierRuns += (earlierRuns.empty() ? "" : " ") + run;
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<stickers" + attribute("server", set.runs.back()) +
                       attribute("version", "1") + attribute("after", earlierRuns) +
                       attribute("synckey", set.syncKey.value_or(std::string())) +
                       attribute("place", std::to_string(set.highestPlace.GetTicks())) + ">\n";
    for (const SmStoredSticker& each : set.stickers) {
        text += (each.deleted ? "  <deleted" : "  <sticker") + attribute("table", each.liveName) +
                attribute("id", each.sticker.id);
        // A deleted sticker keeps its table, id, time and run, which are just the attributes that
        // ReadName reads.
        if (!each.deleted)
            text += attribute("begin", std::to_string(each.sticker.begin.GetTicks())) +
                    attribute("end", std::to_string(each.sticker.end.GetTicks()));
        text += attribute("changed", std::to_string(each.changed.GetTicks())) + attribute("by", each.run) + "/>\n";
    }
    for (const SmInheritedSticker& each : set.inherited)
        text += "  <inherited" + attribute("table", each.liveName) + attribute("from", each.owner) +
                attribute("id", each.id) + "/>\n";
    // An empty successor marks a deleted camera, any other a moved one. Both kinds are read back
    // by readDeletedCamera, which takes a missing "to" as an empty successor.
    for (const SmDeletedCamera& each : set.deletedCameras)
        text += (each.successor.empty() ? "  <deleted_camera" : "  <moved_camera" + attribute("to", each.successor)) +
                attribute("bank", each.bank) + attribute("table", each.camera) +
                attribute("time", std::to_string(each.place.GetTicks())) + "/>\n";
    return text + "</stickers>";
}

}  // namespace

std::optional<SmStickerSet> ReadStickerFile(const CmDirectory& bank, const char* name) {
    const CmFile file(bank.GetPath(), name);
    if (!file.IsRegular()) return std::nullopt;
    // Must come before parsing, so that a damaged file is rejected even if it is still well-formed
    // XML.
    VerifyChecksum(file);
    const CmDomDocument document = CmDomDocument::FromFile(file);
    SmStickerSet set;
    ReadInContext("stickers", [&] {
        // The runs are read before the children, because readSticker and readDeleted fall back on
        // runs.back(), which must be the server by then.
        set.runs = SplitWords(document.Root().FindAttribute("after").value_or(std::string()));
        set.runs.push_back(document.Root().Attribute("server"));
        set.syncKey = document.Root().FindAttribute("synckey");
        if (document.Root().FindAttribute("place"))  // Earlier versions stored none.
            set.highestPlace = CmTimeStamp::FromTicks(GetNumber(document.Root(), "place"));
        const auto readSticker = [&](const CmDomElement& child) {
            set.stickers.push_back(ReadSticker(child, set.runs.back()));
        };
        const auto readDeleted = [&](const CmDomElement& child) {
            set.stickers.push_back(ReadName(child, set.runs.back()));
            set.stickers.back().deleted = true;
        };
        const auto readInherited = [&](const CmDomElement& child) {
            set.inherited.insert(
                {Decode(child.Attribute("table")), Decode(child.Attribute("from")), Decode(child.Attribute("id"))});
        };
        const auto readDeletedCamera = [&](const CmDomElement& child) {
            set.deletedCameras.insert({Decode(child.Attribute("bank")), Decode(child.Attribute("table")),
                                       CmTimeStamp::FromTicks(GetNumber(child, "time")),
                                       Decode(child.FindAttribute("to").value_or(std::string()))});
        };
        ReadChildren(document.Root(), IgnoreOthers, On("sticker", readSticker), On("deleted", readDeleted),
                     On("inherited", readInherited), On("deleted_camera", readDeletedCamera),
                     On("moved_camera", readDeletedCamera));
    });
    return set;
}

bool HadNoStickers(const CmDirectory& bank) { return CmDatabaseStorage::FileExists(bank, NoStickersFileName); }

void WriteStickerFile(const CmDirectory& bank, const SmStickerSet& set) {
    const std::string text = ToXml(set);
    // Deleted entries do not count: a set with three deleted stickers and no live one still gets
    // the marker.
    const bool hasStickers = std::ranges::any_of(set.stickers, [](const auto& each) { return !each.deleted; });
    // The removal is synced before the new list appears. Otherwise a power failure could leave the
    // marker beside a list with live stickers, and HadNoStickers would deny them if that list were
    // lost.
    if (hasStickers && HadNoStickers(bank)) {
        CmDatabaseStorage::DeleteFileIfExists(bank, NoStickersFileName);
        bank.Sync();
    }
    // The copy goes first, so a failure between the rounds leaves a new copy beside the old main
    // file, each of them complete.
    for (const char* const name : {StickerCopyFileName, StickerFileName}) {
        const CmFile temporary(bank.GetPath(), TemporaryStickerFileName);
        RemoveSpecialFile(temporary);
        CmDatabaseStorage::WriteFile(temporary, text);
        AppendChecksum(temporary);
        CmDatabaseStorage::ReplaceWithSyncedFile(bank, TemporaryStickerFileName, name);
    }
    // Comes last, because an earlier marker would claim that there are no stickers while the files
    // could still hold live ones.
    if (!hasStickers && !HadNoStickers(bank)) CmFile(bank.GetPath(), NoStickersFileName).Touch();
}

}  // namespace NmDatabase
