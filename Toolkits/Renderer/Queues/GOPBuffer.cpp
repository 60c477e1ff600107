/*
 * Keeps the coded packets since the last key frame, so that a picture can be decoded again later
 * for a snapshot. CmGOPBuffer::Add sorts packets into groups and returns a SmCodedPicture, which
 * shares ownership of its group and, where needed, of the one before. DecodeSnapshot replays these
 * packets through a decoder of its own, picks out the wanted picture and transforms it. Each group
 * has a lock, so it can grow while another thread decodes from it.
 */
#include "Toolkits/Renderer/Queues/GOPBuffer.h"

#include <algorithm>

#include "MediaProcessing/GenericByteData/GenericByteDataHelpers.h"
#include "MediaProcessing/GenericVideo/SequentialVideoDecoder.h"
#include "MediaProcessing/StreamAnalyzer/CodecTable.h"
#include "MediaProcessing/StreamAnalyzer/ParameterSets.h"
#include "MediaProcessing/VideoCodecH264/VideoParserH264.h"
#include "MediaProcessing/VideoCodecH265/VideoParserH265.h"
#include "Primitives/BitStream/StartCode.h"
#include "Toolkits/Framework/Data/VideoBlocks.h"
#include "Toolkits/Renderer/Queues/DxSurfaceTransformer.h"

namespace NmToolkit {
namespace {

using namespace NmBitStream;
using namespace NmMediaProcessing;
using NmThread::CmScopedCriticalSectionLock;

constexpr std::size_t MostPacketsInGroup = 10'000;
// Both limits are tested before a packet is added, so the last one may carry a group past 64 MiB.
constexpr std::uint64_t MostBytesInGroup = 64 << 20;

SmParameterSets ReadSetsOf(const CmRawVideoByteDataAccess& packet) {
    return ReadParameterSets(packet.codec, {packet.payload, packet.payloadLength});
}

// Returns whether no later picture refers to one from before the key frame. The leading pictures of an open group do,
// and if a camera refreshes its pictures part by part, all of them do until that is complete.
bool BeginsAnew(const CmRawVideoByteDataAccess& keyFrame) {
    // The answer false is the cautious one, since it only keeps the earlier group for longer. For
    // H.264 and H.265 the first slice decides, and units such as parameter sets are skipped. In
    // H.264 the header 0x67 gives type 7 and is passed over, then 0x65 gives 5, an IDR slice. In
    // H.265 the header 0x2A gives 21, which is no IDR picture.
    const std::uint32_t family = GetCodecFamily(keyFrame.codec);
    if (family == SmVideoCodec::MPEG4 || family == SmVideoCodec::MPEG2) return false;
    if (family != SmVideoCodec::H264 && family != SmVideoCodec::H265) return true;
    const std::span payload(keyFrame.payload, keyFrame.payloadLength);
    const auto findUnit = [&](std::uint64_t from) { return FindStartCode(payload, from, SmStartCode::Prefix); };
    for (std::uint64_t at = findUnit(0); at + StartCodeLength < payload.size(); at = findUnit(at + StartCodeLength)) {
        const std::uint8_t header = payload[at + StartCodeLength];
        if (const std::uint32_t type = header & 0x1F; family == SmVideoCodec::H264 && type <= SmH264UnitType::IdrSlice)
            return type == SmH264UnitType::IdrSlice;
        if (const std::uint32_t type = header >> 1 & 0x3F; family == SmVideoCodec::H265 && type < SmH265UnitType::VPS)
            return type == SmH265UnitType::IdrWithLeadingPictures || type == SmH265UnitType::IdrWithoutLeadingPictures;
    }
    return false;
}

// Chooses by the packet, because with B pictures a picture's time depends on the packets that follow. The time only
// decides among the pictures of a video block.
class CmPictureChooser : public ImSurfaceConsumer {
public:
    CmPictureChooser(CmSharedNotes packet, std::int64_t time) : mPacket(std::move(packet)), mTime(time) {}

    void OnSurface(const DxSurfacePtr& surface) override {
        if (surface->GetNotes() != mPacket) return;
        // The last picture of the packet wins unless one has the wanted time. With 40 wanted from
        // 0, 40 and 80, the picture at 0 is taken, 40 replaces it and 80 is refused.
        if (!mResult || !HasWantedTime(*mResult) || HasWantedTime(*surface)) mResult = surface;
    }
    const DxSurfacePtr& GetResult() const { return mResult; }

private:
    bool HasWantedTime(const CmDxSurface& surface) const { return surface.GetTimeStamp().GetAsMilliseconds() == mTime; }

