/*
 * Decides whether an item can be delivered coded. SmPassConditions reads the settings into
 * optional values, and CmPassConditions compares items with them: PassesMask looks at the privacy
 * masks of an item and its packets, PassesVideo at everything else, using the first packet. The
 * size analyzer and the probe decoder live as long as the object, so a result can depend on
 * packets tested before.
 */
#include "Toolkits/Processing/Video/PassConditions.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <string_view>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "Toolkits/Processing/Video/VideoDecoderBase.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;

// The setting value that stands for "no condition". A setting that is left out means the same,
// except for the privacy mask, where leaving it out keeps the test.
constexpr char Anything[] = "*";

// Looks for short_video_start_marker before the first vop_start_code (ISO/IEC 14496-2, 6.2.1 and 6.2.5.2).
bool HasShortVideoHeader(const CmRawVideoByteDataAccess& video) {
    for (std::uint64_t i = 0; i + 4 < video.payloadLength; ++i) {
        const std::uint8_t* const bytes = video.payload + i;
        if (bytes[0] != 0 || bytes[1] != 0) continue;
        if (bytes[2] == 0x01 && bytes[3] == 0xB6) return false;
        // The marker has 22 bits, so the two low bits of the third byte do not belong to it. Bytes
        // 00 00 82 match, because 0x82 & 0xFC is 0x80.
        if ((bytes[2] & 0xFC) == 0x80) return true;
    }
    return false;
}

// A packet that cannot be parsed has no format. The accepted setting "none" equals none of the
// names compared here, so with it no packet passes and all video is decoded.
bool HasFormat(const CmGenericByteData& packet, const std::string& format) {
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/true, nullptr);
    switch (video.IsValid() ? video.codec : SmVideoCodec::None) {
        case SmVideoCodec::JPEG:
            return format == "jpeg";
        case SmVideoCodec::H264:
            return format == "h264";
        case SmVideoCodec::H265:
            return format == "h265";
        case SmVideoCodec::MPEG2:
            return format == "mpeg2";
        case SmVideoCodec::MPEG4ShortHeader:
            return format == "mpeg4";
        case SmVideoCodec::MPEG4ASP:
        case SmVideoCodec::MPEG4SP:
            return format == "mpeg4" || format == "mpeg4_no_short_header";
        case SmVideoCodec::MPEG4:
            // This codec value leaves open which header is used, so the payload itself is
            // searched.
            return format == "mpeg4" || (format == "mpeg4_no_short_header" && !HasShortVideoHeader(video));
        default:
            return false;
    }
}

// Returns false if the header says that the picture must be turned or mirrored, or that its fields must be woven.
// Players of copied video do not know that header.
bool IsStoredAsShown(const CmGenericByteData& packet) {
    const CmRawVideoByteDataAccess video(packet, /*lenient=*/true, nullptr);
    const bool hasSeparateFields = video.interlaced && (video.fieldMode == SmFieldMode::OneAboveTheOther ||
                                                        video.fieldMode == SmFieldMode::SingleField);
    return video.orientationCode == 0 && !hasSeparateFields;
}

}  // namespace

// The probe serves to read the pixel aspect ratio of a picture, so colour and surfaces are not
// needed.
CmPassConditions::CmPassConditions()
    : mProbeDecoder({.lowDelay = true, .luminanceOnly = true, .surfaceOutput = false}) {}

