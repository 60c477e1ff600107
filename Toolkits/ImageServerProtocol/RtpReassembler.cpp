/*
 * Turns RTP datagrams into whole media frames and status texts. Feed parses a datagram, settles
 * which sender counts, and then either waits for a marker or lets Receive collect the fragment. A
 * fragment's slot is its distance from mFirstNumber, where the current frame begins. A marker
 * completes the frame if no slot is missing; otherwise Recover empties the buffers, updates the
 * quality and goes back to waiting for a marker.
 */
#include "Toolkits/ImageServerProtocol/RtpReassembler.h"

#include <algorithm>

#include "Primitives/BitStream/ByteReader.h"

namespace NmImageServer {
namespace {

// RFC 3550, section 5.1.
constexpr std::size_t FixedHeaderSize = 12, ContributorSize = 4;
constexpr std::uint8_t ContributorCountMask = 0x0F, MarkerBit = 0x80, PayloadTypeMask = 0x7F;
// How far a sequence number may be ahead of or behind the newest one. RFC 3550, appendix A.1.
constexpr int MaxDropout = 3000, MaxMisorder = 100;
constexpr auto SourceTimeout = NmTimeStamp::CmTimeSpan::FromSeconds(10);

// The difference is taken modulo 65536 and read as signed, which gives the shorter way around the
// wrap: from 65535 to 1 it is 2, from 1 to 65535 it is -2.
int GetDistance(std::uint32_t from, std::uint16_t to) { return static_cast<std::int16_t>(to - from); }

}  // namespace

struct CmRtpReassembler::SmPacket {
    bool hasMarker;
    SmRtpPayloadType type;
    std::uint16_t number;
    std::uint32_t source;
    std::span<const std::uint8_t> payload;
};

std::optional<CmRtpReassembler::SmPacket> CmRtpReassembler::ReadPacket(std::span<const std::uint8_t> datagram) {
    NmBitStream::CmBigEndianReader reader(datagram);
    std::uint8_t flags = 0, markerAndType = 0;
    std::uint16_t number = 0;
    std::uint32_t timeStamp = 0, source = 0;
    if (datagram.size() <= FixedHeaderSize || !reader.Read(flags, markerAndType, number, timeStamp, source) ||
        !reader.Skip((flags & ContributorCountMask) * ContributorSize))
        return std::nullopt;
    return SmPacket{(markerAndType & MarkerBit) != 0, static_cast<SmRtpPayloadType>(markerAndType & PayloadTypeMask),
                    number, source, reader.GetRest()};
}

CmRtpReassembler::SmResult CmRtpReassembler::Feed(std::span<const std::uint8_t> datagram) {
    const std::optional<SmPacket> packet = ReadPacket(datagram);
    if (!packet) return {};
    if (mTakesAnySource) ChooseSource(packet->source);
    if (mState == SmState::Receiving)
        return packet->source == *mSource ? Receive(*packet) : SmResult{.notice = NothingUsableNotice};
    if (packet->source == *mSource && packet->hasMarker) StartAfter(packet->number);
    return {};
}

void CmRtpReassembler::ChooseSource(std::uint32_t source) {
    if (source == mSource) return mSourceTimeout.reset();
    // Further foreign datagrams do not extend a running timeout, but one from the current source
    // clears it. Once it has run out, the next foreign datagram decides the new source, whoever
    // sent it.
    if (mSource && !mSourceTimeout) mSourceTimeout = NmThread::CmDeadline::After(SourceTimeout);
    if (mSource && !mSourceTimeout->IsOver()) return;
    ReleaseFragments();
    mSource = source;
    mSourceTimeout.reset();
    mMediaType.reset();
    // Starting, unlike Recovering, makes StartAfter skip its check for late markers, which would
    // compare the new sender's numbers with those of the old one.
    mState = SmState::Starting;
}

void CmRtpReassembler::StartAfter(std::uint16_t markerNumber) {
    // Starting after a late marker could deliver a frame again, or after its successor.
    const int distance = GetDistance(mFirstNumber - 1, markerNumber);
    // mFirstNumber - 1 is the last marker that was accepted. If that was 4, the late markers 2 and
    // 3 are passed over, while 4 or 5 starts the stream again. A marker more than 100 behind is
    // taken as a new beginning.
    if (mState == SmState::Recovering && distance < 0 && distance >= -MaxMisorder) return;
    mNewestNumber = markerNumber;
    mFirstNumber = mNewestNumber + 1;
    mState = SmState::Receiving;
}

CmRtpReassembler::SmResult CmRtpReassembler::Receive(const SmPacket& packet) {
    const int distance = GetDistance(mNewestNumber, packet.number);
    if (distance >= MaxDropout || distance < -MaxMisorder) return Recover();
    // Extends the number to 32 bits. After 65535, number 0 has distance 1 and becomes 65536, so
    // the slot indexes run on across the wrap.
    const std::uint32_t number = mNewestNumber + static_cast<std::uint32_t>(distance);
    if (distance > 0) mNewestNumber = number;

    if (packet.type == SmRtpPayloadType::Media || packet.type == SmRtpPayloadType::MaskedMedia) {
        if (!AcceptsMediaType(packet.type)) return {.notice = NothingUsableNotice};
    } else if (packet.type != SmRtpPayloadType::LiveStatus) {
        return Recover();
    }
    const auto index = static_cast<std::int32_t>(number - mFirstNumber);
    if (!InsertFragment(index, packet)) return Recover();
    if (!packet.hasMarker) return {};

    // A fragment after the marker belongs to the next frame, and so does one of another type before it.
    const auto belongsToFrame = [&](const SmSlot& slot) { return slot.isUsed && slot.type == packet.type; };
    // The marker has to be in the last slot. If 2 and 4 are here when marker 3 arrives, there are
    // three slots but its index is 1, so the frame is given up although its own fragments are
    // complete.
    if (static_cast<std::size_t>(index) + 1 != mSlots.size() ||
        !std::all_of(mSlots.begin(), mSlots.end(), belongsToFrame))
        return Recover();
    SmResult result = CompleteFrame(packet.type);
    ReleaseFragments();
    mFirstNumber = number + 1;
    ++mFramesSinceRecovery;
    return result;
}

bool CmRtpReassembler::AcceptsMediaType(SmRtpPayloadType type) {
    if (!mMediaType) mMediaType = type;
    // The first type seen stays until the source changes, even through Recover. It must also fit
    // the mask: without one, a stream that begins with masked media yields no media frames, even
    // if plain media follows.
    return type == *mMediaType && type == (mMask.IsEmpty() ? SmRtpPayloadType::Media : SmRtpPayloadType::MaskedMedia);
}

bool CmRtpReassembler::InsertFragment(std::int32_t index, const SmPacket& packet) {
    const auto position = static_cast<std::size_t>(index);
    // A negative index belongs to a frame before this one. The limits are tested before anything
    // grows, which bounds the memory for a frame without a marker.
    if (index < 0 || position >= MaxFragmentCount || mPayloads.size() + packet.payload.size() > MaxFrameSize)
        return false;
    if (position >= mSlots.size()) mSlots.resize(position + 1);
    if (mSlots[position].isUsed) return false;
    mSlots[position] = {true, packet.type, static_cast<std::uint32_t>(mPayloads.size()),
                        static_cast<std::uint32_t>(packet.payload.size())};
    mPayloads.insert(mPayloads.end(), packet.payload.begin(), packet.payload.end());
    return true;
}

CmRtpReassembler::SmResult CmRtpReassembler::CompleteFrame(SmRtpPayloadType type) {
    if (type == SmRtpPayloadType::LiveStatus) {
        auto status = std::make_unique<CmLiveStatusInfoResponse>(UnrequestedId);
        status->statusXml.resize(mPayloads.size());
        CopyFragments(status->statusXml.data());
        return {.liveStatus = std::move(status)};
    }
    auto frame = std::make_unique<CmMediaResponse>(UnrequestedId);
    const std::int64_t now = NmTimeStamp::CmTimeStamp(NmTimeStamp::SmStampKind::Now).GetAsMilliseconds();
    // Keeps the times strictly increasing: two frames in millisecond 1000 get 1000 and 1001, and
    // if the clock then goes back to 900, the next gets 1002.
    frame->currentTime = mLastDeliveryTime = std::max(now, mLastDeliveryTime + 1);
    frame->privacyMask = mMask;
    if (!mPayloads.empty()) {
        frame->packets.push_back(NmToolkit::CmMediaDataByteBufferFactory::CreateMediaDataByteBuffer(mPayloads.size()));
        CopyFragments(frame->packets.back()->GetData());
    }
    return {.frame = std::move(frame)};
}

void CmRtpReassembler::CopyFragments(void* destination) const {
    auto* next = static_cast<std::uint8_t*>(destination);
    for (const SmSlot& slot : mSlots) next = std::copy_n(mPayloads.begin() + slot.offset, slot.size, next);
}

void CmRtpReassembler::ReleaseFragments() {
    mSlots.clear();
    mPayloads.clear();
}

CmRtpReassembler::SmResult CmRtpReassembler::Recover() {
    ReleaseFragments();
    const auto lostPercent = static_cast<std::uint32_t>(100 / (mFramesSinceRecovery + 1));
    // The newest disturbance weighs a quarter. Before any frame it counts as 100 percent lost, and
    // 100 falls to 75; after three frames it counts as 25 percent, and 100 becomes 375 / 4 = 93.
    // mFirstNumber is kept, because StartAfter needs it to recognize late markers.
    mQuality = (3 * mQuality + 100 - lostPercent) / 4;
    mFramesSinceRecovery = 0;
    mState = SmState::Recovering;
    return {.notice = SmMulticastNotice{mQuality, 100 - mQuality}};
}

SmMulticastNotice CmRtpReassembler::GetSilenceNotice() const {
    if (mState != SmState::Receiving) return NoFrameBoundaryNotice;
    return mFramesSinceRecovery == 0 ? NothingUsableNotice : StreamPausedNotice;
}

}  // namespace NmImageServer
