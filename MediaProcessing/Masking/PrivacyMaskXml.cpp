/*
 * Turns the XML text of a mask into a grid definition, or throws std::invalid_argument with a
 * fixed message. The public function checks the length, parses the text and hands the document to
 * ReadDocument, which adds the methods first, then sets the grid size and fills the rows. That
 * order matters, because a cell can only be given a selector whose method is already known. Small
 * helpers fetch attributes and element texts and convert them, and each throws on its own kind of
 * bad input.
 */
#include "MediaProcessing/Masking/PrivacyMaskXml.h"

#include <charconv>
#include <cstdint>
#include <stdexcept>

#include "Primitives/Xerces/Xerces.h"

namespace NmMediaProcessing {
namespace {

using NmXerces::CmXmlNodeWrapper;

constexpr char Malformed[] = "The XML definition was malformed.";

std::string GetAttribute(const CmXmlNodeWrapper& element, const char* name) {
    std::string value;
    if (!element.GetAttributeValue(name, value)) throw std::invalid_argument("Unable to get required attribute");
    return value;
}

// The search covers all depths below the element, so a colour may be wrapped in further elements.
// The message is the same for any missing name, level included, and the tests compare it
// literally.
std::string GetDescendantText(const CmXmlNodeWrapper& element, const std::string& name) {
    const auto node = element.SelectSingleNode(".//" + name);
    if (!node) throw std::invalid_argument("The red node is not to be found *anywhere* and I really need it");
    std::string text;
    node->GetValue(text);
    return text;
}

// Leading spaces, a plus sign and trailing text are accepted, as std::stoi stops at the first
// character that does not fit: " +2px" gives 2 and "3rd" gives 3. Its exceptions are replaced
// because their texts depend on the library, and because std::out_of_range is no
// std::invalid_argument and would break the promise to callers.
int ToNumber(const std::string& text) {
    try {
        return std::stoi(text);
    } catch (const std::invalid_argument&) {
        throw std::invalid_argument("invalid stoi argument");
    } catch (const std::out_of_range&) {
        throw std::invalid_argument("stoi argument out of range");
    }
}

// Larger and negative numbers wrap instead of failing: 300 becomes 44, 257 becomes 1 and 256
// becomes 0.
std::uint8_t ToLowByte(const std::string& text) { return static_cast<std::uint8_t>(ToNumber(text)); }

bool ToBool(const std::string& text) {
    if (text != "true" && text != "false") throw std::invalid_argument("bool value is not true or false");
    return text == "true";
}

void ReadSolid(const CmXmlNodeWrapper& solid, CmPrivacyMaskGridDefinition& grid) {
    const std::string removable = GetAttribute(solid, "removable"), value = GetAttribute(solid, "value");
    // The order of the steps decides which error a document with several faults reports. A missing
    // red or green comes before a bad number in blue, and blue is converted before green and red.
    const std::string redText = GetDescendantText(solid, "red"), greenText = GetDescendantText(solid, "green");
    const std::uint8_t blue = ToLowByte(GetDescendantText(solid, "blue"));
    const std::uint8_t green = ToLowByte(greenText), red = ToLowByte(redText), selector = ToLowByte(value);
    grid.AddSolidMethod(selector, ToBool(removable), red, green, blue);
}

void ReadBlurring(const CmXmlNodeWrapper& blurring, CmPrivacyMaskGridDefinition& grid) {
    const std::string removable = GetAttribute(blurring, "removable"), value = GetAttribute(blurring, "value");
    // A negative level becomes a huge unsigned one. The tests expect -1 to end up as level 100.
    const auto level = static_cast<std::uint32_t>(ToNumber(GetDescendantText(blurring, "level")));
    const std::uint8_t selector = ToLowByte(value);
    grid.AddBlurryMethod(selector, ToBool(removable), level);
}

std::size_t ToGridSize(const std::string& text) {
    // The whole text must match, so "16X16", "8x16" and sizes with spaces are rejected.
    for (const std::size_t size : {8, 16, 32, 64})
        if (text == std::to_string(size) + "x" + std::to_string(size)) return size;
    throw std::invalid_argument("Invalid grid size");
}

void ReadRow(const CmXmlNodeWrapper& row, std::size_t size, CmPrivacyMaskGridDefinition& grid) {
    const std::string values = GetAttribute(row, "values");
    // A negative index becomes a huge one, which SetCell rejects.
    const auto index = static_cast<std::uint64_t>(ToNumber(GetAttribute(row, "index")));
    if (values.size() != 2 * size) throw std::invalid_argument("row values length does not match grid row size");
    for (std::size_t column = 0; column < size; ++column) {
        const char* const digits = values.data() + 2 * column;
        std::uint8_t selector = 0;
        // Both characters must be consumed. In "0g" the conversion stops after one, and a minus
        // sign is not accepted for an unsigned type. Two hex digits reach at most 255, so the
        // selector cannot overflow.
        if (std::from_chars(digits, digits + 2, selector, 16).ptr != digits + 2)
            throw std::invalid_argument("Hex digit invalid");
        // Zeros are written too, so a later row with the same index fully replaces an earlier one.
        grid.SetCell(index, column, selector);
    }
}

CmPrivacyMaskGridDefinition ReadDocument(NmXerces::CmXmlDocumentWrapper& document) {
    CmPrivacyMaskGridDefinition grid;
    for (const auto& solid : document.SelectNodes("/mask/methods/solid")) ReadSolid(*solid, grid);
    for (const auto& blurring : document.SelectNodes("/mask/methods/blurring")) ReadBlurring(*blurring, grid);

    const auto gridNode = document.SelectSingleNode("/mask/grid");
    if (!gridNode) throw std::invalid_argument("grid node not found");
    const std::size_t size = ToGridSize(GetAttribute(*gridNode, "size"));
    grid.Reset(size, size);
    // A path that starts with two slashes searches from the document root, so rows outside the
    // grid element are found as well and count towards the limit.
    const auto rows = gridNode->SelectNodes("//row");
    if (rows.size() > size) throw std::invalid_argument("Too many rows");
    for (const auto& row : rows) ReadRow(*row, size, grid);
    return grid;
}

}  // namespace

CmPrivacyMaskGridDefinition ReadPrivacyMaskXml(const std::string& text) {
    // The length is checked before parsing, since the limit is there to bound the parser's work. A
    // text of exactly the maximum size is still accepted.
    if (text.size() > MaxPrivacyMaskXmlSize) throw std::invalid_argument(Malformed);
    try {
        return ReadDocument(*NmXerces::CmXmlWrapper::LoadXml(text));
    } catch (const NmError::CmError&) {
        throw std::invalid_argument(Malformed);
    }
}

}  // namespace NmMediaProcessing
