// Compares whole operations on images with the kernel alone, and with libyuv or libswscale. Our operations create a new
// image each time, as they do for every frame in a decoder's consumer. The others write to the same memory again and
// again.
#include <libyuv.h>
extern "C" {
#include <libswscale/swscale.h>
}

#include <cstring>
#include <memory>
#include <string>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Operations/ImageFlip.h"
#include "MediaProcessing/Image/Operations/ImageResize.h"
#include "MediaProcessing/Image/Operations/NormalizeImageOrientation.h"
#include "Primitives/Pixels/Pixels.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Frames.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using NmMeasure::MakeNoise;
using NmPixels::SmPixel;

namespace {

// A picture in the form that the peers and the kernels take.
struct SmPeer {
    std::uint8_t* data[4] = {};
    int steps[4] = {};
    NmPixels::SmTarget rows[3];

    explicit SmPeer(CmImage& image) {
        for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) {
            const auto& plane = image.Allocator().GetWriteablePlane(i);
            data[i] = plane.GetData();
            steps[i] = static_cast<int>(plane.rowStride);
            rows[i] = {plane.GetData(), steps[i], static_cast<std::uint32_t>(plane.width),
                       static_cast<std::uint32_t>(plane.height)};
        }
    }
    NmPixels::SmTargetPlanes GetPlanes() const { return {rows[0], rows[1], rows[2]}; }
};

struct SmMeasured {
    int width, height;

    template <class Kernel, class Peer>
    void operator()(const std::string& name, ImImageTransformation& operation, const CmImage& input, Kernel kernel,
                    const char* peerName, Peer peer) const {
        const std::string full = name + ", " + std::to_string(width) + "x" + std::to_string(height);
        const auto run = [&] {
            CmImage output;
            operation.Execute(input, output);
            NmMeasure::Keep(output);
        };
        NmMeasure::Compare(full.c_str(), 1, run, "the kernel alone", kernel);
        NmMeasure::Compare(full.c_str(), 1, run, peerName, peer);
    }
};

void MeasureColors(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height;
    CmImage planarImage = MakeNoise(w, h, YCbCr420_Planar), pairsImage = MakeNoise(w, h, NV12);
    CmImage fourImage = MakeNoise(w, h, BGRA), threeImage = MakeNoise(w, h, BGR24),
            redFirstImage = MakeNoise(w, h, RGBA);
    const SmPeer planar(planarImage), pairs(pairsImage), four(fourImage), three(threeImage), redFirst(redFirstImage);
    CmImageColorFormatConvert toPlanar(YCbCr420_Planar, 0), toFour(BGRA, 0), toThree(BGR24, 0);
    const auto matrix = NmPixels::SmMatrix::BT601;
    std::uint8_t* const* at = planar.data;
    const int* steps = planar.steps;

    measure(
        "4:2:0 to BGRA", toFour, planarImage,
        [&] { NmPixels::ToPacked(planar.GetPlanes(), matrix, four.rows[0], SmPixel::Four, true); }, "I420ToARGB",
        [&] {
            libyuv::I420ToARGB(at[0], steps[0], at[1], steps[1], at[2], steps[2], four.data[0], four.steps[0], w, h);
        });
    measure(
        "4:2:0 to BGR24", toThree, planarImage,
        [&] { NmPixels::ToPacked(planar.GetPlanes(), matrix, three.rows[0], SmPixel::Three, true); }, "I420ToRGB24",
        [&] {
            libyuv::I420ToRGB24(at[0], steps[0], at[1], steps[1], at[2], steps[2], three.data[0], three.steps[0], w, h);
        });
    measure(
        "BGRA to 4:2:0", toPlanar, fourImage,
        [&] { NmPixels::ToPlanar(four.rows[0], SmPixel::Four, true, matrix, planar.GetPlanes()); }, "ARGBToI420",
        [&] {
            libyuv::ARGBToI420(four.data[0], four.steps[0], at[0], steps[0], at[1], steps[1], at[2], steps[2], w, h);
        });
    measure(
        "BGR24 to 4:2:0", toPlanar, threeImage,
        [&] { NmPixels::ToPlanar(three.rows[0], SmPixel::Three, true, matrix, planar.GetPlanes()); }, "RGB24ToI420",
        [&] {
            libyuv::RGB24ToI420(three.data[0], three.steps[0], at[0], steps[0], at[1], steps[1], at[2], steps[2], w, h);
        });
    measure(
        "NV12 to 4:2:0", toPlanar, pairsImage,
        [&] {
            NmPixels::SmTarget luma = planar.rows[0];
            NmPixels::Copy(pairs.rows[0], luma);
            NmPixels::SplitPairs(pairs.rows[1], planar.rows[1], planar.rows[2]);
        },
        "NV12ToI420",
        [&] {
            libyuv::NV12ToI420(pairs.data[0], pairs.steps[0], pairs.data[1], pairs.steps[1], at[0], steps[0], at[1],
                               steps[1], at[2], steps[2], w, h);
        });
    measure(
        "RGBA to BGRA", toFour, redFirstImage,
        [&] {
            NmPixels::Shuffle(redFirst.rows[0], SmPixel::Four, four.rows[0], SmPixel::Four, true,
                              NmPixels::SmFourth::Copy);
        },
        "ABGRToARGB",
        [&] { libyuv::ABGRToARGB(redFirst.data[0], redFirst.steps[0], four.data[0], four.steps[0], w, h); });
}

