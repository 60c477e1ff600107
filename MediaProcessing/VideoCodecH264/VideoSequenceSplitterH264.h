// Cuts an H.264 Annex B buffer into access units. The first must hold an IDR picture, or an SPS and the
// picture of a recovery point. No other may hold an IDR picture.
//
// An access unit ends only when the next one is recognized, which can take until that one's first slice. The splitter
// therefore parses ahead and carries what it has learned over to the next call, so that each unit is parsed once.
//
// Threads and failures: see ImVideoSequenceSplitter. Split returns false at a slice or parameter set that the parser
// cannot read. Other such units are passed over, and stay in the picture that they precede.
#pragma once

#include <optional>

#include "MediaProcessing/VideoCodecCommon/VideoSequenceSplitterBase.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"

namespace NmMediaProcessing {

// Throws CmIntegrityError with code 1 for a value that is not a picture structure.
SmUnitFlag ConvertParserPictureType(SmH264PictureStructure structure);

class CmVideoSequenceSplitterH264 final : public CmVideoSequenceSplitterBase {
private:
    struct SmPicture {
        bool isKey;
        SmUnitFlag structure;
    };
    struct SmSequenceState {
        std::uint64_t scanOffset = 0;          // Where the first unit that has not been parsed begins.
        std::optional<SmPicture> nextPicture;  // Set if the unit that ended the last access unit was a slice.
        std::uint64_t index = 0;
        SmUnitFlag previousStructure = SmUnitFlag::Unspecified;
        SmUnitFlag firstFieldStructure = SmUnitFlag::Unspecified;
    };

    bool SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start, SmSequenceSplitResult& result) override;
    void ResetSequence() override;
    // Returns where the current access unit ends, 0 if the buffer has no access unit, or nothing if it is invalid.
    std::optional<std::uint64_t> FindEnd(std::span<const std::uint8_t> bytes, std::optional<SmPicture>& picture);
    bool ParseUnit(std::span<const std::uint8_t> unit, SmH264VideoParserResult& parsed);
    bool IsSecondField(SmUnitFlag structure);

    CmVideoParserH264 mParser;
    CmVideoParserDataSourceBufferSpan mSource;
    SmSequenceState mSequence;
};

}  // namespace NmMediaProcessing
