/*
 * Copies, scales and converts pictures in card memory on the caller's CUDA stream. The kernels
 * compute target bytes from source rows, and the functions at the end choose the kernel and hand
 * it the planes. A decoded NV12 picture enters a surface by CopyNV12Surface or ScaleNV12Surface,
 * and such a surface can then be converted to BGRA or grayscale. The grayscale copy throws on a
 * failure, while the others return the status.
 */
#include "MediaProcessing/NvidiaSDKCodec/NvidiaImageTransformer.h"

#include <algorithm>
#include <cmath>

#include "Primitives/Error/Error.h"

namespace NmMediaProcessing {
namespace {

using NmPixels::SmSource;
using NmPixels::SmTarget;

// The two samples and the weight with which a texture unit reads position `index` of `count`.
struct SmTaps {
    // Sample centers lie at half positions, hence the 0.5. Reading index 3 of 4 from 8 samples
    // gives position 6, centred 5.5, samples 5 and 6 and weight 0.5. At the edges the outermost
    // sample is repeated: index 15 of 16 from 4 samples gives 3.25, and second is held at 3. The
    // source must have at least one sample.
    SmTaps(std::uint32_t index, std::uint32_t count, std::uint32_t sourceCount) {
        const float position = static_cast<float>(index) / static_cast<float>(count) * static_cast<float>(sourceCount);
        const float centred = std::max(position - 0.5f, 0.0f);
        first = static_cast<std::uint32_t>(centred);
        second = std::min(first + 1, sourceCount - 1);
        weight = centred - static_cast<float>(first);
    }

