// Splits and joins a block of 50 H.264 pictures of 1080p at 4 Mbit/s. The times are for one block.
#include <cstring>
#include <memory>
#include <vector>

extern "C" {
#include <libavcodec/avcodec.h>
}

#include "MediaProcessing/StreamCollector/VideoBlockConverter.h"
#include "MediaProcessing/StreamCollector/VideoStreamCollector.h"
#include "Testing/Clips.h"
#include "Testing/Require.h"
#include "benchmarks/Compare.h"

using NmTesting::Require;
using namespace NmMediaProcessing;

namespace {

// Also the group length of the clip, so the block holds one group of pictures, and the count that
// both ways of splitting must find.
constexpr std::size_t Pictures = 50;

// `stream` must be followed by the padding that libavcodec requires.
void SplitWithLibavcodec(AVCodecContext* context, std::span<const std::uint8_t> stream) {
    AVCodecParserContext* const parser = av_parser_init(AV_CODEC_ID_H264);
    std::vector<std::vector<std::uint8_t>> packets;
    packets.reserve(Pictures);
    // The last call has no input and returns the last picture.
    for (bool isFlushed = false; !isFlushed;) {
        // Set before the call, so that an empty rest is still passed to the parser once. The
        // parser knows that a picture is complete only when the next one starts.
        isFlushed = stream.empty();
        std::uint8_t* picture;
        int size;
        // The return value is the number of bytes used, which may be above zero while size is 0
        // and no picture is ready yet.
        stream = stream.subspan(av_parser_parse2(parser, context, &picture, &size, stream.data(),
                                                 static_cast<int>(stream.size()), 0, 0, 0));
        // Copied, since picture points into memory of the parser or the input and holds only until
        // the next call.
        if (size > 0) packets.emplace_back(picture, picture + size);
    }
    av_parser_close(parser);
    Require(packets.size() == Pictures);
}

}  // namespace

int main() {
    const NmTesting::CmClip clip = NmTesting::MakeVideoClip(
        {.width = 1920, .height = 1080, .pictures = Pictures, .groupLength = Pictures, .arguments = {"-b:v", "4M"}});
    std::vector<CmVideoStreamConverter::Item> items;
    for (const auto& packet : clip) items.emplace_back(packet.bytes.data(), packet.bytes.size());
    const auto join = [&] { return CmVideoStreamConverter().Convert(items, {}, {.endAtLastFrame = true}); };
    const auto block = join();
    Require(block != nullptr);
    const std::uint64_t length = block->GetPayloadLength();

    // libavcodec may read past the end of its input, so zero bytes follow the payload. They are
    // not counted in length, so the parser does not take them for data.
    std::vector<std::uint8_t> padded(block->GetPayload(), block->GetPayload() + length);
    padded.resize(length + AV_INPUT_BUFFER_PADDING_SIZE);
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_decoder(AV_CODEC_ID_H264));
    CmVideoBlockConverter converter;
    const auto split = [&] {
        CmVideoBlockConverter::Packets packets;
        Require(converter.Convert(block->GetData(), block->GetLength(), nullptr, packets) &&
                packets.size() == Pictures);
    };
    NmMeasure::Compare("split a block", 1, split, "libavcodec's parser and a copy", [&] {
        SplitWithLibavcodec(context, {padded.data(), length});
    });
    avcodec_free_context(&context);

    // A lower bound for joining: one allocation and one memcpy per picture.
    // make_unique_for_overwrite leaves the memory unset, so that it is not written twice. The
    // payloads together must fit into length.
    const auto copy = [&] {
        const auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(length);
        std::uint8_t* target = bytes.get();
        for (const auto& packet : clip) {
            std::memcpy(target, packet.GetPayload().data(), packet.GetPayload().size());
            target += packet.GetPayload().size();
        }
        NmMeasure::Keep(bytes.get());
    };
    NmMeasure::Compare(
        "join a block", 1, [&] { NmMeasure::Keep(join().get()); }, "a copy", copy);
}
