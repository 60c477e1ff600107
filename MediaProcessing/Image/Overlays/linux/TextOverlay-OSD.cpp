// Draws text with Pango and FreeType, which need no display. No other file depends on them.
#include "MediaProcessing/Image/Overlays/TextOverlay.h"

#include <fcntl.h>
#include <pango/pangoft2.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <system_error>
#include <utility>
#include <vector>

#include "MediaProcessing/Image/WindowsGDIAllocator.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Pixels/Pixels.h"

namespace NmMediaProcessing {

namespace {

template <class T, auto Release>
struct SmRelease {
    void operator()(T* object) const { Release(object); }
};
template <class T, auto Release = g_object_unref>
using CmOwned = std::unique_ptr<T, SmRelease<T, Release>>;

// Turns off anti-aliasing and aligns letters to whole pixels, because the colour key needs every pixel to be either
// letter or background.
void AskForSharpGlyphs(FcPattern* pattern, gpointer) {
    FcPatternDel(pattern, FC_ANTIALIAS);
    FcPatternAddBool(pattern, FC_ANTIALIAS, FcFalse);
    FcPatternDel(pattern, FC_HINT_STYLE);
    FcPatternAddInteger(pattern, FC_HINT_STYLE, FC_HINT_FULL);
}

using CmInstalledFonts = CmOwned<FcConfig, FcConfigDestroy>;

// Leaves out bitmap fonts, such as colour emoji. They ignore the font size and could hide the picture.
CmInstalledFonts FindOutlineFonts() {
    CmInstalledFonts fonts(FcInitLoadConfig());
    constexpr char rule[] = R"(<fontconfig><selectfont><rejectfont><pattern>
        <patelt name="outline"><bool>false</bool></patelt>
        </pattern></rejectfont></selectfont></fontconfig>)";
    FcConfigParseAndLoadFromMemory(fonts.get(), reinterpret_cast<const FcChar8*>(rule), FcTrue);
    FcConfigBuildFonts(fonts.get());
    return fonts;
}

// Returns the file of the font that Pango falls back to if it cannot read another one.
std::string FindLastResort(FcConfig* fonts) {
    const CmOwned<FcPattern, FcPatternDestroy> sans(FcNameParse(reinterpret_cast<const FcChar8*>("sans")));
    FcConfigSubstitute(fonts, sans.get(), FcMatchPattern);
    FcDefaultSubstitute(sans.get());
    FcResult result;
    const CmOwned<FcPattern, FcPatternDestroy> found(FcFontMatch(fonts, sans.get(), &result));
    FcChar8* file = nullptr;
    if (found != nullptr) FcPatternGetString(found.get(), FC_FILE, 0, &file);
    return file != nullptr ? reinterpret_cast<const char*>(file) : "";
}

// Returns a hash of all modification times, which changes if fonts are installed, removed or configured. Fontconfig's
// own check misses changes that are made within the same second.
std::uint64_t GetTimes(FcConfig* fonts) {
    std::uint64_t times = 0;
    for (FcStrList* const list : {FcConfigGetFontDirs(fonts), FcConfigGetConfigFiles(fonts)}) {
        const CmOwned<FcStrList, FcStrListDone> paths(list);
        while (const FcChar8* const path = FcStrListNext(paths.get())) {
            std::error_code missing;
            const auto time = std::filesystem::last_write_time(reinterpret_cast<const char*>(path), missing);
            times = times * 31 + static_cast<std::uint64_t>(time.time_since_epoch().count());
        }
    }
    return times;
}

// Pango opens the font file for every new size. If that fails, it aborts the process or never paints with that font
// again. This check cannot keep another thread from taking the last descriptor, but it detects a lasting shortage.
void RequireFreeDescriptor() {
    const int descriptor = open("/", O_PATH | O_CLOEXEC);
    if (descriptor < 0) NM_THROW(NmError::CmSystemError, "Unable to acquire resource");
    close(descriptor);
}

// A Pango context with the installed fonts. It is slow to create and can only be used by one thread at a time, so
// unused contexts are kept for reuse.
class CmFonts {
public:
    CmFonts() {
        RequireFreeDescriptor();
        CmInstalledFonts installed;
        mContext = GetStore().Take(installed);
        if (mContext != nullptr) return;
        const CmOwned<PangoFontMap> map(pango_ft2_font_map_new());
        pango_fc_font_map_set_config(PANGO_FC_FONT_MAP(map.get()), installed.get());
        pango_fc_font_map_set_default_substitute(PANGO_FC_FONT_MAP(map.get()), AskForSharpGlyphs, nullptr, nullptr);
        mContext.reset(pango_font_map_create_context(map.get()));
    }
    CmFonts(const CmFonts&) = delete;
    CmFonts& operator=(const CmFonts&) = delete;
    ~CmFonts() { GetStore().GiveBack(std::move(mContext)); }

