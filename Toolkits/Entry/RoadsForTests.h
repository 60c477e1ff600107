// The roads from a camera to a host that lead through source toolkits. MaskRoadsTest.cpp and DamageRoadsTest.cpp walk
// all of them, and RoadsTest.cpp fails if a stage of the processing chain is missing here.
#pragma once

#include <ostream>
#include <string>
#include <vector>

#include "Toolkits/Fork/ForksForTests.h"

namespace NmTesting {

// Builds descriptions of source toolkits with an "@" at the place of the camera, which Describe
// fills in later. Chain wraps stages in a source toolkit, and Stage puts one stage around a
// source, by default the "@" itself, so that calls can be nested. ListRoads uses both to name a
// road for each stage and adds forks. A road needs exactly one "@": Describe replaces the first,
// and throws if there is none.
struct SmRoad {
    const char* name;
    std::string toolkit;  // "@" stands for the camera.
    bool isLiveOnly = false;

    // Works on a copy, so one road can serve several cameras. An "@" within the camera's own
    // description stays as it is.
    std::string Describe(const std::string& camera) const {
        return std::string(toolkit).replace(toolkit.find('@'), 1, camera);
    }
};
inline void PrintTo(const SmRoad& road, std::ostream* out) { *out << road.name; }

inline std::string Chain(const std::string& stages) { return Describe("source", "zkr", stages); }
inline std::string Stage(const std::string& name, const std::string& settings = {}, const std::string& source = "@") {
    // The space after the name is written even without settings, as in
    // "<key_frames_only_video_decoder >". RoadsTest.cpp searches for the name with that space, so
    // that one stage's name cannot pass for a longer one that begins with it.
    return Chain("<" + name + " " + settings + ">" + source + "</" + name + ">");
}

inline std::vector<SmRoad> ListRoads() {
    const auto over = [](const std::string& decoder, const std::string& stage, const std::string& settings = {}) {
        // The decoder may come with attributes, which the closing tag must not repeat:
        // "video_decoder apply_privacy_mask='false'" closes as "video_decoder". Without a space,
        // find returns npos and substr keeps the whole name.
        return Stage(stage, settings, "<" + decoder + ">@</" + decoder.substr(0, decoder.find(' ')) + ">");
    };
    // The unmasked decoder leaves the mask to the stage behind it, so that the roads also cover
    // stages that have to apply it themselves.
    const std::string pictures = "video_decoder", unmasked = "video_decoder apply_privacy_mask='false'",
                      smallSize = "width='32' height='24'";
    const std::string forks =
        DescribeFork("<get_branch>" + DescribeFork("<buffer_current_gop/><max_queue_length>50</max_queue_length>@") +
                     "</get_branch>");
    // Gives the bare true in the rows below a name.
    constexpr bool isLiveOnly = true;
    return {
        {"Source", "@"},
        {"VideoDecoder", Stage("video_decoder")},
        {"KeyFrames", Stage("key_frames_only_video_decoder")},
        {"ConditionalDecoder", Stage("conditional_video_decoder")},
        {"Encoder", over(pictures, "jpeg_encoder")},
        {"EncoderOfUnmaskedPictures", over(unmasked, "jpeg_encoder")},
        {"Resize", over(pictures, "image_resize", smallSize)},
        {"BoxedResize", over(pictures, "image_boxed_resize", smallSize)},
        {"FilledResize", over(pictures, "image_filled_resize", smallSize)},
        {"Crop", over(pictures, "image_crop", "width='0.75'")},
        {"ColorFormat", over(pictures, "image_color_format_convert")},
        {"MedianFilter", over(pictures, "median_filter")},
        {"WienerFilter", over(pictures, "wiener_filter")},
        {"TextOverlay", over(pictures, "text_overlay")},
        {"TimeStampOverlay", over(pictures, "time_stamp_overlay")},
        {"MaskStage", over(unmasked, "apply_privacy_mask")},
        {"MaskStageOverCodedVideo", Stage("apply_privacy_mask", "non_bitmap_pass_through='true'")},
        {"MotionDetection", Stage("stream_motion_detection")},
        {"MotionOverlay", Stage("stream_motion_overlay", "span_minimum_interval='0' noise_sensitivity='0'"),
         isLiveOnly},
        {"SwitchedOffOverlay", Stage("stream_motion_overlay", "enable='false'")},
        {"Property", Stage("set_property", "name='label' value='x'")},
        {"OnvifProperties", Stage("set_onvif_properties")},
        {"CatchUp", Stage("skip_to_catch_up")},
        {"Subsampler", Stage("video_subsampler", "interval='1'"), isLiveOnly},
        {"SyntheticLive", Stage("synthetic_live", "real_time='false'"), isLiveOnly},
        {"Fork", forks, isLiveOnly},
        {"ForkBehindProperty", Stage("set_property", "name='label' value='x'", forks), isLiveOnly},
    };
}

}  // namespace NmTesting
