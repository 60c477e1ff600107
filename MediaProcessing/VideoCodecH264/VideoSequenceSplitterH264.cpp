/*
 * Walks an Annex B buffer unit by unit and hands out one picture, a frame or a single field, per
 * call. SplitAt asks FindEnd where the current access unit ends, then numbers the picture and
 * checks that key pictures stand only where they may. FindEnd often has to read past that end, so
 * mSequence keeps the scan position and the picture already met for the next call. Calls must
 * therefore go through one buffer in order, with ResetSequence before another buffer.
 */
#include "MediaProcessing/VideoCodecH264/VideoSequenceSplitterH264.h"

#include <algorithm>
#include <utility>

#include "Primitives/BitStream/StartCode.h"

namespace NmMediaProcessing {

using NmBitStream::FindAnnexBUnit;
using NmBitStream::SmAnnexBUnit;

namespace {

// Only slices and parameter sets are needed to cut a sequence into pictures.
bool IsNeeded(std::span<const std::uint8_t> unit) {
    using Type = SmH264UnitType;
    const std::size_t header = unit[2] == 1 ? 3 : 4;  // Behind the start code.
    if (header >= unit.size()) return false;
    const std::uint32_t type = unit[header] & 0x1F;
    return (type >= Type::Slice && type <= Type::IdrSlice) || type == Type::SPS || type == Type::PPS;
}

}  // namespace

SmUnitFlag ConvertParserPictureType(SmH264PictureStructure structure) {
    switch (structure) {
        case SmH264PictureStructure::Unspecified:
            return SmUnitFlag::Unspecified;
        case SmH264PictureStructure::ProgressiveFrame:
            return SmUnitFlag::ProgressiveFrame;
        case SmH264PictureStructure::Frame:
            return SmUnitFlag::Frame;
        case SmH264PictureStructure::TopField:
            return SmUnitFlag::TopField;
        case SmH264PictureStructure::BottomField:
            return SmUnitFlag::BottomField;
        default:
            NM_THROW(NmError::CmIntegrityError, "Invalid parser picture type for conversion",
                     NmError::CmIntegrityErrorCode::InvalidState);
    }
}

bool CmVideoSequenceSplitterH264::SplitAt(std::span<const std::uint8_t> bytes, std::uint64_t start,
                                          SmSequenceSplitResult& result) {
    std::optional<SmPicture> picture = std::exchange(mSequence.nextPicture, std::nullopt);
    const std::optional<std::uint64_t> end = FindEnd(bytes, picture);
    // Zero means that no access unit was found: the call succeeds and leaves result as the caller
    // passed it.
    if (end == 0u) return true;
    if (!end || !picture) return false;

    const bool isSecondField = IsSecondField(picture->structure);
    // Both fields of a frame share an index: top, bottom, top, bottom gets 0, 0, 1, 1.
    if (start != 0 && !isSecondField) ++mSequence.index;
    const bool isFirstFrame = mSequence.index == 0;
    // Index 0 needs a key picture, though its second field may be a non-key one. From index 1 on,
    // a key picture is refused.
    if (picture->isKey ? !isFirstFrame : isFirstFrame && !isSecondField) return false;
    result = {.sequenceStart = picture->isKey,
              .moreData = *end < bytes.size(),
              .offset = start,
              .length = *end - start,
              .index = mSequence.index,
              .unitFlag = picture->structure};
    return true;
}

void CmVideoSequenceSplitterH264::ResetSequence() {
    mParser.Reset();
    // A scanOffset of 0 also makes FindEnd apply the rules for the first access unit again.
    mSequence = {};
}

std::optional<std::uint64_t> CmVideoSequenceSplitterH264::FindEnd(std::span<const std::uint8_t> bytes,
                                                                  std::optional<SmPicture>& picture) {
    const bool isFirst = mSequence.scanOffset == 0;
    // On later calls, the unit that begins this access unit was already parsed by the call before.
    bool hasStarted = !isFirst, hasSPS = false;
    std::uint64_t candidate = bytes.size();  // The first of a run of units that may begin the next access unit.
    while (true) {
        const SmAnnexBUnit unit = FindAnnexBUnit(bytes, mSequence.scanOffset);
        if (unit.size == 0) return hasStarted ? bytes.size() : 0;
        mSequence.scanOffset = unit.offset + unit.size;
        const std::span<const std::uint8_t> unitBytes = bytes.subspan(unit.offset, unit.size);
        SmH264VideoParserResult parsed;
        if (!ParseUnit(unitBytes, parsed)) {
            // Some cameras send SEI units that are cut short, or units of their own. These must not end the sequence.
            if (IsNeeded(unitBytes)) return std::nullopt;
            if (!hasStarted) continue;
            parsed = {};  // The units that follow decide which picture it belongs to.
        }

        const bool begins = parsed.unitStartState == SmH264UnitStartState::BeginsAccessUnit;
        if (!begins && !hasStarted) return std::nullopt;
        const bool endsCurrent = begins && hasStarted;
        // A unit that begins the next access unit is not parsed again, so its picture must be
        // stored now for the next SplitAt.
        std::optional<SmPicture>& owner = endsCurrent ? mSequence.nextPicture : picture;
        if (parsed.parameterSetKind == SmH264ParameterSetKind::Sequence) hasSPS = true;
        const bool beginsAtRecoveryPoint = isFirst && !endsCurrent && hasSPS;
        // The first slice describes the picture; further slices must not overwrite it.
        if (parsed.hasPicture && !owner)
            owner = {parsed.isKeyPicture || beginsAtRecoveryPoint, ConvertParserPictureType(parsed.pictureStructure)};
        if (endsCurrent) return std::min(candidate, unit.offset);
        hasStarted = true;
        const bool isUndecided = parsed.unitStartState == SmH264UnitStartState::MayBeginAccessUnit;
        // With undecided units at 100 and 120 and a beginning one at 150, the cut is at 100. If
        // the unit at 150 continues the current picture instead, the run is dropped and its units
        // stay in this picture.
        candidate = isUndecided ? std::min(candidate, unit.offset) : bytes.size();
    }
}

bool CmVideoSequenceSplitterH264::ParseUnit(std::span<const std::uint8_t> unit, SmH264VideoParserResult& parsed) {
    mSource.Clear();
    mSource.AddSpan(unit.data(), unit.size());
    try {
        return mParser.Parse(mSource, parsed);
    } catch (const CmVideoParserError&) {
        return false;
    }
}

// The parity of the sequence's first field decides which field of each pair comes first.
bool CmVideoSequenceSplitterH264::IsSecondField(SmUnitFlag structure) {
    // Stored before the check below, so that a field behind a frame is not paired with an older
    // field.
    const SmUnitFlag previous = std::exchange(mSequence.previousStructure, structure);
    if (!IsSingleField(structure)) return false;
    if (mSequence.firstFieldStructure == SmUnitFlag::Unspecified) mSequence.firstFieldStructure = structure;
    return IsSingleField(previous) && previous != structure && structure != mSequence.firstFieldStructure;
}

}  // namespace NmMediaProcessing
