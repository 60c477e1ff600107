// Compares the pixel kernels with libyuv, libswscale and memcpy on one thread. One unit is a whole picture. The first
// run uses all instructions of this processor, and the later ones only those of older processors.
#include <hwy/targets.h>
#include <libyuv.h>
extern "C" {
#include <libavutil/cpu.h>
#include <libswscale/swscale.h>
}

#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/Pixels/Pixels.h"
#include "benchmarks/Compare.h"

using namespace NmPixels;

namespace {

// A picture with up to three planes. Its rows have no padding, and the first is aligned like that of an image.
struct SmPicture {
    // The planes and data point into this vector, so a copied picture would still refer to the
    // bytes of the original.
    std::vector<std::uint8_t> memory;
    SmTargetPlanes planes;
    std::uint8_t* data[4] = {};
    int steps[4] = {};
    int width, height;

    // With chroma, three bytes per pixel are reserved instead of the usual one and a half, because
    // the chroma sides are rounded up: a picture of 1x1 needs one byte in each plane, so three.
    // The other 64 bytes leave room for aligning the first row.
    SmPicture(int pictureWidth, int pictureHeight, int bytes, bool chroma = false)
        : memory(static_cast<std::size_t>(pictureWidth) * pictureHeight * (chroma ? 3 : bytes) + 64),
          width(pictureWidth),
          height(pictureHeight) {
        // The seed is fixed, so that the memory gets the same bytes in each run. The product wraps
        // at 32 bits, and only the top byte is used, because the low bits of such a generator
        // repeat after short periods.
        std::uint32_t noise = 1;
        for (std::uint8_t& each : memory)
            each = static_cast<std::uint8_t>((noise = noise * 1664525 + 1013904223) >> 24);
        const auto w = static_cast<std::uint32_t>(width), h = static_cast<std::uint32_t>(height);
        // Negating the unsigned address and taking the remainder gives the distance to the next
        // multiple of 64: an address that is 16 past one moves by 48, and an aligned one by 0. It
        // is at most 63, which the spare bytes cover.
        std::uint8_t* const first = memory.data() + -reinterpret_cast<std::uintptr_t>(memory.data()) % 64;
        planes.y = {first, static_cast<std::ptrdiff_t>(w) * bytes, w, h};
        if (chroma) {
            // Rounded up, so that an odd last column or row still has chroma: 5x3 pixels get 3x2
            // samples.
            const std::uint32_t halfWidth = (w + 1) / 2, halfHeight = (h + 1) / 2;
            // The planes follow each other without a gap. The NV12 measurement and the memcpy of a
            // whole picture in Colors rely on this.
            planes.cb = {planes.y.Row(h), halfWidth, halfWidth, halfHeight};
            planes.cr = {planes.cb.Row(halfHeight), halfWidth, halfWidth, halfHeight};
        }
        const SmTarget all[] = {planes.y, planes.cb, planes.cr};
        for (int i = 0; i < 3; ++i) data[i] = all[i].data, steps[i] = static_cast<int>(all[i].step);
    }
};

struct SmContextDeleter {
    void operator()(SwsContext* context) const { sws_freeContext(context); }
};

// Returns a function that converts or resizes. The context is made here, before the measurement,
// so its set-up costs no measured time. The function keeps references to both pictures, which must
// outlive it.
auto Swscale(const SmPicture& from, AVPixelFormat fromFormat, const SmPicture& to, AVPixelFormat toFormat, int flags) {
    // Shared, because a lambda that owned it through a unique pointer could not be copied. The
    // context goes with the last copy.
    std::shared_ptr<SwsContext> context(sws_getContext(from.width, from.height, fromFormat, to.width, to.height,
                                                       toFormat, flags, nullptr, nullptr, nullptr),
                                        SmContextDeleter());
    return
        [context, &from, &to] { sws_scale(context.get(), from.data, from.steps, 0, from.height, to.data, to.steps); };
}

struct SmMeasured {
    int width, height;
    std::string suffix;

