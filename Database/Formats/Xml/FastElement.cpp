#include "Database/Formats/Xml/FastElement.h"

#include <algorithm>
#include <charconv>
#include <limits>

#include "Primitives/Error/Error.h"

namespace NmDatabase {
namespace {

struct SmDecimal {
    bool negative = false;
    std::uint64_t magnitude = 0;
};

SmDecimal ReadDecimal(const rapidxml::xml_base<>& node) {
    const char* at = node.value();
    const char* const end = at + node.value_size();
    while (at != end && (*at == ' ' || (*at >= '\t' && *at <= '\r'))) ++at;
    SmDecimal number;
    if (at != end && (*at == '+' || *at == '-')) number.negative = *at++ == '-';
    if (std::from_chars(at, end, number.magnitude).ec == std::errc::result_out_of_range)
        number.magnitude = std::numeric_limits<std::uint64_t>::max();
    return number;
}

}  // namespace

std::uint64_t ReadRapidXmlNumber(const rapidxml::xml_base<>& node) {
    const SmDecimal number = ReadDecimal(node);
    return number.negative ? 0 - number.magnitude : number.magnitude;
}

std::int64_t ReadRapidXmlSignedNumber(const rapidxml::xml_base<>& node) {
    const SmDecimal number = ReadDecimal(node);
    const auto magnitude =
        static_cast<std::int64_t>(std::min<std::uint64_t>(number.magnitude, std::numeric_limits<std::int64_t>::max()));
    return number.negative ? -magnitude : magnitude;
}

namespace NmXml {
namespace {

constexpr std::size_t MaxDepth = 1000;

// rapidxml recurses once for each level and has no limit, so the depth is measured before it runs. This class must
// split the text into tags exactly as rapidxml does, even where XML says otherwise; a tag that only rapidxml sees would
// escape the limit. After the first syntax error the two may differ, because rapidxml stops there.
class CmDepthScanner {
public:
    explicit CmDepthScanner(std::string_view text) : mRest(text) {}

    bool NestsTooDeeply() {
        std::size_t depth = 0;
        while (SkipPast("<")) {
            if (Accept("/")) {
                SkipPast(">");
                if (depth > 0) --depth;
            } else if (!SkipOtherMarkup()) {
                if (depth == MaxDepth) return true;
                if (SkipStartTag()) ++depth;
            }
        }
        return false;
    }

private:
    bool Accept(std::string_view prefix) {
        if (!mRest.starts_with(prefix)) return false;
        mRest.remove_prefix(prefix.size());
        return true;
    }
    bool SkipPast(std::string_view end) {
        mRest.remove_prefix(std::min(mRest.find(end), mRest.size()));
        return Accept(end);
    }
    // Returns the character that was found, or 0 at the end of the text.
    char SkipToAnyOf(std::string_view characters) {
        mRest.remove_prefix(std::min(mRest.find_first_of(characters), mRest.size()));
        return mRest.empty() ? '\0' : mRest.front();
    }
    char SkipPastAnyOf(std::string_view characters) {
        const char found = SkipToAnyOf(characters);
        if (found != '\0') mRest.remove_prefix(1);
        return found;
    }

    // Skips a processing instruction, a comment, a CDATA section or a declaration. Returns false at a start tag.
    bool SkipOtherMarkup() {
        if (Accept("?"))
            SkipPast("?>");
        else if (Accept("!--"))
            SkipPast("-->");
        else if (Accept("![CDATA["))
            SkipPast("]]>");
        else if (Accept("!DOCTYPE ") || Accept("!DOCTYPE\t") || Accept("!DOCTYPE\n") || Accept("!DOCTYPE\r"))
            SkipDocumentType();
        else if (Accept("!"))
            SkipPast(">");
        else
            return false;
        return true;
    }
    void SkipDocumentType() {
        while (SkipPastAnyOf("[>") == '[')
            for (std::size_t open = 1; open > 0 && !mRest.empty();) SkipPastAnyOf("[]") == '[' ? ++open : --open;
    }
    // Returns false for an empty-element tag. Names may contain quotes, and element names even '='.
    bool SkipStartTag() {
        SkipToAnyOf(" \t\r\n/>?");
        char found = 0;
        while ((found = SkipPastAnyOf("=/>")) == '=') {
            const char quote = SkipPastAnyOf("\"'");
            SkipPast({&quote, 1});
        }
        return found == '>';
    }

    std::string_view mRest;
};

[[noreturn]] void ThrowParseError(const char* description) {
    NM_THROW(NmError::CmError, std::string("XML Parse error:") + description);
}

}  // namespace

CmFastDocument::CmFastDocument(std::string& text) {
    // Each level takes at least the three bytes of "<a>", so most tables are too short to need the scan.
    if (text.size() > 3 * MaxDepth && CmDepthScanner(text).NestsTooDeeply())
        ThrowParseError("elements nest deeper than 1000 levels");
    try {
        mDocument.parse<rapidxml::parse_default>(text.data());
    } catch (const rapidxml::parse_error& error) {
        ThrowParseError(error.what());
    }
    if (!Root()) ThrowParseError("no root element");
}

}  // namespace NmXml
}  // namespace NmDatabase
