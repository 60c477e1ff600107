// Compares decoding packets to images, and encoding images as JPEG, with calling the codec libraries directly. All
// pictures are 1080p.
#include <turbojpeg.h>

#include <string>
#include <thread>
#include <vector>

#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "MediaProcessing/JPEGEncoder/SimpleJPEGEncoder.h"
#include "Testing/Clips.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Libavcodec.h"

using NmTesting::Require;
using namespace NmMediaProcessing;
using NmMeasure::CmLibavcodec;
using NmMeasure::MakeCameraClip;
using NmTesting::CmClip;

namespace {

constexpr int Width = 1920, Height = 1080, Pictures = 50;

// Feeds packets to the decoder and receives its images through the callbacks. Only the latest
// image is kept, and a failed decoding ends the benchmark instead of making it look fast.
class CmOurs : public ImImageConsumer {
public:
    explicit CmOurs(const SmVideoDecoderConfiguration& configuration = {}) : mDecoder(configuration, this) {}

    void Decode(const CmClip& clip) {
        for (const auto& packet : clip) mDecoder.Decode(CmGenericByteData(packet.bytes.data(), packet.bytes.size()));
    }
    void OnImage(const CmImage& image) override { last = image; }
    void OnDecodingFailed() override { Require(false); }

    // Declared before mDecoder and so destroyed after it, which keeps it valid for as long as the
    // decoder can call back.
    CmImage last;

private:
    CmSequentialVideoDecoder mDecoder;
};

// Gives each decoder a thread, and all of them read the same clip. The threads are joined on
// return, so the time is that of the slowest. The captured reference leads to the element of the
// vector, not to a variable of the loop, and stays valid while the threads run.
template <class Decoder>
void DecodeSideBySide(std::vector<std::unique_ptr<Decoder>>& decoders, const CmClip& clip) {
    std::vector<std::jthread> threads;
    for (const auto& decoder : decoders) threads.emplace_back([&] { decoder->Decode(clip); });
}

void MeasureVideo(const std::string& name, std::uint32_t codec, AVCodecID id, const char* matrix = "smpte170m") {
    const CmClip clip = MakeCameraClip(codec, Pictures, {"-b:v", "6M", "-colorspace", matrix});
    for (const int streams : {1, 8}) {
        // The decoders are made outside the measured calls and used again in each of them, so
        // their creation is not counted. With 8 streams a call decodes 8 * 50 = 400 pictures.
        std::vector<std::unique_ptr<CmOurs>> ours;
        std::vector<std::unique_ptr<CmLibavcodec>> peers;
        for (int i = 0; i < streams; ++i) {
            ours.push_back(std::make_unique<CmOurs>());
            peers.push_back(std::make_unique<CmLibavcodec>(id));
        }
        NmMeasure::Compare((name + " packet to image, streams: " + std::to_string(streams)).c_str(), Pictures * streams,
                           [&] { DecodeSideBySide(ours, clip); }, "libavcodec", [&] { DecodeSideBySide(peers, clip); },
                           9);
    }
}

void MeasureJpegDecoding(const CmClip& clip, int divisor) {
    CmOurs ours({.scaleDivisor = static_cast<std::uint32_t>(divisor)});
    const tjhandle peer = tjInitDecompress();
    // Sized for the full picture, which is also enough for a scaled one. At 1/8 the planes are
    // those of 240 x 135 pixels.
    std::vector<std::uint8_t> planes(tjBufSizeYUV2(Width, 1, Height, TJSAMP_420));
    // TurboJPEG gets the bare JPEG, while our decoder gets the whole packet and has to parse its
    // header too.
    const auto jpeg = clip[0].GetPayload();
    NmMeasure::Compare(("JPEG to planes at 1/" + std::to_string(divisor)).c_str(), 1, [&] { ours.Decode(clip); },
                       "TurboJPEG",
                       [&] {
                           Require(tjDecompressToYUV2(peer, jpeg.data(), jpeg.size(), planes.data(), Width / divisor, 1,
                                                      Height / divisor, 0) == 0);
                       },
                       45);
    tjDestroy(peer);
}

void MeasureJpegEncoding(const CmClip& clip) {
    constexpr int quality = 75;
    CmOurs decoder;
    decoder.Decode(clip);
    // Refers to the image inside decoder, so decoder has to live until the measurement ends.
    const CmImage& image = decoder.last;
    const std::uint8_t* planes[3];
    int steps[3];
    // Both encoders read the same planes in place. The strides are passed on because rows may be
    // longer than the visible width.
    for (std::uint64_t i = 0; i < 3; ++i) {
        planes[i] = image.Allocator().GetPlane(i).GetData();
        steps[i] = static_cast<int>(image.Allocator().GetPlane(i).rowStride);
    }
    CmSimpleJPEGEncoder ours;
    const tjhandle peer = tjInitCompress();
    // The largest size a JPEG of these dimensions can have. TJFLAG_NOREALLOC needs it, as the
    // library then can't enlarge the buffer.
    std::vector<std::uint8_t> buffer(tjBufSize(Width, Height, TJSAMP_420));
    NmMeasure::Compare(
        "planes to JPEG", 1,
        [&] {
            std::uint8_t* data;
            std::uint64_t size;
            Require(ours.Encode(image, quality, data, size, false));
        },
        "TurboJPEG",
        [&] {
            std::uint8_t* data = buffer.data();
            // Set anew in each call, because the library replaces it with the size of the JPEG it
            // made.
            unsigned long size = buffer.size();
            Require(tjCompressFromYUVPlanes(peer, planes, Width, steps, Height, TJSAMP_420, &data, &size, quality,
                                            TJFLAG_NOREALLOC) == 0);
        },
        45);
    tjDestroy(peer);
}

}  // namespace

int main() {
    MeasureVideo("H.264", SmVideoCodec::H264, AV_CODEC_ID_H264);
    MeasureVideo("H.264 in BT.709", SmVideoCodec::H264, AV_CODEC_ID_H264, "bt709");
    MeasureVideo("H.265", SmVideoCodec::H265, AV_CODEC_ID_HEVC);
    const CmClip jpeg = MakeCameraClip(SmVideoCodec::JPEG, 1, {});
    MeasureJpegDecoding(jpeg, 1);
    MeasureJpegDecoding(jpeg, 8);
    MeasureJpegEncoding(jpeg);
}
