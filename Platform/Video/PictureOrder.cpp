#include "Platform/Video/PictureOrder.h"

#include <algorithm>
#include <limits>
#include <new>
#include <vector>

#include "Platform/Video/PictureCutter.h"
#include "Primitives/BitStream/StartCode.h"

extern "C" {
#include <libavcodec/avcodec.h>
}

namespace NmPlatform {
namespace {

using Bytes = std::span<const std::uint8_t>;
using NmBitStream::FindStartCode, NmBitStream::SmStartCode, NmBitStream::StartCodeLength;

// H.264 and H.265 number their pictures in display order (the picture order count).
class CmCountReader final : public CmPictureOrder {
public:
    explicit CmCountReader(SmCodec codec)
        : mCutter(codec),
          mParser(av_parser_init(codec == SmCodec::H265 ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264)),
          mContext(avcodec_alloc_context3(nullptr)) {
        if (!mParser || !mContext) throw std::bad_alloc();
        mParser->flags |= PARSER_FLAG_COMPLETE_FRAMES;
        mContext->codec_id = codec == SmCodec::H265 ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264;
        mContext->log_level_offset = 2 * AV_LOG_TRACE;  // Silences this parser alone.
    }

    std::optional<std::int64_t> Read(Bytes picture) override {
        // The header of the first slice is enough. Parameter sets and SEI messages precede it.
        constexpr std::size_t longestHeaders = 1 << 16;
        constexpr int unknown = std::numeric_limits<int>::min();
        picture = picture.first(std::min(picture.size(), longestHeaders));
        // libavcodec reports some invalid headers on standard error, whatever the log level is.
        if (mCutter.Cut(picture).damaged) return std::nullopt;
        mHeaders.assign(picture.begin(), picture.end());
        mHeaders.resize(picture.size() + AV_INPUT_BUFFER_PADDING_SIZE);
        mParser->output_picture_number = unknown;
        std::uint8_t* frame = nullptr;
        int frameSize = 0;
        av_parser_parse2(mParser.get(), mContext.get(), &frame, &frameSize, mHeaders.data(),
                         static_cast<int>(picture.size()), AV_NOPTS_VALUE, AV_NOPTS_VALUE, 0);
        if (mParser->output_picture_number == unknown) return std::nullopt;

        const std::int64_t count = mParser->output_picture_number;
        if (count + mOffset <= mHighest && !MayPrecedeOthers(mHighest - count - mOffset))
            mOffset = mHighest + 1 - count;
        mHighest = std::max(mHighest, count + mOffset);
        return count + mOffset;
    }

private:
    struct SmFree {
        void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
        void operator()(AVCodecContext* context) const { avcodec_free_context(&context); }
    };

    // Returns whether the picture may be shown before earlier ones, and that many counts before the last of them.
    // Otherwise its lower count means that the stream has restarted its count, which H.264 can do at any picture but a
    // B picture.
    bool MayPrecedeOthers(std::int64_t distance) const {
        constexpr std::int64_t mostHeldPictures = 16, countsPerPicture = 2;
        if (mParser->key_frame == 1) return false;
        return mContext->codec_id == AV_CODEC_ID_HEVC || mParser->pict_type == AV_PICTURE_TYPE_B ||
               distance <= mostHeldPictures * countsPerPicture;
    }

    CmPictureCutter mCutter;
    const std::unique_ptr<AVCodecParserContext, SmFree> mParser;
    const std::unique_ptr<AVCodecContext, SmFree> mContext;
    std::vector<std::uint8_t> mHeaders;
    std::int64_t mOffset = 0;  // What is added to the stream's count.
    std::int64_t mHighest = -1;
};

// In MPEG-2 and MPEG-4, each B picture is shown before the last picture of another type.
class CmTypeReader final : public CmPictureOrder {
public:
    explicit CmTypeReader(SmReorderingCodec codec) : mIsMPEG2(codec == SmReorderingCodec::MPEG2) {}

    std::optional<std::int64_t> Read(Bytes picture) override {
        const std::uint8_t pictureCode = mIsMPEG2 ? 0x00 : 0xB6;
        for (std::size_t at = FindStartCode(picture, 0, SmStartCode::Prefix); at + StartCodeLength + 2 < picture.size();
             at = FindStartCode(picture, at + StartCodeLength, SmStartCode::Prefix)) {
            if (picture[at + StartCodeLength] != pictureCode) continue;
            const Bytes header = picture.subspan(at + StartCodeLength + 1);
            // picture_coding_type follows a temporal_reference of ten bits (ISO/IEC 13818-2, 6.2.3). vop_coding_type
            // comes first (ISO/IEC 14496-2, 6.2.5).
            const bool isB = mIsMPEG2 ? (header[1] >> 3 & 7) == 3 : header[0] >> 6 == 2;
            return isB ? mLast - 1 : mLast += 2;
        }
        return std::nullopt;
    }

private:
    const bool mIsMPEG2;
    std::int64_t mLast = 0;  // The number of the last picture that is not a B picture.
};

}  // namespace

std::unique_ptr<CmPictureOrder> CmPictureOrder::Create(SmReorderingCodec codec) {
    if (codec == SmReorderingCodec::H264) return std::make_unique<CmCountReader>(SmCodec::H264);
    if (codec == SmReorderingCodec::H265) return std::make_unique<CmCountReader>(SmCodec::H265);
    return std::make_unique<CmTypeReader>(codec);
}

}  // namespace NmPlatform
