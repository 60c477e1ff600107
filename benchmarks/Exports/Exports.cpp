// Compares whole exports of 1080p video, from a source in memory through the real chain, with calling the underlying
// libraries directly. Both sides wait until the disk has their files. The exporter's time includes creating its sources
// and probing them.
#include <Ostrakit/Ostrakit.h>
#include <Ostrakit/PropertyKeys.h>
#include <fcntl.h>
#include <turbojpeg.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <map>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

#include "Primitives/File/FileHelpersOS.h"
#include "Testing/IdleSource.h"
#include "Testing/Require.h"
#include "Testing/TemporaryFolder.h"
#include "Toolkits/Export/ExportsForTests.h"
#include "Toolkits/Export/MatroskaExport/MKVExportToolkit.h"
#include "Toolkits/Export/StillImages/QVStillImageExportToolkit.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Processing/Chain/StageFactory.h"
#include "benchmarks/Compare.h"

using namespace NmMediaProcessing;
using namespace NmTesting;
using namespace NmToolkit;

namespace {

constexpr int Width = 1920, Height = 1080, Rounds = 7;
constexpr std::int64_t PictureInterval = 40;

using CmRecords = std::map<std::int64_t, std::unique_ptr<ImData>>;
// CreateInstance gives its sources references to these maps, so they may be replaced only while no
// export is running.
CmRecords videoRecords, audioRecords;
constexpr char VideoSource[] = "<toolkit><provider>video-in-memory</provider></toolkit>";
constexpr char AudioSource[] = "<toolkit><provider>audio-in-memory</provider></toolkit>";

// Unlike the scripted source of the tests, this one copies no packets.
class CmMemorySource final : public NmTesting::CmIdleSource<ImPlaybackSourceToolkit> {
public:
    // Keeps a reference, so the map has to outlive the source and stay unchanged.
    explicit CmMemorySource(const CmRecords& records) : mRecords(records), mPosition(records.begin()) {}
    std::uint32_t MoveFirst() override { return Go(mRecords.begin()); }
    std::uint32_t MoveLast() override { return Go(Before(mRecords.end())); }
    std::uint32_t MoveNext() override { return Go(std::next(mPosition)); }
    std::uint32_t MovePrevious() override { return Go(Before(mPosition)); }
    std::uint32_t MoveNextSequence() override { return StatusNone; }
    std::uint32_t MovePreviousSequence() override { return StatusNone; }
    // With records at 0, 1000 and 2000, a move to 1000 finds 1000 for TimeOrAfter, 2000 for
    // TimeAfter and 0 for TimeBefore. The remaining modes take the last record at or before the
    // time, here 1000. The bound decides whether an equal time is passed over, and Before then
    // steps back where an earlier record is wanted.
    std::uint32_t MoveTo(std::int64_t time, MoveToMode mode) override {
        const bool skipsEqual = mode != MoveToMode::TimeOrAfter && mode != MoveToMode::TimeBefore;
        const auto later = skipsEqual ? mRecords.upper_bound(time) : mRecords.lower_bound(time);
        return Go(mode == MoveToMode::TimeAfter || mode == MoveToMode::TimeOrAfter ? later : Before(later));
    }
    std::uint32_t GetData(ImData*& data) override {
        // The caller gets an object of its own, and the map keeps the record for the next export.
        data = mPosition->second->Clone();
        return StatusSuccess;
    }

private:
    using CmPosition = CmRecords::const_iterator;
    // Gives the end when there is no earlier record, which Go reports as StatusNone. Stepping back
    // from the beginning would be undefined.
    CmPosition Before(CmPosition position) const { return position == mRecords.begin() ? mRecords.end() : --position; }
    std::uint32_t Go(CmPosition position) {
        // A failed move leaves the position where it was, so GetData still has a record afterwards
        // and MoveNext never starts from the end, provided the map is not empty.
        if (position == mRecords.end()) return StatusNone;
        mPosition = position;
        return StatusSuccess;
    }

