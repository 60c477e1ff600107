// Compares processing chains with calling the underlying libraries directly. Video is 1080p H.264 on one thread. The
// time of the scripted source, which copies every packet, counts against the chain.
#include <gst/gst.h>

#include <xercesc/framework/MemBufInputSource.hpp>
#include <xercesc/sax2/DefaultHandler.hpp>
#include <xercesc/sax2/SAX2XMLReader.hpp>
#include <xercesc/sax2/XMLReaderFactory.hpp>

#include <string>
#include <utility>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libswscale/swscale.h>
}

#include "Testing/Require.h"
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Processing/Metadata/ONVIFParser.h"
#include "Toolkits/Processing/Testing/TestChain.h"
#include "benchmarks/Compare.h"

using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr int Pictures = 50, Rounds = 9;

// Decodes, and optionally scales to 640 x 360 and encodes as JPEG with the defaults of the ffmpeg program.
class CmLibav {
public:
    CmLibav() {
        Require(avcodec_open2(mDecoder, nullptr, nullptr) == 0);
        mEncoder->width = mSmall->width = 640;
        mEncoder->height = mSmall->height = 360;
        mSmall->format = mEncoder->pix_fmt = AV_PIX_FMT_YUVJ420P;
        mEncoder->time_base = {1, 25};
        mEncoder->flags |= AV_CODEC_FLAG_QSCALE;
        mSmall->quality = 5 * FF_QP2LAMBDA;
        Require(avcodec_open2(mEncoder, nullptr, nullptr) == 0 && av_frame_get_buffer(mSmall, 0) == 0);
        av_log_set_level(AV_LOG_ERROR);
        mScaler = sws_getContext(1920, 1080, AV_PIX_FMT_YUV420P, 640, 360, AV_PIX_FMT_YUVJ420P, SWS_BICUBIC, nullptr,
                                 nullptr, nullptr);
    }
    ~CmLibav() {
        sws_freeContext(mScaler);
        for (AVCodecContext** context : {&mDecoder, &mEncoder}) avcodec_free_context(context);
        for (AVPacket** packet : {&mInput, &mOutput}) av_packet_free(packet);
        for (AVFrame** frame : {&mFrame, &mSmall}) av_frame_free(frame);
    }

    void Decode(const SmClipPacket& packet) {
        mInput->data = const_cast<std::uint8_t*>(packet.GetPayload().data());
        mInput->size = static_cast<int>(packet.GetPayload().size());
        Require(avcodec_send_packet(mDecoder, mInput) == 0 && avcodec_receive_frame(mDecoder, mFrame) == 0);
    }
    void ScaleAndEncode() {
        sws_scale(mScaler, mFrame->data, mFrame->linesize, 0, mFrame->height, mSmall->data, mSmall->linesize);
        mSmall->pts = mCount++;
        Require(avcodec_send_frame(mEncoder, mSmall) == 0 && avcodec_receive_packet(mEncoder, mOutput) == 0);
    }

private:
    AVCodecContext* mDecoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    AVCodecContext* mEncoder = avcodec_alloc_context3(avcodec_find_encoder(AV_CODEC_ID_MJPEG));
    AVPacket *mInput = av_packet_alloc(), *mOutput = av_packet_alloc();
    AVFrame *mFrame = av_frame_alloc(), *mSmall = av_frame_alloc();
    SwsContext* mScaler;
    std::int64_t mCount = 0;
};

void MeasureVideo() {
    const CmClip clip = MakeVideoClip({.width = 1920,
                                       .height = 1080,
                                       .pictures = Pictures,
                                       .groupLength = 25,
                                       .filters = "noise=alls=6:allf=t",
                                       .arguments = {"-b:v", "6M"}});
    CmLibav peer;
    CmSourceScript camera;
    camera.AddRecords(clip);
    const auto live = [&](const std::string& name, const std::string& stages, const char* peerName,
                          const auto& peerWork) {
        CmTestChain chain(camera, stages);
        chain.Start();
        const auto pull = [&] {
            camera.PushLive(clip);
            for (int i = 0; i < Pictures; ++i) Require(chain.Pull() != nullptr);
        };
        NmMeasure::Compare(name.c_str(), Pictures, pull, peerName, peerWork, Rounds);
    };
    live("decode, resize to 640 x 360, JPEG",
         Nest({"jpeg_encoder", "image_resize width='640' height='360'", "video_decoder"}), "libavcodec and libswscale",
         [&] {
             for (const SmClipPacket& packet : clip) {
                 peer.Decode(packet);
                 peer.ScaleAndEncode();
             }
         });

    const auto decode = [&] {
        for (const SmClipPacket& packet : clip) peer.Decode(packet);
    };
    for (const std::string suffix : {"", ", solid mask"}) {
        if (!suffix.empty()) camera.SetMask(0, 1, PrivacyMaskFromString("4x4;0000;0110;0110;0000"));
        live("video_decoder live" + suffix, Nest({"video_decoder"}), "libavcodec", decode);
        CmTestChain chain(camera, Nest({"video_decoder"}));
        chain.Connect();
        const auto walk = [&] {
            for (auto status = chain->MoveFirst(); status == StatusSuccess; status = chain->MoveNext())
                Require(chain.Get() != nullptr);
        };
        NmMeasure::Compare(("video_decoder by MoveNext" + suffix).c_str(), Pictures, walk, "libavcodec", decode,
                           Rounds);
    }
}

