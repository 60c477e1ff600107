/*
 * Implements the services that a plug-in calls through a table of plain functions. The table's
 * first member is the context, a CmBucketAllocator; the functions that return strings store them
 * there and hand out pointers to them. Those pointers last until EndCall finds that no call is
 * running. An XML read takes the kept document out, or parses the text if it differs, runs the
 * paths on it and puts it back. Exceptions end as a false result.
 */
#include "Toolkits/MetadataSearch/Engine/MetadataSearchLibrary.h"

#include <cstring>
#include <stdexcept>
#include <utility>

#include "Primitives/Common/Base64.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmToolkit {
namespace {

using NmThread::CmScopedCriticalSectionLock;

// Engines parse what clients send, and the time to parse crafted XML grows with the square of its length.
constexpr std::size_t LongestXml = std::size_t{1} << 20;

CmBucketAllocator& GetAllocator(void* context) { return *static_cast<CmBucketAllocator*>(context); }

SmParsedXml Parse(std::string text) {
    if (text.size() > LongestXml) throw std::length_error("XML");
    auto document = NmXerces::CmXmlWrapper::LoadXml(text);
    return {std::move(text), std::move(document)};
}

// Returns the result of `read`, which gets the document.
template <class Read>
bool ReadXml(void* context, const taviString_t* xml, Read read) {
    if (!xml || !xml->data) throw std::invalid_argument("no XML");
    // A length of 0 means that the text ends at its first NUL. That scan stops one byte past the
    // limit, so an overlong text is still too long for Parse and is refused instead of being cut
    // to a length that passes.
    const std::string_view text(xml->data, strnlen(xml->data, xml->length != 0 ? xml->length : LongestXml + 1));
    // Taking the document leaves the allocator without one, so an overlapping read parses its own
    // copy instead of sharing this one.
    SmParsedXml parsed = GetAllocator(context).TakeParsedXml();
    if (!parsed.document || parsed.text != text) parsed = Parse(std::string(text));
    const bool succeeded = read(*parsed.document);
    // Not reached if `read` throws, for example on a malformed path; the document is then dropped
    // and the next read parses again.
    GetAllocator(context).KeepParsedXml(std::move(parsed));
    return succeeded;
}

std::string GetText(const NmXerces::CmXmlNodeWrapper& node) {
    std::string text;
    node.GetValue(text);
    return text;
}

// Appends one value for each path. The origin is a document or a node.
template <class Origin>
bool SelectValues(Origin& origin, const char* const* paths, const char* const* defaults,
                  std::vector<std::string>& values) {
    // The list of paths ends at a null pointer, and a null list gives no values. A node that
    // exists but is empty gives its own text and not the default, and a null default makes the
    // path required.
    for (std::size_t i = 0; paths && paths[i]; ++i) {
        if (const auto node = origin.SelectSingleNode(paths[i]))
            values.push_back(GetText(*node));
        else if (defaults && defaults[i])
            values.emplace_back(defaults[i]);
        else
            return false;
    }
    return true;
}

bool GetXmlValues(void* context, const taviString_t* xml, const char* const* paths, const char* const* defaults,
                  taviStringArray_t* result) {
    return FalseIfThrows([&] {
        std::vector<std::string> values;
        if (!ReadXml(context, xml, [&](auto& document) { return SelectValues(document, paths, defaults, values); }))
            return false;
        *result = GetAllocator(context).AllocateStringArray(std::move(values));
        return true;
    });
}

bool GetXmlValue(void* context, const taviString_t* xml, const char* path, const char* defaultValue,
                 taviString_t* result) {
    const char* const paths[] = {path, nullptr};
    taviStringArray_t values;
    // Without a path the list would be empty and the call would succeed with no items, so items[0]
    // must not be read then.
    if (!path || !GetXmlValues(context, xml, paths, &defaultValue, &values)) return false;
    *result = values.items[0];
    return true;
}

bool GetXmlTable(void* context, const taviString_t* xml, const char* rowPath, const char* const* columnPaths,
                 const char* const* defaults, taviStringArray_t* result) {
    return rowPath && FalseIfThrows([&] {
               std::vector<std::string> cells;
               const auto readRows = [&](auto& document) {
                   for (const auto& row : document.SelectNodes(rowPath)) {
                       // The row's own text comes first, so two columns make three cells a row in
                       // one flat array. One missing required column fails the whole table.
                       cells.push_back(GetText(*row));
                       if (!SelectValues(*row, columnPaths, defaults, cells)) return false;
                   }
                   return true;
               };
               if (!ReadXml(context, xml, readRows)) return false;
               *result = GetAllocator(context).AllocateStringArray(std::move(cells));
               return true;
           });
}

template <class Produce>
bool ReturnString(void* context, taviString_t* result, Produce produce) {
    return FalseIfThrows([&] {
        *result = GetAllocator(context).AllocateString(produce());
        return true;
    });
}

bool EncodeBase64(void* context, const taviString_t* bytes, taviString_t* text) {
    return ReturnString(context, text,
                        [&] { return NmCommon::CmBase64::Encode(std::string(FromPlugInString(bytes))); });
}

bool DecodeBase64(void* context, const taviString_t* text, taviString_t* bytes) {
    return ReturnString(context, bytes,
                        [&] { return NmCommon::CmBase64::Decode(std::string(FromPlugInString(text))); });
}

bool FormatTime(void* context, std::int64_t time, taviString_t* text) {
    return ReturnString(context, text,
                        [&] { return NmTimeStamp::CmTimeStamp(time).GetAsRFC3339String(/*withFraction=*/true); });
}

bool ParseTime(void*, const taviString_t* text, std::int64_t* time) {
    return FalseIfThrows([&] {
        NmTimeStamp::CmTimeStamp stamp;
        stamp.SetFromRFC3339String(std::string(FromPlugInString(text)));
        *time = stamp.GetAsMilliseconds();
        return true;
    });
}

}  // namespace

