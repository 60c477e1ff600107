// Returns the picture for any time of a recording, which it reads through an ImVideoDataAccess.
//
// A run of decoding starts at a key picture and continues as long as requests move forward within its group of pictures
// or from its end into the next one, so a step forward feeds one packet. Any other request starts a new run. A run ends
// at a gap in the recording, because nothing from before it may show in a damaged picture after it.
// It also ends where the data access goes on in another recording of the same time.
//
// The last few pictures are kept. While requests go backwards, a run also keeps the pictures before the requested one,
// as many as fit into the decoder's share of the memory that all decoders have for that.
//
// Not thread-safe. Failures: see ImRandomAccessVideoDecoder; NmError::CmIntegrityError without a data access.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <utility>

#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "MediaProcessing/VideoCodecCommon/RandomAccessVideoDecoderInterface.h"
#include "MediaProcessing/VideoDecoderBase/PicturePlanes.h"

namespace NmMediaProcessing {

class CmImageDxSurface;

class CmRandomAccessVideoDecoder : public CmGenericVideoDecoder, public ImRandomAccessVideoDecoder {
public:
    using CmTimeStamp = NmTimeStamp::CmTimeStamp;

    [[nodiscard]] SmPictureSearch GetSurface(const CmTimeStamp& time, TimeMatch match,
                                             std::shared_ptr<CmDxSurface>& output) override;
    std::shared_ptr<CmDxSurface> GetSurface(const CmTimeStamp& time, TimeMatch match) override;
    void GetImage(const CmTimeStamp& time, TimeMatch match, CmImage& output) override;
    CmImage GetImage(const CmTimeStamp& time, TimeMatch match) override;

    std::uint32_t GetCodec() const override { return CmGenericVideoDecoder::GetCodec(); }
    SmDecoderImplementation GetUsedImplementation() const override {
        return CmGenericVideoDecoder::GetUsedImplementation();
    }

    // The wanted picture may be the last one of a long group. GetSurface and GetImage ask the function before each
    // picture that they decode but the first, and throw NmError::CmIntegrityError if it returns true. The run can be
    // continued by the next request.
    void SetInterruption(std::function<bool()> isInterrupted) { mIsInterrupted = std::move(isInterrupted); }
    bool IsKept(const CmTimeStamp& time) const { return mKept.contains(time); }
    // No later picture will be wanted, so none is fed to get the last ones out of the decoder.
    void SetEnd(const CmTimeStamp& time) { mEnd = time; }
    // Announces that the next requests will go backwards, so that the first one already keeps the pictures before it.
    void ExpectToGoBack();
    // If requests go backwards, decodes the pictures that they will reach next, until the function returns true.
    // Returns false if there is nothing to do.
    bool DecodeAhead(const std::function<bool()>& isInterrupted);