SmPassConditions::SmPassConditions(CmStageSettings& settings) {
    const auto reportUnless = [&](const char* name, std::initializer_list<std::string_view> known) {
        const std::string value = settings.GetStringValue(name, Anything);
        if (value != Anything && std::find(known.begin(), known.end(), value) == known.end())
            settings.ReportUnknown(name, value);
    };
    reportUnless("pass_privacy_mask", {"none"});
    reportUnless("pass_orientation", {"upright"});
    reportUnless("pass_format", {"jpeg", "mpeg2", "mpeg4", "mpeg4_no_short_header", "h264", "h265", "none"});

    // Whether a value is set is found out by reading it as text, and only then is it read as its
    // own type. A width of '64' gives 64, while '*' or no setting gives an empty optional, not the
    // 640 passed as default.
    const auto ifSet = [&](const char* name, auto read, auto defaultValue) {
        const bool isSet = settings.GetStringValue(name, Anything) != Anything;
        return isSet ? std::optional((settings.*read)(name, defaultValue)) : std::nullopt;
    };
    testsMask = settings.GetStringValue("pass_privacy_mask", "none") != Anything;
    format = ifSet("pass_format", &CmStageSettings::GetStringValue, Anything);
    width = ifSet("pass_width", &CmStageSettings::GetCount, 640);
    height = ifSet("pass_height", &CmStageSettings::GetCount, 480);
    mustBeStoredAsShown = settings.GetStringValue("pass_orientation", Anything) != Anything;
    pixelAspectRatio = ifSet("pass_pixel_aspect_ratio", &CmStageSettings::GetDoubleValue, 1.0);
}

bool CmPassConditions::PassesMask(const ImData& item, bool removableMasksLifted) const {
    if (!mWanted.testsMask) return true;
    const auto isMasked = [&](const ImData* data) {
        const ImProperty* const property = data->GetProperty(PropertyKeys::PrivacyMask);
        const auto* const mask = dynamic_cast<const ImPrivacyMaskProperty*>(property);
        // A property of another type might be a mask that cannot be read.
        return mask != nullptr ? !mask->IsEmpty(removableMasksLifted) : property != nullptr;
    };
    const auto packets = GetPackets(item);
    // A mask on the item or on a single packet is enough to fail, since a group is delivered as a
    // whole.
    return !isMasked(&item) && std::none_of(packets.begin(), packets.end(), isMasked);
}

bool CmPassConditions::PassesVideo(const ImData& item) {
    return dynamic_cast<const ImMediaData*>(&item) != nullptr && PassesVideo(ViewFirstPacket(item));
}

bool CmPassConditions::PassesVideo(const CmGenericByteData& packet) {
    // The order matters for cost: a packet of the wrong format reaches neither the analyzer nor
    // the probe decoder, and the test that decodes comes last.
    return (!mWanted.format || HasFormat(packet, *mWanted.format)) &&
           (!mWanted.mustBeStoredAsShown || IsStoredAsShown(packet)) && PassesSize(packet) && PassesAspectRatio(packet);
}

bool CmPassConditions::PassesSize(const CmGenericByteData& packet) {
    if (!mWanted.width && !mWanted.height) return true;
    SmSequenceAnalysisResult sequence;
    SmVideoAnalysisResult size;
    try {
        if (!CmStreamAnalyzer<SmByteDataSequenceAnalysisTraits>().Analyze(packet, sequence) || !sequence.sync ||
            !mSizeAnalyzer.Analyze(packet, size))
            return false;
    } catch (const NmError::CmError&) {
        return false;
    }
    // A dimension that is not set is compared with itself. If just the width 64 is wanted, a
    // picture of 64x48 gives 64 == 64 and 48 == 48.
    return size.width == mWanted.width.value_or(size.width) && size.height == mWanted.height.value_or(size.height);
}

bool CmPassConditions::PassesAspectRatio(const CmGenericByteData& packet) {
    constexpr double tolerance = 0.001;
    if (!mWanted.pixelAspectRatio) return true;
    const auto image = DecodeKeyFrame(mProbeDecoder, packet);
    // Decoding it for delivery would fail too.
    if (!image || !image->IsValid()) return true;
    // The difference is relative. If 1.0 is wanted, 1.0005 passes and 1.067 does not.
    const bool differs = std::abs(image->GetAttributes().pixelAspectRatio / *mWanted.pixelAspectRatio - 1) > tolerance;
    return !differs;
}

}  // namespace NmToolkit
