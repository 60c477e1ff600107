// Overlays on whole frames. What covers a small part has to cost the same whatever the size of the frame: those lines
// set a small frame beside a large one and should show a ratio of 1.
#include <libyuv.h>
#include <pango/pangoft2.h>

#include <string>
#include <vector>

#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "MediaProcessing/Image/Overlays/AlphaBlendOverlay.h"
#include "MediaProcessing/Image/Overlays/ColorKeyOverlay.h"
#include "MediaProcessing/Image/Overlays/SemitransparentMaskOverlay.h"
#include "MediaProcessing/Image/Overlays/TextOverlay.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Frames.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;
using NmMeasure::MakeNoise;

namespace {

// Times logos, full-frame pictures, tinted masks and text drawn onto frames of noise, beside
// libyuv and Pango or beside the same overlay on a smaller frame. Each function prepares its
// images and overlays first, so that the timed lambdas hold little but the drawing. The struct
// below gives libyuv a plane's address and stride without copying, so it may be used only while
// its image lives and keeps its memory.
struct SmPlane {
    std::uint8_t* data;
    int step;

    SmPlane(CmImage& image, std::uint64_t index) {
        const auto& plane = image.Allocator().GetWriteablePlane(index);
        data = plane.GetData();
        // libyuv takes its strides as int.
        step = static_cast<int>(plane.rowStride);
    }
};

// --- A logo of 200x100 ---

constexpr int LogoWidth = 200, LogoHeight = 100;

void MeasureLogos() {
    const CmImage logo = MakeNoise(LogoWidth, LogoHeight, BGRA);
    const SmOverlayPlacement placement(AlignLeft | AlignTop);
    // The large frame has 36 times the pixels of the small one, while the logo covers 20,000
    // pixels in both. Work that depends on the whole frame would therefore stand out clearly in
    // the ratio.
    for (const auto& [format, name] : {std::pair{YCbCr420_Planar, "4:2:0"}, {BGRA, "BGRA"}}) {
        CmImage small = MakeNoise(640, 360, format), large = MakeNoise(3840, 2160, format);
        // Each frame size has overlays of its own, so nothing that an overlay may keep for one
        // size has to be redone for the other between runs.
        CmAlphaBlendOverlay blendSmall(logo, placement), blendLarge(logo, placement);
        CmColorKeyOverlay keySmall(logo, placement, {1, 2, 3, 4}), keyLarge(logo, placement, {1, 2, 3, 4});
        NmMeasure::Compare((std::string("logo with alpha, ") + name + ", 3840x2160").c_str(), 1,
                           [&] { blendLarge.Execute(large); }, "640x360", [&] { blendSmall.Execute(small); });
        NmMeasure::Compare((std::string("logo with a key, ") + name + ", 3840x2160").c_str(), 1,
                           [&] { keyLarge.Execute(large); }, "640x360", [&] { keySmall.Execute(small); });
    }

    // The logo is const, but SmPlane asks for a writeable plane, so libyuv reads from a copy of
    // it.
    CmImage frame = MakeNoise(1920, 1080, YCbCr420_Planar), part = MakeNoise(LogoWidth, LogoHeight, BGRA),
            picture(logo);
    const SmPlane y(frame, 0), cb(frame, 1), cr(frame, 2), packed(part, 0), overlay(picture, 0);
    CmAlphaBlendOverlay blend(logo, placement);
    NmMeasure::Compare(
        "logo with alpha, 4:2:0", 1, [&] { blend.Execute(frame); }, "I420ToARGB, ARGBBlend, ARGBToI420",
        [&] {
            // libyuv's blend works on packed pixels. The corner under the logo is therefore
            // converted, blended and written back to the frame. The planes are passed from their
            // first pixel, which is where the placement at the top left puts the logo. What libyuv
            // calls ARGB lies in memory as B, G, R, A, the order of the BGRA images here.
            libyuv::I420ToARGB(y.data, y.step, cb.data, cb.step, cr.data, cr.step, packed.data, packed.step, LogoWidth,
                               LogoHeight);
            libyuv::ARGBBlend(overlay.data, overlay.step, packed.data, packed.step, packed.data, packed.step, LogoWidth,
                              LogoHeight);
            libyuv::ARGBToI420(packed.data, packed.step, y.data, y.step, cb.data, cb.step, cr.data, cr.step, LogoWidth,
                               LogoHeight);
        });
}

// --- What covers the whole frame ---

void MeasureWholeFrames(int width, int height) {
    const std::string size = ", " + std::to_string(width) + "x" + std::to_string(height);
    // The last image only provides memory of the right size for libyuv's result, so that the frame
    // itself stays unchanged as the input of both sides.
    CmImage frame = MakeNoise(width, height, BGRA), picture = MakeNoise(width, height, BGRA), kept(frame);
    const SmPlane from(frame, 0), overlay(picture, 0), to(kept, 0);
    CmAlphaBlendOverlay blend(picture, SmOverlayPlacement());
    NmMeasure::Compare(
        ("picture with alpha, BGRA" + size).c_str(), 1,
        [&] {
            // The output starts empty in each run, so our side also pays for providing its memory,
            // while libyuv writes into an image that is kept.
            CmImage output;
            blend.Execute(frame, output);
            NmMeasure::Keep(output);
        },
        "ARGBBlend",
        [&] { libyuv::ARGBBlend(overlay.data, overlay.step, from.data, from.step, to.data, to.step, width, height); });
}

// Masks of motion are as large as the picture that was examined: the frame, or one reduced by 2, 4 or 8.
void MeasureTint(int width, int height, int cellSize) {
    // The divisions have to leave no remainder for the mask to cover the frame. With cells of 8, a
    // frame of 1920x1080 gets a mask of 240x135, and one of 3840x2160 gets 480x270.
    CmImage mask = MakeNoise(width / cellSize, height / cellSize, Gray);
    const auto& cells = mask.Allocator().GetWriteablePlane(0);
    // The noise is replaced by a chequerboard of 0 and 1, so that neighbouring cells always differ
    // and there are no long runs to profit from. With cells of 1, each chroma sample of a 4:2:0
    // frame lies under two cells of 0 and two of 1; larger cells cover whole samples.
    for (std::uint64_t y = 0; y < cells.height; ++y)
        for (std::uint64_t x = 0; x < cells.width; ++x) *cells.GetPixelAddress(x, y) = (x + y) % 2;
    CmImage planar = MakeNoise(width, height, YCbCr420_Planar), colour = MakeNoise(width, height, YCbCr420_Planar),
            alpha = MakeNoise(width, height, Gray), output = MakeNoise(width, height, YCbCr420_Planar);
    const SmPlane y(planar, 0), cb(planar, 1), cr(planar, 2), cy(colour, 0), ccb(colour, 1), ccr(colour, 2),
        weights(alpha, 0), oy(output, 0), ocb(output, 1), ocr(output, 2);
    CmSemitransparentMaskOverlay tint(mask, 100, 255, 100, 100);
    const std::string name = "tinted cells of " + std::to_string(cellSize) + ", 4:2:0, " + std::to_string(width) + "x" +
                             std::to_string(height);
    NmMeasure::Compare(
        name.c_str(), 1,
        [&] {
            CmImage tinted;
            tint.Execute(planar, tinted);
            NmMeasure::Keep(tinted);
        },
        "I420Blend",
        [&] {
            // libyuv has no cells: it mixes a full picture of colour into the frame with one
            // weight for each pixel. Its work is therefore the same for every cell size, which
            // makes the lines of one frame size comparable with each other.
            libyuv::I420Blend(cy.data, cy.step, ccb.data, ccb.step, ccr.data, ccr.step, y.data, y.step, cb.data,
                              cb.step, cr.data, cr.step, weights.data, weights.step, oy.data, oy.step, ocb.data,
                              ocb.step, ocr.data, ocr.step, width, height);
        });
}

// --- Text ---

void MeasureText() {
    CmImage frame = MakeNoise(1920, 1080, YCbCr420_Planar);
    SmOverlayPlacement placement(AlignLeft | AlignTop | ScaleWithImage);
    placement.scalingFactor = 0.03;
    CmTextOverlay overlay("2026-12-26 07:15:03.000", placement, ""), steady("2026-12-26 07:15:03.000", placement, "");
    int time = 0;
    // The number runs from 100 to 999 and so has three digits each time. Successive texts differ
    // but have equal length, and one comes back only after 900 calls. Both sides draw from the
    // same counter.
    const auto next = [&] { return "2026-12-26 07:15:03." + std::to_string(100 + time++ % 900); };

    PangoFontMap* const map = pango_ft2_font_map_new();
    PangoContext* const context = pango_font_map_create_context(map);
    PangoFontDescription* const font = pango_font_description_from_string("Sans");
    // Absolute sizes are given in Pango units, so this is a font of 27 pixels.
    pango_font_description_set_absolute_size(font, 27 * PANGO_SCALE);
    PangoLayout* const layout = pango_layout_new(context);
    pango_layout_set_font_description(layout, font);
    std::vector<std::uint8_t> pixels(500 * 40);
    // The bitmap borrows the 500 x 40 bytes of the vector, one byte for each pixel. The pitch is
    // the length of a row in bytes and has to match the width used for that allocation.
    FT_Bitmap bitmap{};
    bitmap.width = 500;
    bitmap.rows = 40;
    bitmap.pitch = 500;
    bitmap.buffer = pixels.data();
    bitmap.num_grays = 256;
    bitmap.pixel_mode = FT_PIXEL_MODE_GRAY;
    const auto paint = [&] {
        pango_layout_set_text(layout, next().c_str(), -1);
        pango_ft2_render_layout(&bitmap, layout, 0, 0);
    };
    NmMeasure::Compare(
        "new text for every frame, 4:2:0", 1,
        [&] {
            overlay.SetText(next());
            overlay.Execute(frame);
        },
        "Pango alone", paint);
    // The text of this overlay is never set again, so the line shows what drawing costs when
    // nothing has changed. Pango still lays out a new text in each run, as above.
    NmMeasure::Compare(
        "the same text, 4:2:0", 1, [&] { steady.Execute(frame); }, "Pango alone", paint);
}

}  // namespace

int main() {
    MeasureLogos();
    // Both sizes can be divided by 8 in width and height, as the masks of MeasureTint need.
    for (const auto& [width, height] : {std::pair{1920, 1080}, {3840, 2160}}) {
        MeasureWholeFrames(width, height);
        for (const int cellSize : {1, 2, 4, 8}) MeasureTint(width, height, cellSize);
    }
    MeasureText();
}
