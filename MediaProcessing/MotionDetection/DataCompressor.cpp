/*
 * Compresses a block of bytes with one Crypto++ compressor that is kept between calls, so each
 * call restarts it, feeds it and empties it under the lock.
 */
#include "MediaProcessing/MotionDetection/DataCompressor.h"

#include <cryptopp/zlib.h>

namespace NmMediaProcessing {

struct CmDataCompressor::SmCompressor {
    CryptoPP::ZlibCompressor zlib{nullptr, 6, 15, true};
};

CmDataCompressor::CmDataCompressor() : mCompressor(std::make_unique<SmCompressor>()) {}
// Defaulted here because unique_ptr can delete SmCompressor only where the type is complete.
CmDataCompressor::~CmDataCompressor() = default;

std::vector<std::uint8_t> CmDataCompressor::Compress(std::uint64_t prefixLength, const std::uint8_t* data,
                                                     std::uint64_t length) {
    // Input and output both pass through the shared compressor, so the lock must last until Get
    // has taken the result.
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    CryptoPP::ZlibCompressor& zlib = mCompressor->zlib;
    zlib.Initialize(CryptoPP::g_nullNameValuePairs);
    zlib.PutMessageEnd(data, length);
    // PutMessageEnd has finished the stream, so this size is final.
    std::vector<std::uint8_t> compressed(prefixLength + zlib.MaxRetrievable());
    zlib.Get(compressed.data() + prefixLength, compressed.size() - prefixLength);
    return compressed;
}

}  // namespace NmMediaProcessing
