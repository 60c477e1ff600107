// Measures the cost of handling images, apart from processing their pixels. Copying and cropping are compared with the
// frames of libavutil, and writing a new image for each frame with writing to the same memory again and again.
#include "MediaProcessing/Image/Image.h"

#include <cstring>
#include <string>

extern "C" {
#include <libavutil/frame.h>
}

#include "MediaProcessing/Image/ReferenceCountingImageAllocator.h"
#include "benchmarks/Compare.h"

using namespace NmMediaProcessing;

namespace {

void Fill(CmImage& image) {
    ImImageMemoryAllocation& allocator = image.Allocator();
    for (std::uint64_t i = 0; i < allocator.GetPlaneCount(); ++i) {
        const ImImageMemoryAllocation::CmWriteablePlane& plane = allocator.GetWriteablePlane(i);
        std::memset(plane.GetData(), 1, plane.GetDataSize());
    }
}

void MeasureCopies(int width, int height) {
    CmImage image;
    image.Allocate(width, height, SmColorFormat::YCbCr420_Planar);
    AVFrame* frame = av_frame_alloc();
    frame->format = AV_PIX_FMT_YUV420P;
    frame->width = width;
    frame->height = height;
    if (av_frame_get_buffer(frame, 0) < 0) return;

    const std::string size = std::to_string(width) + "x" + std::to_string(height);
    NmMeasure::Compare(("copy an image, " + size).c_str(), 1,
                       [&] {
                           const CmImage copy(image);
                           NmMeasure::Keep(copy);
                       },
                       "av_frame_clone",
                       [&] {
                           AVFrame* copy = av_frame_clone(frame);
                           NmMeasure::Keep(copy);
                           av_frame_free(&copy);
                       });
    NmMeasure::Compare(("copy and crop, " + size).c_str(), 1,
                       [&] {
                           CmImage copy(image);
                           copy.Allocator().Crop(64, 64, 640, 480);
                           NmMeasure::Keep(copy);
                       },
                       "av_frame_apply_cropping",
                       [&] {
                           AVFrame* copy = av_frame_clone(frame);
                           copy->crop_left = copy->crop_top = 64;
                           copy->crop_right = copy->width - 640 - 64;
                           copy->crop_bottom = copy->height - 480 - 64;
                           av_frame_apply_cropping(copy, 0);
                           NmMeasure::Keep(copy);
                           av_frame_free(&copy);
                       });
    av_frame_free(&frame);
}

void MeasureNewImages(int width, int height, SmColorFormat format, const char* name) {
    CmImage kept;
    kept.Allocate(width, height, format);
    NmMeasure::Compare(
        (std::string("write a new ") + name + " image, " + std::to_string(width) + "x" + std::to_string(height))
            .c_str(),
        1,
        [&] {
            CmImage image;
            image.Allocate(width, height, format);
            Fill(image);
        },
        "memset of kept memory", [&] { Fill(kept); });
}

}  // namespace

int main() {
    MeasureCopies(1920, 1080);
    MeasureCopies(3840, 2160);
    MeasureNewImages(1920, 1080, SmColorFormat::YCbCr420_Planar, "4:2:0");
    MeasureNewImages(1920, 1080, SmColorFormat::BGRA, "BGRA");
    MeasureNewImages(3840, 2160, SmColorFormat::YCbCr420_Planar, "4:2:0");
    MeasureNewImages(3840, 2160, SmColorFormat::BGRA, "BGRA");
}
