// The property classes. Each owns one value and implements a typed interface from include/Ostrakit/Property.h.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/Property.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace NmToolkit {

// A property with a trivially copyable value. Its raw form is the value's bytes in memory.
template <class Interface, class Value>
class CmValueProperty : public Interface {
public:
    explicit CmValueProperty(Value value) : mValue(value) {}
    ImProperty* Clone() const override { return new CmValueProperty(mValue); }
    std::uint64_t GetSize() const override { return sizeof mValue; }
    const std::uint8_t* GetData() const override { return reinterpret_cast<const std::uint8_t*>(&mValue); }
    Value GetValue() const override { return mValue; }

private:
    Value mValue;
};

using CmBooleanProperty = CmValueProperty<ImBooleanProperty, bool>;
using CmInt32Property = CmValueProperty<ImInt32Property, std::int32_t>;
using CmInt64Property = CmValueProperty<ImInt64Property, std::int64_t>;
using CmDoubleProperty = CmValueProperty<ImDoubleProperty, double>;
using CmUTCTimeProperty = CmValueProperty<ImUTCTimeProperty, std::int64_t>;

class CmByteArrayProperty : public ImByteArrayProperty {
public:
    explicit CmByteArrayProperty(std::vector<std::uint8_t> value) : mValue(std::move(value)) {}
    // Creates `size` zero bytes, which can be filled in through GetValue.
    explicit CmByteArrayProperty(std::uint32_t size) : mValue(size) {}
    ImProperty* Clone() const override { return new CmByteArrayProperty(mValue); }
    std::uint64_t GetSize() const override { return mValue.size(); }
    const std::uint8_t* GetData() const override { return mValue.data(); }
    std::vector<std::uint8_t>& GetValue() override { return mValue; }
    const std::vector<std::uint8_t>& GetValue() const override { return mValue; }

private:
    std::vector<std::uint8_t> mValue;
};

class CmStringProperty : public ImStringProperty {
public:
    explicit CmStringProperty(std::string value) : mValue(std::move(value)) {}
    ImProperty* Clone() const override { return new CmStringProperty(mValue); }
    std::uint64_t GetSize() const override { return mValue.size(); }
    const std::uint8_t* GetData() const override { return reinterpret_cast<const std::uint8_t*>(mValue.c_str()); }
    std::string GetValue() const override { return mValue; }
    const std::string& GetValueReference() const override { return mValue; }

private:
    std::string mValue;
};

class CmDataProperty : public ImDataProperty {
public:
    // Takes ownership of the data, which may be null.
    explicit CmDataProperty(ImData* data) : mData(data) {}
    ImProperty* Clone() const override { return new CmDataProperty(mData ? mData->Clone() : nullptr); }
    std::uint64_t GetSize() const override { return mData ? mData->GetDataSize() : 0; }
    const std::uint8_t* GetData() const override { return mData ? mData->GetDataPointer() : nullptr; }
    ImData* GetValue() const override { return mData.get(); }

private:
    std::unique_ptr<ImData> mData;
};

}  // namespace NmToolkit