void MeasureIdleStages() {
    constexpr int stageCount = 10;
    std::string stages = "@";
    for (int i = 0; i < stageCount; ++i)
        stages.replace(stages.find('@'), 1, Nest({"image_resize non_bitmap_pass_through='true'"}));
    CmSourceScript camera;
    CmTestChain chain(camera, stages);
    chain.Start();
    const SmClipPacket packet = MakeMetadataPacket("<a/>", ClipBeginTime);
    const CmItem item =
        CmMediaDataFactory().CreateSingleMediaData(packet.bytes.data(), packet.bytes.size(), {}, nullptr);

    GstElement* const pipeline = gst_pipeline_new(nullptr);
    GstElement* first = gst_element_factory_make("fakesink", nullptr);
    g_object_set(first, "async", FALSE, "enable-last-sample", FALSE, nullptr);
    gst_bin_add(GST_BIN(pipeline), first);
    for (int i = 0; i < stageCount; ++i) {
        GstElement* const identity = gst_element_factory_make("identity", nullptr);
        g_object_set(identity, "signal-handoffs", FALSE, nullptr);
        gst_bin_add(GST_BIN(pipeline), identity);
        Require(gst_element_link(identity, std::exchange(first, identity)));
    }
    gst_element_set_state(pipeline, GST_STATE_PLAYING);
    GstPad* const input = gst_element_get_static_pad(first, "sink");
    GstSegment segment;
    gst_segment_init(&segment, GST_FORMAT_BYTES);
    gst_pad_send_event(input, gst_event_new_stream_start("items"));
    gst_pad_send_event(input, gst_event_new_segment(&segment));

    NmMeasure::Compare("an item through ten idle stages", NmMeasure::Times, NmMeasure::Repeat([&] {
                           camera.PushLive(CmItem(item->Clone()));
                           Require(chain.Pull(1000) != nullptr);
                       }),
                       "ten GStreamer identity elements",
                       NmMeasure::Repeat([&] { Require(gst_pad_chain(input, gst_buffer_new()) == GST_FLOW_OK); }));
    gst_element_set_state(pipeline, GST_STATE_NULL);
    gst_object_unref(input);
    gst_object_unref(pipeline);
}

void MeasureONVIF() {
    std::string document =
        "<tt:MetadataStream xmlns:tt='http://www.onvif.org/ver10/schema'><tt:VideoAnalytics><tt:Frame "
        "UtcTime='2023-11-14T22:13:20Z'>";
    for (int id = 0; document.size() < 1900; ++id)
        document += "<tt:Object ObjectId='" + std::to_string(id) +
                    "'><tt:Appearance><tt:Shape><tt:BoundingBox left='0.1' top='0.2' right='0.3' bottom='0.4'/>"
                    "<tt:CenterOfGravity x='0.2' y='0.3'/></tt:Shape></tt:Appearance><tt:Extension><Properties>"
                    "<Property Name='Speed' Type='Double'>1.5</Property><Property Name='Class'>Car</Property>"
                    "</Properties></tt:Extension></tt:Object>";
    document += "</tt:Frame></tt:VideoAnalytics></tt:MetadataStream>";

    CmONVIFParser parser;
    xercesc::DefaultHandler handler;
    const std::unique_ptr<xercesc::SAX2XMLReader> reader(xercesc::XMLReaderFactory::createXMLReader());
    reader->setFeature(xercesc::XMLUni::fgSAX2CoreValidation, false);
    reader->setFeature(xercesc::XMLUni::fgXercesSchema, false);
    reader->setContentHandler(&handler);
    NmMeasure::Compare(
        "an ONVIF document of 2 KB", 1,
        [&] {
            CmPropertySet properties;
            Require(parser.Parse(document, properties));
        },
        "a bare Xerces SAX2 reader",
        [&] {
            reader->parse(
                xercesc::MemBufInputSource(reinterpret_cast<const XMLByte*>(document.data()), document.size(), ""));
        });
}

}  // namespace

int main() {
    gst_init(nullptr, nullptr);
    MeasureVideo();
    MeasureIdleStages();
    MeasureONVIF();
}
