// Decides which packets of a video stream form groups of pictures (GOPs). It checks their order, their attributes and
// the limits, and keeps nothing of their content: no size is analyzed, no block is copied, and no pointer to a packet
// outlives the call. CmVideoStreamCollector builds on it to store the groups as blocks.
//
// A group opens with a key frame. It closes at the next key frame or block, at Flush, and whenever a frame is refused
// for a time warp, a lost key frame, changed attributes or a limit. After that, frames are refused until a key frame
// arrives.
//
// Not thread-safe. A refusal returns false or Refused and leaves its reason in GetLastError; the tracker stays usable.
#pragma once

#include <cstdint>
#include <string>

#include "MediaProcessing/StreamAnalyzer/StreamAnalyzer.h"
#include "MediaProcessing/StreamCollector/GOPLimiter.h"

namespace NmMediaProcessing {

enum class SmFrameHandling : std::uint32_t {
    Refused = 0,
    Dropped = 1,  // The frame is in order, but only key frames are wanted.
    Appended = 2
};

// Whether a block ends at its last picture or at the picture that would follow it.
enum class SmEndTime { Inclusive, Exclusive };

struct SmVideoCollectorOptions {
    bool endAtLastFrame = false;  // Groups end at their last frame, rather than at the next key frame.
    bool keyFramesOnly = false;
};

class CmVideoGOPTracker {
public:
    explicit CmVideoGOPTracker(const CmDynamicVideoGOPLimits& limits) : mLimiter(limits) {}
    virtual ~CmVideoGOPTracker() = default;

    void SetOptions(const SmVideoCollectorOptions& options) { mOptions = options; }
    // Sets the time of the next item, if that is a bare JPEG image. Otherwise such an image gets 1970-01-01.
    void SetLegacyTimeStamp(const NmTimeStamp::CmTimeStamp& time) { mLegacyTime = time; }

    // Takes a video packet, a multi packet that contains one, a video block or a bare JPEG image.
    bool HandleData(const CmGenericByteData& item);
    SmFrameHandling HandleFrame(const CmGenericVideoStreamDataPacket& packet);
    bool HandleBlock(const CmGenericVideoByteDataBlock& block);
    // Closes the open group at its last frame, or one millisecond after it, as the options say.
    void Flush();
    // Closes the open group, if there is one, and clears the last error.
    void CreateGOP(const NmTimeStamp::CmTimeStamp& end, SmEndTime kind);
    // Discards the open group and forgets the stream. The options are kept.
    virtual void Reset();

    // Returns null if the last item was accepted.
    const CmVideoStreamCollectorError* GetLastError() const { return mLimiter.GetLastError(); }
    void SetDataError(const std::string& message);

    std::uint64_t GetFrameCount() const { return mIsOpen ? mLimiter.GetFrameCount() : 0; }
    // These two flags stay set until ClearFlags or Reset.
    bool WasGroupClosed() const { return mWasGroupClosed; }
    bool WasBlockTaken() const { return mWasBlockTaken; }
    void ClearFlags() { mWasGroupClosed = mWasBlockTaken = false; }

protected:
    struct SmGroup {
        SmVideoStreamAttributes attributes;
        NmTimeStamp::CmTimeStamp begin;
        NmTimeStamp::CmTimeStamp end;
        SmEndTime endKind = SmEndTime::Inclusive;
    };

    // Returns false to refuse the key frame that is about to open a group.
    virtual bool AnalyzeGOPSize(const CmGenericVideoStreamDataPacket&) { return true; }
    virtual void OnFrameAppended(const CmGenericVideoStreamDataPacket&) {}
    virtual void OnGroupClosed(const SmGroup&) {}
    virtual void OnBlockTaken(const CmGenericVideoByteDataBlock&) {}
    virtual bool HandleJPEG(const CmGenericByteData& image, const NmTimeStamp::CmTimeStamp& time);

    bool RefuseUnusableData();

private:
    bool CheckSequence(const CmGenericVideoStreamDataPacket& packet, SmSequenceState state);
    void CloseBefore(const CmGenericVideoStreamDataPacket& packet);
    SmFrameHandling Append(const CmGenericVideoStreamDataPacket& packet, const SmVideoStreamAttributes& attributes);
    bool InternalHandleBlock(const CmGenericVideoByteDataBlock& header, std::uint64_t payloadLength);

    SmVideoCollectorOptions mOptions;
    NmTimeStamp::CmTimeStamp mLegacyTime;
    CmVideoGOPLimiter mLimiter;
    CmByteDataSequenceSpecificAnalyzer mSequenceAnalyzer;
    CmVideoStreamAttributesSpecificAnalyzer mAttributesAnalyzer;
    SmGroup mGroup;  // While the group is open, its end is the time of its last frame.
    bool mIsOpen = false;
    bool mWasGroupClosed = false;
    bool mWasBlockTaken = false;
};

}  // namespace NmMediaProcessing