    template <class Ours, class Peer>
    void operator()(const char* name, Ours ours, const char* peerName, Peer peer) const {
        NmMeasure::Compare((name + suffix).c_str(), 1, ours, peerName, peer);
    }
};

// The measurements share a few pictures, so a later one works on what an earlier one left, for
// example ToPlanar on the output of ToPacked.
void Colors(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height;
    SmPicture planar(w, h, 1, true), three(w, h, 3), four(w, h, 4), otherFour(w, h, 4), otherThree(w, h, 3);
    SmPicture pairs(w, h, 1, true);
    const SmTargetPlanes& p = planar.planes;
    std::uint8_t* const* at = planar.data;
    const int* steps = planar.steps;
    // libyuv names its formats by their order in a little-endian word, so its ARGB lies in memory
    // as B, G, R, A, and its RGB24 as B, G, R. This is why its functions pair with BGRA and BGR24
    // here.
    measure(
        "4:2:0 to BGR24", [&] { ToPacked(p, SmMatrix::BT601, three.planes.y, SmPixel::Three, true); }, "I420ToRGB24",
        [&] { libyuv::I420ToRGB24(at[0], steps[0], at[1], steps[1], at[2], steps[2], three.data[0], 3 * w, w, h); });
    measure(
        "4:2:0 to BGRA", [&] { ToPacked(p, SmMatrix::BT601, four.planes.y, SmPixel::Four, true); }, "I420ToARGB",
        [&] { libyuv::I420ToARGB(at[0], steps[0], at[1], steps[1], at[2], steps[2], four.data[0], 4 * w, w, h); });
    measure(
        "4:2:0 to BGRA", [&] { ToPacked(p, SmMatrix::BT601, four.planes.y, SmPixel::Four, true); }, "swscale",
        Swscale(planar, AV_PIX_FMT_YUV420P, four, AV_PIX_FMT_BGRA, SWS_BILINEAR));
    measure(
        "BGR24 to 4:2:0", [&] { ToPlanar(three.planes.y, SmPixel::Three, true, SmMatrix::BT601, p); }, "RGB24ToI420",
        [&] { libyuv::RGB24ToI420(three.data[0], 3 * w, at[0], steps[0], at[1], steps[1], at[2], steps[2], w, h); });
    measure(
        "BGRA to 4:2:0", [&] { ToPlanar(four.planes.y, SmPixel::Four, true, SmMatrix::BT601, p); }, "ARGBToI420",
        [&] { libyuv::ARGBToI420(four.data[0], 4 * w, at[0], steps[0], at[1], steps[1], at[2], steps[2], w, h); });
    // NV12 keeps both chroma samples in one plane of pairs, for which the space of cb and cr
    // serves: at 1920x1080 the step grows from 960 to 1920, and 540 such rows fill exactly their 2
    // * 518400 bytes. The width remains 960, which counts pairs.
    SmTarget uv = pairs.planes.cb;
    uv.step *= 2;
    measure(
        "NV12 to 4:2:0",
        [&] {
            Copy(pairs.planes.y, p.y);
            SplitPairs(uv, p.cb, p.cr);
        },
        "NV12ToI420",
        [&] {
            libyuv::NV12ToI420(pairs.data[0], w, uv.data, static_cast<int>(uv.step), at[0], steps[0], at[1], steps[1],
                               at[2], steps[2], w, h);
        });
    measure(
        "red and blue exchanged, 3 bytes",
        [&] { Shuffle(three.planes.y, SmPixel::Three, otherThree.planes.y, SmPixel::Three, true, SmFourth::Keep); },
        "RAWToRGB24", [&] { libyuv::RAWToRGB24(three.data[0], 3 * w, otherThree.data[0], 3 * w, w, h); });
    measure(
        "red and blue in place, 3 bytes",
        [&] { Shuffle(three.planes.y, SmPixel::Three, three.planes.y, SmPixel::Three, true, SmFourth::Keep); },
        "RAWToRGB24, not in place", [&] { libyuv::RAWToRGB24(three.data[0], 3 * w, otherThree.data[0], 3 * w, w, h); });
    measure(
        "red and blue exchanged, 4 bytes",
        [&] { Shuffle(four.planes.y, SmPixel::Four, otherFour.planes.y, SmPixel::Four, true, SmFourth::Copy); },
        "ARGBToABGR", [&] { libyuv::ARGBToABGR(four.data[0], 4 * w, otherFour.data[0], 4 * w, w, h); });
    // memcpy takes the three planes in one go: w * h * 3 / 2 is their whole size, 3110400 bytes at
    // 1920x1080. That holds only for even sides, like those in main.
    measure(
        "range scaling in place",
        [&] {
            CompressRange(p.y, p.y, SmSamples::Luma);
            CompressRange(p.cb, p.cb, SmSamples::Chroma);
            CompressRange(p.cr, p.cr, SmSamples::Chroma);
        },
        "memcpy", [&] { std::memcpy(pairs.data[0], planar.data[0], static_cast<std::size_t>(w) * h * 3 / 2); });
    // A third picture takes the result, so that both inputs are the same in each run.
    SmPicture blended(w, h, 4);
    measure(
        "premultiplied over",
        [&] { Compose(four.planes.y, otherFour.planes.y, blended.planes.y, SmComposition::PremultipliedOver); },
        "ARGBBlend",
        [&] { libyuv::ARGBBlend(four.data[0], 4 * w, otherFour.data[0], 4 * w, blended.data[0], 4 * w, w, h); });
}

void Geometry(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height;
    SmPicture one(w, h, 1), otherOne(w, h, 1), turnedOne(h, w, 1), four(w, h, 4), otherFour(w, h, 4),
        turnedFour(h, w, 4);
    const auto turned = [](SmTarget rows) {  // A quarter turn clockwise reads the source bottom-up.
        // Row still needs the positive step, so the start moves to the last row before the sign
        // changes. With the rows AB and CD, reading bottom-up gives CD and AB, and transposing
        // that gives CA and DB, the quarter turn.
        rows.data = rows.Row(rows.height - 1);
        rows.step = -rows.step;
        return rows;
    };
    SmTarget bytes = four.planes.y, otherBytes = otherFour.planes.y;
    // Copy takes no pixel size, so the width is given in bytes: 1920 pixels become 7680. The step
    // already counts bytes and stays.
    bytes.width = otherBytes.width = 4 * bytes.width;
    measure(
        "copy, 1 byte", [&] { Copy(one.planes.y, otherOne.planes.y); }, "memcpy",
        [&] { std::memcpy(otherOne.data[0], one.data[0], static_cast<std::size_t>(w) * h); });
    measure(
        "copy, 4 bytes", [&] { Copy(bytes, otherBytes); }, "memcpy",
        [&] { std::memcpy(otherFour.data[0], four.data[0], static_cast<std::size_t>(w) * h * 4); });
    measure(
        "OR in place, 1 byte", [&] { Or(one.planes.y, otherOne.planes.y, otherOne.planes.y); }, "memcpy",
        [&] { std::memcpy(otherOne.data[0], one.data[0], static_cast<std::size_t>(w) * h); });
    measure(
        "quarter turn, 1 byte", [&] { Transpose(turned(one.planes.y), turnedOne.planes.y, SmPixel::One); },
        "RotatePlane90", [&] { libyuv::RotatePlane90(one.data[0], w, turnedOne.data[0], h, w, h); });
    measure(
        "quarter turn, 4 bytes", [&] { Transpose(turned(four.planes.y), turnedFour.planes.y, SmPixel::Four); },
        "ARGBRotate",
        [&] { libyuv::ARGBRotate(four.data[0], 4 * w, turnedFour.data[0], 4 * h, w, h, libyuv::kRotate90); });
    measure(
        "mirror, 1 byte", [&] { Mirror(one.planes.y, otherOne.planes.y, SmPixel::One, SmAxis::Vertical); },
        "MirrorPlane", [&] { libyuv::MirrorPlane(one.data[0], w, otherOne.data[0], w, w, h); });
}

void Sizes(const SmMeasured& measure) {
    const int w = measure.width, h = measure.height;
    // Multiplying first keeps the integer division from giving 0: 1920x1080 becomes 1280x720.
    SmPicture from(w, h, 1, true), smaller(w * 2 / 3, h * 2 / 3, 1, true), half(w / 2, h / 2, 1, true);
    const auto resize = [&](const SmPicture& to, SmFilter filter) {
        const SmSize size{from.planes.y.width, from.planes.y.height}, target{to.planes.y.width, to.planes.y.height};
        // Allocated once, outside the measured function, and sized for luma. The chroma planes are
        // no larger, so they share it one after the other. The pointer is shared so that copies of
        // the function do not copy the buffer.
        auto scratch = std::make_shared<std::vector<std::uint8_t>>(ResizeScratch(size, target, SmPixel::One, filter));
        return [&from, &to, filter, scratch] {
            Resize(from.planes.y, to.planes.y, SmPixel::One, filter, scratch->data());
            Resize(from.planes.cb, to.planes.cb, SmPixel::One, filter, scratch->data());
            Resize(from.planes.cr, to.planes.cr, SmPixel::One, filter, scratch->data());
        };
    };
    const auto yuv = [&](const SmPicture& to, libyuv::FilterMode filter) {
        return [&from, &to, filter] {
            libyuv::I420Scale(from.data[0], from.steps[0], from.data[1], from.steps[1], from.data[2], from.steps[2],
                              from.width, from.height, to.data[0], to.steps[0], to.data[1], to.steps[1], to.data[2],
                              to.steps[2], to.width, to.height, filter);
        };
    };
    constexpr AVPixelFormat format = AV_PIX_FMT_YUV420P;
    measure("4:2:0 to 2/3, linear", resize(smaller, SmFilter::Linear), "I420Scale, bilinear",
            yuv(smaller, libyuv::kFilterBilinear));
    measure("4:2:0 to 2/3, area", resize(smaller, SmFilter::Area), "swscale, area",
            Swscale(from, format, smaller, format, SWS_AREA));
    measure("4:2:0 to half, area", resize(half, SmFilter::Area), "I420Scale, box", yuv(half, libyuv::kFilterBox));
    measure("4:2:0 to half, linear", resize(half, SmFilter::Linear), "I420Scale, bilinear",
            yuv(half, libyuv::kFilterBilinear));
    measure("4:2:0 to 2/3, Lanczos", resize(smaller, SmFilter::Lanczos), "swscale, Lanczos",
            Swscale(from, format, smaller, format, SWS_LANCZOS));
    measure("4:2:0 to 2/3, nearest", resize(smaller, SmFilter::Nearest), "I420Scale, none",
            yuv(smaller, libyuv::kFilterNone));
}

// Reduces by integer factors, for which both sides have special kernels.
void Reductions(const SmMeasured& measure) {
    // The sizes in main divide by 2, 3 and 4 without a remainder, for example 1080 into 540, 360
    // and 270, so the factor is exactly the divisor in both directions.
    const auto reduce = [&](SmPixel pixel, int divisor, SmFilter filter, const char* name, libyuv::FilterMode mode) {
        const int bytes = static_cast<int>(BytesPerPixel(pixel));
        SmPicture from(measure.width, measure.height, bytes),
            to(measure.width / divisor, measure.height / divisor, bytes);
        const SmTarget &source = from.planes.y, &target = to.planes.y;
        std::vector<std::uint8_t> scratch(
            ResizeScratch({source.width, source.height}, {target.width, target.height}, pixel, filter));
        const auto scale = [&](auto peer) {
            peer(from.data[0], from.steps[0], from.width, from.height, to.data[0], to.steps[0], to.width, to.height,
                 mode);
        };
        const std::string what = std::to_string(bytes) + " byte, 1/" + std::to_string(divisor) + ", " + name;
        const auto ours = [&] { Resize(source, target, pixel, filter, scratch.data()); };
        if (pixel == SmPixel::One)
            measure(what.c_str(), ours, "ScalePlane", [&] { scale(libyuv::ScalePlane); });
        else
            measure(what.c_str(), ours, "ARGBScale", [&] { scale(libyuv::ARGBScale); });
    };
    for (const int divisor : {2, 3, 4}) {
        reduce(SmPixel::One, divisor, SmFilter::Area, "area", libyuv::kFilterBox);
        reduce(SmPixel::One, divisor, SmFilter::Linear, "linear", libyuv::kFilterBilinear);
        reduce(SmPixel::One, divisor, SmFilter::Nearest, "nearest", libyuv::kFilterNone);
        reduce(SmPixel::Four, divisor, SmFilter::Linear, "linear", libyuv::kFilterBilinear);
        reduce(SmPixel::Four, divisor, SmFilter::Nearest, "nearest", libyuv::kFilterNone);
    }
    reduce(SmPixel::Four, 2, SmFilter::Area, "area", libyuv::kFilterBox);
    reduce(SmPixel::Four, 4, SmFilter::Area, "area", libyuv::kFilterBox);
}

// Makes both sides use only the instructions of an older processor, except for memcpy.
void LimitInstructions(std::int64_t target, int yuvFlags, int avFlags) {
    // The mask holds a single target. Highway remembers its choice after the first dispatch, so
    // DeInit has to clear it, or the kernels would go on with the newer instructions.
    hwy::SetSupportedTargetsForTest(target);
    hwy::GetChosenTarget().DeInit();
    libyuv::MaskCpuFlags(yuvFlags);
    // swscale chooses its functions when a context is made. Colors and Sizes make new contexts on
    // each call, so this limit reaches them, but a context from before would keep its choice.
    av_force_cpu_flags(avFlags);
}

}  // namespace

