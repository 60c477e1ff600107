#include "Platform/Video/JpegDecoder.h"

#include <turbojpeg.h>

#include <algorithm>
#include <new>
#include <string_view>

#include "Platform/Video/JpegDamage.h"
#include "Primitives/BitStream/JpegSegments.h"

namespace NmPlatform {
namespace {

using NmBitStream::CmJpegSegments;
using NmBitStream::SmJpegMarker;

std::optional<SmChroma> ToChroma(int sampling) {
    switch (sampling) {
        case TJSAMP_GRAY:
            return SmChroma::Gray;
        case TJSAMP_420:
            return SmChroma::Planar420;
        case TJSAMP_422:
            return SmChroma::Planar422;
        case TJSAMP_444:
            return SmChroma::Planar444;
        default:
            return std::nullopt;
    }
}

// ITU-T T.871, 10.1.
double ReadDensityRatio(std::span<const std::uint8_t> bytes) {
    constexpr std::string_view jfif("JFIF\0", 5);
    for (CmJpegSegments segments(bytes); segments.Next() && segments.GetMarker() != SmJpegMarker::StartOfScan;) {
        if (segments.GetMarker() != SmJpegMarker::Jfif) continue;
        NmBitStream::CmBigEndianReader reader(segments.GetContent());
        std::string_view name;
        std::uint16_t version, x, y;
        std::uint8_t unit;
        if (reader.ReadString(jfif.size(), name) && name == jfif && reader.Read(version, unit, x, y) && x > 0 && y > 0)
            return static_cast<double>(x) / y;
    }
    return 1.0;
}

// Returns whether the scan holds all coefficients of all components, as the only scan of an ordinary picture does.
bool IsWholePicture(std::span<const std::uint8_t> scan, std::size_t components) {
    constexpr std::uint8_t lastCoefficient = 63;
    return scan.size() == 1 + 2 * components + 3 && scan[0] == components && scan[scan.size() - 2] == lastCoefficient;
}

// Each scan goes over all pixels of the picture, and a few bytes are enough for one. Progressive pictures usually have
// ten.
bool HasTooManyScans(std::span<const std::uint8_t> bytes, std::uint64_t pixels, std::size_t components) {
    constexpr std::uint64_t mostScannedPixels = 10 * MostPicturePixels;
    std::uint64_t scanned = 0;
    for (CmJpegSegments segments(bytes); segments.Next();) {
        if (segments.GetMarker() != SmJpegMarker::StartOfScan) continue;
        if (scanned == 0 && IsWholePicture(segments.GetContent(), components)) return false;
        scanned += pixels;
        if (scanned > mostScannedPixels) return true;
    }
    return false;
}

std::uint32_t Scale(std::uint32_t size, SmJpegScale scale) {
    const auto divisor = static_cast<std::uint32_t>(scale);
    return (size + divisor - 1) / divisor;
}

}  // namespace

void CmJpegDecoder::SmDestroy::operator()(void* handle) const { tjDestroy(handle); }

void* CmJpegDecoder::GetHandle() {
    if (!mHandle) mHandle.reset(tjInitDecompress());
    if (!mHandle) throw std::bad_alloc();
    return mHandle.get();
}

std::optional<SmJpegHeader> CmJpegDecoder::ReadHeader(std::span<const std::uint8_t> bytes) {
    // A warning also makes the call fail, but then the results are filled in.
    int width = 0, height = 0, sampling = -1, colour = -1;
    tjDecompressHeader3(GetHandle(), bytes.data(), bytes.size(), &width, &height, &sampling, &colour);
    const std::optional<SmChroma> chroma = ToChroma(sampling);
    if (!chroma || (colour != TJCS_GRAY && colour != TJCS_YCbCr && colour != TJCS_RGB) ||
        !IsSupportedPictureSize(static_cast<std::uint64_t>(width), static_cast<std::uint64_t>(height)) ||
        HasTooManyScans(bytes, static_cast<std::uint64_t>(width) * static_cast<std::uint64_t>(height),
                        *chroma == SmChroma::Gray ? 1 : 3)) {
        mHandle.reset();  // After an error the handle is still in the middle of that picture.
        return std::nullopt;
    }
    return SmJpegHeader{static_cast<std::uint32_t>(width), static_cast<std::uint32_t>(height), *chroma,
                        colour == TJCS_RGB, ReadDensityRatio(bytes)};
}

NmPixels::SmSize CmJpegDecoder::GetPlaneSize(const SmJpegHeader& header, SmJpegScale scale) {
    NmPixels::SmSize size{Scale(header.width, scale), Scale(header.height, scale)};
    if (header.chroma == SmChroma::Planar420 || header.chroma == SmChroma::Planar422) size.width += size.width % 2;
    if (header.chroma == SmChroma::Planar420) size.height += size.height % 2;
    return size;
}

SmJpegDecoded CmJpegDecoder::Decode(std::span<const std::uint8_t> bytes, const SmJpegHeader& header, SmJpegScale scale,
                                    const NmPixels::SmTargetPlanes& planes) {
    const std::uint32_t width = Scale(header.width, scale), height = Scale(header.height, scale);
    const bool luminanceOnly = planes.cb.data == nullptr;
    if (header.rgb && !luminanceOnly) return SmJpegDecoded::Failed;

    // TurboJPEG reports a fatal error that follows a warning as a warning. The planes would then still show an earlier
    // picture, perhaps of another camera, so a pattern in the last row proves that they were written.
    constexpr std::uint8_t pattern[] = {0x5A, 0xF3, 0x07, 0xC9, 0x21, 0xEE, 0x48, 0x9B};
    const auto mark = std::span(pattern).first(std::min<std::size_t>(sizeof pattern, width));
    std::uint8_t* const lastRow = planes.y.Row(height - 1);
    std::ranges::copy(mark, lastRow);

    std::uint8_t* data[] = {planes.y.data, planes.cb.data, planes.cr.data};
    int steps[] = {static_cast<int>(planes.y.step), static_cast<int>(planes.cb.step), static_cast<int>(planes.cr.step)};
    const int result =
        luminanceOnly ? tjDecompress2(GetHandle(), bytes.data(), bytes.size(), data[0], static_cast<int>(width),
                                      steps[0], static_cast<int>(height), TJPF_GRAY, TJFLAG_LIMITSCANS)
                      : tjDecompressToYUVPlanes(GetHandle(), bytes.data(), bytes.size(), data, static_cast<int>(width),
                                                steps, static_cast<int>(height), TJFLAG_LIMITSCANS);
    if (result == 0) return SmJpegDecoded::Whole;
    const bool warning = tjGetErrorCode(mHandle.get()) == TJERR_WARNING;
    mHandle.reset();
    if (!warning || std::equal(mark.begin(), mark.end(), lastRow)) return SmJpegDecoded::Failed;
    return HasDamagedJpegData(bytes) ? SmJpegDecoded::Damaged : SmJpegDecoded::Whole;
}

}  // namespace NmPlatform