    PangoContext* Get() const { return mContext.get(); }

private:
    class CmStore {
    public:
        // Returns an idle context, or null if a new one must be created from `installed`.
        CmOwned<PangoContext> Take(CmInstalledFonts& installed) {
            std::vector<CmOwned<PangoContext>> outdated;  // Released after the lock.
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            if (!IsUpToDate()) {
                outdated.swap(mIdle);
                mInstalled = FindOutlineFonts();
                mLastResort = FindLastResort(mInstalled.get());
                mTimes = GetTimes(mInstalled.get());
            }
            installed.reset(FcConfigReference(mInstalled.get()));
            if (mIdle.empty()) return nullptr;
            CmOwned<PangoContext> context = std::move(mIdle.back());
            mIdle.pop_back();
            return context;
        }
        void GiveBack(CmOwned<PangoContext> context) {
            const FcConfig* const madeOf =
                pango_fc_font_map_get_config(PANGO_FC_FONT_MAP(pango_context_get_font_map(context.get())));
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            if (madeOf == mInstalled.get()) mIdle.push_back(std::move(context));
        }

    private:
        // Pango aborts the process if the file of its fallback font has been removed, so check that every time. Looking
        // for other changes takes as long as painting a short text, so do it once a second.
        bool IsUpToDate() NM_REQUIRES(mSection) {
            if (mInstalled == nullptr) return false;
            const bool hasLastResort = access(mLastResort.c_str(), R_OK) == 0;
            const auto now = std::chrono::steady_clock::now();
            if (hasLastResort && now < mNextLook) return true;
            mNextLook = now + std::chrono::seconds(1);
            return (hasLastResort || mLastResort.empty()) && GetTimes(mInstalled.get()) == mTimes;
        }

        NmThread::CmCriticalSection mSection{"Fonts"};
        CmInstalledFonts mInstalled NM_GUARDED_BY(mSection);
        std::string mLastResort NM_GUARDED_BY(mSection);  // Empty if there is no font.
        std::uint64_t mTimes NM_GUARDED_BY(mSection) = 0;
        std::chrono::steady_clock::time_point mNextLook NM_GUARDED_BY(mSection);
        std::vector<CmOwned<PangoContext>> mIdle NM_GUARDED_BY(mSection);  // All were created from mInstalled.
    };
    // Never destroyed: threads may still paint when the process ends.
    static CmStore& GetStore() {
        static CmStore& store = *new CmStore;
        return store;
    }

