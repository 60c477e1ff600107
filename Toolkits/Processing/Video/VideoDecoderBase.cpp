/*
 * Settings go in here and finished image items come out. A change of settings takes two steps:
 * ReadSettings reads and checks everything on copies, and the commit it returns swaps the results
 * in and tells the derived stage if its decoder is affected. A decoded picture then goes through
 * MakeImageData, which normalizes, masks and labels it with the state left by the last commit and
 * the last choice of properties. The free functions decode a single packet or guard the arguments
 * of a move.
 */
#include "Toolkits/Processing/Video/VideoDecoderBase.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <string>
#include <utility>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageDeinterlace.h"
#include "Primitives/Common/Strings.h"
#include "Toolkits/Framework/Data/ImageData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using namespace NmMediaProcessing;
using namespace PropertyKeys;

// Compares without regard to case, so "IPP" and "ipp" select the same decoder. A name that is
// missing from the list below is refused, even if GetDecoderImplementationName knows it.
SmDecoderImplementation ParseDecoderImplementation(const std::string& text) {
    using enum SmDecoderImplementation;
    if (NmCommon::EqualsNoCase(text, "automatic")) return AutoNvidia;
    for (const auto value :
         {None, AutoNvidia, OnlyIntel, OnlyNvidia, HardwareIntel, SoftwareIntel, HardwareNvidia, Ipp})
        if (NmCommon::EqualsNoCase(text, GetDecoderImplementationName(value))) return value;
    throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(
        "Unknown decoder implementation value (" + text +
        ") of the setting 'decoder_implementation' of a video decoder");
}

std::unique_ptr<CmNormalizeImage> MakeNormalizer(CmStageSettings& settings) {
    constexpr std::uint32_t combThreshold = 12;
    const bool squarePixels = settings.IsExactlyTrue("normalize_pixel_aspect_ratio", false);
    const SmImageOrientation target{.verticalFlip = settings.IsExactlyTrue("flipped_vertically", false)};
    // Any filter name other than exactly "CAVT" turns deinterlacing off; a missing setting leaves
    // it on.
    if (settings.GetStringValue("deinterlacing_filter", "CAVT") != "CAVT")
        return std::make_unique<CmNormalizeImage>(squarePixels, target);
    return std::make_unique<CmNormalizeImage>(squarePixels, target,
                                              CmImageDeinterlaceCAVT(!squarePixels, combThreshold));
}

void SetTimes(CmPropertySet& properties, const char* beginName, const char* endName, std::optional<std::int64_t> time) {
    // An unknown neighbour leaves both properties absent, so a reader can tell the end of the
    // recording from a time of zero.
    if (!time) return;
    properties.SetProperty(beginName, new CmUTCTimeProperty(*time));
    properties.SetProperty(endName, new CmUTCTimeProperty(*time));
}

}  // namespace

std::optional<CmImage> DecodeFirstPicture(CmGenericVideoDecoder& decoder, const CmGenericByteData& packet) {
    std::optional<CmImage> image(std::in_place);
    try {
        bool succeeded, pending, taken;
        // The same packet is offered again while the decoder reports pending without taken. If
        // that ends without taken, one call with empty data follows.
        do succeeded = decoder.DecodeImage(packet, *image, pending, taken);
        while (succeeded && pending && !taken);
        if (succeeded && !taken) succeeded = decoder.DecodeImage(CmGenericByteData(), *image, pending, taken);
        if (!succeeded) image->Reset();
    } catch (const NmError::CmError&) {
        // This clears the optional, while the Reset above empties the image inside it. Callers can
        // so tell an error that was thrown from a packet without a picture.
        image.reset();
    }
    return image;
}

std::optional<CmImage> DecodeKeyFrame(CmGenericVideoDecoder& decoder, const CmGenericByteData& packet) {
    std::optional<CmImage> image = DecodeFirstPicture(decoder, packet);
    // A CmError has become an empty optional by now, so the decoder is reset after such a failure
    // too.
    decoder.Reset();
    return image;
}

std::int64_t LimitTime(std::int64_t time) {
    using NmTimeStamp::CmTimeStamp, NmTimeStamp::SmStampKind;
    // INT64_MAX, for example, becomes the maximum minus 1, and adding 1 to that still gives a
    // valid stamp.
    return std::clamp(time, CmTimeStamp(SmStampKind::Minimum).GetAsMilliseconds() + 1,
                      CmTimeStamp(SmStampKind::Maximum).GetAsMilliseconds() - 1);
}

void RefuseMode(MoveToMode mode) {
    throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(
        "searchCriteria", std::to_string(static_cast<std::uint32_t>(mode)));
}

CmVideoDecoderBase::CmVideoDecoderBase(const SmStageDefinition& definition, const SmConfiguration& configuration)
    : CmZKRSourceToolkit(definition), mConfiguration(configuration) {
    // ReadSettings starts from a copy of this member and does not touch the field, so it stays
    // false in later configurations.
    mConfiguration.surfaceOutput = false;
    // The stage reads through the cache from here on. Without a playback source mCache stays
    // empty, and Cache() must not be called.
    if (GetPlaybackSource() != nullptr) UseSource(&mCache.emplace(*GetPlaybackSource()));
}

