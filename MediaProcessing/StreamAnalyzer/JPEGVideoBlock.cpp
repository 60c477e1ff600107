/*
 * Turns the bytes of one JPEG image into a video block of a single picture. The input is checked
 * and, if wanted, measured before the block is allocated, so a rejected image costs no allocation.
 */
#include "MediaProcessing/StreamAnalyzer/JPEGVideoBlock.h"

#include "MediaProcessing/StreamAnalyzer/PictureHeaders.h"

namespace NmMediaProcessing {

bool CreateJPEGVideoBlock(const std::uint8_t* data, std::uint64_t size, CmGenericVideoByteDataBlock& block,
                          const NmTimeStamp::CmTimeStamp& time, SmJPEGSize sizeMode) {
    block.Clear();
    // The limit is tested before the cast, which keeps the low 32 bits: a size of 2^32 + 10 would
    // be checked as 10.
    if (size > SmPacketLength::Largest || !CmGenericByteData::IsPlainJPEGBuffer(data, static_cast<std::uint32_t>(size)))
        return false;
    SmVideoAnalysisResult picture;
    if (sizeMode == SmJPEGSize::Analyze) {
        picture = ReadJPEGSize({data, size}).value_or(picture);
        if (!picture.HasValidSize()) return false;
    }
    block.SetReleaseOnDestruction(true);
    if (!block.Allocate(size) || !block.SetDataType(SmPacketType::JPEGBlock) || !block.SetPayload(data, size))
        return false;
    // With LeaveZero the picture was not read, so the size and header word 2 are not set.
    if (picture.HasValidSize()) {
        block.SetPictureWidth(static_cast<std::uint16_t>(picture.width));
        block.SetPictureHeight(static_cast<std::uint16_t>(picture.height));
        block.SetHeaderWord2(SizedBlockHeaderWord2);
    }
    block.SetNumberOfImages(1);
    block.SetBeginTimeStamp(time);
    block.SetEndTimeStamp(time);
    // Both times are equal, so the end is inclusive; an exclusive end would describe an empty
    // interval.
    block.SetEndTimeStampExclusive(false);
    return block.HasValidTiming();
}

}  // namespace NmMediaProcessing