    std::uint32_t first, second;
    float weight;
};

template <std::uint32_t Channels>
void ScalePlaneKernel(const SmSource& source, const SmTarget& target) {
    // Widths are in bytes, so dividing by Channels gives samples, or Cb and Cr pairs for chroma.
    // Each channel is blended separately, which keeps Cb out of Cr.
    const std::uint32_t width = target.width / Channels;
    for (std::uint32_t y = 0; y < target.height; ++y) {
        const SmTaps rows(y, target.height, source.height);
        for (std::uint32_t x = 0; x < width; ++x) {
            const SmTaps columns(x, width, source.width / Channels);
            for (std::uint32_t channel = 0; channel < Channels; ++channel) {
                const auto sample = [&](std::uint32_t row) {
                    const std::uint8_t* const samples = source.Row(row) + channel;
                    return std::lerp(static_cast<float>(samples[columns.first * Channels]),
                                     static_cast<float>(samples[columns.second * Channels]), columns.weight);
                };
                // Blends along the two rows first and then between them. The cast drops the
                // fraction, so 10.5 becomes 10.
                target.Row(y)[x * Channels + channel] =
                    static_cast<std::uint8_t>(std::lerp(sample(rows.first), sample(rows.second), rows.weight));
            }
        }
    }
}

constexpr auto ScaleYPlaneKernel = ScalePlaneKernel<1>;
constexpr auto ScaleUVPlaneKernel = ScalePlaneKernel<2>;

// In units of 1/256.
struct SmCoefficients {
    int luma, offset, redFromCr, greenFromCb, greenFromCr, blueFromCb;
};

// The source holds both planes.
template <SmCoefficients Matrix>
void ColorConversionKernel(const SmSource& source, const SmTarget& target) {
    // The shift undoes the scale of 256. Strong colors leave the byte range and are clamped: in
    // the JFIF matrix, luma 255 with Cr 255 gives 111001 for red, which is 433 after the shift and
    // 255 in the end.
    const auto toByte = [](int value) { return static_cast<std::uint8_t>(std::clamp(value >> 8, 0, 255)); };
    for (std::uint32_t y = 0; y < target.height; ++y) {
        // The chroma begins after as many rows as the target has, because the source's own height
        // covers both planes. Two rows share one chroma row: y 6 and 7 both read the fourth.
        const std::uint8_t* const pairs = source.Row(target.height + y / 2);
        for (std::uint32_t x = 0; x < source.width; ++x) {
            const int luma = Matrix.luma * source.Row(y)[x] + Matrix.offset;
            // Two neighboring pixels share a pair: x 4 and 5 both take Cb from byte 4 and Cr from
            // byte 5. The value 128 means no color.
            const int cb = pairs[x & ~1u] - 128, cr = pairs[x | 1] - 128;
            std::uint8_t* const pixel = target.Row(y) + 4 * x;
            pixel[0] = toByte(luma + Matrix.blueFromCb * cb);
            pixel[1] = toByte(luma - Matrix.greenFromCb * cb - Matrix.greenFromCr * cr);
            pixel[2] = toByte(luma + Matrix.redFromCr * cr);
            pixel[3] = 255;
        }
    }
}

constexpr auto ksColorConversion_NV12JFIFToBGRA = ColorConversionKernel<SmCoefficients{256, 128, 359, 88, 183, 454}>;
// The offset is -16 * 298 + 128: it moves black from 16 to 0 and adds the half that rounds the
// shift. Luma 16 gives 128, which becomes 0, and luma 235 gives 65390, which becomes 255.
constexpr auto ksColorConversion_NV12BT601ToBGRA =
    ColorConversionKernel<SmCoefficients{298, -4640, 409, 100, 208, 516}>;
constexpr auto ksColorConversion_NV12FullRangeToBGRA =
    ColorConversionKernel<SmCoefficients{256, 128, 292, 101, 149, 520}>;

}  // namespace

SmCudaStatus CopyNV12Surface(SmCudaStream stream, const CmDeviceSurface& source, CmNvidiaDxSurface& destination) {
    const SmCardRows from = source.GetLuma(), to = destination.GetCardPlane(0);
    SmCudaStatus status = SmCudaStatus::Success;
    const auto copy = [&](SmCardRows rows, SmCardRows target) {
        if (status == SmCudaStatus::Success) status = Cuda().CopyOnCard(rows, target, stream);
    };
    copy(from, to.GetPart(0, 0, from.width, from.height));
    // Repeats the last column if the surface is wider than the picture, as with a picture 1919
    // wide in a surface of 1920.
    if (from.width < to.width)
        copy(from.GetPart(from.width - 1, 0, 1, from.height), to.GetPart(from.width, 0, 1, from.height));
    // Comes after the column, because it copies a full row of the destination and so fills the
    // corner as well.
    if (from.height < to.height)
        copy(to.GetPart(0, from.height - 1, to.width, 1), to.GetPart(0, from.height, to.width, 1));
    copy(source.GetChroma(), destination.GetCardPlane(1));
    return status;
}

SmCudaStatus ScaleNV12Surface(SmCudaStream stream, const CmDeviceSurface& source, CmNvidiaDxSurface& destination) {
    const SmCudaStatus status = Cuda().Launch(ScaleYPlaneKernel, source.GetLuma(), destination.GetCardPlane(0), stream);
    if (status != SmCudaStatus::Success) return status;
    return Cuda().Launch(ScaleUVPlaneKernel, source.GetChroma(), destination.GetCardPlane(1), stream);
}

SmCudaStatus CmNvidiaImageTransformer::ConvertNV12SurfaceToBGRA(SmCudaStream stream, const CmNvidiaDxSurface& source,
                                                                CmNvidiaDxSurface& destination) {
    // The kernel maps pixels one to one and takes its bounds from both surfaces, so their sizes
    // must agree.
    if (source.GetTextureSize() != destination.GetTextureSize()) return SmCudaStatus::InvalidValue;
    const auto launch = [&](NmPlatform::ImCudaDriver::Kernel kernel) {
        return Cuda().Launch(kernel, source.GetCardMemory(), destination.GetCardMemory(), stream);
    };
    switch (source.GetSubColorFormat()) {
        case SmSubColorFormat::JFIF:
            return launch(ksColorConversion_NV12JFIFToBGRA);
        case SmSubColorFormat::BT601:
            return launch(ksColorConversion_NV12BT601ToBGRA);
        case SmSubColorFormat::FullRange:
            return launch(ksColorConversion_NV12FullRangeToBGRA);
        // There is no matrix for other formats, so nothing is launched.
        default:
            return SmCudaStatus::LaunchFailure;
    }
}

void CmNvidiaImageTransformer::ConvertNV12SurfaceToGrayscale(SmCudaStream stream, const CmNvidiaDxSurface& source,
                                                             CmNvidiaDxSurface& destination) {
    // Luma is taken as gray unchanged, without stretching its range: a black of 16 stays 16.
    RequireSuccess(Cuda().CopyOnCard(source.GetCardPlane(0), destination.GetCardMemory(), stream), NM_LOCATION, "");
}

}  // namespace NmMediaProcessing
