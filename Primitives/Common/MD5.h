// The MD5 digest (RFC 1321), for formats that require it. Do not use it where forgery matters.
//
// Call Update any number of times, then Finalize or GetHexDigest, which clears the state. Reset starts a new digest.
//
// Threads: not thread-safe. Failures: in FIPS mode, every method that takes data throws NmError::CmError.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace NmCommon {

class CmMD5 {
public:
    CmMD5() { Reset(); }
    void Reset();
    void Update(const std::uint8_t* data, std::uint32_t length);
    void Finalize(std::uint8_t digest[16]);
    // Returns 32 lowercase hexadecimal digits.
    std::string GetHexDigest();

private:
    void Transform(const std::uint8_t* blocks, std::size_t count);

    std::uint32_t mState[4];
    std::uint64_t mBitCount;
    std::uint8_t mBuffer[64];
    bool mFips;
};

}  // namespace NmCommon
