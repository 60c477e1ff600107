// Text is laid out and drawn by Pango with FreeType, which need no display. Nothing of them shows outside of this file.
#include "MediaProcessing/Image/TextOverlay.h"

#include <pango/pangoft2.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "MediaProcessing/Image/WindowsGDIAllocator.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/CriticalSection.h"

namespace NmMediaProcessing {

namespace {

template <class T, auto Release>
struct SmRelease {
    void operator()(T* object) const { Release(object); }
};
template <class T, auto Release = g_object_unref>
using CmOwned = std::unique_ptr<T, SmRelease<T, Release>>;

// Letters without grey edges, on whole pixels: a half-covered pixel is neither letter nor background.
void AskForSharpGlyphs(FcPattern* pattern, gpointer) {
    FcPatternDel(pattern, FC_ANTIALIAS);
    FcPatternAddBool(pattern, FC_ANTIALIAS, FcFalse);
    FcPatternDel(pattern, FC_HINT_STYLE);
    FcPatternAddInteger(pattern, FC_HINT_STYLE, FC_HINT_FULL);
}

// What Pango needs to know of fonts. It serves one thread at a time and takes long to make, so those that nobody uses
// are kept for the next one.
class CmFonts {
public:
    CmFonts() : mContext(GetIdle().Take()) {
        if (mContext != nullptr) return;
        const CmOwned<PangoFontMap> map(pango_ft2_font_map_new());
        pango_fc_font_map_set_default_substitute(PANGO_FC_FONT_MAP(map.get()), AskForSharpGlyphs, nullptr, nullptr);
        mContext.reset(pango_font_map_create_context(map.get()));
    }
    CmFonts(const CmFonts&) = delete;
    CmFonts& operator=(const CmFonts&) = delete;
    ~CmFonts() { GetIdle().GiveBack(std::move(mContext)); }

    PangoContext* Get() const { return mContext.get(); }

private:
    class CmIdle {
    public:
        CmOwned<PangoContext> Take() {
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            if (mContexts.empty()) return nullptr;
            CmOwned<PangoContext> context = std::move(mContexts.back());
            mContexts.pop_back();
            return context;
        }
        void GiveBack(CmOwned<PangoContext> context) {
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            mContexts.push_back(std::move(context));
        }

    private:
        NmThread::CmCriticalSection mSection{"Idle fonts"};
        std::vector<CmOwned<PangoContext>> mContexts NM_GUARDED_BY(mSection);
    };
    // Never destroyed: threads may still paint when the process ends.
    static CmIdle& GetIdle() {
        static CmIdle& idle = *new CmIdle;
        return idle;
    }

    CmOwned<PangoContext> mContext;
};

// A line of the font is as high as asked for, or a pixel less.
CmOwned<PangoFontDescription, pango_font_description_free> CreateTextFont(PangoContext* context,
                                                                          const std::string& face,
                                                                          std::uint32_t lineHeight) {
    CmOwned<PangoFontDescription, pango_font_description_free> font(pango_font_description_new());
    pango_font_description_set_family(font.get(), face.empty() ? "Sans" : face.c_str());
    const auto setSize = [&](double pixels) {
        pango_font_description_set_absolute_size(font.get(), pixels * PANGO_SCALE);
    };
    setSize(lineHeight);
    const CmOwned<PangoFontMetrics, pango_font_metrics_unref> metrics(
        pango_context_get_metrics(context, font.get(), nullptr));
    const double height =
        (pango_font_metrics_get_ascent(metrics.get()) + pango_font_metrics_get_descent(metrics.get())) /
        double{PANGO_SCALE};
    if (height < 1) NM_THROW(NmError::CmIntegrityError, "No font is installed to paint text with", 1);
    // Glyphs are made for whole sizes and look best in them.
    setSize(std::max(1.0, std::floor(lineHeight * (lineHeight / height))));
    return font;
}

}  // namespace

CmImage CmTextOverlayOS::PaintText(const std::string& text, const std::string& fontFace) {
    const CmFonts fonts;
    const CmOwned<PangoLayout> lines(pango_layout_new(fonts.Get()));
    pango_layout_set_font_description(lines.get(), CreateTextFont(fonts.Get(), fontFace, mFontHeight).get());
    const CmOwned<char, g_free> valid(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size())));
    pango_layout_set_text(lines.get(), valid.get(), -1);
    pango_layout_set_wrap(lines.get(), PANGO_WRAP_WORD_CHAR);
    pango_layout_set_width(lines.get(), static_cast<int>(mWrapWidth) * PANGO_SCALE);
    // Lines that run from right to left keep to the right end: it is where the longest line ends.
    int longest = 0;
    for (const GSList* line = pango_layout_get_lines_readonly(lines.get()); line != nullptr; line = line->next) {
        PangoRectangle extents;
        pango_layout_line_get_pixel_extents(static_cast<PangoLayoutLine*>(line->data), nullptr, &extents);
        longest = std::max(longest, extents.width);
    }
    pango_layout_set_width(lines.get(), longest * PANGO_SCALE);

    // Some glyphs reach out of their line. One pixel more takes the shadow.
    PangoRectangle ink, logical;
    pango_layout_get_pixel_extents(lines.get(), &ink, &logical);
    const int left = std::min(ink.x, logical.x), top = std::min(ink.y, logical.y);
    const int right = std::max(ink.x + ink.width, logical.x + logical.width);
    const int bottom = std::max(ink.y + ink.height, logical.y + logical.height);
    const SmSize needed{static_cast<std::uint64_t>(right - left + 1), static_cast<std::uint64_t>(bottom - top + 1)};
    if (needed.width > mCanvasSize.width || needed.height > mCanvasSize.height) mCanvasSize = needed;

    auto bitmap = std::make_unique<CmWindowsGDIAllocator>();
    bitmap->Allocate(mCanvasSize.width, mCanvasSize.height, CmWindowsGDIAllocator::GetRecommendedColorFormat());
    const SmCanvas canvas = bitmap->GetHandle();
    // What the letters cover, with an empty row above and an empty column to the left.
    const std::size_t step = canvas.width + 1;
    std::vector<std::uint8_t> covered(step * (canvas.height + 1));
    FT_Bitmap letters{};
    letters.rows = canvas.height;
    letters.width = canvas.width;
    letters.pitch = static_cast<int>(step);
    letters.buffer = covered.data() + step + 1;
    letters.num_grays = 256;
    letters.pixel_mode = FT_PIXEL_MODE_GRAY;
    pango_ft2_render_layout(&letters, lines.get(), -left, -top);
    for (std::uint32_t y = 0; y < canvas.height; ++y) {
        const std::uint8_t *const shadow = covered.data() + y * step, *const letter = shadow + step + 1;
        std::uint8_t* const row = canvas.Row(y);
        for (std::uint32_t x = 0; x < canvas.width; ++x) {
            const std::uint32_t value = letter[x] >= 128 ? 255 : shadow[x] >= 128 ? 0 : Background;
            const std::uint32_t pixel = value * 0x01010101;
            std::memcpy(row + 4 * x, &pixel, sizeof pixel);
        }
    }
    CmImage image(std::move(bitmap));
    image.GetAttributes().orientation.verticalFlip = true;
    return image;
}

}  // namespace NmMediaProcessing
