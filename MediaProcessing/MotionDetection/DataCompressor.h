// Compresses serialised grids. One object serves all grids of an owner. Threads: any.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"

namespace NmMediaProcessing {

class ImDataCompressor {
public:
    virtual ~ImDataCompressor() = default;
    // Room for a prefix that the caller writes, then a zlib stream (RFC 1950) of the data.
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
