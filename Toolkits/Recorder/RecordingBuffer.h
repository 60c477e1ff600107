// Decides what a recorder writes: items go in, and entries come out. It has no thread and no clock; all times are those
// of the items, in milliseconds.
//
// An entry is an event, one audio packet, or a run of pictures of one group. A group of pictures is one entry unless
// audio, an event, FlushGroup or the limits of an entry cut it into parts. An entry is due if it begins no later than
// the post-buffer after the last motion. Entries wait in their order of arrival until they are due or are older than
// the pre-buffer. These always hold:
//
// - An entry that was due when its last item arrived is written, together with the entries that still wait before it.
// - The waiting parts of a group are dropped together, so no picture is written without its key frame.
// - A dropped entry ends the recording sequence. The next sequence never begins in the middle of a group.
// - A picture that the source delivers again is recorded once.
// - The times of pictures rise within a group, and so do those of audio packets.
//
// Not thread-safe. Failures: those of the items and of the writer.
#pragma once

#include <Ostrakit/Data.h>

#include <boost/container/small_vector.hpp>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "Toolkits/Recorder/GenericStreamCollector.h"
#include "Toolkits/Recorder/ItemTimes.h"
#include "Toolkits/Recorder/PictureHistory.h"

namespace NmToolkit {

enum class SmRecordingMode { Always, OnMotion };

struct SmRecordingRules {
    SmRecordingMode mode = SmRecordingMode::Always;
    std::int64_t preBuffer = 3000;
    std::int64_t postBuffer = 3000;
};

// What the buffer found out about an item.
struct SmItemReceipt {
    enum class SmKind { Video, Audio, Event, OutOfBand, Unusable };

    SmKind kind = SmKind::Unusable;
    bool isRejected = false;  // The item is unusable, or is a picture that belongs to no group.
    bool isRepeated = false;  // It has been recorded before.
    bool hasMotion = false;
    bool isMotionKnown = false;        // The item has the property Has_Motion.
    std::string problem;               // Why more than this item is lost, if its source or the host can change that.
    std::uint64_t packetLength = 0;    // For video and audio.
    std::uint16_t sequenceNumber = 0;  // For video.
};

class CmRecordingBuffer {
public:
    // Receives an event, or a vector of packets. It must clone what it wants to keep, which copies no payload.
    using CmWriter = std::function<void(const ImData&)>;

    // An entry holds no more than this, unless a single picture is larger.
    static constexpr std::size_t MaximumPictures = 1000;
    static constexpr std::uint64_t MaximumBytes = 2'500'000;
    static constexpr std::int64_t MaximumMilliseconds = 10'000;
    // A group that is still open waits for motion as a whole, even if it is longer than the pre-buffer, until all that
    // waits exceeds this.
    static constexpr std::uint64_t MaximumWaitingBytes = 256'000'000;

    explicit CmRecordingBuffer(const SmRecordingRules& rules) : mRules(rules) {}

    SmItemReceipt HandleData(std::unique_ptr<ImData> item);
    // Makes an entry of the pictures that wait for the next key frame. Their group may still continue afterwards.
    void FlushGroup();
    // Call this when the source may have lost pictures. The group continues only if the source repeats it.
    void Interrupt();
    // Drops old entries and writes those that are due. If the writer throws, its entry and the rest of that group are
    // lost, and the other entries stay.
    void WriteBufferedData(const CmWriter& write);
    bool HasEntries() const { return !mEntries.empty(); }

private:
    struct SmGroup {
        std::int64_t end = 0;
        // These are entry numbers, or 0 if there is no such part yet.
        std::uint64_t lastPart = 0;
        std::uint64_t lastDuePart = 0;
        bool isDropped = false;
        bool followsInterruption = false;  // Until its first part is written.
    };

    struct SmEntry {
        boost::container::small_vector<std::shared_ptr<ImData>, 1> items;
        std::shared_ptr<SmGroup> group;  // Null unless the entry is video.
        std::int64_t begin = 0;
        std::int64_t end = 0;
        std::uint64_t bytes = 0;
        bool isEvent = false;
        bool hasMotion = false;
        bool wasDue = false;  // When its last item arrived.
    };

    bool IsRepeatedSound(const NmMediaProcessing::SmStreamPacketHeader& sound);
    // Sets isRepeated or isRejected if the picture is not to be recorded.
    void JoinGroup(const ImData& picture, const NmMediaProcessing::SmStreamPacketHeader& header,
                   SmItemReceipt& receipt);
    bool FindGroup(const ImData& picture, std::string& problem);
    CmGenericStreamCollector::SmResult Collect(const ImData& picture);
    void Append(std::unique_ptr<ImData> item, const SmItemReceipt& receipt);
    void CloseGroup();
    bool HasRoomFor(const ImData& picture, std::uint64_t length) const;

    bool IsDue(const SmEntry& entry) const;
    bool HasExpired(const SmGroup& group) const;
    // These judge the front entry.
    bool MustKeepFront() const;
    bool IsFrontAbandoned() const;
    bool IsFrontOld() const;
    bool IsFrontAhead() const;

    SmEntry TakeFront();
    void Drop(const SmEntry& entry);
    void WriteFront(const CmWriter& write);
    void AdvanceSequence();
    std::unique_ptr<ImData> MakeVector(const SmEntry& entry) const;

    const SmRecordingRules mRules;
    CmGenericStreamCollector mCollector;
    std::shared_ptr<SmGroup> mOpenGroup;  // Null exactly when the collector waits for a key frame.
    SmEntry mCurrent;                     // The pictures that are no entry yet.
    CmPictureHistory mHistory;
    CmItemTimes mPictureTimes, mAudioTimes;
    std::optional<NmTimeStamp::CmTimeStamp> mLatestSound;  // As the source has stamped it.
    bool mIsInterrupted = false;

    // Entries are numbered from 1 in their order of arrival.
    std::deque<SmEntry> mEntries;
    std::uint64_t mWaitingBytes = 0;
    std::uint64_t mFrontNumber = 1;
    std::uint64_t mLastDueNumber = 0;
    std::uint64_t mLastDroppedPart = 0;  // The entries before it lie between the parts of a dropped group.

    std::optional<std::int64_t> mLastMotionTime;
    std::optional<std::int64_t> mLatestMediaTime;
    bool mIsLatestMediaVideo = false;
    std::int64_t mLatestTime = INT64_MIN;
    // The earlier time of the last two items. A single item that is stamped far ahead does not move it.
    std::int64_t mConfirmedTime = INT64_MIN;

    std::int64_t mSequenceNumber = 0;
    bool mIsSequenceOpen = false;
    std::shared_ptr<SmGroup> mLastWrittenGroup;
};

}  // namespace NmToolkit
