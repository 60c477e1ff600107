// Presents one or more byte spans as a single sequence, so that a scattered NAL unit can be parsed without copying.
//
// A source does not own the bytes. Not thread-safe. GetByte throws CmVideoParserError (EndOfData) past the end.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace NmMediaProcessing {

class ImVideoParserDataSource {
public:
    virtual ~ImVideoParserDataSource() = default;

    virtual void Clear() = 0;
    virtual void AddSpan(const std::uint8_t* data, std::uint64_t length) = 0;
    virtual std::uint8_t GetByte(std::uint64_t position) = 0;
    virtual std::uint64_t GetSize() const = 0;
};

class CmVideoParserDataSourceBufferSpan final : public ImVideoParserDataSource {
public:
    CmVideoParserDataSourceBufferSpan();
    CmVideoParserDataSourceBufferSpan(const std::uint8_t* data, std::uint64_t length);

    void Clear() override;
    void AddSpan(const std::uint8_t* data, std::uint64_t length) override;
    std::uint8_t GetByte(std::uint64_t position) override;
    std::uint64_t GetSize() const override { return mSpans.empty() ? 0 : mSpans.back().end; }

private:
    struct SmSpan {
        std::uint64_t begin = 0;
        std::uint64_t end = 0;
        const std::uint8_t* data = nullptr;
    };

    std::vector<SmSpan> mSpans;
    SmSpan mCursor;  // The span that served the last byte.
};

}  // namespace NmMediaProcessing
