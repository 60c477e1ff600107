// Reassembles the frames and status packages of a multicast stream from its RTP datagrams
// (doc/image-server-protocol.md).
//
// A frame is delivered whole or not at all, and frames are delivered in order. After a gap, a duplicate or any other
// disturbance, the reassembler drops what it holds and starts again after the next marker. Datagrams of other senders
// do not affect the stream. Not thread-safe. Only memory exhaustion throws.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "Primitives/Thread/Deadline.h"
#include "Toolkits/ImageServerProtocol/Responses.h"

namespace NmImageServer {

// A report on the reception. After a disturbance the numbers are the quality in percent and 100 minus the quality.
struct SmMulticastNotice {
    std::uint32_t first, second;
    bool operator==(const SmMulticastNotice&) const = default;
};
constexpr SmMulticastNotice NoFrameBoundaryNotice{0, 65535};  // silence while waiting for a marker
constexpr SmMulticastNotice NothingUsableNotice{0, 255};      // a foreign datagram, or silence before any frame
constexpr SmMulticastNotice StreamPausedNotice{1, 255};       // silence after a frame

class CmRtpReassembler {
public:
    // At most one of the three is set.
    struct SmResult {
        std::unique_ptr<CmMediaResponse> frame = {};
        std::unique_ptr<CmLiveStatusInfoResponse> liveStatus = {};
        std::optional<SmMulticastNotice> notice = {};
    };

    // Without a source (SSRC), the first sender is accepted, and another one when that has been silent for 10 seconds:
    // a server that was restarted may have a new SSRC. Every frame carries the mask.
    CmRtpReassembler(std::optional<std::uint32_t> source, CmPrivacyMaskState mask)
        : mTakesAnySource(!source), mSource(source), mMask(std::move(mask)) {}

    SmResult Feed(std::span<const std::uint8_t> datagram);

    // Returns true once the first marker has arrived.
    bool HasStarted() const { return mState != SmState::Starting; }
    // Returns the notice for a time in which no datagram arrived.
    SmMulticastNotice GetSilenceNotice() const;

private:
    enum class SmState { Starting, Receiving, Recovering };
    struct SmPacket;
    struct SmSlot {
        bool isUsed = false;
        SmRtpPayloadType type = {};
        std::uint32_t offset = 0, size = 0;  // in mPayloads
    };

    void ChooseSource(std::uint32_t source);
    static std::optional<SmPacket> ReadPacket(std::span<const std::uint8_t> datagram);
    void StartAfter(std::uint16_t markerNumber);
    SmResult Receive(const SmPacket& packet);
    bool AcceptsMediaType(SmRtpPayloadType type);
    [[nodiscard]] bool InsertFragment(std::int32_t index, const SmPacket& packet);
    SmResult CompleteFrame(SmRtpPayloadType type);
    void CopyFragments(void* destination) const;
    void ReleaseFragments();
    SmResult Recover();

    const bool mTakesAnySource;
    std::optional<std::uint32_t> mSource;
    // Begins with the first datagram of another sender after the last one of the source.
    std::optional<NmThread::CmDeadline> mSourceTimeout;
    const CmPrivacyMaskState mMask;
    std::optional<SmRtpPayloadType> mMediaType;  // the first one seen
    SmState mState = SmState::Starting;

    // Sequence numbers, extended to 32 bits.
    std::uint32_t mNewestNumber = 0;
    std::uint32_t mFirstNumber = 0;  // of the frame that is being collected

    // Both keep their capacity from frame to frame.
    std::vector<SmSlot> mSlots;           // indexed by sequence number minus mFirstNumber
    std::vector<std::uint8_t> mPayloads;  // in order of arrival

    std::int64_t mLastDeliveryTime = 0;
    std::uint32_t mQuality = 100;
    std::uint64_t mFramesSinceRecovery = 0;
};

}  // namespace NmImageServer