    const CmRecords& mRecords;
    CmPosition mPosition;
};

// Puts consecutive packets together in records, each under the time of its first packet. The last
// record may be shorter, and an empty clip gives an empty map. packetsPerRecord must not be 0, or
// the loop would not advance.
CmRecords MakeRecords(const CmClip& clip, std::size_t packetsPerRecord, const CmPropertySet& properties = {}) {
    CmRecords records;
    for (std::size_t first = 0; first < clip.size(); first += packetsPerRecord) {
        std::vector<CmMediaDataFactory::ByteRange> packets;
        for (std::size_t i = first; i < std::min(first + packetsPerRecord, clip.size()); ++i)
            packets.emplace_back(clip[i].bytes.data(), clip[i].bytes.size());
        records[clip[first].time] =
            CmMediaDataFactory().CreateMediaData(packets, {}, {}, std::make_unique<CmPropertySet>(properties));
    }
    return records;
}

// Encodes one group of pictures, and repeats it to make the recording.
CmClip RecordVideo(std::uint32_t codec, int groupLength, int pictures, const std::vector<std::string>& arguments) {
    const CmClip group = MakeVideoClip({.codec = codec,
                                        .width = Width,
                                        .height = Height,
                                        .pictures = groupLength,
                                        .groupLength = groupLength,
                                        .filters = "noise=alls=6:allf=t",
                                        .arguments = arguments});
    CmClip clip;
    for (int i = 0; i < pictures; ++i) {
        // The last argument below is the time of the picture that begins the group. With groups of
        // 25, picture 27 lies 1080 ms after the beginning and refers to picture 25 at 1000 ms.
        const std::int64_t time = ClipBeginTime + i * PictureInterval;
        clip.push_back(MakeVideoPacket(codec, group[i % groupLength].GetPayload(), time,
                                       time - i % groupLength * PictureInterval));
    }
    // Replaces the recording that the video source plays, so the measurement of a clip has to
    // follow its own call.
    videoRecords = MakeRecords(clip, groupLength);
    // Bytes * 8 / 1000 are kilobits, and kilobits per millisecond are Mbit/s: 1000000 bytes in 25
    // pictures of 40 ms give 8.
    std::printf("%d pictures in groups of %d at %.0f Mbit/s\n", pictures, groupLength,
                JoinPayloads(group).size() * 8e-3 / PictureInterval / groupLength);
    return clip;
}

// Opening for reading is enough to sync, and it also works for a directory.
void Sync(const std::string& path, int (*sync)(int) = ::fsync) {
    const NmFile::CmFileHandle file(::open(path.c_str(), O_RDONLY));
    Require(sync(file.Get()) == 0);
}

// Writes one Matroska file. The constructor writes the header, and the destructor the trailer
// before it syncs, so a measurement must include the object's whole life.
class CmLibavMuxer {
public:
    CmLibavMuxer(const std::string& path, AVCodecID video, CmByteSpan videoHeaders, bool hasAudio) : mPath(path) {
        Require(avformat_alloc_output_context2(&mContext, nullptr, "matroska", path.c_str()) >= 0);
        // The order of creation gives the streams their numbers: Write takes 0 for video and 1 for
        // sound.
        AVCodecParameters* stream = AddStream(AVMEDIA_TYPE_VIDEO, video, videoHeaders);
        stream->width = Width;
        stream->height = Height;
        if (hasAudio) {
            // The packets are written without their ADTS headers, so the file has to describe the
            // sound in the stream's own headers.
            constexpr std::uint8_t lowComplexityMono48kHz[] = {0x11, 0x88};
            stream = AddStream(AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_AAC, lowComplexityMono48kHz);
            stream->sample_rate = 48000;
            av_channel_layout_default(&stream->ch_layout, 1);
        }
        // The header describes the streams, so all of them must have been added by now.
        Require(avio_open(&mContext->pb, path.c_str(), AVIO_FLAG_WRITE) >= 0 &&
                avformat_write_header(mContext, nullptr) >= 0);
    }
    ~CmLibavMuxer() {
        Require(av_write_trailer(mContext) == 0 && avio_closep(&mContext->pb) == 0);
        avformat_free_context(mContext);
        av_packet_free(&mPacket);
        // The file is synced after avio_closep has written out its buffer. The directory follows,
        // so that the new name is on the disk as well.
        Sync(mPath);
        Sync(std::filesystem::path(mPath).parent_path());
    }