    CmOwned<PangoContext> mContext;
};

using CmFont = CmOwned<PangoFontDescription, pango_font_description_free>;

void SetSize(PangoFontDescription* font, std::uint32_t pixels) {
    pango_font_description_set_absolute_size(font, double{PANGO_SCALE} * pixels);
}

// Returns the font size that makes a line as high as requested, or one pixel less.
std::uint32_t FindFontSize(PangoContext* context, PangoFontDescription* font, std::uint32_t lineHeight) {
    SetSize(font, lineHeight);
    const CmOwned<PangoFontMetrics, pango_font_metrics_unref> metrics(
        pango_context_get_metrics(context, font, nullptr));
    const double height =
        (pango_font_metrics_get_ascent(metrics.get()) + pango_font_metrics_get_descent(metrics.get())) /
        double{PANGO_SCALE};
    if (height < 1)
        NM_THROW(NmError::CmIntegrityError, "No font is installed to paint text with",
                 NmError::CmIntegrityErrorCode::InvalidState);
    // Fonts are designed for whole sizes and look best in them.
    return std::max(1u, static_cast<std::uint32_t>(lineHeight * (lineHeight / height)));
}

// Returns the width of each character, at the index of its first byte in the text.
std::vector<int> GetAdvances(PangoLayout* layout) {
    const char* const text = pango_layout_get_text(layout);
    std::vector<int> advances(std::strlen(text)), ofRun;
    for (const GSList* line = pango_layout_get_lines_readonly(layout); line != nullptr; line = line->next)
        for (const GSList* each = static_cast<PangoLayoutLine*>(line->data)->runs; each != nullptr; each = each->next) {
            auto* const run = static_cast<PangoLayoutRun*>(each->data);
            ofRun.resize(run->item->num_chars);
            pango_glyph_item_get_logical_widths(run, text, ofRun.data());
            const char* at = text + run->item->offset;
            for (const int advance : ofRun) {
                advances[at - text] = advance;
                at = g_utf8_next_char(at);
            }
        }
    return advances;
}

// Breaks lines that are too long, between words or, if a word is too long, between letters. Pango's own wrapping aborts
// the process if certain emoji are at the end of a line.
std::string Wrap(PangoLayout* layout, int width) {
    struct SmPlace {
        const char* at;
        std::int64_t reached;  // From the start of the original line.
    };
    const std::vector<int> advances = GetAdvances(layout);
    const char *const text = pango_layout_get_text(layout), *done = text, *at = text;
    int count;
    const PangoLogAttr* character = pango_layout_get_log_attrs_readonly(layout, &count);
    std::string wrapped;
    for (const GSList* each = pango_layout_get_lines_readonly(layout); each != nullptr; each = each->next) {
        const auto* const line = static_cast<PangoLayoutLine*>(each->data);
        for (; at < text + line->start_index; at = g_utf8_next_char(at)) ++character;
        SmPlace begin{at, 0}, word = begin, letter = begin;
        std::int64_t reached = 0;
        for (; at < text + line->start_index + line->length; at = g_utf8_next_char(at), ++character) {
            if (character->is_line_break) word = {at, reached};
            if (character->is_char_break) letter = {at, reached};
            reached += advances[at - text];
            while (!character->is_white && reached - begin.reached > width) {
                const SmPlace next = word.at > begin.at ? word : letter;
                if (next.at <= begin.at) break;
                wrapped.append(done, next.at);
                wrapped.erase(wrapped.find_last_not_of(' ') + 1);
                wrapped += "\u2028";  // A line separator keeps the paragraph and its text direction.
                done = next.at;
                begin = next;
            }
        }
    }
    return wrapped.append(done);
}

struct SmExtents {
    PangoRectangle ink, logical;
};

// Returns the part of the text that Pango can lay out. It measures in 1/1024 pixels and stores that in an int, which
// must hold the height of all lines and the width of an unwrapped line. Its run time may also grow with the square of
// the length.
std::string_view GetBeginning(std::string_view text, std::uint32_t lineHeight) {
    constexpr std::uint32_t longestPixels = INT_MAX / PANGO_SCALE / 2;
    return text.substr(0, std::clamp(longestPixels / lineHeight, 1u, CmTextOverlay::LongestText));
}

// Wraps the text and returns its extents.
SmExtents LayOut(PangoLayout* layout, std::string_view text, std::uint64_t wrapWidth) {
    const CmOwned<char, g_free> valid(g_utf8_make_valid(text.data(), static_cast<gssize>(text.size())));
    pango_layout_set_text(layout, valid.get(), -1);
    // Tabs and joined letters may become wider after a line break. Repeat until no further break is needed.
    for (std::string wrapped;; pango_layout_set_text(layout, wrapped.c_str(), -1)) {
        wrapped = Wrap(layout, static_cast<int>(wrapWidth) * PANGO_SCALE);
        if (wrapped == pango_layout_get_text(layout)) break;
    }
    SmExtents extents;
    pango_layout_get_pixel_extents(layout, &extents.ink, &extents.logical);
    return extents;
}

// Paints white letters with black shadows on the background. `covered` has one more row at the top and one more column
// on the left than the canvas, because letters there cast a shadow on it.
void PaintLetters(const NmPixels::SmSource& covered, std::uint8_t background, const SmCanvas& canvas) {
    const std::uint32_t width = canvas.width, height = canvas.height, rowBytes = width * canvas.pixelStride;
    NmPixels::Fill({canvas.data, canvas.step, rowBytes, height}, background);
    for (const bool isLetter : {false, true}) {
        const std::vector<std::uint8_t> row(rowBytes, isLetter ? 255 : 0);
        const NmPixels::SmSource where{covered.Row(isLetter) + isLetter, covered.step, width, height};
        NmPixels::CopyWhere({row.data(), 0, width, height}, where, {canvas.data, canvas.step, width, height},
                            NmPixels::SmPixel::Four);
    }
}

}  // namespace

