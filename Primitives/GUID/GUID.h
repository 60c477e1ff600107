// A 128-bit identifier. Its string form is 00112233-4455-6677-8899-AABBCCDDEEFF, without braces.
//
// This is a value type. Only GenerateNew throws.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <vector>

namespace NmGUID {

class CmGUIDOS {
public:
    virtual ~CmGUIDOS() = default;

protected:
    // Fills in sixteen random bytes, or throws NmError::CmError.
    static void Generate(std::uint8_t bytes[16]);
};

class CmGUID : public CmGUIDOS {
public:
    CmGUID() = default;  // All bits are zero.
    CmGUID(std::uint32_t data1, std::uint16_t data2, std::uint16_t data3, const std::uint8_t data4[8]);

    void GenerateNew();
    // The hexadecimal digits are uppercase.
    std::string GetAsString() const;
    // Accepts exactly the 36 characters, in either case. Otherwise returns false and leaves the value unchanged.
    [[nodiscard]] bool SetFromString(const std::string& text);
    // Appends 16 bytes: the first three fields in little-endian order, then the last eight bytes in order.
    void GetAsBinary(std::vector<std::uint8_t>& out) const;

    friend bool operator==(const CmGUID& a, const CmGUID& b) { return (a <=> b) == 0; }
    friend std::strong_ordering operator<=>(const CmGUID& a, const CmGUID& b);

private:
    void SetTextBytes(const std::uint8_t bytes[16]);  // The bytes are in the order of the string form.

    std::uint32_t mData1 = 0;
    std::uint16_t mData2 = 0, mData3 = 0;
    std::uint8_t mData4[8] = {};
};

[[nodiscard]] bool FromString(CmGUID& value, const std::string& text, std::string* typeName = nullptr);
inline std::string ToString(const CmGUID& value) { return value.GetAsString(); }

}  // namespace NmGUID

namespace NmCommon {
using NmGUID::FromString;
using NmGUID::ToString;
}  // namespace NmCommon
