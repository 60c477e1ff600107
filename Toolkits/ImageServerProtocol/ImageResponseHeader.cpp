/*
 * Extracts the known values from the header block of an image response and classifies content
 * types. One pass over the colons collects the raw text for each key as views into the block, and
 * ParseImageResponseHeader then converts the numbers and picks between alternatives. Nothing is
 * copied, so the block must outlive the header.
 */
#include "Toolkits/ImageServerProtocol/ImageResponseHeader.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "Primitives/Common/Strings.h"

namespace NmImageServer {
namespace {

constexpr std::string_view WhiteSpace = " \t\n\v\f\r";

// These index both KeyNames and the found values, so the two lists must keep the same order. The
// place of a new key relative to ContentType decides whether it needs a space after its colon.
enum SmKey {
    RequestId,
    Previous,
    Current,
    Next,
    MotionLevel,
    SequenceId,
    SequenceNumber,
    Signatures,
    HasMotion,
    ContentType,  // The colon of this key and the following ones need not be followed by a space.
    ContentLength,
    PrivacyMask,
    KeyCount
};
constexpr std::array<std::string_view, KeyCount> KeyNames = {
    "RequestId",      "Prev",       "Current",   "Next",         "MotionLevel",    "SequenceId",
    "SequenceNumber", "Signatures", "HasMotion", "Content-type", "Content-length", "PrivacyMask"};

// Visits each colon once, rather than searching for each key: a mask can make the block many kilobytes long.
std::array<std::string_view, KeyCount> FindValues(std::string_view block) {
    // A view with a null data pointer means "not found yet". A found value has a pointer even when
    // it is empty, so a later duplicate cannot replace it.
    std::array<std::string_view, KeyCount> values;
    // The search starts at index 1, so the text before a colon is never empty and its last
    // character can be read.
    for (std::size_t colon = 0; (colon = block.find(':', colon + 1)) != std::string_view::npos;) {
        const std::string_view before = block.substr(0, colon);
        for (std::size_t key = 0; key < KeyCount; ++key) {
            if (values[key].data() != nullptr || before.back() != KeyNames[key].back() ||
                !before.ends_with(KeyNames[key]))
                continue;
            std::string_view value = block.substr(colon + 1);
            if (key < ContentType) {
                // Leaves the key open, so a later occurrence that does have the space can still
                // match.
                if (!value.starts_with(' ')) break;
                value.remove_prefix(1);
            }
            values[key] = value.substr(0, value.find('\r'));
            break;
        }
    }
    return values;
}

std::string_view TrimFront(std::string_view text) {
    // For text that is all white space the search gives npos; the minimum turns that into the
    // size, and the result is empty instead of an exception.
    return text.substr(std::min(text.find_first_not_of(WhiteSpace), text.size()));
}

std::string_view Trim(std::string_view text) {
    text = TrimFront(text);
    // If nothing is left, npos + 1 wraps to 0 and gives an empty view.
    return text.substr(0, text.find_last_not_of(WhiteSpace) + 1);
}

template <class Number>
Number ReadLeadingNumber(std::string_view text, Number value) {
    text = TrimFront(text);
    // from_chars does not accept a plus sign. In "+-5" it is kept, so that the text stays
    // unreadable and the fallback is returned.
    if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
    // On failure or overflow from_chars leaves the value alone, which makes the argument the
    // fallback. "12ab" gives 12.
    if (!text.empty()) std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

}  // namespace

std::int64_t ReadLeadingInteger(std::string_view text, std::int64_t otherwise) {
    return ReadLeadingNumber(text, otherwise);
}

SmImageResponseHeader ParseImageResponseHeader(std::string_view block) {
    const auto values = FindValues(block);
    const auto integer = [&](SmKey key) { return ReadLeadingInteger(values[key], -1); };
    // A negative level or a NaN fails the "> 0" test below and becomes 0.
    const double motionLevel = ReadLeadingNumber(values[MotionLevel], 0.0);
    // A missing request id is -1 and ends up as 4294967295. SequenceNumber is preferred to
    // SequenceId unless it is empty.
    return {.requestId = static_cast<std::uint32_t>(integer(RequestId)),
            .previousTime = integer(Previous),
            .currentTime = integer(Current),
            .nextTime = integer(Next),
            .motionLevel = motionLevel > 0 ? motionLevel : 0,
            .contentLength = integer(ContentLength),
            .sequenceId = values[values[SequenceNumber].empty() ? SequenceId : SequenceNumber],
            .motionFlags = values[HasMotion],
            .signatures = values[Signatures],
            .contentType = values[ContentType],
            .privacyMask = Trim(values[PrivacyMask])};
}

SmContentKind GetContentKind(std::string_view type, std::string_view subtype) {
    static constexpr struct {
        std::string_view type, subtype;
        SmContentKind kind;
    } Kinds[] = {
        {"application", "x-genericbytedata-octet-stream", SmContentKind::GenericByteData},
        {"image", "jpeg", SmContentKind::Jpeg},
        {"application", "octet-stream", SmContentKind::OctetStream},
        {"application", "x-signature-octet-stream", SmContentKind::Signature},
        {"multipart", "related", SmContentKind::Multipart},
        {"multipart", "mixed", SmContentKind::Multipart},
    };
    // Both parts must match, regardless of case; the two multipart rows share one kind.
    for (const auto& row : Kinds)
        if (NmCommon::EqualsNoCase(type, row.type) && NmCommon::EqualsNoCase(subtype, row.subtype)) return row.kind;
    return SmContentKind::Unknown;
}

}  // namespace NmImageServer