    // The packet only borrows the bytes. av_write_frame does not sort the streams, so the caller
    // has to pass packets in the order of their times.
    void Write(int stream, CmByteSpan bytes, std::int64_t time, bool keyFrame) {
        mPacket->data = const_cast<std::uint8_t*>(bytes.data());
        mPacket->size = static_cast<int>(bytes.size());
        mPacket->stream_index = stream;
        // The file's times start at 0 and are in milliseconds, the unit of the Matroska muxer.
        // Equal pts and dts require that the pictures come in the order in which they are shown.
        mPacket->pts = mPacket->dts = time - ClipBeginTime;
        mPacket->flags = keyFrame ? AV_PKT_FLAG_KEY : 0;
        Require(av_write_frame(mContext, mPacket) >= 0);
    }

private:
    AVCodecParameters* AddStream(AVMediaType type, AVCodecID codec, CmByteSpan headers) {
        AVCodecParameters* const stream = avformat_new_stream(mContext, nullptr)->codecpar;
        stream->codec_type = type;
        stream->codec_id = codec;
        // Allocated with libav's function, because avformat_free_context frees it. The library
        // wants the zeroed padding behind the headers.
        stream->extradata = static_cast<std::uint8_t*>(av_mallocz(headers.size() + AV_INPUT_BUFFER_PADDING_SIZE));
        std::copy(headers.begin(), headers.end(), stream->extradata);
        stream->extradata_size = static_cast<int>(headers.size());
        return stream;
    }

