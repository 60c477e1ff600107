/*
 * Turns the elements of a chain's description into connected stage objects. CreateStage finds an
 * element's name in the table Stages and calls the function of that row. Each stage made by Make
 * also receives CreateStage, with which it can build the stage nested in it, so a chain grows from
 * the outermost stage inwards until a "toolkit" element supplies the source. A new stage needs a
 * row in the table.
 */
#include "Toolkits/Processing/Chain/StageFactory.h"

#include <memory>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"
#include "Toolkits/Processing/Audio/AudioDecoder.h"
#include "Toolkits/Processing/Flow/SetProperty.h"
#include "Toolkits/Processing/Flow/SkipToCatchUp.h"
#include "Toolkits/Processing/Flow/SubSampler.h"
#include "Toolkits/Processing/Flow/SyntheticLive.h"
#include "Toolkits/Processing/Metadata/SetONVIFProperties.h"
#include "Toolkits/Processing/Motion/StreamMotionDetectionTransform.h"
#include "Toolkits/Processing/Pictures/ApplyPrivacyMask.h"
#include "Toolkits/Processing/Pictures/ImgCrop.h"
#include "Toolkits/Processing/Pictures/ImgFilledResize.h"
#include "Toolkits/Processing/Pictures/ImgImmerVisionPtz.h"
#include "Toolkits/Processing/Pictures/ImgTimeStampOverlay.h"
#include "Toolkits/Processing/Pictures/JPEGEncoder.h"
#include "Toolkits/Processing/Pictures/Transformations.h"
#include "Toolkits/Processing/Video/ConditionalVideoDecoder.h"
#include "Toolkits/Processing/Video/KeyFramesOnlyVideoDecoder.h"

namespace NmToolkit {
namespace {

using CmMotionStage = CmStreamMotionDetectionTransform;
using enum CmImageTransform::SmMasks;

// Makes a plain function for each stage, which a constant table can hold. The extra constructor
// arguments are template arguments, because the function gets nothing but the element:
// Make<CmImgCrop, nullptr, DrawFirst> calls the constructor with the definition, nullptr and
// DrawFirst.
template <class Stage, auto... arguments>
CmSourcePtr Make(const CmStageElement& element) {
    return std::make_shared<Stage>(SmStageDefinition{element, CreateStage}, arguments...);
}

CmSourcePtr MakeNestedToolkit(const CmStageElement& element) {
    // A nested toolkit can be of another kind than a source, which only the cast at run time can
    // tell.
    auto source = std::dynamic_pointer_cast<ImSourceToolkit>(CreateNestedToolkit(element));
    if (!source) throw CmConfigurationError<ImConfigurationError::Invalid>("The toolkit in the chain is not a source.");
    return source;
}

struct SmStageRow {
    const char* name;
    CmStageFactory make;
};
// Names must match exactly, including case. The search takes the first match, so a second row with
// the same name would never be reached.
constexpr SmStageRow Stages[] = {
    {"toolkit", MakeNestedToolkit},

    {"video_decoder", Make<CmVideoDecoder>},
    {"key_frames_only_video_decoder", Make<CmKeyFramesOnlyVideoDecoder>},
    {"conditional_video_decoder", Make<CmConditionalVideoDecoder>},
    {"audio_decoder", Make<CmAudioDecoder>},
    {"conditional_audio_decoder", Make<CmConditionalAudioDecoder>},

    {"image_resize", Make<CmImageTransform, MakeResize>},
    {"image_boxed_resize", Make<CmImageTransform, MakeBoxedResize>},
    {"image_filled_resize", Make<CmImgFilledResize>},
    {"text_overlay", Make<CmImageTransform, MakeTextOverlay>},
    {"image_color_format_convert", Make<CmImageTransform, MakeColorFormatConvert>},
    {"median_filter", Make<CmImageTransform, MakeMedianFilter>},
    {"wiener_filter", Make<CmImageTransform, MakeWienerFilter>},
    {"image_crop", Make<CmImgCrop, nullptr, DrawFirst>},
    {"time_stamp_overlay", Make<CmImgTimeStampOverlay>},
    {"ptz_immer_vision", Make<CmImgImmerVisionPtz, nullptr, DrawFirst>},
    {"apply_privacy_mask", Make<CmApplyPrivacyMask>},
    {"jpeg_encoder", Make<CmJPEGEncoder>},

    {"stream_motion_detection", Make<CmMotionStage, CmMotionStage::SmMode::Detection>},
    {"stream_motion_overlay", Make<CmMotionStage, CmMotionStage::SmMode::Overlay>},

    {"video_subsampler", Make<CmSubSampler>},
    {"skip_to_catch_up", Make<CmSkipToCatchUp>},
    {"synthetic_live", Make<CmSyntheticLive>},
    {"set_property", Make<CmSetProperty>},
    {"set_onvif_properties", Make<CmSetONVIFProperties>},
};

}  // namespace

CmSourcePtr CreateStage(const CmStageElement& element) {
    const std::string name = element->GetName();
    for (const SmStageRow& stage : Stages)
        if (name == stage.name) return stage.make(element);
    throw CmConfigurationError<ImConfigurationError::Invalid>("Unknown stage '" + name + "'");
}

// The new object is returned as a raw pointer and nothing here keeps it, so its release is up to
// the caller. It gets CreateStage to build the stages of the description.
ImToolkit* CreateProcessingSourceToolkit(const std::string& description) {
    return new CmZKRSourceToolkit(description, CreateStage);
}

}  // namespace NmToolkit
