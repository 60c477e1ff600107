// Random access to a source's recording: decoded pictures with their masks, the times of pictures, and gaps.
//
// Times are milliseconds since 1970. Threads: only the source's thread. Failures: errors of the source and of the
// decoder pass through, and an interrupted GetFrame throws ImBreakError. The destructor does not call the source.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>

#include "MediaProcessing/GenericVideo/RandomAccessVideoDecoder.h"
#include "Toolkits/Framework/Playback/ImPlaybackCache.h"
#include "Toolkits/Framework/Playback/VideoReader.h"
#include "Toolkits/Renderer/Queues/GOPBuffer.h"

namespace NmToolkit {

struct SmRecordedFrame {
    explicit operator bool() const { return result == NmMediaProcessing::SmPictureSearch::Found; }

    NmMediaProcessing::SmPictureSearch result = NmMediaProcessing::SmPictureSearch::NoMatch;
    NmMediaProcessing::DxSurfacePtr surface = {};
    SmCodedPicture coded = {};  // Has the picture's time and mask.
};

class CmVideoDataProvider {
public:
    using TimeMatch = NmMediaProcessing::TimeMatch;

    struct SmRecordTimes {
        std::int64_t begin, end;
    };

    // The cache must outlive the provider.
    explicit CmVideoDataProvider(ImPlaybackCache& cache);
    ~CmVideoDataProvider();

    // For the moves between records, and the rate of prefetching.
    ImPlaybackCache& GetCache() const { return mCache; }
    const NmMediaProcessing::CmGenericVideoDecoder& GetDecoder() const { return *mDecoder; }

    void SetDecoderConfiguration(const NmMediaProcessing::SmVideoDecoderConfiguration& configuration);
    void RecreateDecoder();
    // Recreates the decoder if the codec has changed since the last call, so that the hardware is chosen again.
    void CheckCodecChange();
    // These forget what was read of a range of the recording, or of all of it.
    void Invalidate(std::int64_t time1, std::int64_t time2);
    void Reset();

    // A camera can be off for hours while its sound is recorded. The calls that search through that throw ImBreakError
    // when the function returns true.
    void SetInterruption(std::function<bool()> isInterrupted) { mReader.SetInterruption(std::move(isInterrupted)); }
    // Decoding may take seconds if the picture is far from its key frame. It ends when the function returns true.
    SmRecordedFrame GetFrame(std::int64_t time, TimeMatch match, const std::function<bool()>& isInterrupted);
    // Returns whether GetFrame has the picture at hand.
    bool IsDecoded(std::int64_t time) const { return mDecoder->IsKept(NmTimeStamp::CmTimeStamp(time)); }
    void ExpectToGoBack() { mDecoder->ExpectToGoBack(); }
    // Uses the time until the next picture of a backward playback is due. Returns false if there is nothing to do.
    bool DecodeAhead(const std::function<bool()>& isInterrupted);
    std::optional<std::int64_t> FindFrameTime(std::int64_t time, TimeMatch match);
    std::optional<std::int64_t> FindKeyFrameTime(std::int64_t time, TimeMatch match);
    // As the method of CmVideoReader.
    std::optional<std::int64_t> FindKeyFrameAfter(std::int64_t time, std::int64_t end) {
        return mReader.FindKeyFrameAfter(time, end);
    }
    // Returns when the picture with that time is due in a playback. This is its own time, except for the B pictures of
    // a camera that stamps pictures with the time at which they are shown (see GetShownTime in RisingTime.h).
    std::int64_t FindDueTime(std::int64_t time);
    // The next picture is decoded from its own key frame, and not by continuing through the groups before it.
    void RestartDecoder() { mDecoder->Reset(); }
    // The times of the first and last picture of the record that the cache's last move reached.
    std::optional<SmRecordTimes> GetCurrentTimes();
    // Returns whether the pictures around the time are much further apart than usual.
    bool HasGapAt(std::int64_t time);

private:
    // Pictures whose times are consecutive milliseconds.
    struct SmRun {
        std::int64_t first, last;
        std::optional<std::int64_t> previous;  // The time of the picture before them.
    };

    class CmDecoderInput;

    std::shared_ptr<const ImData> GetCurrentRecord();
    SmRun FindRun(std::int64_t time);

    ImPlaybackCache& mCache;
    CmVideoReader mReader;
    const std::unique_ptr<CmDecoderInput> mInput;
    std::unique_ptr<NmMediaProcessing::CmRandomAccessVideoDecoder> mDecoder;
    std::uint32_t mLastCodec = NmMediaProcessing::SmVideoCodec::None;
};

}  // namespace NmToolkit
