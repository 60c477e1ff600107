// The H.264 parser's memory between NAL units: the stored and active parameter sets, and enough about the previous
// unit to find the boundaries of access units (H.264 sections 7.4.1.2.3 and 7.4.1.2.4).
//
// Each Set...InState function places one unit. It fills in `unitStartState`, `hasPicture` and `isParameterSet` of the
// result, and returns false or throws CmVideoParserError if the unit may not appear here. Not thread-safe.
#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "MediaProcessing/VideoCodecH264/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"

namespace NmMediaProcessing {

class CmVideoParserH264StateHolder {
public:
    using Sps = CmParsedVideoStreamUnitH264SequenceParameterSet;
    using Pps = CmParsedVideoStreamUnitH264PictureParameterSet;
    using Result = SmH264VideoParserResult;

    // Keeps the options and the stored parameter sets.
    void Reset() { mStream = {}; }
    void SetOptions(const SmH264ParserOptions& options) { mCheckLevel = options.checkLevel; }
    void SetLongStartCode(bool isLong) { mStream.longStartCode = isLong; }
    // Returns false for the second of two access unit delimiters in a row.
    bool AcceptUnitType(std::uint32_t unitType);

    // Returns null if no such SPS is stored.
    const Sps* FindSPS(std::uint32_t id) const { return id < mSps.size() ? mSps[id].get() : nullptr; }
    bool HasActiveSPS() const { return FindSPS(mStream.activeSpsId) != nullptr; }
    const Sps& GetActiveSPS() const;
    const Pps& GetActivePPS() const;
    // An IDR slice or an SEI unit can activate an SPS. So can the first slice of a stream that begins at a recovery
    // point.
    bool SetActiveSPS(std::uint32_t id, std::uint32_t unitType);
    bool SetActivePPS(std::uint32_t id, std::uint32_t unitType);

    bool SetSLWPInState(const CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning& slice, Result& result);
    bool SetSDPAInState(const CmParsedVideoStreamUnitH264SliceDataPartitionA& partition, Result& result);
    bool SetSDPBCInState(std::uint32_t unitType, Result& result);
    bool SetSPSInState(const Sps& sps, Result& result);
    bool SetPPSInState(const Pps& pps, Result& result);
    bool SetAUDInState(Result& result);
    bool SetSEIInState(Result& result);
    bool SetEOSeqInState(Result& result);
    bool SetEOStreamInState(Result& result);
    bool SetOtherInState(std::uint32_t unitType, Result& result) const;

private:
    struct SmStreamState {
        std::uint32_t activeSpsId = SmH264Unset::Field;
        std::uint32_t activePpsId = SmH264Unset::Field;
        bool longStartCode = false;
        SmH264SliceHeader previousSlice;
        SmH264UnitStartState lastStartState = SmH264UnitStartState::NothingPlaced;
        bool lastHadPicture = false;
        std::uint32_t lastSeenUnitType = SmH264UnitType::EndOfStream;
        std::uint32_t lastPlacedUnitType = SmH264UnitType::EndOfStream;
        std::uint32_t lastNalRefIdc = SmH264Unset::Field;
    };

    bool FollowsSlice() const;
    bool FollowsSEIOrDelimiter() const;
    bool FollowsOpeningParameterSet() const;
    bool ContinuesPicture(const SmH264SliceHeader& header, std::uint32_t nalRefIdc) const;
    bool AcceptStartCode(Result& result) const;
    bool PlaceParameterSet(Result& result) const;
    bool PlaceAndCheckStartCode(std::uint32_t unitType, bool continuesAccessUnit, Result& result);
    bool PlaceEnd(std::uint32_t unitType, bool isLegal, Result& result);
    void Remember(std::uint32_t unitType, const Result& result);

    std::array<std::unique_ptr<Sps>, Sps::IdCount> mSps;
    std::array<std::unique_ptr<Pps>, Pps::IdCount> mPps;
    SmH264CheckLevel mCheckLevel = SmH264CheckLevel::Tolerant;
    SmStreamState mStream;
};

}  // namespace NmMediaProcessing