int main() {
    const auto measureAll = [](const SmMeasured& measure) {
        Colors(measure);
        Geometry(measure);
        Sizes(measure);
        Reductions(measure);
    };
    // The limits apply to the whole process and are not lifted again, so the runs without them
    // come first.
    measureAll({1920, 1080, ", 1080p"});
    measureAll({3840, 2160, ", 2160p"});
    // kCpuInitialized stays in the mask because libyuv takes flags of zero as not yet detected and
    // would look at the processor again.
    const int yuvOld = libyuv::kCpuInitialized | libyuv::kCpuHasX86 | libyuv::kCpuHasSSE2 | libyuv::kCpuHasSSSE3;
    const int avOld = AV_CPU_FLAG_MMX | AV_CPU_FLAG_MMXEXT | AV_CPU_FLAG_SSE | AV_CPU_FLAG_SSE2 | AV_CPU_FLAG_SSE3 |
                      AV_CPU_FLAG_SSSE3;
    LimitInstructions(HWY_AVX2,
                      yuvOld | libyuv::kCpuHasSSE41 | libyuv::kCpuHasAVX | libyuv::kCpuHasAVX2 | libyuv::kCpuHasERMS,
                      avOld | AV_CPU_FLAG_SSE4 | AV_CPU_FLAG_SSE42 | AV_CPU_FLAG_AVX | AV_CPU_FLAG_AVX2);
    measureAll({1920, 1080, ", AVX2"});
    LimitInstructions(HWY_SSSE3, yuvOld, avOld);
    measureAll({1920, 1080, ", SSSE3"});
}
