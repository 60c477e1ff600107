// Compares motion detection and blurring masks with OpenCV, and motion detection in streams with decoding alone. All
// pictures are 1080p, and everything runs on one thread.
#include <turbojpeg.h>

#include <opencv2/core.hpp>
#include <opencv2/imgproc.hpp>
#include <vector>

#include "MediaProcessing/Masking/PrivacyMaskTransform.h"
#include "MediaProcessing/MotionDetection/MotionForTests.h"
#include "MediaProcessing/MotionDetection/MotionSensitivityThreshold.h"
#include "MediaProcessing/StreamMotionDetection/StreamMotionDetection.h"
#include "Testing/Clips.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Libavcodec.h"

using NmTesting::Require;
using namespace NmMediaProcessing;
using NmMeasure::CmLibavcodec;
using NmMeasure::Compare;
using NmMeasure::Keep;
using NmMeasure::MakeCameraClip;
using NmTesting::CmClip;

namespace {

// Times motion detection and blurring on synthetic noise, and motion detection on encoded camera
// clips, each beside a peer that does comparable work. Images are filled and handed to OpenCV
// through ViewOf, so both sides work on the same kind of planes without conversion. The stream
// measurements share MeasureStream, which also checks that the detection has produced the expected
// number of levels.
constexpr int Width = 1920, Height = 1080, Cells = 64;

// The matrix borrows the plane's memory: what OpenCV writes to it lands in the image, and it is
// valid only while the image keeps that plane. Passing the stride lets rows have padding.
cv::Mat ViewOf(CmImage& image, std::uint64_t index = 0) {
    const auto& plane = image.Allocator().GetWriteablePlane(index);
    return cv::Mat(plane.height, plane.width, CV_8UC1, plane.GetData(), plane.rowStride);
}

CmImage MakeNoise(SmColorFormat format = SmColorFormat::Gray) {
    CmImage image;
    image.Allocate(Width, Height, format);
    image.GetAttributes().subColorFormat = SmSubColorFormat::JFIF;
    // Each plane gets a mean of 128 and a deviation of 6. Two such pictures differ with a
    // deviation of about 8.5, so only some three pixels in a thousand exceed the threshold of 25
    // in MeasureDifferences.
    for (std::uint64_t i = 0; i < image.Allocator().GetPlaneCount(); ++i) cv::randn(ViewOf(image, i), 128, 6);
    return image;
}

void MeasureDifferences() {
    CmImage before = MakeNoise(), after = MakeNoise();
    const cv::Mat a = ViewOf(before), b = ViewOf(after);
    cv::Mat difference, histogram;
    const auto countChanged = [&] {
        cv::absdiff(a, b, difference);
        cv::threshold(difference, difference, 25, 255, cv::THRESH_BINARY);
        Keep(cv::countNonZero(difference));
    };
    const char* const peer = "absdiff, threshold, countNonZero";

    CmRegionMotionDetection one, many;
    one.AddDetector({{}, 0.9});
    // The 4096 regions are numbered row by row: cell 65 is row 1, column 1. A cell is 30 pixels
    // wide but 16.875 high, so the rows of cells cannot all have the same number of lines.
    for (int cell = 0; cell < Cells * Cells; ++cell)
        many.AddDetector({MakeCellRegion(cell / Cells, cell % Cells, Cells, Cells), 0.9});
    CmMotionLevelGrid grid(std::make_shared<CmDataCompressor>());
    Compare(
        "changed pixels, one region", 1, [&] { Keep(one.GetMotionLevel(before, after)); }, peer, countChanged);
    Compare(
        "changed pixels, 64 x 64 regions", 1, [&] { Keep(many.GetMotionLevel(before, after)); }, peer, countChanged);
    Compare(
        "changed pixels, 64 x 64 level grid", 1, [&] { grid.Update(before, after, Cells, Cells, 0.9); }, peer,
        countChanged);
    Compare(
        "automatic sensitivity", 1,
        [&] { Keep(CmMotionSensitivityThreshold::GetMotionSensitivityThreshold(before, after)); }, "absdiff, calcHist",
        [&] {
            cv::absdiff(a, b, difference);
            // The upper end of the range is exclusive, so 256 is needed for a difference of 255 to
            // be counted.
            cv::calcHist(std::vector{difference}, {0}, cv::noArray(), histogram, {256}, {0, 256});
        });
}

void MeasureBlur(const char* name, int cellStep) {
    CmPrivacyMaskGridDefinition grid(Cells, Cells);
    grid.AddBlurryMethod(1, false, 50);  // A box of 135 x 135.
    // A step of 1 sets every cell. A step of 2 starts even rows at column 0 and odd ones at column
    // 1, which sets 2048 of the 4096; OpenCV still blurs the whole picture then.
    for (int row = 0; row < Cells; ++row)
        for (int column = row % cellStep; column < Cells; column += cellStep) grid.SetCell(row, column, 1);
    CmPrivacyMaskTransform transform(CmPrivacyMaskLayout(grid), false);
    CmImage ours = MakeNoise(SmColorFormat::YCbCr420_Planar), theirs = MakeNoise(SmColorFormat::YCbCr420_Planar);
    cv::Mat blurred[3];
    Compare(
        name, 1, [&] { transform.Execute(ours); }, "cv::blur",
        [&] {
            for (int i = 0; i < 3; ++i) {
                // Chroma planes have half the width and height. The luma box reaches 67 pixels to
                // each side, half of that rounded up is 34, and 2 x 34 + 1 gives 69.
                const int boxSize = i == 0 ? 135 : 69;
                cv::blur(ViewOf(theirs, i), blurred[i], {boxSize, boxSize}, {-1, -1}, cv::BORDER_REPLICATE);
            }
        });
}

template <class Peer>
void MeasureStream(const char* name, const CmClip& clip, const char* peerName, Peer peer) {
    SmMotionLog log;
    CmRegionMotionDetection regions;
    regions.AddDetector({{}, 0.9});
    regions.AddMotionCheck(CmLoggingCheck(log, 0.1, 0.1));
    CmStreamMotionDetection detection;
    detection.AddRegionDetection(regions);
    const auto detect = [&] {
        // The log is emptied for each run, so the check below counts the levels of this run alone.
        log = {};
        for (const auto& packet : clip)
            detection.CheckMotionLevel(CmGenericByteData(packet.bytes.data(), packet.bytes.size()));
        // One level is due for every seven packets after the first: 7 levels for 50 packets, 3 for
        // 28. A detection that skipped its work would fail here instead of looking fast.
        Require(log.levels.size() == (clip.size() - 1) / 7);
    };
    Compare(name, static_cast<double>(clip.size()), detect, peerName, peer, 9);
}

void MeasureH264() {
    const CmClip clip = MakeCameraClip(SmVideoCodec::H264, 50, {"-b:v", "6M"});
    CmLibavcodec peer;
    MeasureStream("motion in H.264, for each packet", clip, "libavcodec", [&] { peer.Decode(clip); });
}

void MeasureJpeg() {
    const CmClip clip = MakeCameraClip(SmVideoCodec::JPEG, 28, {"-q:v", "5"});
    const tjhandle decoder = tjInitDecompress();
    std::vector<std::uint8_t> gray(Width / 8 * Height / 8);
    MeasureStream("motion in JPEG, for each packet", clip, "TurboJPEG, every seventh at 1/8", [&] {
        // For 28 pictures this decodes numbers 0, 7, 14 and 21, the four that three levels need.
        // Asking for 240 x 135 makes TurboJPEG scale while it decodes, and gray output leaves out
        // the colour.
        for (std::size_t i = 0; i < clip.size(); i += 7)
            Require(tjDecompress2(decoder, clip[i].GetPayload().data(), clip[i].GetPayload().size(), gray.data(),
                                  Width / 8, 0, Height / 8, TJPF_GRAY, 0) == 0);
    });
    tjDestroy(decoder);
}

}  // namespace

int main() {
    // With 0, OpenCV runs its functions on the calling thread. It has to be set before the first
    // measurement.
    cv::setNumThreads(0);
    MeasureDifferences();
    MeasureBlur("blur, whole 4:2:0 picture", 1);
    MeasureBlur("blur, 64 x 64 chequerboard", 2);
    MeasureH264();
    MeasureJpeg();
}
