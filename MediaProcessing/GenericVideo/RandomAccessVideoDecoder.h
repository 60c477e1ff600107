// Returns the picture for any time of a recording, which it reads through an ImVideoDataAccess.
//
// A run of decoding starts at a key picture and continues as long as requests move forward within its group of pictures
// or into the next one, so a step forward feeds one packet. Any other request starts a new run. The last few pictures
// are cached.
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

namespace NmMediaProcessing {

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
    // picture that they decode but the first, and throw NmError::CmIntegrityError if it returns true.
    void SetInterruption(std::function<bool()> isInterrupted) { mIsInterrupted = std::move(isInterrupted); }

    void SetDataAccess(ImVideoDataAccess* dataAccess) override;
    // Forgets the data access without a reset, for owners that are about to destroy it.
    void DetachDataAccess() { mDataAccess = nullptr; }
    void SetConfiguration(const SmVideoDecoderConfiguration& configuration) override;
    const SmVideoDecoderConfiguration& GetConfiguration() const override {
        return CmGenericVideoDecoder::GetConfiguration();
    }
    void Reset() override;

private:
    // Keeps the pictures nearest to the direction in which requests travel.
    class CmSurfaceCache {
    public:
        std::shared_ptr<CmDxSurface> Request(const CmTimeStamp& time);
        void Insert(std::shared_ptr<CmDxSurface> surface);
        void Clear() { mSurfaces.clear(); }

    private:
        std::map<CmTimeStamp, std::shared_ptr<CmDxSurface>> mSurfaces;
        CmTimeStamp mPreviousRequest, mLastRequest;
    };
    bool FindsKeyFrames() const override { return true; }

    enum class SmPictures { All, Keys };
    enum class SmRunResult { Found, Overshot, EndOfData, Failed };
    // Pictures of one group that did not come out of the decoder. They are not tried again.
    struct SmUndecodable {
        bool Contains(const CmTimeStamp& time, const CmTimeStamp& keyTimeOfPicture) const {
            return keyTimeOfPicture == keyTime && begin <= time && time < end;
        }
        CmTimeStamp keyTime, begin, end;
    };

    std::optional<CmTimeStamp> FindTime(const CmTimeStamp& time, TimeMatch match, SmPictures pictures);
    SmPictureSearch DecodePicture(const CmTimeStamp& time, std::shared_ptr<CmDxSurface>& output);
    bool CanContinueTo(const CmTimeStamp& time, const CmTimeStamp& keyTime);
    // If the picture is not found, `end` is the time up to which no later picture of the group can be found either.
    SmRunResult RunTo(const CmTimeStamp& time, std::shared_ptr<CmDxSurface>& output, CmTimeStamp& end);
    void Restart();  // Keeps what is known about pictures that cannot be decoded.
    void ReadPacket();
    void Advance();
    void EndData();

    std::function<bool()> mIsInterrupted;
    ImVideoDataAccess* mDataAccess = nullptr;
    CmSurfaceCache mCache;
    std::optional<SmUndecodable> mUndecodable;

    bool mRunActive = false;
    CmTimeStamp mGopStartTime;  // The key picture of the group that the run has reached.
    CmTimeStamp mTargetTime;    // The picture that the run has reached.
    CmTimeStamp mReadTime;      // The next packet.
    CmGenericByteData mPacket{true};
    bool mPacketPending = false;  // The decoder wants mPacket again.
    bool mEndOfData = false;
};

}  // namespace NmMediaProcessing
