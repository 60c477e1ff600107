/*
 * Escapes text, formats numbers and gathers small writes into larger ones. Escaping and formatting
 * end in the virtual Write, so they serve memory and streams alike. After the last write the
 * caller must call Flush, or the buffered rest never reaches the stream.
 */
#include "Database/Formats/CacheStreamWriter.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <stdexcept>

#include "Database/Formats/Xml/XmlText.h"

namespace NmDatabase {

// Unchanged characters are written as one run: `a<b` gives `a`, `&lt;` and `b`.
void ImCacheStreamWriter::WriteEscaped(std::string_view text) {
    std::size_t runStart = 0;
    for (std::size_t at = 0; at < text.size();) {
        const std::string_view entity = NmXml::GetEntity(text[at]);
        const std::size_t length = entity.empty() ? NmXml::GetCharacterLength(text.substr(at)) : 0;
        if (length > 0) {
            at += length;
            continue;
        }
        *this << text.substr(runStart, at - runStart) << (entity.empty() ? " " : entity);
        runStart = ++at;
    }
    *this << text.substr(runStart);
}

ImCacheStreamWriter& ImCacheStreamWriter::operator<<(std::uint64_t number) {
    // digits10 is 19, but the largest value has 20 digits.
    char digits[std::numeric_limits<std::uint64_t>::digits10 + 1];
    const char* const end = std::to_chars(std::begin(digits), std::end(digits), number).ptr;
    Write(digits, static_cast<std::size_t>(end - digits));
    return *this;
}

CmOutputFileStreamWithStreamOperator::CmOutputFileStreamWithStreamOperator(NmCommon::ImOutputStream& stream,
                                                                           std::size_t capacity)
    : mStream(stream), mCapacity(capacity) {
    if (capacity > MaxCapacity) throw std::invalid_argument("Requested buffer size exceeds 64K, not supported.");
}

void CmOutputFileStreamWithStreamOperator::Write(const char* data, std::size_t length) {
    // mCount never exceeds mCapacity, so the difference cannot wrap. Flushing first also keeps the
    // order when long data bypasses the buffer.
    if (length > mCapacity - mCount) Flush();
    if (length > mCapacity) {
        mStream.Write(data, length);
        return;
    }
    std::copy_n(data, length, mBuffer.data() + mCount);
    mCount += length;
}

void CmOutputFileStreamWithStreamOperator::Flush() {
    if (mCount > 0) mStream.Write(mBuffer.data(), std::exchange(mCount, 0));
}

}  // namespace NmDatabase
