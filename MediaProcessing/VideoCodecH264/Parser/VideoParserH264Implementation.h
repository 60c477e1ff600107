// The syntax of H.264 NAL units. Callers use CmVideoParserH264, which documents the contract.
//
// ParseNALUnit reads the start code and the NAL header, reads the content of the unit, and then lets the state holder
// place the unit in the stream. The functions that read content are grouped by subject in ParameterSetSyntax.cpp,
// SliceSyntax.cpp and SEISyntax.cpp. Those that return bool return false to refuse the unit.
#pragma once

#include <cstdint>
#include <memory>

#include "MediaProcessing/VideoCodecCommon/ReaderUtility.h"
#include "MediaProcessing/VideoCodecH264/Parser/VideoParserH264StateHolder.h"
#include "MediaProcessing/VideoCodecH264/SEIMessages.h"

namespace NmMediaProcessing {

class CmVideoParserH264Implementation : private CmReaderUtility {
public:
    void Reset() { mState.Reset(); }
    void SetOptions(const SmH264ParserOptions& options);
    bool ParseNALUnit(ImVideoParserDataSource& source, SmH264VideoParserResult& result);

private:
    using Result = SmH264VideoParserResult;
    using Sps = CmParsedVideoStreamUnitH264SequenceParameterSet;
    using Pps = CmParsedVideoStreamUnitH264PictureParameterSet;
    using Message = CmH264SupplementalEnhancementInformationMessage;

    bool ParseNALAnnexBData();
    bool ParseContent(Result& result);
    template <class Unit>
    bool ParseAs(Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SliceLayerWithoutPartitioning& slice, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionA& partition, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionB& partition, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SliceDataPartitionC& partition, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SupplementalEnhancementInformation& sei, Result& result);
    bool ParseAndPlace(Sps& sps, Result& result);
    bool ParseAndPlace(Pps& pps, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264SequenceParameterSetExtension& extension, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264AccessUnitDelimiter& delimiter, Result& result);
    bool ParseAndPlace(CmParsedVideoStreamUnitH264WithoutContent& unit, Result& result);

    bool ChecksRanges() const { return mOptions.checkLevel < SmH264CheckLevel::NoRangeChecks; }
    bool IsOutOfRange(std::int64_t value, std::int64_t smallest, std::int64_t largest) const {
        return ChecksRanges() && (value < smallest || value > largest);
    }
    // These throw "<name> out of legal range" if the check level asks for it.
    void CheckRange(std::int64_t value, std::int64_t smallest, std::int64_t largest, const char* name) const;
    std::uint32_t ReadCheckedUE(std::uint32_t largest, const char* name);
    std::int32_t ReadCheckedSE(std::int32_t smallest, std::int32_t largest, const char* name);

    void ParseSequenceParametersSetRBSP(Sps& sps, Result& result);
    void ParseHighProfileFields(Sps& sps);
    void ParsePictureOrderFields(Sps& sps);
    void ParseSequenceParametersSetExtensionRBSP(CmParsedVideoStreamUnitH264SequenceParameterSetExtension& extension);
    void ParseFinalVui(Sps& sps, Result& result);
    void ParseVideoUsabilityInformation(SmH264VuiParameters& vui);
    void ParseHRDParameters(SmH264HrdParameters& hrd);
    void ParsePictureParametersSetRBSP(Pps& pps);
    void ParseSliceGroups(Pps& pps);
    template <class ParameterSet, class Flags>
    void ParseScalingMatrix(ParameterSet& set, Flags& present, bool hasChroma8x8Lists);
    void ParseScalingList(CmH264ScalingList& list);

    bool ParseSliceHeader(SmH264SliceHeader& header, Result& result);
    SmH264PictureStructure ParsePictureStructure(SmH264SliceHeader& header, const Sps& sps);
    void ParsePictureOrderCount(SmH264SliceHeader& header, const Sps& sps, const Pps& pps);
    bool ParseReferenceCounts(SmH264SliceHeader& header);
    void ParseRefPicListReordering(SmH264SliceHeader& header);
    void ParsePredWeightTable(const SmH264SliceHeader& header, const Sps& sps, const Pps& pps);
    void ParseDecRefPicMarking();
    bool ParseDeblockingControl(SmH264SliceHeader& header);

    bool ParseSEIRBSP(CmParsedVideoStreamUnitH264SupplementalEnhancementInformation& sei, Result& result);
    std::uint64_t ReadSEINumber();
    // These return null to refuse the unit.
    std::unique_ptr<Message> ParseSEIPayload(std::uint32_t type, std::uint64_t size, Result& result);
    std::unique_ptr<Message> ParseSEIMessageBufferingPeriod();
    std::unique_ptr<Message> ParseSEIMessagePicTiming();
    std::unique_ptr<Message> ParseSEIMsgDataUnregistered(std::uint64_t size, Result& result);
    std::unique_ptr<Message> ParseSEIMessageRecoveryPoint();
    void ParseClockTimestamp(SmH264ClockTimestamp& timestamp, std::uint32_t timeOffsetLength);

    CmVideoParserH264StateHolder mState;
    SmH264ParserOptions mOptions;
    std::uint32_t mNalRefIdc = 0;
    std::uint32_t mUnitType = 0;
};

}  // namespace NmMediaProcessing
