#include "Database/Engine/StickerFile.h"

#include <charconv>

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

constexpr char HexDigits[] = "0123456789ABCDEF";

// Clients choose the ids, and must find them unchanged. A byte that XML cannot carry in an attribute, and the percent
// sign itself, are written as a percent sign and two digits.
std::string Encode(std::string_view text) {
    std::string result;
    while (!text.empty()) {
        const std::size_t length = GetCharacterLength(text);
        const auto byte = static_cast<unsigned char>(text.front());
        if (length == 0 || byte < ' ' || byte == '%') {
            result += {'%', HexDigits[byte / 16], HexDigits[byte % 16]};
            text.remove_prefix(1);
            continue;
        }
        const std::string_view entity = GetEntity(text.front());
        result += entity.empty() ? text.substr(0, length) : entity;
        text.remove_prefix(length);
    }
    return result;
}

std::string Decode(const std::string& text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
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
    if (error != std::errc() || end != text.data() + text.size())
        NM_THROW(CmError, "The attribute '" + std::string(attribute) + "' is not a number!");
    return number;
}

SmSticker ReadSticker(const CmDomElement& element) {
    SmSticker sticker{Decode(element.Attribute("id")), CmTimeStamp::FromTicks(GetNumber(element, "begin")),
                      CmTimeStamp::FromTicks(GetNumber(element, "end"))};
    TableStickerHandler::ValidateSticker(sticker);
    return sticker;
}

}  // namespace

std::optional<SmStickerSet> ReadStickerFile(const CmDirectory& bank, const char* name) {
    const CmFile file(bank.GetPath(), name);
    if (!file.IsRegular()) return std::nullopt;
    VerifyChecksum(file);
    const CmDomDocument document = CmDomDocument::FromFile(file);
    SmStickerSet set;
    ReadInContext("stickers", [&] {
        set.version = {document.Root().Attribute("server"), GetNumber(document.Root(), "version")};
        const auto readSticker = [&](const CmDomElement& child) {
            set.stickers.emplace_back(Decode(child.Attribute("table")), ReadSticker(child));
        };
        const auto readInherited = [&](const CmDomElement& child) {
            set.inherited.insert(
                {Decode(child.Attribute("table")), Decode(child.Attribute("from")), Decode(child.Attribute("id"))});
        };
        ReadChildren(document.Root(), IgnoreOthers, On("sticker", readSticker), On("inherited", readInherited));
    });
    return set;
}

void WriteStickerFile(const CmDirectory& bank, const SmStickerSet& set) {
    const auto attribute = [](const char* name, const std::string& value) {
        return std::string(" ") + name + "=\"" + Encode(value) + '"';
    };
    std::string text = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<stickers" + attribute("server", set.version.id) +
                       attribute("version", std::to_string(set.version.number)) + ">\n";
    for (const auto& [table, sticker] : set.stickers)
        text += "  <sticker" + attribute("table", table) + attribute("id", sticker.id) +
                attribute("begin", std::to_string(sticker.begin.GetTicks())) +
                attribute("end", std::to_string(sticker.end.GetTicks())) + "/>\n";
    for (const SmInheritedSticker& each : set.inherited)
        text += "  <inherited" + attribute("table", each.liveName) + attribute("from", each.owner) +
                attribute("id", each.id) + "/>\n";
    text += "</stickers>";

    for (const char* const name : {StickerCopyFileName, StickerFileName}) {
        const CmFile temporary(bank.GetPath(), TemporaryStickerFileName);
        RemoveSpecialFile(temporary);
        CmDatabaseStorage::WriteFile(temporary, text);
        AppendChecksum(temporary);
        CmDatabaseStorage::ReplaceWithSyncedFile(bank, TemporaryStickerFileName, name);
    }
}

}  // namespace NmDatabase