    const CmSharedNotes mPacket;
    const std::int64_t mTime;
    DxSurfacePtr mResult;
};

}  // namespace

// Packets are only ever appended, so the returned index stays valid for the life of the group.
std::optional<std::size_t> CmGOP::Add(std::shared_ptr<const SmItemNotes> packet) {
    const CmScopedCriticalSectionLock lock(mLock);
    if (mPackets.size() >= MostPacketsInGroup || mBytes >= MostBytesInGroup) return std::nullopt;
    mBytes += packet->packet.GetDataSize();
    mPackets.push_back(std::move(packet));
    return mPackets.size() - 1;
}

CmSharedNotes CmGOP::GetPacket(std::size_t index) const {
    const CmScopedCriticalSectionLock lock(mLock);
    return mPackets[index];
}

void CmGOP::Decode(CmSequentialVideoDecoder& decoder, const std::function<bool()>& isEnough) const {
    std::vector<std::shared_ptr<const SmItemNotes>> packets;
    {
        const CmScopedCriticalSectionLock lock(mLock);
        // Copying the pointers keeps the lock short, so Add need not wait for the decoding.
        packets = mPackets;
    }
    for (std::size_t index = 0; index < packets.size() && !isEnough(); ++index) {
        CmGenericByteData packet(/*releaseOnDestruction=*/true);
        CopyPacket(packets[index]->packet, packet);
        // A decoder cannot start without parameter sets. If the key frame lacks them, the ones
        // that the group was given go into this copy, and the stored packet stays as it was.
        if (index == 0 && !mParameterSets.empty() &&
            ReadSetsOf(CmRawVideoByteDataAccess(packet, false, nullptr)).AreMissing())
            AddParameterSets(mParameterSets, packet);
        // The decoder's pictures carry these notes, and CmPictureChooser compares them to
        // recognise its packet.
        packet.SetNotes(packets[index]);
        decoder.Decode(packet);
    }
}

DxSurfacePtr SmCodedPicture::Decode(const CmGOP* earlier) const {
    CmPictureChooser chooser(group->GetPacket(index), time);
    // Several threads would not always know which pictures lack others.
    CmSequentialVideoDecoder decoder({.numberOfThreads = 1, .deferReset = true}, &chooser);
    // The wanted packet is not in the earlier group, so that one is decoded to its end to supply
    // references.
    if (earlier != nullptr) earlier->Decode(decoder, [] { return false; });
    group->Decode(decoder, [&] { return chooser.GetResult() != nullptr; });
    // A picture that only comes out now may refer to a missing one without being marked.
    if (earlier != nullptr || !before) decoder.Flush();
    return chooser.GetResult();
}

// The group is tried alone first, which is cheaper. The earlier one is added only if no picture
// came out or the picture is marked, and if that fails too, the marked picture is still used. The
// result is null for a picture without a group.
DxSurfacePtr SmCodedPicture::DecodeSnapshot(const SmImageRenderingParameters& parameters) const {
    DxSurfacePtr decoded = group ? Decode(nullptr) : nullptr;
    if (before && (!decoded || decoded->GetMarkerFlag()))
        if (DxSurfacePtr whole = Decode(before.get())) decoded = std::move(whole);
    if (!decoded) return nullptr;
    // A decoded picture whose own mask covers it completely keeps that mask, whatever `mask` says.
    const bool isHidden = decoded->GetMask() == GetMaskOfWholePicture();
    return CmDxSurfaceTransformer(parameters).Transform(decoded, std::nullopt, isHidden ? decoded->GetMask() : mask);
}

std::optional<SmCodedPicture> CmGOPBuffer::Add(std::shared_ptr<const SmItemNotes> packet,
                                               const CmGenericByteData& input) {
    const CmRawVideoByteDataAccess header(input, false, nullptr);
    if (header.IsKeyFrame()) {
        // Incomplete sets must not replace complete ones, because later groups rely on them. This
        // has to come before the new group is made, which receives the sets.
        if (SmParameterSets sets = ReadSetsOf(header); sets.areComplete && !sets.content.empty())
            mParameterSets = std::move(sets.content);
        mBefore = std::exchange(mGroup, std::make_shared<CmGOP>(mParameterSets));
        if (BeginsAnew(header)) mBefore.reset();
    }
    if (!mGroup) return std::nullopt;
    const std::optional<std::size_t> index = mGroup->Add(std::move(packet));
    // A full group gives an empty picture, and so do the packets after it until the next key
    // frame. No value at all means that no key frame has arrived yet.
    if (!index) return SmCodedPicture();
    return SmCodedPicture{.group = mGroup, .before = mBefore, .index = *index};
}

}  // namespace NmToolkit
