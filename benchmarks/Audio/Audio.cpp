// Audio decoding and resampling against libavcodec, spandsp and libswresample. Times are per packet, and a packet is
// 20 milliseconds or one frame.
extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
}
#include <spandsp.h>

#include <cstdlib>
#include <deque>
#include <random>
#include <string>

#include "MediaProcessing/GenericAudio/PacketsForTests.h"
#include "benchmarks/Compare.h"

using namespace NmMediaProcessing;

namespace {

using Stream = std::deque<CmGenericAudioStreamDataPacket>;

// Encodes a noisy tone into 100 packets.
Stream MakeStream(const CmCodecEncoderParameters& parameters, std::size_t samplesPerPacket) {
    Samples sound = MakeTone(440, parameters.GetSamplingRate(), 101 * samplesPerPacket, 9000, parameters.GetChannels());
    std::mt19937 random(1);
    for (std::int16_t& sample : sound) sample = static_cast<std::int16_t>(sample + random() % 1000);
    CmRawAudioData all = MakeBlock(sound, parameters.GetSamplingRate(), parameters.GetChannels()), block;
    CmGenericAudioEncoder encoder(parameters);
    Stream stream;
    for (bool more = false; stream.size() < 100;) {
        all.CopySamples(samplesPerPacket, /*consume=*/true, block);
        encoder.Encode(&block, stream.emplace_back(/*releaseOnDestruction=*/true), more);
        if (stream.back().IsEmpty()) stream.pop_back();
    }
    return stream;
}

template <class Peer>
void CompareDecoding(const char* name, const Stream& stream, const char* peerName, Peer peer) {
    CmGenericAudioDecoder decoder;
    CmRawAudioData output;
    std::vector<Bytes> payloads;
    for (const auto& packet : stream) payloads.push_back(GetPayload(packet));
    const auto ours = [&] {
        bool more = false;
        for (const auto& packet : stream) {
            output.Clear();
            decoder.Decode(packet, output, more);
        }
    };
    const auto theirs = [&] {
        for (Bytes& payload : payloads) peer(payload);
    };
    NmMeasure::Compare(name, static_cast<double>(stream.size()), ours, peerName, theirs);
}

void CompareWithLibavcodec(const char* name, const Stream& stream, AVCodecID id) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(id));
    context->sample_rate = static_cast<int>(stream.front().GetSampleRate());
    av_channel_layout_default(&context->ch_layout, stream.front().GetNumberOfChannels());
    if (avcodec_open2(context, nullptr, nullptr) < 0) std::abort();
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    CompareDecoding(name, stream, "libavcodec", [&](Bytes& payload) {
        packet->data = payload.data();
        packet->size = static_cast<int>(payload.size());
        if (avcodec_send_packet(context, packet) < 0 || avcodec_receive_frame(context, frame) < 0) std::abort();
    });
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&context);
}

void CompareResampling(int from, int to) {
    const CmRawAudioData input = MakeBlock(MakeTone(450, from, from / 50, 9000), from);
    CmGenericAudioResampler resampler(1, to, 16);
    CmRawAudioData output;

    AVChannelLayout mono;
    av_channel_layout_default(&mono, 1);
    SwrContext* peer = nullptr;
    swr_alloc_set_opts2(&peer, &mono, AV_SAMPLE_FMT_S16, to, &mono, AV_SAMPLE_FMT_S16, from, 0, nullptr);
    av_opt_set_sample_fmt(peer, "internal_sample_fmt", AV_SAMPLE_FMT_FLTP, 0);
    // The peer divides its filter size by the ratio times the cutoff when it lowers the rate.
    constexpr double cutoff = 0.95;
    av_opt_set_double(peer, "cutoff", cutoff, 0);
    av_opt_set_int(peer, "filter_size", static_cast<int>(256 * std::min(1.0, cutoff * to / from)), 0);
    if (swr_init(peer) < 0) std::abort();
    Bytes converted(4 * to / 50);
    const auto theirs = [&] {
        const std::uint8_t* source = input.GetData();
        std::uint8_t* target = converted.data();
        if (swr_convert(peer, &target, 2 * to / 50, &source, from / 50) < 0) std::abort();
    };
    const auto ours = [&] { resampler.Resample(input, output); };
    const std::string name = "resample " + std::to_string(from) + " to " + std::to_string(to) + " Hz";
    NmMeasure::Compare(name.c_str(), 1, ours, "libswresample", theirs);
    swr_free(&peer);
}

}  // namespace

int main() {
    CompareWithLibavcodec("decode G.711", MakeStream({SmAudioCodec::G711, 1, 1, 8000, 16}, 160), AV_CODEC_ID_PCM_MULAW);

    g726_state_t* const g726 = g726_init(nullptr, 32000, G726_ENCODING_LINEAR, G726_PACKING_RIGHT);
    Samples samples(160);
    CompareDecoding(
        "decode G.726 at 32 kbit/s", MakeStream({SmAudioCodec::G726, 3, 1, 8000, 16}, 160), "spandsp",
        [&](Bytes& payload) { g726_decode(g726, samples.data(), payload.data(), static_cast<int>(payload.size())); });
    g726_free(g726);

    // The bit rate follows the format that the parameters are constructed with, so this gives 128 kbit/s.
    CmCodecEncoderParameters aac(SmAudioCodec::MPEG4AAC, 0, 1, 8000, 16);
    aac.SetChannels(2);
    aac.SetSamplingRate(48000);
    CompareWithLibavcodec("decode AAC, 48 kHz stereo", MakeStream(aac, 1024), AV_CODEC_ID_AAC);

    CompareResampling(8000, 48000);
    CompareResampling(44100, 48000);
    CompareResampling(48000, 8000);
}
