// Uploading, normalizing, blurring and dewarping, each on one thread.
#include <libyuv.h>

extern "C" {
#include <libavfilter/avfilter.h>
#include <libavfilter/buffersink.h>
#include <libavfilter/buffersrc.h>
}

#include <cstring>
#include <stdexcept>
#include <string>

#include "MediaProcessing/DxSurface/DxSurfacePool.h"
#include "MediaProcessing/ImmerVision/ImmerVisionTransformation.h"
#include "MediaProcessing/Transformation/DxNormalTransformers.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Frames.h"

using namespace NmMediaProcessing;
using NmMeasure::Compare;
using NmMeasure::MakeNoise;

namespace {

// One filter of libavfilter. It is fed four planes, which it handles without a conversion.
class CmPeerFilter {
public:
    CmPeerFilter(const char* name, const char* options, int width, int height) {
        // This has to be set before filters are added, because they take their thread settings
        // from the graph when they are created.
        mGraph->nb_threads = 1;
        const std::string format =
            "video_size=" + std::to_string(width) + "x" + std::to_string(height) + ":pix_fmt=gbrap:time_base=1/25";
        mSource = Add("buffer", format.c_str());
        AVFilterContext* const filter = Add(name, options);
        mSink = Add("buffersink", nullptr);
        Check(avfilter_link(mSource, 0, filter, 0));
        Check(avfilter_link(filter, 0, mSink, 0));
        Check(avfilter_graph_config(mGraph, nullptr));
        mInput->format = AV_PIX_FMT_GBRAP;
        mInput->width = width;
        mInput->height = height;
        // The format and the size must be set by now, since the buffers are allocated from them.
        Check(av_frame_get_buffer(mInput, 0));
        // Fills the planes with 0, 50, 100 and 150. A line may be longer than the width because of
        // alignment, so whole lines are filled, and the std::size_t factor keeps the product out
        // of int.
        for (int i = 0; i < 4; ++i) std::memset(mInput->data[i], 50 * i, std::size_t{1} * mInput->linesize[i] * height);
    }
    ~CmPeerFilter() {
        av_frame_free(&mInput);
        av_frame_free(&mOutput);
        // The graph owns its filters, so mSource and mSink need no release of their own.
        avfilter_graph_free(&mGraph);
    }

    void operator()() {
        // Writing a frame leaves the caller its reference, so the same input can be sent again in
        // the next call.
        Check(av_buffersrc_write_frame(mSource, mInput));
        Check(av_buffersink_get_frame(mSink, mOutput));
        // Gives back the picture's buffers but keeps the frame for the next call.
        av_frame_unref(mOutput);
    }

private:
    static void Check(int result) {
        if (result < 0) throw std::runtime_error("libavfilter failed");
    }
    AVFilterContext* Add(const char* name, const char* options) {
        AVFilterContext* filter = nullptr;
        Check(avfilter_graph_create_filter(&filter, avfilter_get_by_name(name), name, options, nullptr, mGraph));
        return filter;
    }

    AVFilterGraph* mGraph = avfilter_graph_alloc();
    AVFrame *mInput = av_frame_alloc(), *mOutput = av_frame_alloc();
    AVFilterContext *mSource, *mSink;
};

DX11DeviceInfoPtr GetDevice() {
    return NmHardwareInformation::CmDX11Information::GetInstance().GetSharedDefaultDevice();
}

DxSurfacePtr Upload(const CmImage& image) {
    // A render target, because MeasureBlur also draws into surfaces made here.
    auto surface =
        std::make_shared<CmDxSurface>(image.GetWidth(), image.GetHeight(), SmTextureFormat::BGRA,
                                      SmSubColorFormat::NotApplicable, GetDevice(), SmTextureKind::RenderTarget);
    surface->SetImage(image);
    return surface;
}

// A plane as libyuv takes it.
struct SmRows {
    // Keeps a bare pointer into the image, which therefore has to outlive this object and keep its
    // memory.
    SmRows(CmImage& image, std::uint64_t plane = 0)
        : data(image.Allocator().GetWriteablePlane(plane).GetData()),
          step(static_cast<int>(image.Allocator().GetPlane(plane).rowStride)) {}