void MeasureRange(const SmMeasured& measure) {
    CmImage input = MakeNoise(measure.width, measure.height, YCbCr420_Planar), kept(input);
    const SmPeer from(input), to(kept);
    CmImageColorFormatConvert toFullRange(YCbCr420_Planar, SmSubColorFormat::JFIF, 0);
    measure(
        "video to full range", toFullRange, input,
        [&] {
            for (int i = 0; i < 3; ++i)
                NmPixels::ExpandRange(from.rows[i], to.rows[i],
                                      i == 0 ? NmPixels::SmSamples::Luma : NmPixels::SmSamples::Chroma);
        },
        "memcpy",
        [&] {
            for (int i = 0; i < 3; ++i)
                std::memcpy(to.data[i], from.data[i], static_cast<std::size_t>(to.steps[i]) * to.rows[i].height);
        });
}

void MeasureScaling(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height, toWidth = w * 2 / 3, toHeight = h * 2 / 3;
    CmImage input = MakeNoise(w, h, YCbCr420_Planar), kept = MakeNoise(toWidth, toHeight, YCbCr420_Planar);
    const SmPeer from(input), to(kept);
    const struct {
        const char* name;
        std::uint32_t flags;
        NmPixels::SmFilter filter;
        int peerFlags;
    } cases[] = {{"4:2:0 to 2/3 size, linear", 0, NmPixels::SmFilter::Linear, SWS_BILINEAR},
                 {"4:2:0 to 2/3 size, area", HighQualityScaling, NmPixels::SmFilter::Area, SWS_AREA}};
    for (const auto& each : cases) {
        CmImageResize resize(toWidth, toHeight, true, true);
        resize.AddFlags(each.flags);
        const std::size_t scratchSize =
            NmPixels::ResizeScratch({from.rows[0].width, from.rows[0].height}, {to.rows[0].width, to.rows[0].height},
                                    SmPixel::One, each.filter);
        const auto scratch = std::make_unique<std::uint8_t[]>(scratchSize);
        const std::unique_ptr<SwsContext, void (*)(SwsContext*)> context(
            sws_getContext(w, h, AV_PIX_FMT_YUV420P, toWidth, toHeight, AV_PIX_FMT_YUV420P, each.peerFlags, nullptr,
                           nullptr, nullptr),
            sws_freeContext);
        measure(
            each.name, resize, input,
            [&] {
                for (int i = 0; i < 3; ++i)
                    NmPixels::Resize(from.rows[i], to.rows[i], SmPixel::One, each.filter, scratch.get());
            },
            "swscale", [&] { sws_scale(context.get(), from.data, from.steps, 0, h, to.data, to.steps); });
    }
}

void MeasureTurns(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height;
    CmImage input = MakeNoise(w, h, YCbCr420_Planar), turned = MakeNoise(h, w, YCbCr420_Planar), mirrored(input);
    input.GetAttributes().orientation.quarterTurns = 1;
    const SmPeer from(input), to(turned), mirror(mirrored);
    CmNormalizeImageOrientation makeUpright;
    measure(
        "quarter turn of 4:2:0", makeUpright, input,
        [&] {
            for (int i = 0; i < 3; ++i) {
                NmPixels::SmTarget rows = to.rows[i];
                rows.data = rows.Row(rows.height - 1);
                rows.step = -rows.step;
                NmPixels::Transpose(from.rows[i], rows, SmPixel::One);
            }
        },
        "I420Rotate",
        [&] {
            libyuv::I420Rotate(from.data[0], from.steps[0], from.data[1], from.steps[1], from.data[2], from.steps[2],
                               to.data[0], to.steps[0], to.data[1], to.steps[1], to.data[2], to.steps[2], w, h,
                               libyuv::kRotate270);
        });
    CmImageFlipHorizontally flip;
    measure(
        "mirrored 4:2:0", flip, input,
        [&] {
            for (int i = 0; i < 3; ++i)
                NmPixels::Mirror(from.rows[i], mirror.rows[i], SmPixel::One, NmPixels::SmAxis::Vertical);
        },
        "I420Mirror",
        [&] {
            libyuv::I420Mirror(from.data[0], from.steps[0], from.data[1], from.steps[1], from.data[2], from.steps[2],
                               mirror.data[0], mirror.steps[0], mirror.data[1], mirror.steps[1], mirror.data[2],
                               mirror.steps[2], w, h);
        });
}

}  // namespace

int main() {
    for (const SmMeasured& measure : {SmMeasured{1920, 1080}, SmMeasured{3840, 2160}}) {
        MeasureColors(measure);
        MeasureRange(measure);
        MeasureScaling(measure);
        MeasureTurns(measure);
    }
}
