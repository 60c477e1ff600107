// A 128-bit identifier. Its text is 00112233-4455-6677-8899-AABBCCDDEEFF, without braces.
//
// Threads: a plain value. Failures: only GenerateNew throws.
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
    // Sixteen random bytes, or NmError::CmError.
    static void Generate(std::uint8_t bytes[16]);
};

class CmGUID : public CmGUIDOS {
public:
    CmGUID() = default;  // all zero
    CmGUID(std::uint32_t data1, std::uint16_t data2, std::uint16_t data3, const std::uint8_t data4[8]);

    void GenerateNew();
    // Upper case.
    std::string GetAsString() const;
    // Exactly the 36 characters, in either case. For any other text the value stays and the answer is false.
    [[nodiscard]] bool SetFromString(const std::string& text);
    // Appends 16 bytes: the first three fields with their lowest byte first, then the last eight bytes in order.
    void GetAsBinary(std::vector<std::uint8_t>& out) const;

    friend bool operator==(const CmGUID& a, const CmGUID& b) { return (a <=> b) == 0; }
    friend std::strong_ordering operator<=>(const CmGUID& a, const CmGUID& b);

private:
    void SetTextBytes(const std::uint8_t bytes[16]);  // in the order that the text shows them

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
