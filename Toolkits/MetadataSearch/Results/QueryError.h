// The failure of a search as an item among its results. It is immutable and therefore thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <optional>
#include <string>
#include <utility>

namespace NmToolkit {

// The data is the error's description.
class CmQueryError : public ImOutOfBandData {
public:
    explicit CmQueryError(std::string text) : mText(std::move(text)) {}

    std::int64_t GetBeginTimeStamp() const override { return 0; }
    std::int64_t GetEndTimeStamp() const override { return 0; }
    std::uint64_t GetDataSize() const override { return mText.size(); }
    const std::uint8_t* GetDataPointer() const override { return reinterpret_cast<const std::uint8_t*>(mText.data()); }
    const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
    ImData* Clone() const override { return new CmQueryError(mText); }

private:
    const std::string mText;
};

// Returns the description if the item reports an error. Any out-of-band data with the begin time 0 does.
std::optional<std::string> GetQueryErrorText(const ImData& item);

// Returns the full description of the exception that is being handled, whatever its type. Call it in a catch block.
std::string DescribeCurrentError();

}  // namespace NmToolkit