    const std::string mPath;
    AVFormatContext* mContext = nullptr;
    AVPacket* mPacket = av_packet_alloc();
};

// Calls write with each picture as JPEG and its time. With 0 threads, libavcodec uses all processors.
template <class Write>
void TranscodeWithLibraries(const CmClip& clip, int threads, int quality, Write write) {
    AVCodecContext* decoder = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    decoder->thread_count = threads;
    Require(avcodec_open2(decoder, nullptr, nullptr) == 0);
    AVPacket* packet = av_packet_alloc();
    AVFrame* frame = av_frame_alloc();
    const tjhandle encoder = tjInitCompress();
    std::vector<std::uint8_t> jpeg(tjBufSize(Width, Height, TJSAMP_420));
    // Makes one turn more than there are packets. The last one sends a null packet, which has the
    // decoder give out the pictures it still holds.
    for (std::size_t i = 0; i <= clip.size(); ++i) {
        if (i < clip.size()) {
            packet->data = const_cast<std::uint8_t*>(clip[i].GetPayload().data());
            packet->size = static_cast<int>(clip[i].GetPayload().size());
            packet->pts = clip[i].time;
        }
        // Succeeds because the inner loop takes all finished pictures after each packet. Otherwise
        // the decoder could refuse more input until some were taken.
        Require(avcodec_send_packet(decoder, i < clip.size() ? packet : nullptr) == 0);
        while (avcodec_receive_frame(decoder, frame) == 0) {
            const unsigned char* planes[] = {frame->data[0], frame->data[1], frame->data[2]};
            unsigned char* output = jpeg.data();
            unsigned long size = jpeg.size();
            Require(tjCompressFromYUVPlanes(encoder, planes, Width, frame->linesize, Height, TJSAMP_420, &output, &size,
                                            quality, TJFLAG_NOREALLOC) == 0);
            // The bytes lie in the shared buffer, which the next picture overwrites, so write has
            // to use them before it returns. The decoder has carried the packet's time over to the
            // frame.
            write(CmByteSpan(output, size), frame->pts);
        }
    }
    tjDestroy(encoder);
    av_frame_free(&frame);
    av_packet_free(&packet);
    avcodec_free_context(&decoder);
}

const CmTemporaryFolder folder(std::filesystem::current_path());
const std::string file = folder / "a.mkv", everything = DescribeSpan(0, 3'600'000) + DescribeTrack(VideoSource);

// Removes the previous file first, so that each round creates a new one. The toolkit is created
// and destroyed in here, and both are part of the measured time.
void ExportMatroska(const std::string& settings) {
    std::filesystem::remove(file);
    CmMKVExportToolkit toolkit(DescribeExport("mkv", "<file>" + file + "</file>" + everything + settings));
    Require(RunExport(toolkit) == StatusSuccess);
}

enum class SmTables { One, Two };

// In one table, sound ends each record of video, so every packet has its own.
void MeasureCopying(const char* name, const CmClip& video, AVCodecID codec, const CmClip& audio,
                    SmTables tables = SmTables::Two) {
    constexpr std::size_t adtsHeaderSize = 7;
    audioRecords = MakeRecords(audio, tables == SmTables::Two ? 47 : 1);
    if (tables == SmTables::One) {
        videoRecords = MakeRecords(video, 1);
        // Moves the records over without copying them. Sound with exactly the time of a picture
        // would stay behind, since merge replaces nothing.
        videoRecords.merge(audioRecords);
    }
    // With one table the track for sound names the video source, whose map now holds both.
    const std::string track = DescribeTrack(tables == SmTables::Two ? AudioSource : VideoSource, "audio");
    const auto peer = [&] {
        std::filesystem::remove(file);
        // For H.264 the first key frame serves as the headers, from which the muxer takes the
        // parameter sets. Motion JPEG has none.
        CmLibavMuxer muxer(file, codec, codec == AV_CODEC_ID_H264 ? video[0].GetPayload() : CmByteSpan(),
                           !audio.empty());
        auto sound = audio.begin();
        for (const SmClipPacket& picture : video) {
            // Writes the sound that is earlier than the picture first. Pictures at 0 and 40 and
            // sound at 5, 26 and 47 give the order 0, 5, 26, 40. Sound after the last picture is
            // left out.
            for (; sound != audio.end() && sound->time < picture.time; ++sound)
                muxer.Write(1, sound->GetPayload().subspan(adtsHeaderSize), sound->time, true);
            muxer.Write(0, picture.GetPayload(), picture.time, picture.keyFrame);
        }
    };
    NmMeasure::Compare(
        name, static_cast<double>(video.size()), [&] { ExportMatroska(track); }, "libavformat", peer, Rounds);
}

// Covers the top left quarter of the recording with a solid mask.
void MaskVideo(const CmClip& clip, int groupLength) {
    CmPrivacyMaskGridDefinition grid(2, 2);
    grid.AddSolidMethod(1, /*removable=*/false, 0, 0, 0);
    grid.SetCell(0, 0, 1);
    CmPropertySet properties;
    properties.SetProperty(PropertyKeys::PrivacyMask, new CmPrivacyMaskProperty(1, grid));
    // The packets stay the same, but now each record carries the mask.
    videoRecords = MakeRecords(clip, groupLength, properties);
}

void MeasureTranscoding(const char* name, const CmClip& clip, const std::string& settings) {
    const auto peer = [&] {
        std::filesystem::remove(file);
        CmLibavMuxer muxer(file, AV_CODEC_ID_MJPEG, {}, false);
        // Each JPEG is a picture of its own, so all are key frames.
        TranscodeWithLibraries(clip, 1, 80,
                               [&](CmByteSpan jpeg, std::int64_t time) { muxer.Write(0, jpeg, time, true); });
    };
    NmMeasure::Compare(
        name, static_cast<double>(clip.size()), [&] { ExportMatroska(settings); }, "libavcodec and libjpeg-turbo", peer,
        Rounds);
}

void MeasureStillImages(const CmClip& clip) {
    const auto ours = [] {
        CmQVStillImageExportToolkit toolkit(DescribeExport(
            "qvsi", "<codec_name>JPEG</codec_name><directory>" + folder.GetPath() + "</directory>" + everything));
        Require(RunExport(toolkit) == StatusSuccess);
    };
    const auto peer = [&] {
        TranscodeWithLibraries(clip, 0, 75, [](CmByteSpan jpeg, std::int64_t time) {
            // The time serves as the file's name, so later rounds overwrite these files instead of
            // adding more.
            std::ofstream(folder / std::to_string(time))
                .write(reinterpret_cast<const char*>(jpeg.data()), std::ssize(jpeg));
        });
        // One syncfs covers the whole file system, and with it all the files, instead of an fsync
        // for each.
        Sync(folder.GetPath(), ::syncfs);
    };
    NmMeasure::Compare("H.264 to JPEG files", static_cast<double>(clip.size()), ours, "libavcodec and libjpeg-turbo",
                       peer, Rounds);
}

}  // namespace