CmImage CmTextOverlayOS::PaintText(const std::string& text, const std::string& fontFace) {
    const CmFonts fonts;
    const CmOwned<PangoLayout> lines(pango_layout_new(fonts.Get()));
    const CmFont font(pango_font_description_new());
    pango_font_description_set_family(font.get(), fontFace.empty() ? "Sans" : fontFace.c_str());
    if (mFontSize == 0) mFontSize = FindFontSize(fonts.Get(), font.get(), mFontHeight);
    SetSize(font.get(), mFontSize);
    pango_layout_set_font_description(lines.get(), font.get());
    const auto [ink, logical] = LayOut(lines.get(), GetBeginning(text, mFontHeight), mFrameSize.width);

    // Some glyphs extend beyond their line. The shadow needs one more pixel.
    const int left = std::min(ink.x, logical.x), top = std::min(ink.y, logical.y);
    const int right = std::max(ink.x + ink.width, logical.x + logical.width);
    const int bottom = std::max(ink.y + ink.height, logical.y + logical.height);
    const SmRectangle shown =
        GetKeptPart({static_cast<std::uint64_t>(right - left + 1), static_cast<std::uint64_t>(bottom - top + 1)},
                    mFrameSize, SmImageOrientation());
    if (shown.width > mCanvasSize.width || shown.height > mCanvasSize.height) mCanvasSize = {shown.width, shown.height};

    auto bitmap = std::make_unique<CmWindowsGDIAllocator>();
    bitmap->Allocate(mCanvasSize.width, mCanvasSize.height, CmWindowsGDIAllocator::GetRecommendedColorFormat());
    const SmCanvas canvas = bitmap->GetHandle();
    const std::uint32_t step = canvas.width + 1, rows = canvas.height + 1;
    std::vector<std::uint8_t> covered(std::size_t{step} * rows);
    FT_Bitmap letters{};
    letters.rows = rows;
    letters.width = step;
    letters.pitch = static_cast<int>(step);
    letters.buffer = covered.data();
    letters.num_grays = 256;
    letters.pixel_mode = FT_PIXEL_MODE_GRAY;
    pango_ft2_render_layout(&letters, lines.get(), 1 - left - static_cast<int>(shown.x),
                            1 - top - static_cast<int>(shown.y));
    // Some fonts are drawn with gray edges anyway.
    const NmPixels::SmTarget all{covered.data(), static_cast<std::ptrdiff_t>(step), step, rows};
    NmPixels::Compare(all, NmPixels::SmPixel::One, {128}, NmPixels::SmComparison::GreaterOrEqual, all);
    PaintLetters(all, Background, canvas);
    CmImage image(std::move(bitmap));
    image.GetAttributes().orientation.verticalFlip = true;
    return image;
}

}  // namespace NmMediaProcessing