    std::uint8_t* data;
    int step;
};

void MeasureUpload() {
    CmImage decoded = MakeNoise(1920, 1080, SmColorFormat::YCbCr420_Planar);
    CmImage small = MakeNoise(640, 360, SmColorFormat::YCbCr420_Planar),
            packed = MakeNoise(640, 360, SmColorFormat::BGRA);
    const SmRows y(decoded, 0), u(decoded, 1), v(decoded, 2), sy(small, 0), su(small, 1), sv(small, 2), out(packed);
    // The pool lives outside the closure, so creating it is not measured, and each call lets go of
    // its surface at the end.
    const auto pool = CmDxSurfacePool::Create(std::make_shared<CmImageDxSurfaceFactory>(GetDevice()));
    const auto upload = [&] {
        DxSurfacePtr surface;
        pool->AcquireSurface(surface, 640, 360, SmTextureFormat::BGRA, {}, SmTextureKind::ShaderResource);
        surface->SetImage(decoded);
        // Asking for the texture last makes any work that was put off until then count.
        surface->GetTexture();
    };
    Compare("1080p into a 640 x 360 texture", 1, upload, "libyuv, scale and convert", [&] {
        // The peer scales before it converts, so the conversion handles 640 x 360 = 230,400 pixels
        // instead of 2,073,600, a ninth.
        libyuv::I420Scale(y.data, y.step, u.data, u.step, v.data, v.step, 1920, 1080, sy.data, sy.step, su.data,
                          su.step, sv.data, sv.step, 640, 360, libyuv::kFilterBilinear);
        libyuv::I420ToARGB(sy.data, sy.step, su.data, su.step, sv.data, sv.step, out.data, out.step, 640, 360);
    });
}

void MeasureNormalize() {
    CmImage image = MakeNoise(1920, 1080, SmColorFormat::BGRA);
    CmImage scaled = MakeNoise(1280, 720, SmColorFormat::BGRA), turned = MakeNoise(1080, 1920, SmColorFormat::BGRA);
    const SmRows from(image), toScaled(scaled), toTurned(turned);
    const DxSurfacePtr input = Upload(image);
    CmDxNormalTransformers transformers;
    const auto normalize = [&] {
        // Normalize gets a copy of the pointer, so `input` still refers to the uploaded picture in
        // the next call.
        DxSurfacePtr surface = input;
        transformers.Normalize(surface);
    };
    transformers.SetTargetSize({1280, 720});
    Compare("Normalize to 1280 x 720", 1, normalize, "libyuv ARGBScale", [&] {
        libyuv::ARGBScale(from.data, from.step, 1920, 1080, toScaled.data, toScaled.step, 1280, 720,
                          libyuv::kFilterBilinear);
    });
    transformers.SetTargetSize({1920, 1080});
    // The orientation stays on the shared surface, so it is set after the first comparison, which
    // needs the picture unturned.
    input->SetOrientation({1});
    Compare("a quarter turn", 1, normalize, "libyuv ARGBRotate", [&] {
        // The size is that of the source; the result is 1080 x 1920, the size of `turned`.
        libyuv::ARGBRotate(from.data, from.step, toTurned.data, toTurned.step, 1920, 1080, libyuv::kRotate270);
    });
}

void MeasureBlur() {
    const CmImage image = MakeNoise(1920, 1080, SmColorFormat::BGRA);
    // With three surfaces, no pass reads the surface it draws to, and the input stays unchanged
    // from call to call. The pictures first uploaded to the other two are merely overwritten.
    const DxSurfacePtr input = Upload(image), between = Upload(image), output = Upload(image);
    NmPlatform::ImGraphicsDevice& device = *GetDevice()->Device;
    const auto draw = [&](const char* program, CmDxSurface& from, CmDxSurface& to) {
        NmPlatform::SmPass pass{{}, from.GetTexture().get(), to.GetTexture().get(), {1920, 1080, 135, 0}};
        throw_if_fail(device.FindProgram(program, pass.program));
        throw_if_fail(device.Draw(pass));
    };
    const auto blur = [&] {
        // The vertical pass reads what the horizontal one has drawn, so the order matters.
        draw("ApplyHorizontalBlurMask1", *input, *between);
        draw("ApplyVerticalBlurMask1", *between, *output);
    };
    // A radius of 67 on both sides of the pixel gives 2 * 67 + 1 = 135, the k of our passes. The
    // 15 has one bit for each of the four planes.
    Compare("blur in both directions, k = 135", 1, blur, "avgblur", CmPeerFilter("avgblur", "67:15:67", 1920, 1080));
}

void MeasureDewarping() {
    const CmImage image = MakeNoise(2048, 2048, SmColorFormat::BGRA);
    const DxSurfacePtr input = Upload(image);
    // The angles repeat those given to SetPositions below. The vertical one follows from the shape
    // of the output: 2 * atan(tan(45°) * 720 / 1280) is about 58.7°.
    CmPeerFilter peer("v360",
                      "fisheye:flat:linear:ih_fov=180:iv_fov=180:yaw=20:pitch=10:h_fov=90:v_fov=58.7:w=1280:h=720",
                      2048, 2048);
    CmImmerVisionTransformation dewarper(SmViewType::Flat, SmCameraPosition::Wall, SmDewarper::Surface);
    dewarper.SetOutputSize(1280, 720);
    dewarper.SetPositions({20, 10, 90});
    CmImage view;
    const auto drawImage = [&] { dewarper.Execute(image, view); };
    const auto drawSurface = [&] {
        DxSurfacePtr surface = input;
        dewarper.TransformSurface(surface);
    };
    bool nudged = false;
    const auto moveAndDraw = [&] {
        // The yaw alternates between 20.1 and 20, so every call sets a view that differs from the
        // call before.
        nudged = !nudged;
        dewarper.SetPositions({nudged ? 20.1 : 20, 10, 90});
        drawImage();
    };
    Compare("fisheye to 1280 x 720, image", 1, drawImage, "v360", peer);
    Compare("fisheye to 1280 x 720, surface", 1, drawSurface, "v360", peer);
    // Both sides use the same dewarper, and drawImage leaves its view as it is. This comparison
    // comes last because it can leave the yaw at 20.1.
    Compare("fisheye with a new view each time", 1, moveAndDraw, "the same view", drawImage);
}

}  // namespace

int main() {
    MeasureUpload();
    MeasureNormalize();
    MeasureBlur();
    MeasureDewarping();
}
