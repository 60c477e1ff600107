// The sequence splitters of H.263, MPEG-4 Part 2, H.265, MxPEG and JPEG. Threads and failures: see
// ImVideoSequenceSplitter.
#pragma once

#include <cstdint>
#include <span>

#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitterBase.h"

namespace NmMediaProcessing {

// Numbers the pictures that a derived class finds, and checks that the first, and only the first, is intra-coded.
// Bytes before a picture's header belong to that picture.
class CmIntraFirstSequenceSplitter : public CmVideoSequenceSplitterBase {
protected:
    // Returns false if the picture is out of place.
    bool Report(std::span<const std::uint8_t> bytes, std::uint64_t start, std::uint64_t end, bool isIntra,
                SmUnitFlag flag, SmSequenceSplitResult& result);

private:
    void ResetSequence() final { mPictureCount = 0; }

    std::uint64_t mPictureCount = 0;
};

class CmVideoSequenceSplitterH263 final : public CmIntraFirstSequenceSplitter {
    bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) override;
};

// The first start code of each buffer decides whether its pictures have short headers.
class CmVideoSequenceSplitterMPEG4 final : public CmIntraFirstSequenceSplitter {
    bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) override;

    bool mHasShortHeaders = false;
};

// Each coded picture is a unit, also if it is a field. Units of further layers belong to the picture before them.
class CmVideoSequenceSplitterH265 final : public CmIntraFirstSequenceSplitter {
    bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) override;
};

class CmVideoSequenceSplitterMxPEG final : public CmIntraFirstSequenceSplitter {
    bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) override;
};

// Reports any buffer of at least four bytes as one key picture.
class CmBasicAcceptAllVideoSequenceSplitter final : public ImVideoSequenceSplitter {
public:
    bool Split(const std::uint8_t* data, std::uint64_t size, SmSequenceSplitResult& result) override;
    void Reset() override {}
};

}  // namespace NmMediaProcessing
