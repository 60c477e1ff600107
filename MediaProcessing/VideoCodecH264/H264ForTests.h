// The headers of a small H.264 stream that may hold fields, for the cases that no encoder at hand produces.
#pragma once

#include <string>

#include "MediaProcessing/VideoCodecCommon/UnitsForTests.h"

namespace NmMediaProcessing::NmH264 {

inline const std::string Frame = "0", TopField = "10", BottomField = "11";

// 1920 x 1088 luma samples. `cropping` and `vui` each begin with their presence flag.
inline Bytes Sps(const std::string& cropping = "1 u0 u0 u0 u2", const std::string& vui = "0") {
    return NalUnit("8:103 8:77 8:0 8:40 u0 u0 u2 u1 0 u119 u33 0 0 1 " + cropping + " " + vui);
}
// `sliceGroups` begins with num_slice_groups_minus1.
inline Bytes Pps(const std::string& sliceGroups = "u0") {
    return NalUnit("8:104 u0 u0 0 0 " + sliceGroups + " u0 u0 0 00 s0 s0 s0 0 0 0");
}
inline Bytes Idr(const std::string& structure = Frame, int id = 0) {
    return NalUnit("8:101 u0 u7 u0 4:0 " + structure + " u" + std::to_string(id) + " 00 s0 8:255");
}
// A P slice. `referenceCount` begins with num_ref_idx_active_override_flag.
inline Bytes Slice(int frameNumber, const std::string& structure = Frame, const std::string& referenceCount = "0") {
    return NalUnit("8:65 u0 u5 u0 4:" + std::to_string(frameNumber) + " " + structure + " " + referenceCount +
                   " 0 0 s0 8:255");
}
inline Bytes Sei(const std::string& messages = "8:6 8:1 u0 1 0 00 100") { return NalUnit("8:6 " + messages); }
inline Bytes Delimiter() { return NalUnit("8:9 3:5"); }
inline Bytes Filler() { return NalUnit("8:12 8:255"); }
inline Bytes Prefix() { return NalUnit("8:110 24:8421376"); }
inline Bytes SpsExtension() { return NalUnit("8:109 u0 u1 u0 0 9:511 9:3 0"); }
inline Bytes EndOfSequence() { return {0, 0, 1, 10}; }

}  // namespace NmMediaProcessing::NmH264
