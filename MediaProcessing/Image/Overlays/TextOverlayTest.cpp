/*
 * Checks the text overlay by counting or comparing the pixels of small gray frames. MakeBlank
 * fills a frame with one value, and Draw runs an overlay on it and returns the bytes, so white
 * pixels measure how much of the text is visible. Results are compared with other paintings, not
 * with stored pictures. The tests that change the font configuration or the descriptor limit do so
 * in a process of their own and report through its error output.
 */
#include "MediaProcessing/Image/Overlays/TextOverlay.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <iostream>
#include <string>
#include <thread>
#include <vector>

#include "MediaProcessing/Image/ImageTesting.h"
#include "Testing/TemporaryFolder.h"

using namespace NmMediaProcessing;
using enum SmColorFormat;

namespace {

using Bytes = std::vector<std::uint8_t>;

// Differs from letters (255), shadows (0) and the key colour (127), so a leftover background would
// be noticed.
constexpr std::uint8_t Blank = 50;

CmImage MakeBlank(std::uint64_t width, std::uint64_t height) {
    CmImage image;
    image.Allocate(width, height, Gray);
    const auto& plane = image.Allocator().GetWriteablePlane(0);
    std::fill_n(plane.GetData(), plane.GetDataSize(), Blank);
    // JFIF uses the full range of values, so white is 255 and black is 0, as the tests expect.
    image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    return image;
}

constexpr std::uint32_t LeftTop = AlignLeft | AlignTop;

// The overlay is passed by reference and keeps its rendering between calls. The image is passed by
// value, because tests draw on the same blank frame repeatedly.
Bytes Draw(CmTextOverlay& overlay, CmImage image) {
    overlay.Execute(image);
    return BytesOf(image.Allocator().GetPlane(0));
}
// Uses a new overlay each time, so the result cannot depend on earlier text or frames.
Bytes Draw(const std::string& text, const CmImage& image, const SmOverlayPlacement& placement) {
    CmTextOverlay overlay(text, placement, "");
    return Draw(overlay, image);
}

std::ptrdiff_t CountWhite(const Bytes& pixels) { return std::count(pixels.begin(), pixels.end(), 255); }

TEST(TextOverlay, DrawsWhiteLettersWithABlackShadowAndNoBackground) {
    // The literal is split because the e would otherwise be read as another digit of \x9F. The
    // byte \xFF never occurs in UTF-8, so LayOut has to replace it.
    CmTextOverlay overlay(
        "Gr\xC3\xBC\xC3\x9F"
        "e \xD0\x96 \xD9\x83 \xFF",
        SmOverlayPlacement(), "");
    const CmImage image = MakeBlank(200, 60);
    CmImage output;
    overlay.Execute(image, output);
    const Bytes pixels = BytesOf(output.Allocator().GetPlane(0)), before = BytesOf(image.Allocator().GetPlane(0));
    EXPECT_EQ(std::count(before.begin(), before.end(), Blank), 200 * 60);
    for (const std::uint8_t value : {std::uint8_t{0}, std::uint8_t{255}})
        EXPECT_GT(std::count(pixels.begin(), pixels.end(), value), 100) << int(value);
    // No gray edges and no key colour may remain.
    EXPECT_TRUE(std::all_of(pixels.begin(), pixels.end(), [](int v) { return v == 0 || v == 255 || v == Blank; }));

    overlay.SetText("");
    // The output still holds the earlier letters, so an empty text must copy the input over them.
    overlay.Execute(image, output);
    EXPECT_EQ(BytesOf(output.Allocator().GetPlane(0)), before);
    EXPECT_EQ(Draw(overlay, image), before);
}

TEST(TextOverlay, WrapsSoThatNothingIsCutOff) {
    const std::string text = "Two words, one ofwhichistoolongforanyline, and more of them";
    const auto whiteOf = [&](const CmImage& image, std::uint32_t flags) {
        return static_cast<double>(CountWhite(Draw(text, image, SmOverlayPlacement(flags))));
    };
    // This frame is wide enough for one line, which gives the amount of white to compare with.
    const double white = whiteOf(MakeBlank(700, 50), LeftTop);
    EXPECT_GT(white, 500);
    // Letters that touch each other in one line may not do so in another.
    const double tolerance = white / 50;
    CmImage narrow = MakeBlank(110, 300), turned = MakeBlank(300, 110);
    EXPECT_NEAR(whiteOf(narrow, AlignRight), white, tolerance);
    narrow.GetAttributes().pixelAspectRatio = 0.5;  // The letters become twice as wide.
    // GetFrameSize halves the width to 55 for wrapping, and the overlay then stretches the result
    // back to 110, which doubles the white area.
    EXPECT_NEAR(whiteOf(narrow, AlignLeft), 2 * white, 2 * tolerance);
    // Upright, this frame is 110x300 like the narrow one, so the text must wrap at 110 and not at
    // 300.
    turned.GetAttributes().orientation.quarterTurns = 1;
    EXPECT_NEAR(whiteOf(turned, 0), white, tolerance);
}

// A tab may become wider after a line break.
TEST(TextOverlay, WrapsTabs) {
    const auto whiteOf = [](const std::string& text, std::uint64_t width) {
        return CountWhite(Draw(text, MakeBlank(width, 100), SmOverlayPlacement(LeftTop)));
    };
    // Each length puts the tab at another position. Equal white counts mean that no letter was cut
    // off at the narrow width.
    for (std::size_t length = 20; length < 40; ++length) {
        const std::string text = std::string(length, 'i') + " Gate\tnorth";
        EXPECT_EQ(whiteOf(text, 85), whiteOf(text, 400)) << length;
    }
}

// A skin tone modifier without an emoji, followed by a combining mark. Pango aborts the process if it has to wrap them.
TEST(TextOverlay, WrapsEmojiThatBelongToNothing) {
    EXPECT_GT(CountWhite(Draw("a\U0001F3FD\u20DDa", MakeBlank(8, 100), SmOverlayPlacement())), 0);
}

TEST(TextOverlay, ShowsTheEndOfALongTextThatItKeepsTo) {
    const CmImage image = MakeBlank(100, 40);
    // At 16 pixels a line this is about 80000 pixels, against a frame of 40. The text stays below
    // the limit of 16384 bytes, so its end is not truncated.
    const std::string lines(5000, '\n');  // The text is higher than any image.
    for (const bool atTop : {true, false}) {
        CmTextOverlay overlay("First" + lines, SmOverlayPlacement(atTop ? AlignTop : AlignBottom), "");
        EXPECT_EQ(CountWhite(Draw(overlay, image)) > 0, atTop);
        // The same overlay is used for all three texts, so a canvas left from a long text must
        // also suit the short one.
        overlay.SetText(lines + "Last");
        EXPECT_EQ(CountWhite(Draw(overlay, image)) > 0, !atTop);
        overlay.SetText("Short");
        EXPECT_GT(CountWhite(Draw(overlay, image)), 0);
    }
}

TEST(TextOverlay, IsPaintedAnewWhenTextOrFrameChange) {
    const std::string text = "A line that fills the frame";
    for (const std::uint32_t flags : {LeftTop, LeftTop | ScaleWithImage}) {
        SmOverlayPlacement placement(flags);
        placement.scalingFactor = 0.1;
        CmTextOverlay overlay("Other", placement, "");
        Draw(overlay, MakeBlank(300, 200));
        overlay.SetText(text);
        // The first size equals that of the earlier drawing, so only SetText can cause that
        // repaint. Width 100 forces other line breaks, and height 400 changes the scaled font from
        // 20 to 40 pixels.
        for (const auto& [width, height] : {std::pair{300, 200}, {100, 200}, {300, 200}, {300, 400}})
            EXPECT_EQ(Draw(overlay, MakeBlank(width, height)), Draw(text, MakeBlank(width, height), placement))
                << width << "x" << height << ", flags " << flags;
    }
}

// Font sizes are integers, so a line may be one pixel too low.
TEST(TextOverlay, LinesAreAsHighAsAskedFor) {
    SmOverlayPlacement placement(LeftTop | ScaleWithImage);
    placement.scalingFactor = 0.05;
    // The last height would give 200 * 0.05 = 10 pixels, which is raised to the minimum of 12.
    for (const auto& [imageHeight, lineHeight] : {std::pair{480, 24}, {1080, 54}, {200, 12}}) {
        const auto findFirstRow = [&, size = imageHeight](const std::string& text) {
            const Bytes pixels = Draw(text, MakeBlank(size, size), placement);
            // The frame is square, so dividing by its size turns the index of the first white
            // pixel into a row.
            return (std::find(pixels.begin(), pixels.end(), 255) - pixels.begin()) / size;
        };
        // The difference is the height of one line. For 480 this accepts 23 and 24.
        EXPECT_NEAR(findFirstRow("\nH") - findFirstRow("H"), lineHeight - 0.5, 0.5) << imageHeight;
    }
}

TEST(TextOverlay, LettersStopGrowing) {
    const auto draw = [](double factor) {
        SmOverlayPlacement placement(ScaleWithImage);
        placement.scalingFactor = factor;
        return Draw("W", MakeBlank(2048, 1024), placement);
    };
    // A factor of 4 gives 1024 * 4 = 4096, exactly the limit. The huge factor gives a height
    // beyond 32 bits, which must be limited before it is stored in mFontHeight.
    EXPECT_TRUE(draw(1e9) == draw(4));
    EXPECT_FALSE(draw(3) == draw(4));
}

// Each call uses a new font size, for which Pango opens the font file again.
std::string PaintWhileTheOnlyFontIsAway() {
    const NmTesting::CmTemporaryFolder folder, cache;
    // The font is moved to the cache folder, which the configuration does not list as a font
    // folder.
    const std::string file = folder / "only.ttf", away = cache / "away", settings = cache / "fonts.conf";
    const auto isFont = [](const auto& entry) { return entry.path().extension() == ".ttf"; };
    const std::filesystem::recursive_directory_iterator installed("/usr/share/fonts");
    std::filesystem::copy_file(std::find_if(begin(installed), end(installed), isFont)->path(), file);
    NmTesting::WriteText(settings, "<fontconfig><dir>" + folder.GetPath() + "</dir><cachedir>" + cache.GetPath() +
                                       "</cachedir></fontconfig>");
    // Must be set before the first painting, which loads the configuration.
    setenv("FONTCONFIG_FILE", settings.c_str(), 1);

    SmOverlayPlacement placement(ScaleWithImage);
    const auto paint = [&] {
        placement.scalingFactor += 0.1;
        return FailureOf([&] { Draw("Text", MakeBlank(90, 90), placement); }) + ";";
    };
    std::string failures = paint();
    // Noticed at once, as the fallback font's file is checked at every use, not once a second.
    std::filesystem::rename(file, away);
    failures += paint();
    // While no fallback font is known, every use compares the modification times, so the returned
    // file is found without a wait.
    std::filesystem::rename(away, file);
    return failures + paint();
}

TEST(TextOverlay, OutlivesItsFonts) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");  // This starts a new process, which has not loaded any fonts.
    // A painting that succeeds adds only its semicolon, so just the second of the three may fail.
    EXPECT_EXIT((std::cerr << PaintWhileTheOnlyFontIsAway(), std::_Exit(0)), testing::ExitedWithCode(0),
                "^;1 No font is installed to paint text with;;$");
}

