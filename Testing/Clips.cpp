/*
 * Makes test clips by running ffmpeg and wrapping each packet it puts out in a generic stream
 * packet. MakeVideoClip() and MakeAudioClip() build a command line, RunAndCut() runs it and splits
 * the stream with the help of a packet listing, and Fill() and ToClipPacket() turn each piece into
 * a clip packet. DecodeWithFfmpeg() goes the other way: it joins the payloads, lets ffmpeg decode
 * them and cuts the raw pictures apart with the same RunAndCut(). The functions share no changing
 * state; each run works in its own temporary folder.
 */
#include "Testing/Clips.h"

#include <algorithm>
#include <cstdio>
#include <sstream>
#include <stdexcept>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Testing/Program.h"
#include "Testing/TemporaryFolder.h"

namespace NmTesting {
namespace {

using namespace NmMediaProcessing;
using NmTimeStamp::CmTimeStamp;
using std::to_string;
using CmArguments = std::vector<std::string>;

struct SmVideoTools {
    std::uint32_t codec;
    const char* demuxer;
    // The encoder's name must come first, because MakeVideoClip() appends this list directly after
    // "-c:v".
    CmArguments encoder;
};

const SmVideoTools& ToolsFor(std::uint32_t codec) {
    // Scene detection is off, so that key frames come exactly where the options put them.
    static const SmVideoTools all[] = {
        {SmVideoCodec::H264, "h264", {"libx264", "-preset", "veryfast", "-sc_threshold", "0", "-b_strategy", "0"}},
        {SmVideoCodec::H265,
         "hevc",
         {"libx265", "-preset", "ultrafast", "-x265-params",
          "log-level=none:pools=none:frame-threads=1:scenecut=0:open-gop=0:repeat-headers=1:info=0"}},
        {SmVideoCodec::MPEG4, "m4v", {"mpeg4", "-q:v", "4", "-sc_threshold", "1000000000"}},
        {SmVideoCodec::MPEG2, "mpegvideo", {"mpeg2video", "-q:v", "4", "-sc_threshold", "1000000000"}},
        {SmVideoCodec::H263, "h263", {"h263", "-q:v", "4", "-sc_threshold", "1000000000"}},
        {SmVideoCodec::JPEG, "mjpeg", {"mjpeg", "-q:v", "4", "-pix_fmt", "yuvj420p"}},
    };
    for (const SmVideoTools& tools : all)
        if (tools.codec == codec) return tools;
    throw std::runtime_error("No clip can be made with video codec " + to_string(codec));
}

void Append(CmArguments& arguments, const CmArguments& more) {
    arguments.insert(arguments.end(), more.begin(), more.end());
}

// One packet of ffmpeg's output.
struct SmUnit {
    std::int64_t presentationTime;  // In the stream's time base.
    bool keyFrame;
    std::vector<std::uint8_t> bytes;
};

// Runs ffmpeg with two outputs: the bare stream, and a listing of its packets that says where to cut it. The muxer may
// put a header of fixed length in front of each packet.
std::vector<SmUnit> RunAndCut(CmArguments arguments, const std::string& muxer = "data", std::size_t muxerHeader = 0) {
    const CmTemporaryFolder folder;
    // The tee muxer writes the same encoded packets to both files, so the listing matches the
    // stream exactly. It needs an explicit "-map", as ffmpeg selects no streams for it by itself.
    Append(arguments, {"-threads", "1", "-map", "0", "-f", "tee",
                       "[f=" + muxer + "]" + folder / "stream" + "|[f=framecrc]" + folder / "list"});
    RunFfmpeg(arguments);

    const std::string stream = ReadText(folder / "stream");
    std::istringstream list(ReadText(folder / "list"));
    std::vector<SmUnit> units;
    std::size_t offset = 0;
    for (std::string line; std::getline(list, line);) {
        // stream, decoding time, presentation time, duration, size, checksum, and flags unless they are just "key".
        long long time = 0;
        std::size_t size = 0;
        unsigned flags = 1;
        // Suppressed fields do not count, so a packet line yields 2, or 3 with flags; the
        // listing's "#" header lines yield less and are skipped. For example "0, 3, 3, 1, 512,
        // 0x1a2b3c4d, F=0x0" gives time 3, size 512 and no key frame. Without the last field,
        // flags keeps its initial 1, which means a key frame.
        if (std::sscanf(line.c_str(), "0, %*d, %lld, %*d, %zu, %*x, F=%x", &time, &size, &flags) < 2) continue;
        const std::string bytes = stream.substr(offset, muxerHeader + size);
        units.push_back({time, (flags & 1) != 0, {bytes.begin(), bytes.end()}});
        offset += muxerHeader + size;
    }
    // Catches bytes left over as well as a last packet that substr() cut short, since offset
    // advances by the listed size in either case.
    if (offset != stream.size()) throw std::runtime_error("The packets that ffmpeg listed do not add up to its output");
    return units;
}

void Fill(CmGenericByteData& packet, std::span<const std::uint8_t> payload) {
    packet.SetReleaseOnDestruction(true);
    if (!packet.Allocate(payload.size()) || !packet.SetPayload(payload.data(), payload.size()))
        throw std::runtime_error("A packet needs a payload");
}

SmClipPacket ToClipPacket(const CmGenericByteData& packet, std::int64_t time, bool keyFrame = true) {
    // The bytes are copied, so the result does not depend on the packet object. Whatever precedes
    // the payload counts as header, which is what GetPayload() skips.
    return {{packet.GetData(), packet.GetData() + packet.GetLength()},
            packet.GetLength() - packet.GetPayloadLength(),
            time,
            keyFrame};
}

}  // namespace

std::string RunFfmpeg(const CmArguments& arguments) {
    CmArguments command{"ffmpeg", "-nostdin", "-v", "error"};
    Append(command, arguments);
    CmProgram ffmpeg(command);
    // Read before the exit status is known, so that the exception can carry what ffmpeg printed.
    const std::string output = ffmpeg.ReadAll();
    if (ffmpeg.Wait() != 0) throw std::runtime_error("ffmpeg failed: " + output);
    return output;
}

SmClipPacket MakeVideoPacket(std::uint32_t codec, std::span<const std::uint8_t> payload, std::int64_t time,
                             std::int64_t keyFrameTime, std::uint16_t sequenceNumber) {
    CmGenericVideoStreamDataPacket packet(true);
    Fill(packet, payload);
    packet.SetCodec(codec);
    packet.SetSequenceNumber(sequenceNumber);
    // Equality of the two times is the only mark of a key frame, so a dependent picture must not
    // share its key frame's time. With the default options picture 7, counted from 0, gets begin
    // time +200 ms (key picture 5) and end time +280 ms (its own).
    packet.SetKeyFrame(time == keyFrameTime);
    packet.SetBeginTimeStamp(CmTimeStamp(keyFrameTime));
    packet.SetEndTimeStamp(CmTimeStamp(time));
    return ToClipPacket(packet, time, time == keyFrameTime);
}

SmClipPacket MakeMetadataPacket(const std::string& text, std::int64_t time, std::uint32_t kind) {
    CmGenericMetaDataStreamPacket packet;
    Fill(packet, {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    packet.SetMetadataKind(kind);
    packet.SetSequenceNumber(0);
    packet.SetTimeStamp(CmTimeStamp(time));
    return ToClipPacket(packet, time);
}

CmClip MakeVideoClip(const SmVideoClipOptions& options) {
    // The first option of a filter follows "=", further ones ":". So "testsrc2" becomes
    // "testsrc2=size=176x144:rate=25", and "color=c=white" becomes
    // "color=c=white:size=176x144:rate=25".
    const std::string graph = options.source + (options.source.find('=') == std::string::npos ? "=" : ":") +
                              "size=" + to_string(options.width) + "x" + to_string(options.height) +
                              ":rate=" + to_string(options.picturesPerSecond) +
                              (options.filters.empty() ? "" : "," + options.filters);
    CmArguments arguments{"-f",        "lavfi",
                          "-i",        graph,
                          "-frames:v", to_string(options.pictures),
                          "-pix_fmt",  "yuv420p",
                          "-g",        to_string(options.groupLength),
                          "-bf",       to_string(options.bPictures),
                          "-c:v"};
    // ffmpeg takes the last value of a repeated option, so the order matters: the encoder's
    // "-pix_fmt" for JPEG replaces the yuv420p above, and the caller's arguments can replace both.
    Append(arguments, ToolsFor(options.codec).encoder);
    Append(arguments, options.arguments);

    CmClip clip;
    std::int64_t keyFrameTime = 0;
    for (const SmUnit& unit : RunAndCut(arguments)) {
        // Counts one time unit per picture: at 25 pictures per second, presentation time 3 gives 3
        // * 1000 / 25 = 120 ms. Multiplying first keeps rounding from adding up; at 30 per second
        // the times are 33, 66 and 100 ms.
        const std::int64_t time = options.beginTime + unit.presentationTime * 1000 / options.picturesPerSecond;
        if (unit.keyFrame) keyFrameTime = time;
        clip.push_back(MakeVideoPacket(options.codec, unit.bytes, time, keyFrameTime,
                                       static_cast<std::uint16_t>(clip.size() + 1)));
    }
    return clip;
}

CmClip MakeAudioClip(const SmAudioClipOptions& options) {
    constexpr std::uint16_t muLaw = 1;
    // The listing gives the size of the bare AAC frame, while the ADTS muxer puts this many bytes
    // in front of each one in the stream.
    constexpr std::size_t adtsHeaderLength = 7;
    const bool isAac = options.codec == SmAudioCodec::MPEG4AAC, isG711 = options.codec == SmAudioCodec::G711;
    if (!isAac && !isG711 && options.codec != SmAudioCodec::PCM)
        throw std::runtime_error("No clip can be made with audio codec " + to_string(options.codec));
    // An AAC frame has a fixed 1024 samples here, so samplesPerPacket is ignored for it.
    // asetnsamples then cuts the sound into pieces of this size, and each becomes one packet.
    const std::int64_t samples = isAac ? 1024 : options.samplesPerPacket;
    const std::string graph = options.source + ",aresample=" + to_string(options.sampleRate) +
                              ",atrim=duration=" + to_string(options.milliseconds) +
                              "ms,asetnsamples=n=" + to_string(samples);
    const CmArguments arguments{"-f",   "lavfi",
                                "-i",   graph,
                                "-ac",  to_string(options.channels),
                                "-c:a", isAac ? "aac" : isG711 ? "pcm_mulaw" : "pcm_s16le"};

    CmClip clip;
    for (const SmUnit& unit : isAac ? RunAndCut(arguments, "adts", adtsHeaderLength) : RunAndCut(arguments)) {
        // Derived from the number of packets so far, not from ffmpeg's times, so the first packet
        // falls exactly on beginTime. With 320 samples at 8000 Hz, packet 3 comes 3 * 320 * 1000 /
        // 8000 = 120 ms later.
        const std::int64_t time = options.beginTime + std::ssize(clip) * samples * 1000 / options.sampleRate;
        CmGenericAudioStreamDataPacket packet(true);
        Fill(packet, unit.bytes);
        packet.SetCodec(options.codec);
        packet.SetCodecParameter(isG711 ? muLaw : 0);
        packet.SetSequenceNumber(static_cast<std::uint16_t>(clip.size() + 1));
        packet.SetTimeStamp(CmTimeStamp(time));
        packet.SetNumberOfSamples(static_cast<std::uint32_t>(samples));
        packet.SetNumberOfChannels(static_cast<std::uint64_t>(options.channels));
        packet.SetBitsPerSample(16);  // The decoded samples', also for G.711.
        packet.SetSampleRate(static_cast<std::uint64_t>(options.sampleRate));
        clip.push_back(ToClipPacket(packet, time));
    }
    return clip;
}

// Cuts away what precedes the picture in each key frame but the first. The codec is read from the
// first packet, so an empty clip throws from at().
CmClip KeepFirstParameterSets(CmClip clip) {
    const std::uint32_t codec =
        CmGenericVideoStreamDataPacket(clip.at(0).bytes.data(), clip.at(0).bytes.size()).GetCodec();
    const std::uint8_t keyPicture = codec == SmVideoCodec::H264 ? 0x65 : codec == SmVideoCodec::H265 ? 0x28 : 0xB6;
    const std::uint8_t startCode[] = {0, 0, 1, keyPicture};
    for (SmClipPacket& packet : clip) {
        // The loop runs over references, so comparing addresses tells the first packet from later
        // ones.
        if (!packet.keyFrame || &packet == &clip.front()) continue;
        const auto payload = packet.GetPayload();
        const auto picture = std::search(payload.begin(), payload.end(), std::begin(startCode), std::end(startCode));
        if (picture == payload.begin() || picture == payload.end())
            throw std::runtime_error("A key frame has no parameter sets that could be removed");
        // The payload still points into the old packet, which is replaced only after the new one
        // is complete. Passing the time twice keeps it a key frame; its sequence number becomes 0.
        packet = MakeVideoPacket(codec, {picture, payload.end()}, packet.time, packet.time);
    }
    return clip;
}

std::string JoinPayloads(const CmClip& clip) {
    std::string stream;
    for (const SmClipPacket& packet : clip) stream.append(packet.GetPayload().begin(), packet.GetPayload().end());
    return stream;
}

std::vector<std::vector<std::uint8_t>> DecodeWithFfmpeg(const CmClip& clip, const std::string& pixelFormat) {
    const CmTemporaryFolder folder;
    WriteText(folder / "stream", JoinPayloads(clip));
    const CmGenericVideoStreamDataPacket first(clip.at(0).bytes.data(), clip.at(0).bytes.size());
    std::vector<std::vector<std::uint8_t>> pictures;
    // "passthrough" keeps ffmpeg from repeating or dropping pictures to even out the rate. Each
    // raw video packet is one whole picture, such as 176 * 144 * 3 / 2 = 38016 bytes in yuv420p,
    // so the listing cuts the output into pictures.
    for (SmUnit& unit : RunAndCut({"-threads", "1", "-f", ToolsFor(first.GetCodec()).demuxer, "-i", folder / "stream",
                                   "-fps_mode", "passthrough", "-pix_fmt", pixelFormat, "-c:v", "rawvideo"}))
        pictures.push_back(std::move(unit.bytes));
    return pictures;
}

}  // namespace NmTesting
