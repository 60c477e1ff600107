// The MD5 digest (RFC 1321), for formats that need it. Not for anything that must resist forging.
//
// One digest: Update as often as needed, then Finalize or GetHexDigest, which clears the state; Reset begins the next.
//
// Threads: one at a time per object. Failures: on a machine in FIPS mode all that feeds data throws NmError::CmError.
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
    // 32 lower-case hexadecimal digits.
    std::string GetHexDigest();

private:
    void Transform(const std::uint8_t* blocks, std::size_t count);

    std::uint32_t mState[4];
    std::uint64_t mBitCount;
    std::uint8_t mBuffer[64];
    bool mFips;
};

}  // namespace NmCommon
