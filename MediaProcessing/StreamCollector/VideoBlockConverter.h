// Turns a video block, a key frame packet or a bare JPEG image into video stream packets, one for each picture. The
// two fields of a frame stay in one packet.
//
// Splitting ends early, but successfully, where the codec's sequence splitter gives up: at a second key picture or at
// damaged data.
//
// Not thread-safe. Empty input, a codec that is not supported and a packet that cannot be built throw.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/GenericByteData/GenericByteData.h"
#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitter.h"
#include "Primitives/CountedPtr/CountedPtr.h"

namespace NmMediaProcessing {

enum class SmPictures { All, OnlyFirst };

class CmVideoBlockConverter {
public:
    using Packets = std::vector<NmCountedPtr::CmCountedPtrTSFast<CmGenericByteData>>;

    // Replaces the content of `packets` with packets that own their bytes. On every failure `packets` is empty.
    // `time` is that of a bare JPEG image; null means now. The pictures of a block are numbered from `firstNumber`,
    // while a packet keeps its own number.
    [[nodiscard]] bool Convert(const std::uint8_t* data, std::uint64_t length, const NmTimeStamp::CmTimeStamp* time,
                               Packets& packets, SmPictures pictures = SmPictures::All, std::uint16_t firstNumber = 0);

private:
    std::uint32_t mCodec = SmVideoCodec::None;
    std::unique_ptr<ImVideoSequenceSplitter> mSplitter;  // For mCodec; created when it is first needed.
};

}  // namespace NmMediaProcessing
