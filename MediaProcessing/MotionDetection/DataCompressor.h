// Compresses serialized grids. One object can be shared by many grids, and is thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"

namespace NmMediaProcessing {

class ImDataCompressor {
public:
    virtual ~ImDataCompressor() = default;
    // Returns prefixLength bytes for the caller to fill in, followed by the data as a zlib stream (RFC 1950).
    virtual std::vector<std::uint8_t> Compress(std::uint64_t prefixLength, const std::uint8_t* data,
                                               std::uint64_t length) = 0;
};

class CmDataCompressor : public ImDataCompressor {
public:
    CmDataCompressor();
    ~CmDataCompressor() override;
    std::vector<std::uint8_t> Compress(std::uint64_t prefixLength, const std::uint8_t* data,
                                       std::uint64_t length) override;

private:
    struct SmCompressor;

    NmThread::CmCriticalSection mSection{"CmDataCompressor"};
    const std::unique_ptr<SmCompressor> mCompressor NM_POINTEE_GUARDED_BY(mSection);
};

}  // namespace NmMediaProcessing
