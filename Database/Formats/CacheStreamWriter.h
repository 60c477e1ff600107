// Text writers for the cache formats, whose exact bytes are fixed and therefore are not left to an XML serializer.
// Not thread-safe. Errors of the output stream pass through.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

#include "Primitives/Common/Streams.h"

namespace NmDatabase {

class ImCacheStreamWriter {
public:
    virtual void Write(const char* data, std::size_t length) = 0;

    // Writes the five special characters as entities, and a blank for each byte that XML cannot carry.
    void WriteEscaped(std::string_view text);
    ImCacheStreamWriter& operator<<(std::uint64_t number);
    ImCacheStreamWriter& operator<<(std::string_view text) {
        if (!text.empty()) Write(text.data(), text.size());
        return *this;
    }

protected:
    ~ImCacheStreamWriter() = default;
};

// Collects the text in memory.
class CmBufferStreamWriter final : public ImCacheStreamWriter {
public:
    explicit CmBufferStreamWriter(std::size_t capacity = 0) { mText.reserve(capacity); }

    void Write(const char* data, std::size_t length) override { mText.append(data, length); }
    const std::string& GetText() const { return mText; }
    // Returns the text and starts a new one.
    std::string TakeText() { return std::exchange(mText, {}); }

private:
    std::string mText;
};

// Gathers small writes for a stream. The destructor does not flush.
class CmOutputFileStreamWithStreamOperator final : public ImCacheStreamWriter {
public:
    static constexpr std::size_t MaxCapacity = 65536;

    // Throws std::invalid_argument if the capacity exceeds MaxCapacity.
    CmOutputFileStreamWithStreamOperator(NmCommon::ImOutputStream& stream, std::size_t capacity);

    void Write(const char* data, std::size_t length) override;
    // Passes the buffered bytes on. It does not flush the stream itself.
    void Flush();

private:
    NmCommon::ImOutputStream& mStream;
    const std::size_t mCapacity;
    std::size_t mCount = 0;
    std::array<char, MaxCapacity> mBuffer;
};

}  // namespace NmDatabase
