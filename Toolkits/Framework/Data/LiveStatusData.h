// The state of a camera and its stream, which the server reports between images.
//
// Its serialized form is the XML document as it was received (see doc/live-status.md). It is immutable and therefore
// thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <array>
#include <cstdint>
#include <string>

namespace NmToolkit {

class CmLiveStatusData : public ImLiveStatusData {
public:
    // Throws ImConfigurationError if the document has no status, and CmXmlError if it is not XML or has invalid
    // numbers.
    explicit CmLiveStatusData(const std::string& text);

    std::int64_t GetBeginTimeStamp() const override { return mStatusTime; }
    std::int64_t GetEndTimeStamp() const override { return mStatusTime; }
    std::uint64_t GetDataSize() const override { return mText.size(); }
    const std::uint8_t* GetDataPointer() const override { return reinterpret_cast<const std::uint8_t*>(mText.data()); }
    const ImProperty* GetProperty(const std::string&) const override { return nullptr; }
    ImData* Clone() const override { return new CmLiveStatusData(*this); }

    std::int64_t GetStatusTime() const override { return mStatusTime; }
    bool GetStatusItem1(bool& on) const override { return GetItem(0, on); }
    bool GetStatusItem2(bool& on) const override { return GetItem(1, on); }
    bool GetStatusItem3(bool& on) const override { return GetItem(2, on); }
    bool GetStatusItem4(bool& on) const override { return GetItem(3, on); }
    bool GetStatusItem5(bool& on) const override { return GetItem(4, on); }
    bool GetStatusItem6(bool& on) const override { return GetItem(5, on); }
    bool GetStatusItem7(bool& on) const override { return GetItem(6, on); }
    bool GetStatusItem100(bool& on) const override { return GetItem(7, on); }

private:
    enum class SmItem : std::uint8_t { NotReported, Off, On };

    bool GetItem(std::size_t index, bool& on) const {
        if (mItems[index] == SmItem::NotReported) return false;
        on = mItems[index] == SmItem::On;
        return true;
    }

    std::string mText;
    std::int64_t mStatusTime = 0;
    std::array<SmItem, 8> mItems{};  // For the ids 1 to 7 and 100.
};

}  // namespace NmToolkit
