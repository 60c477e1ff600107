// Parses H.264 NAL units one at a time, up to and including their slice headers. The parser remembers parameter sets
// and reports where each unit lies in its access unit.
//
// Not thread-safe. Parse returns false if it refuses a unit and throws CmVideoParserError if it cannot read one. The
// parser stays usable in both cases.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "MediaProcessing/VideoCodecCommon/VideoParser.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserDataSource.h"
#include "MediaProcessing/VideoCodecCommon/VideoParserError.h"
#include "MediaProcessing/VideoCodecH264/ParsedUnits.h"

namespace NmMediaProcessing {

enum class SmH264CheckLevel : std::uint32_t {
    Tolerant = 0,      // Checks value ranges, but lets the usual deviations of cameras pass.
    Strict = 1,        // Also checks start codes, unit order, field parity and SEI payload types.
    NoRangeChecks = 2  // Checks start codes and unit order, but not value ranges.
};

struct SmH264ParserOptions {
    SmH264CheckLevel checkLevel = SmH264CheckLevel::Tolerant;
    bool keepParsedUnit = false;
    bool extractUserData = false;
    bool computePictureSize = false;
};

// In luma samples after cropping. Zero if the SPS does not describe a usable size.
struct SmH264PictureSize {
    std::uint32_t width = 0;
    std::uint32_t height = 0;
};

enum class SmH264UnitStartState : std::uint32_t {
    BeginsAccessUnit = 0,
    ContinuesAccessUnit = 1,
    MayBeginAccessUnit = 2,  // The units that follow decide.
    NothingPlaced = 3        // Used only inside the parser.
};

enum class SmH264PictureStructure : std::uint32_t {
    None = 0,
    Unspecified = 1,
    ProgressiveFrame = 2,  // frame_mbs_only_flag is set.
    Frame = 3,
    TopField = 4,
    BottomField = 5
};

enum class SmH264ParameterSetKind : std::uint32_t { None = 0, Sequence = 1, Picture = 2 };
enum class SmH264UnitLevel : std::uint32_t { Sequence = 0, Picture = 1, Slice = 2 };

// Pass a fresh result for every unit.
struct SmH264VideoParserResult {
    std::unique_ptr<ImParsedVideoStreamUnit> parsedUnit;  // Set with keepParsedUnit.
    // Set with extractUserData: the UUID and the payload of the unit's first unregistered user data message.
    std::optional<std::vector<std::uint8_t>> userData;
    std::optional<SmH264PictureSize> pictureSize;  // Set with computePictureSize, for unit types 1 and 5.
    SmH264UnitStartState unitStartState = SmH264UnitStartState::MayBeginAccessUnit;
    bool hasPicture = false;
    bool isParameterSet = false;
    bool isParsed = false;
    bool isKeyPicture = false;  // Only IDR slices count.
    bool hasUserData = false;
    bool toleratedDeviation = false;  // A start code or a VUI was too short, or an SEI payload was skipped.
    std::int32_t parameterSetId = -1;
    SmH264ParameterSetKind parameterSetKind = SmH264ParameterSetKind::None;
    std::int32_t referencedParameterSetId = -1;
    SmH264UnitLevel unitLevel = SmH264UnitLevel::Sequence;
    SmH264PictureStructure pictureStructure = SmH264PictureStructure::None;
};

class ImH264VideoParser : public ImVideoParser {
public:
    // Starts a new stream. The options and the stored parameter sets are kept.
    virtual void Reset() = 0;
    // `source` holds exactly one unit, including its start code.
    virtual bool Parse(ImVideoParserDataSource& source, SmH264VideoParserResult& result) = 0;
    virtual void SetOptions(const SmH264ParserOptions& options) = 0;
};

class CmVideoParserH264Implementation;

class CmVideoParserH264 final : public ImH264VideoParser {
public:
    CmVideoParserH264();
    ~CmVideoParserH264() override;

    void Reset() override;
    bool Parse(ImVideoParserDataSource& source, SmH264VideoParserResult& result) override;
    void SetOptions(const SmH264ParserOptions& options) override;

private:
    const std::unique_ptr<CmVideoParserH264Implementation> mImplementation;
};

}  // namespace NmMediaProcessing