// Fails once before any font is loaded, and once with a new font size.
std::string PaintWithAndWithoutDescriptors() {
    rlimit usual;
    getrlimit(RLIMIT_NOFILE, &usual);
    // Only the soft limit becomes 0. Keeping the hard limit allows the process to raise it again.
    const rlimit none{0, usual.rlim_max};
    std::string results;
    for (const std::uint64_t size : {40, 60})
        for (const rlimit& limit : {none, usual}) {
            setrlimit(RLIMIT_NOFILE, &limit);
            try {
                const Bytes pixels = Draw("T", MakeBlank(size, size), SmOverlayPlacement(ScaleWithImage));
                results += CountWhite(pixels) > 0 ? "painted;" : "blank;";
            } catch (const NmError::CmSystemError&) {
                results += "refused;";
            }
        }
    return results;
}

TEST(TextOverlay, OutlivesALackOfDescriptors) {
    // The new process has no fonts loaded by earlier tests, and the limit does not affect the
    // other tests.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT((std::cerr << PaintWithAndWithoutDescriptors(), std::_Exit(0)), testing::ExitedWithCode(0),
                "^refused;painted;refused;painted;$");
}

TEST(TextOverlay, ThreadsPaintSideBySide) {
    const CmImage image = MakeBlank(300, 50);
    const auto textOf = [](int i) { return "Camera " + std::to_string(i); };
    std::vector<Bytes> expected;
    // Painted by one thread before the others start, as the reference for them.
    for (int i = 0; i < 8; ++i) expected.push_back(Draw(textOf(i), image, SmOverlayPlacement()));
    // Declared after the expected results, so the threads are joined before those are destroyed.
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
        threads.emplace_back([&, i, own = CmImage(image)] {
            // Every call creates its own overlay, so the paintings compete for the shared store of
            // font contexts.
            for (int k = 0; k < 20; ++k) EXPECT_EQ(Draw(textOf(i), own, SmOverlayPlacement()), expected[i]);
        });
}

}  // namespace
