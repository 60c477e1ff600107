// One result of a metadata search: a time range, a string and optional bytes. Not thread-safe.
#pragma once

#include <Ostrakit/Data.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// The string and the bytes are separate values: the data size and pointer cover the bytes alone,
// and the string is reached through GetText. The property set is held as the concrete
// CmPropertySet, which lets the copy constructor copy it directly.
class CmSearchData : public ImSearchData {
public:
    using Bytes = std::unique_ptr<std::vector<std::uint8_t>>;

    // The bytes and the properties may be null.
    CmSearchData(const NmTimeStamp::CmTimeStamp& begin, const NmTimeStamp::CmTimeStamp& end, const std::string& text,
                 Bytes bytes, std::unique_ptr<CmPropertySet> properties)
        : mBegin(begin), mEnd(end), mText(text), mBytes(std::move(bytes)), mProperties(std::move(properties)) {}
    // For a layered property set, only its own entries are copied.
    CmSearchData(const CmSearchData& other)
        : ImSearchData(other),
          mBegin(other.mBegin),
          mEnd(other.mEnd),
          mText(other.mText),
          mBytes(other.mBytes ? std::make_unique<std::vector<std::uint8_t>>(*other.mBytes) : nullptr),
          mProperties(other.mProperties ? std::make_unique<CmPropertySet>(*other.mProperties) : nullptr) {}
    // Copies are made through the copy constructor only, which Clone uses.
    CmSearchData& operator=(const CmSearchData&) = delete;

    std::int64_t GetBeginTimeStamp() const override { return mBegin.GetAsMilliseconds(); }
    std::int64_t GetEndTimeStamp() const override { return mEnd.GetAsMilliseconds(); }
    // Missing bytes and an empty vector look the same to a caller: size 0 and a null pointer.
    std::uint64_t GetDataSize() const override { return mBytes ? mBytes->size() : 0; }
    // Testing the size covers both cases at once. It keeps a null mBytes from being dereferenced,
    // and an empty vector from giving a pointer that may not be null.
    const std::uint8_t* GetDataPointer() const override { return GetDataSize() != 0 ? mBytes->data() : nullptr; }
    const ImProperty* GetProperty(const std::string& name) const override {
        return mProperties ? mProperties->GetProperty(name) : nullptr;
    }
    // The clone has its own bytes and its own property set, so it does not depend on the life of
    // this object.
    ImData* Clone() const override { return new CmSearchData(*this); }
    std::string GetText() const override { return mText; }

private:
    NmTimeStamp::CmTimeStamp mBegin, mEnd;
    std::string mText;
    Bytes mBytes;
    std::unique_ptr<CmPropertySet> mProperties;
};

}  // namespace NmToolkit
