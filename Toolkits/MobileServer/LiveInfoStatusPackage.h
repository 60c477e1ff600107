// The live events of a media response as a "livepackage" document (doc/live-status.md).
//
// It is immutable and therefore thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <string>

namespace NmToolkit {

class CmLiveInfoStatusPackage final : public ImOutOfBandData {
public:
    // The events are the first flag word of the live-events header.
    CmLiveInfoStatusPackage(std::int64_t time, std::uint32_t events);

    std::int64_t GetBeginTimeStamp() const override { return mTime; }
    std::int64_t GetEndTimeStamp() const override { return mTime; }
    std::uint64_t GetDataSize() const override { return mText.size(); }
    const std::uint8_t* GetDataPointer() const override { return reinterpret_cast<const std::uint8_t*>(mText.data()); }
    const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
    ImData* Clone() const override { return new CmLiveInfoStatusPackage(*this); }

private:
    std::int64_t mTime;
    std::string mText;
};

}  // namespace NmToolkit