void CmBucketAllocator::BeginCall() {
    const CmScopedCriticalSectionLock lock(mSection);
    ++mRunningCalls;
}

void CmBucketAllocator::EndCall() {
    const CmScopedCriticalSectionLock lock(mSection);
    // With GetData running, Stop raises the count to 2 and lowers it to 1, so the strings of
    // GetData survive until its own EndCall reaches 0.
    if (--mRunningCalls > 0) return;
    mStrings.clear();
    mStringArrays.clear();
    mParsedXml = {};
}

taviString_t CmBucketAllocator::AllocateString(std::string text) {
    const CmScopedCriticalSectionLock lock(mSection);
    // A list does not move its elements when it grows, so the pointer stays good even for a short
    // text that std::string keeps inside itself.
    return ToPlugInString(mStrings.emplace_back(std::move(text)));
}

taviStringArray_t CmBucketAllocator::AllocateStringArray(std::vector<std::string> texts) {
    const CmScopedCriticalSectionLock lock(mSection);
    std::vector<taviString_t>& items = mStringArrays.emplace_back();
    items.reserve(texts.size());
    for (std::string& text : texts) items.push_back(ToPlugInString(mStrings.emplace_back(std::move(text))));
    return {static_cast<std::uint32_t>(items.size()), items.data()};
}

SmParsedXml CmBucketAllocator::TakeParsedXml() {
    const CmScopedCriticalSectionLock lock(mSection);
    return std::exchange(mParsedXml, {});
}

void CmBucketAllocator::KeepParsedXml(SmParsedXml parsed) {
    const CmScopedCriticalSectionLock lock(mSection);
    mParsedXml = std::move(parsed);
}

void CmMetadataSearchLibrary::ParseAhead(const std::string& xml) {
    FalseIfThrows([&] {
        mAllocator.KeepParsedXml(Parse(xml));
        return true;
    });
}

// The table points to the allocator inside the same object, so a library must not be copied or
// moved to another address.
CmMetadataSearchLibrary::CmMetadataSearchLibrary()
    : mTable{&mAllocator, GetXmlValue, GetXmlValues, GetXmlTable, EncodeBase64, DecodeBase64, FormatTime, ParseTime} {}

}  // namespace NmToolkit
