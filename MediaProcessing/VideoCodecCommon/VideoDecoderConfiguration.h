// The settings that a caller gives to a video decoder. Every decoder keeps its own copy.
#pragma once

#include <cstdint>

namespace NmMediaProcessing {

// The decoding back end. The numbers appear in configurations and statistics.
enum class SmDecoderImplementation : std::uint32_t {
    None = 0,        // Not valid for decoding.
    AutoNvidia = 1,  // NVIDIA, then Intel graphics, then software.
    OnlyIntel = 2,   // Intel graphics, then software.
    OnlyNvidia = 3,  // NVIDIA, then software.
    HardwareIntel = 4,
    SoftwareIntel = 5,  // The software implementation of the Media SDK.
    HardwareNvidia = 6,
    Ipp = 7  // The library's own software decoders.
};

constexpr bool IsValidDecoderImplementation(SmDecoderImplementation value) {
    return value >= SmDecoderImplementation::AutoNvidia && value <= SmDecoderImplementation::Ipp;
}
constexpr bool IsIntelImplementation(SmDecoderImplementation value) {
    return value == SmDecoderImplementation::OnlyIntel || value == SmDecoderImplementation::HardwareIntel;
}
constexpr bool IsNvidiaImplementation(SmDecoderImplementation value) {
    return value == SmDecoderImplementation::AutoNvidia || value == SmDecoderImplementation::OnlyNvidia ||
           value == SmDecoderImplementation::HardwareNvidia;
}
constexpr bool IsSoftwareImplementation(SmDecoderImplementation value) {
    return value == SmDecoderImplementation::SoftwareIntel || value == SmDecoderImplementation::Ipp;
}

// Returns the name used in configurations and statistics, or "unknown".
constexpr const char* GetDecoderImplementationName(SmDecoderImplementation value) {
    constexpr const char* names[] = {"none",          "autoNvidia",    "onlyIntel",      "onlyNvidia",
                                     "hardwareIntel", "softwareIntel", "hardwareNvidia", "ipp"};
    return value <= SmDecoderImplementation::Ipp ? names[static_cast<std::uint32_t>(value)] : "unknown";
}

enum class SmFrameSelection : std::uint32_t { All = 0, ReferencePictures = 1, KeyPictures = 2 };

struct SmVideoDecoderConfiguration {
    static constexpr std::int32_t NoTarget = -1;

    SmFrameSelection frameSelection = SmFrameSelection::All;
    bool postProcessingFlag = true;  // If false, decoders keep their state up to date but deliver no pictures.
    bool lowDelay = false;           // Hold pictures back no longer than the stream requires.
    bool luminanceOnly = false;
    // For motion detection: a picture of which data is missing looks like the one before it.
    bool replacesIncomplete = false;
    std::uint32_t scaleDivisor = 1;    // Divides the width and height of the pictures; 0 counts as 1.
    std::int32_t numberOfThreads = 0;  // 0 and 1 mean one thread; a negative value lets the decoder choose.
    SmDecoderImplementation decoderImplementation = SmDecoderImplementation::AutoNvidia;
    bool surfaceOutput = true;  // Whether the caller wants textures rather than images in memory.
    // The box that textures are shrunk to fit. It applies only if neither side is negative.
    std::int32_t targetHeight = NoTarget;
    std::int32_t targetWidth = NoTarget;
    bool deferReset = false;           // The NVIDIA decoder restarts at the next key picture only. Not compared.
    bool softwareJpeg = false;         // The load balancer keeps JPEG streams in software.
    std::uint32_t outputColor = 0;     // The NVIDIA decoder's.
    std::int32_t displayAdapter = -1;  // Only copied into the load-balancing record.

    constexpr std::uint32_t GetScaleDivisor() const { return scaleDivisor != 0 ? scaleDivisor : 1; }
    constexpr bool HasTarget() const { return targetWidth >= 0 && targetHeight >= 0; }

    // Hardware decoders use this comparison to decide whether they must be created again.
    constexpr bool EqualsExceptTarget(const SmVideoDecoderConfiguration& other) const {
        return frameSelection == other.frameSelection && postProcessingFlag == other.postProcessingFlag &&
               lowDelay == other.lowDelay && luminanceOnly == other.luminanceOnly &&
               replacesIncomplete == other.replacesIncomplete && scaleDivisor == other.scaleDivisor &&
               numberOfThreads == other.numberOfThreads && decoderImplementation == other.decoderImplementation &&
               surfaceOutput == other.surfaceOutput && softwareJpeg == other.softwareJpeg &&
               outputColor == other.outputColor && displayAdapter == other.displayAdapter;
    }
    constexpr bool operator==(const SmVideoDecoderConfiguration& other) const {
        return EqualsExceptTarget(other) && targetHeight == other.targetHeight && targetWidth == other.targetWidth;
    }
};

}  // namespace NmMediaProcessing