CmPropertyNames CmVideoDecoderBase::PrepareConnect(const CmPropertyNames&) {
    // The source keeps its connection, so a change would come too late to ask it for masks.
    if (!IsConnected()) mAppliesMasks = !Settings().LiftsMasks("apply_privacy_mask", "false");
    if (!mAppliesMasks) return {};
    return {PrivacyMask, LivePreamble};
}

void CmVideoDecoderBase::ChooseProperties(const CmPropertyNames& kept) {
    // A packet's neighbour times must not be cloned: SetTimes writes nothing for a missing
    // neighbour, so the packet's value would remain on the picture.
    mFrameProperties = kept;
    // The stage sets these itself.
    for (const char* name :
         {NextBeginTime, NextEndTime, PreviousBeginTime, PreviousEndTime, Transcoded, DecoderImplementation})
        mFrameProperties.erase(name);
}

// Whatever can reject a setting runs before the commit is returned, including MakeNormalizer in
// the capture. A bad value therefore leaves the stage as it was.
CmCommit CmVideoDecoderBase::ReadSettings() {
    SmConfiguration configuration = mConfiguration;
    configuration.luminanceOnly = Settings().IsExactlyTrue("luminance_only", false);
    configuration.numberOfThreads = Settings().GetInteger("number_of_threads", 0);
    configuration.decoderImplementation =
        ParseDecoderImplementation(Settings().GetStringValue("decoder_implementation", "autoNvidia"));
    configuration.targetHeight = Settings().GetInteger("target_resolution_height", SmConfiguration::NoTarget);
    configuration.targetWidth = Settings().GetInteger("target_resolution_width", SmConfiguration::NoTarget);
    return [=, this, normalizer = MakeNormalizer(Settings()),
            areMasksLifted = Settings().LiftsMasks("removable_masks_lifted", "true")]() mutable {
        mApplier.SetRemovableMasksLifted(areMasksLifted);
        mNormalizer = std::move(normalizer);
        // The decoder is told only about a real difference. A new value of flipped_vertically, for
        // example, replaces the normalizer and leaves the decoder alone.
        if (std::exchange(mConfiguration, configuration) != configuration) ApplyDecoderConfiguration(configuration);
    };
}

void CmVideoDecoderBase::PrepareUpdate() {
    if (mCache) mCache->DropRecords();
}

std::optional<std::string> CmVideoDecoderBase::FindMaskingValue(const std::string& setting, const std::string& value) {
    // Any value but the one that lifts masks counts as masking: "TRUE" returns nothing here, while
    // "yes" returns "false".
    if (setting == "removable_masks_lifted" && !NmCommon::EqualsNoCase(value, "true")) return "false";
    if (setting == "apply_privacy_mask" && !NmCommon::EqualsNoCase(value, "false")) return "true";
    return std::nullopt;
}

bool CmVideoDecoderBase::WantsPreviousTime() const { return Delivers(PreviousBeginTime) || Delivers(PreviousEndTime); }

bool CmVideoDecoderBase::WantsNextTime() const { return Delivers(NextBeginTime) || Delivers(NextEndTime); }

void CmVideoDecoderBase::NormalizeImage(CmImage& image) {
    try {
        // Both steps work on a second image object, which replaces the picture only after both
        // have succeeded. If the transform fails, the conversion to gray is dropped as well.
        CmImage result = image;
        if (mConfiguration.luminanceOnly) CmImageColorFormatConvert(SmColorFormat::Gray, 0).Execute(result);
        result.Transform(*mNormalizer);
        image = result;
    } catch (const NmError::CmError&) {  // The picture is delivered as it was decoded.
    }
}

// The origin must have a packet, because its properties and mask are read without a check.
CmDataPtr CmVideoDecoderBase::MakeImageData(CmImage& image, const SmOrigin& origin,
                                            SmDecoderImplementation implementation,
                                            const SmNeighbourTimes& neighbours) {
    // An empty picture skips this step but still becomes an item with properties.
    if (image.IsValid()) NormalizeImage(image);
    if (mAppliesMasks) {
        mApplier.SetMask(origin.mask);
        mApplier.Apply(image);
    }

    CmPropertySet properties;
    CloneProperties(*origin.packet, mFrameProperties, properties);
    // The cloned property describes the packet's mask. If the picture has another one, this
    // overwrites it, so it has to come after the cloning.
    if (mFrameProperties.contains(PrivacyMask) && !IsSamePrivacyMaskGrid(origin.mask, origin.packet->mask))
        properties.SetProperty(PrivacyMask,
                               new CmPrivacyMaskProperty(CmPrivacyMaskProperty::AlwaysDifferent, origin.mask));
    if (Delivers(Transcoded)) properties.SetProperty(Transcoded, new CmBooleanProperty(true));
    if (Delivers(DecoderImplementation))
        properties.SetProperty(DecoderImplementation,
                               new CmStringProperty(GetDecoderImplementationName(implementation)));
    SetTimes(properties, PreviousBeginTime, PreviousEndTime, neighbours.previous);
    SetTimes(properties, NextBeginTime, NextEndTime, neighbours.next);
    return std::make_unique<CmImageData>(image, std::move(properties));
}

}  // namespace NmToolkit