    void SetDataAccess(ImVideoDataAccess* dataAccess) override;
    // Forgets the data access without a reset, for owners that are about to destroy it.
    void DetachDataAccess() { mDataAccess = nullptr; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;
    const SmVideoDecoderConfiguration& GetConfiguration() const override {
        return CmGenericVideoDecoder::GetConfiguration();
    }
    void Reset() override;

private:
    // Exists while requests go backwards. All decoders that do share the memory equally.
    class CmShare {
    public:
        CmShare();
        ~CmShare();
        CmShare(const CmShare&) = delete;
        CmShare& operator=(const CmShare&) = delete;
        std::uint64_t GetBytes() const;
    };
    bool FindsKeyFrames() const override { return true; }

    enum class SmPictures { All, Keys };
    enum class SmRunResult { Found, Overshot, EndOfData, Failed, Interrupted };
    // Pictures of one group that did not come out of the decoder. They are not tried again.
    struct SmUndecodable {
        bool Contains(const CmTimeStamp& time, const CmTimeStamp& keyTimeOfPicture) const {
            return keyTimeOfPicture == keyTime && begin <= time && time < end;
        }
        CmTimeStamp keyTime, begin, end;
    };

    std::optional<CmTimeStamp> FindTime(const CmTimeStamp& time, TimeMatch match, SmPictures pictures);
    std::shared_ptr<CmDxSurface> FindKept(const CmTimeStamp& time);
    void Keep(std::shared_ptr<CmDxSurface> surface);
    static std::uint32_t GetDivisor(const CmDxSurface& surface);
    void Reduce(CmImageDxSurface& surface);
    // Returns how many pictures a run keeps.
    std::size_t GetRunCapacity() const;
    SmPictureSearch DecodePicture(const CmTimeStamp& time, std::shared_ptr<CmDxSurface>& output);
    // Continues the run to a picture if possible. Otherwise begins a new one at `start`, and returns false.
    bool BeginRun(const CmTimeStamp& time, const CmTimeStamp& keyTime, const CmTimeStamp& start);
    // Lets the pictures before the wanted one come out too, as many as the run can keep.
    void ExtendSeekTarget();
    bool CanContinueTo(const CmTimeStamp& time, const CmTimeStamp& keyTime);
    // Returns the key picture before that one, or nothing if there is a gap between the two groups.
    std::optional<CmTimeStamp> FindPreviousGroup(const CmTimeStamp& keyTime);
    // If the picture is not found, `end` is the time up to which no later picture of the group can be found either.
    // Most decoders complete a key picture that lacks data from the one before it. A run that would begin with such a
    // one begins at the nearest earlier group whose key picture is whole, if there is one.
    SmRunResult Run(const CmTimeStamp& time, const std::function<bool()>& isInterrupted,
                    std::shared_ptr<CmDxSurface>& output, CmTimeStamp& end);
    // The same from where the run is. It fails if the run should begin earlier.
    SmRunResult RunTo(const CmTimeStamp& time, const std::function<bool()>& isInterrupted,
                      std::shared_ptr<CmDxSurface>& output, CmTimeStamp& end);
    void RestartRun();
    void ReadPacket();
    void Advance();
    void EndData();

    std::function<bool()> mIsInterrupted;
    ImVideoDataAccess* mDataAccess = nullptr;
    CmTimeStamp mEnd{NmTimeStamp::SmStampKind::Maximum};
    std::map<CmTimeStamp, std::shared_ptr<CmDxSurface>> mKept;
    CmTimeStamp mLastRequest;
    std::optional<CmShare> mShare;
    std::uint64_t mPictureSize = 1 << 20;  // In bytes.
    CmPlaneScaler mScaler;
    // DecodeAhead decodes up to this picture, which comes before the earliest one that was kept when it began.
    std::optional<CmTimeStamp> mAheadTarget;
    CmTimeStamp mAheadOf;
    std::optional<SmUndecodable> mUndecodable;

    bool mIsMixed = false;  // The data access has mixed two recordings of the same time during the last request.
    bool mRunActive = false;
    CmTimeStamp mRunStart;          // The key picture with which it began.
    CmTimeStamp mWantedStart;       // That with which it would begin if that were whole.
    bool mMayBeginEarlier = false;  // Until its first picture has come out whole.
    CmTimeStamp mRunKey;            // The key picture that the next packet depends on.
    CmTimeStamp mReadTime;          // The next packet.
    CmTimeStamp mFedTime;           // The last packet that was fed.
    CmTimeStamp mOutputTime;        // The last picture that came out.
    CmTimeStamp mLastBefore;        // The last one that came out before the wanted one.
    CmTimeStamp mSeekTarget;        // Earlier pictures do not come out.
    int mReadAhead = 0;             // How many packets after the wanted picture were fed.
    CmGenericByteData mPacket{true};
    bool mPacketPending = false;  // The decoder wants mPacket again.
    bool mEndOfData = false;
    bool mIsFlushed = false;  // The decoder was told about the end.
};

}  // namespace NmMediaProcessing