// The export chain calls this for its sources. Descriptions with the marked element get the real
// processing stage, and all others a source in memory: sound if they name it, otherwise video. The
// object is released through DeleteInstance.
ImToolkit* CreateInstance(const char* description) {
    if (std::strstr(description, ">zkr<") != nullptr) return CreateProcessingSourceToolkit(description);
    return new CmMemorySource(std::strstr(description, "audio-in-memory") != nullptr ? audioRecords : videoRecords);
}

void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

int main() {
    av_log_set_level(AV_LOG_ERROR);
    const std::vector<std::string> rate = {"-b:v", "8M", "-maxrate", "8M", "-bufsize", "4M"};
    // The sound lasts as long as the video, 7500 pictures * 40 ms = 300000 ms. It begins 5 ms
    // later, so its first packet does not share the time of the first picture.
    const CmClip sound = MakeAudioClip({.codec = SmAudioCodec::MPEG4AAC,
                                        .sampleRate = 48000,
                                        .milliseconds = 300'000,
                                        .beginTime = ClipBeginTime + 5});
    const CmClip video = RecordVideo(SmVideoCodec::H264, 25, 7500, rate);
    MeasureCopying("H.264 and AAC to Matroska", video, AV_CODEC_ID_H264, sound);
    // Has to follow the measurement with two tables, because it replaces videoRecords with a
    // mixture of both. The next call of RecordVideo replaces that again.
    MeasureCopying("the same from one table", video, AV_CODEC_ID_H264, sound, SmTables::One);
    MeasureCopying("motion JPEG to Matroska", RecordVideo(SmVideoCodec::JPEG, 1, 1500, {"-q:v", "2"}),
                   AV_CODEC_ID_MJPEG, {});
    const std::string forced = "<force_transcoding/>";
    // The recording is made while the arguments are evaluated, so videoRecords is ready before the
    // measurement begins. One group of 150 pictures lasts 6 seconds.
    MeasureTranscoding("H.264 to motion JPEG, long groups", RecordVideo(SmVideoCodec::H264, 150, 150, rate), forced);
    const CmClip clip = RecordVideo(SmVideoCodec::H264, 25, 150, rate);
    MeasureTranscoding("H.264 to motion JPEG", clip, forced);
    MeasureStillImages(clip);
    // Has to come after the measurements without a mask, which use the same records.
    MaskVideo(clip, 25);
    // Nothing in the settings forces transcoding here, as the mask is to bring it about. The other
    // side draws no mask, so the ratio includes the cost of ours.
    MeasureTranscoding("masked H.264 to motion JPEG", clip, "");
}
