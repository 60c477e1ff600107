// Blocks are packets with one header for one or more images. Only the first and last time are stored; the images in
// between are evenly spaced.
//
// Threads and failures: as CmGenericByteData.
#pragma once

#include "MediaProcessing/GenericByteData/GenericByteData.h"

namespace NmMediaProcessing {

class CmGenericByteDataBlock : public CmGenericByteData {
public:
    CmGenericByteDataBlock() = default;
    explicit CmGenericByteDataBlock(bool releaseOnDestruction) : CmGenericByteData(releaseOnDestruction) {}
    CmGenericByteDataBlock(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    bool HasBlockType() const { return IsBlock(); }
    NmTimeStamp::CmTimeStamp GetBeginTimeStamp() const { return GetTime(SmPacketOffset::BlockBegin); }
    NmTimeStamp::CmTimeStamp GetEndTimeStamp() const { return GetTime(SmPacketOffset::BlockEnd); }
    bool SetBeginTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::BlockBegin, time); }
    bool SetEndTimeStamp(const NmTimeStamp::CmTimeStamp& time) { return SetTime(SmPacketOffset::BlockEnd, time); }
    // The index is one of SmHeaderWord.
    std::uint16_t GetHeaderWord(std::uint64_t index) const;
    bool SetHeaderWord(std::uint64_t index, std::uint16_t value);
    std::uint32_t GetFlags(std::uint32_t mask) const { return GetUInt32(SmPacketOffset::BlockFlags) & mask; }
    bool SetFlags(std::uint32_t mask, std::uint32_t value);

protected:
    bool IsValidDataType(std::uint32_t dataType) const override { return SmPacketType::IsBlock(dataType); }
    bool CanAllocate() const override { return true; }
    std::uint32_t GetDefaultDataType() const override { return SmPacketType::JPEGBlock; }
};

class CmGenericVideoByteDataBlock : public CmGenericByteDataBlock {
public:
    explicit CmGenericVideoByteDataBlock(bool releaseOnDestruction) : CmGenericByteDataBlock(releaseOnDestruction) {}
    CmGenericVideoByteDataBlock(const void* data, std::uint64_t size, SmAttach how = SmAttach::Borrow) {
        Attach(data, size, how);
    }

    bool IsH264() const { return GetDataType() == SmPacketType::H264Block; }
    bool IsH265() const { return GetDataType() == SmPacketType::H265Block; }
    bool IsJPEG() const { return SmPacketType::IsJPEG(GetDataType()); }
    bool IsMPEG4() const { return SmPacketType::IsMPEG4(GetDataType()); }

    std::uint64_t GetNumberOfImages() const { return GetHeaderWord(SmHeaderWord::NumberOfImages); }
    bool SetNumberOfImages(std::uint16_t count) { return SetHeaderWord(SmHeaderWord::NumberOfImages, count); }
    bool SetPictureWidth(std::uint16_t width) { return SetHeaderWord(SmHeaderWord::Width, width); }
    bool SetPictureHeight(std::uint16_t height) { return SetHeaderWord(SmHeaderWord::Height, height); }
    bool SetHeaderWord2(std::uint16_t value) { return SetHeaderWord(SmHeaderWord::Word2, value); }

    // fieldMode is one of SmFieldMode.
    bool GetInterlacing(bool& interlaced, bool& topFieldFirst, std::uint32_t& fieldMode) const {
        return GetPictureInterlacing(SmPacketOffset::BlockPictureFlags, interlaced, topFieldFirst, fieldMode);
    }
    bool SetInterlacing(bool interlaced, bool topFieldFirst, std::uint32_t fieldMode) {
        return SetPictureInterlacing(SmPacketOffset::BlockPictureFlags, interlaced, topFieldFirst, fieldMode);
    }
    bool GetOrientation(std::uint32_t& orientationCode) const {
        return GetPictureOrientation(SmPacketOffset::BlockPictureFlags, orientationCode);
    }
    bool SetOrientation(std::uint32_t orientationCode) {
        return SetPictureOrientation(SmPacketOffset::BlockPictureFlags, orientationCode);
    }
    bool SetOrientationFlags(bool verticalFlip, bool horizontalMirror, bool quarterTurn) {
        return SetPictureOrientation(SmPacketOffset::BlockPictureFlags, verticalFlip, horizontalMirror, quarterTurn);
    }

    // Returns true if the end time is one image interval after the last image, and false if it is the last image's
    // time.
    bool IsEndTimeStampExclusive() const;
    bool SetEndTimeStampExclusive(bool exclusive) {
        return SetFlags(SmPacketFlags::BlockEndIsLastImage, exclusive ? 0 : SmPacketFlags::BlockEndIsLastImage);
    }
    // Returns true for one image with equal begin and end times, or for several with the end time after the begin time.
    // JPEG and JPEG2000 blocks can hold only one image.
    bool HasValidTiming() const;
    [[nodiscard]] bool GetTimeStampForImage(std::uint64_t index, NmTimeStamp::CmTimeStamp& time) const;
};

}  // namespace NmMediaProcessing
