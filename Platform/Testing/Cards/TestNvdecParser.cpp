#include "Platform/Testing/Cards/TestNvdecParser.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

#include "Primitives/BitStream/HeaderBits.h"

namespace NmPlatform {
namespace {

using namespace NmPixels;

SmCodec ToEngineCodec(SmNvdecCodec codec) { return codec == SmNvdecCodec::HEVC ? SmCodec::H265 : SmCodec::H264; }

std::uint32_t Halve(std::uint32_t side) { return (side + 1) / 2; }

struct SmOwnedPlane {
    SmOwnedPlane(std::uint32_t width, std::uint32_t height)
        : bytes(std::size_t{width} * height), rows{bytes.data(), width, width, height} {}

    std::vector<std::uint8_t> bytes;
    SmTarget rows;
};

// Returns how many reference pictures the stream may use, or nothing if the bytes have no parameter set that tells.
std::optional<std::size_t> ReadReferenceCount(SmNvdecCodec codec, CmTestNvdecParser::Bytes bytes) {
    constexpr std::uint8_t startCode[] = {0, 0, 1}, h264SequenceSet = 0x67, h265VideoSet = 0x40;
    const std::uint8_t wanted = codec == SmNvdecCodec::HEVC ? h265VideoSet : h264SequenceSet;
    for (;;) {
        const auto found = std::search(bytes.begin(), bytes.end(), std::begin(startCode), std::end(startCode));
        if (bytes.end() - found <= std::ssize(startCode)) return std::nullopt;
        bytes = bytes.subspan(static_cast<std::size_t>(found - bytes.begin()) + std::size(startCode));
        if (bytes.front() == wanted) break;
    }
    NmBitStream::CmHeaderBits bits(bytes.subspan(1), NmBitStream::CmHeaderBits::SmEscapes::Remove);
    if (codec == SmNvdecCodec::HEVC) {  // H.265 7.3.2.1, with one sub-layer.
        bits.Skip(8 + 32 + 96 + 1);
        return bits.Unsigned();  // vps_max_dec_pic_buffering_minus1
    }
    constexpr std::uint32_t highProfile = 100;  // H.264 7.3.2.1.1, without scaling lists.
    const std::uint32_t profile = bits.Bits(8);
    bits.Skip(8 + 8);
    bits.Unsigned();  // seq_parameter_set_id
    if (profile == highProfile) {
        for (int value = 0; value < 3; ++value) bits.Unsigned();  // The chroma format and the bit depths.
        bits.Skip(2);
    }
    bits.Unsigned();                            // log2_max_frame_num_minus4
    if (bits.Unsigned() == 0) bits.Unsigned();  // log2_max_pic_order_cnt_lsb_minus4
    return bits.Unsigned();                     // max_num_ref_frames
}

void Subsample(const SmSource& source, const SmTarget& target) {
    if (source.width == target.width && source.height == target.height) return Copy(source, target);
    std::vector<std::uint8_t> scratch(
        ResizeScratch({source.width, source.height}, {target.width, target.height}, SmPixel::One, SmFilter::Area));
    Resize(source, target, SmPixel::One, SmFilter::Area, scratch.data());
}

}  // namespace

SmTarget SmTestFrame::GetRows() {
    return {bytes.empty() ? nullptr : bytes.data(), 2 * Halve(width), 2 * Halve(width), height + Halve(height)};
}

void SmTestFrame::Fill(const SmSourcePlanes& planes, SmChroma chroma) {
    constexpr std::uint8_t noColor = 128;
    bytes.assign(std::size_t{GetRows().width} * GetRows().height, noColor);
    const SmTarget rows = GetRows();
    Copy({planes.y.data, planes.y.step, width, height}, {rows.data, rows.step, width, height});
    if (chroma == SmChroma::Gray) return;
    const SmOwnedPlane cb(Halve(width), Halve(height)), cr(Halve(width), Halve(height));
    Subsample(planes.cb, cb.rows);
    Subsample(planes.cr, cr.rows);
    JoinPairs(cb.rows, cr.rows, {rows.Row(height), rows.step, Halve(width), Halve(height)});
}

CmTestNvdecParser::CmTestNvdecParser(SmNvdecCodec codec, std::uint32_t decodeSurfaces, ImNvdecListener& listener)
    : mCodec(codec), mDecodeSurfaces(decodeSurfaces), mListener(listener), mCutter(ToEngineCodec(codec)) {
    if (codec == SmNvdecCodec::JPEG) return;
    mEngine = CmVideoEngine::Open(ToEngineCodec(codec), {});
    mProbe = CmVideoEngine::Open(ToEngineCodec(codec), {.selection = SmPictureSelection::Key});
}

SmCudaStatus CmTestNvdecParser::Parse(Bytes bytes, std::int64_t timeStamp) {
    if (mEngine ? ParseVideo(bytes, timeStamp) : ParseJpeg(bytes, timeStamp)) return SmCudaStatus::Success;
    mHeld.erase(timeStamp);
    return SmCudaStatus::Unknown;
}

SmCudaStatus CmTestNvdecParser::EndStream() {
    const bool succeeded = !mEngine || RunEngine(nullptr);
    mHeld.clear();
    mReferences.clear();
    return succeeded ? SmCudaStatus::Success : SmCudaStatus::Unknown;
}

bool CmTestNvdecParser::ParseVideo(Bytes bytes, std::int64_t timeStamp) {
    const SmCodedPicture coded = mCutter.Cut(bytes);
    if (coded.size != bytes.size() ||
        (coded.format && (!coded.format->IsSupported() || coded.format->bitsPerSample != 8)))
        return false;
    if (coded.format && std::exchange(mCodedFormat, coded.format) != coded.format) {
        if (EndStream() != SmCudaStatus::Success) return false;
        mAnnounced.reset();
    }
    mReferenceCount = ReadReferenceCount(mCodec, bytes).value_or(mReferenceCount);
    SmUnit unit{bytes, {.tag = timeStamp}};
    SmUnit probed = unit;
    if (SmPicture first; !mAnnounced && mProbe->Decode(&probed, first) == SmDecoded::Picture) {
        const SmSource& luma = first.planes.y;
        if (!Announce({mCodec, first.chroma, luma.width, luma.height, std::int64_t{first.aspectWidth} * luma.width,
                       std::int64_t{first.aspectHeight} * luma.height}))
            return false;
    }
    if (mAnnounced && coded.hasPicture && !BeginPicture(timeStamp)) return false;
    return RunEngine(&unit);
}

bool CmTestNvdecParser::ParseJpeg(Bytes bytes, std::int64_t timeStamp) {
    constexpr std::int64_t aspectScale = 10000;
    const std::optional<SmJpegHeader> header = mJpeg.ReadHeader(bytes);
    if (!header || header->rgb) return false;
    const SmNvdecFormat format{mCodec,
                               header->chroma,
                               header->width,
                               header->height,
                               std::llround(header->pixelAspectRatio * aspectScale) * header->width,
                               aspectScale * header->height};
    if ((mAnnounced != format && !Announce(format)) || !BeginPicture(timeStamp)) return false;

    const SmSize size = CmJpegDecoder::GetPlaneSize(*header, SmJpegScale::Full);
    const std::uint32_t chromaWidth = header->chroma == SmChroma::Planar444 ? size.width : Halve(size.width);
    const std::uint32_t chromaHeight = header->chroma == SmChroma::Planar420 ? Halve(size.height) : size.height;
    const SmOwnedPlane y(size.width, size.height), cb(chromaWidth, chromaHeight), cr(chromaWidth, chromaHeight);
    const SmTargetPlanes planes =
        header->chroma == SmChroma::Gray ? SmTargetPlanes{y.rows, {}, {}} : SmTargetPlanes{y.rows, cb.rows, cr.rows};
    if (mJpeg.Decode(bytes, *header, SmJpegScale::Full, planes) == SmJpegDecoded::Failed) return false;
    SmPicture picture;
    picture.planes = planes;
    picture.chroma = header->chroma;
    picture.label.tag = timeStamp;
    return Display(picture);
}

bool CmTestNvdecParser::Announce(const SmNvdecFormat& format) {
    if (!mListener.OnSequence(format)) return false;
    mAnnounced = format;
    return true;
}

bool CmTestNvdecParser::BeginPicture(std::int64_t timeStamp) {
    std::uint32_t surface = 0;
    const auto isHeld = [&](const auto& held) { return held.second.surface == surface; };
    while (std::ranges::any_of(mHeld, isHeld) || std::ranges::count(mReferences, surface) != 0) ++surface;
    if (surface >= mDecodeSurfaces) return false;
    mReferences.push_back(surface);
    if (mReferences.size() > mReferenceCount) mReferences.pop_front();
    const auto frame = std::make_shared<SmTestFrame>(SmTestFrame{mAnnounced->width, mAnnounced->height});
    mHeld[timeStamp] = {surface, frame};
    return mListener.OnDecode({surface, frame});
}

bool CmTestNvdecParser::RunEngine(SmUnit* unit) {
    bool succeeded = true;
    // With a unit that has no bytes left, the engine only hands out the pictures that are waiting.
    for (SmUnit empty{{}, {.tag = -1}};; unit = unit != nullptr ? &empty : nullptr) {
        SmPicture picture;
        const SmDecoded result = mEngine->Decode(unit, picture);
        for (const SmLostUnit& lost : mEngine->GetLostUnits()) Lose(lost.tag, lost.loss);
        if (result == SmDecoded::NeedMore) return succeeded;
        if (result == SmDecoded::Picture) succeeded = Display(picture) && succeeded;
        if (result != SmDecoded::Picture && unit != nullptr) Lose(unit->label.tag, SmLoss::Plain);
    }
}

bool CmTestNvdecParser::Display(const SmPicture& picture) {
    const auto held = mHeld.extract(picture.label.tag);
    if (!held) return true;
    SmTestFrame& frame = *held.mapped().frame;
    if (picture.planes.y.width < frame.width || picture.planes.y.height < frame.height) return false;
    frame.Fill(picture.planes, picture.chroma);
    return mListener.OnDisplay(held.mapped().surface, picture.label.tag);
}

void CmTestNvdecParser::Lose(std::int64_t timeStamp, SmLoss loss) {
    mHeld.erase(timeStamp);
    mListener.OnLost(timeStamp, loss);
}

}  // namespace NmPlatform
