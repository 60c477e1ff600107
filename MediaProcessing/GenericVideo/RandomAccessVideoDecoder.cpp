#include "MediaProcessing/GenericVideo/RandomAccessVideoDecoder.h"

#include <utility>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/Error/MediaProcessingError.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

DxSurfacePtr CmRandomAccessVideoDecoder::CmSurfaceCache::Request(const CmTimeStamp& time) {
    mPreviousRequest = std::exchange(mLastRequest, time);
    const auto found = mSurfaces.find(time);
    return found != mSurfaces.end() ? found->second : nullptr;
}

void CmRandomAccessVideoDecoder::CmSurfaceCache::Insert(DxSurfacePtr surface) {
    // A playback is up to three pictures ahead of the one on the screen, where a pause will continue.
    constexpr std::size_t keptBesideTheNewOne = 3;
    while (mSurfaces.size() > keptBesideTheNewOne) {
        const auto earliest = mSurfaces.begin(), latest = std::prev(mSurfaces.end());
        const bool backward =
            mLastRequest <= earliest->first || (mLastRequest < latest->first && mLastRequest < mPreviousRequest);
        mSurfaces.erase(backward ? latest : earliest);
    }
    const CmTimeStamp time = surface->GetTimeStamp();
    mSurfaces[time] = std::move(surface);
}

SmPictureSearch CmRandomAccessVideoDecoder::GetSurface(const CmTimeStamp& time, TimeMatch match, DxSurfacePtr& output) {
    if (mDataAccess == nullptr)
        NM_THROW(NmError::CmIntegrityError, "No video data store specified",
                 NmError::CmIntegrityErrorCode::InvalidState);
    const bool onlyKeys = GetConfiguration().frameSelection == SmFrameSelection::KeyPictures;
    const std::optional<CmTimeStamp> pictureTime = FindTime(time, match, onlyKeys ? SmPictures::Keys : SmPictures::All);
    if (!pictureTime) {
        mRunActive = false;
        return SmPictureSearch::NoMatch;
    }
    DxSurfacePtr surface = mCache.Request(*pictureTime);
    if (!surface) {
        const SmPictureSearch result = DecodePicture(*pictureTime, surface);
        if (result != SmPictureSearch::Found) return result;
    }
    SetPacketTime(surface->GetPacketTime());
    output = std::move(surface);
    return SmPictureSearch::Found;
}

DxSurfacePtr CmRandomAccessVideoDecoder::GetSurface(const CmTimeStamp& time, TimeMatch match) {
    DxSurfacePtr surface;
    const SmPictureSearch result = GetSurface(time, match, surface);
    if (result == SmPictureSearch::NoMatch)
        NM_THROW(CmVideoProcessingError, "No image found that matches the given criteria");
    if (result == SmPictureSearch::DecodingFailed) NM_THROW(CmVideoProcessingError, "Decoding failed");
    return surface;
}

void CmRandomAccessVideoDecoder::GetImage(const CmTimeStamp& time, TimeMatch match, CmImage& output) {
    output = GetImage(time, match);
}

CmImage CmRandomAccessVideoDecoder::GetImage(const CmTimeStamp& time, TimeMatch match) {
    CmImage image;
    GetSurface(time, match)->GetImage(image, true);
    return image;
}

void CmRandomAccessVideoDecoder::SetDataAccess(ImVideoDataAccess* dataAccess) {
    mDataAccess = dataAccess;
    Reset();
}

void CmRandomAccessVideoDecoder::SetConfiguration(const SmVideoDecoderConfiguration& configuration) {
    CmGenericVideoDecoder::SetConfiguration(configuration);
    Reset();
}

void CmRandomAccessVideoDecoder::Reset() {
    mUndecodable.reset();
    Restart();
}

void CmRandomAccessVideoDecoder::Restart() {
    mPacket.Clear();
    mRunActive = mPacketPending = mEndOfData = false;
    mGopStartTime = mTargetTime = mReadTime = CmTimeStamp();
    mCache.Clear();
    CmGenericVideoDecoder::Reset();
}

std::optional<CmTimeStamp> CmRandomAccessVideoDecoder::FindTime(const CmTimeStamp& time, TimeMatch match,
                                                                SmPictures pictures) {
    CmTimeStamp found;
    if (!mDataAccess->GetVideoDataTime(time, match, pictures == SmPictures::Keys, found)) return std::nullopt;
    return found;
}

SmPictureSearch CmRandomAccessVideoDecoder::DecodePicture(const CmTimeStamp& time, DxSurfacePtr& output) {
    const std::optional<CmTimeStamp> keyTime = FindTime(time, TimeMatch::AtOrBefore, SmPictures::Keys);
    if (!keyTime || (mUndecodable && mUndecodable->Contains(time, *keyTime))) return SmPictureSearch::DecodingFailed;
    const bool forward = time > mTargetTime;
    CmTimeStamp start = *keyTime;
    for (;;) {
        const bool continued = CanContinueTo(time, *keyTime);
        if (!continued) {
            Restart();
            mReadTime = start;
        }
        mGopStartTime = *keyTime;
        mTargetTime = time;
        SetSeekTarget(forward ? time : CmTimeStamp());
        // Cleared while RunTo works, so that the next call starts from scratch if it throws.
        mRunActive = false;
        CmTimeStamp end;
        const SmRunResult result = RunTo(time, output, end);
        if (result == SmRunResult::Found) {
            mRunActive = true;
            return SmPictureSearch::Found;
        }
        // Continuing from the last request can fail because the previous group is damaged, or because the data ended
        // there and has grown since. The next attempt begins at the key picture.
        if (continued) continue;
        if (result == SmRunResult::Overshot && start == *keyTime) {
            // The first pictures of an open group refer to the previous group, so the next attempt begins there.
            start = FindTime(*keyTime, TimeMatch::Before, SmPictures::Keys).value_or(start);
            if (start != *keyTime) continue;
            // If the recording begins here, those pictures never exist, and the key picture is the first one.
            if (output->IsKeyFrame()) {
                mRunActive = true;
                mTargetTime = output->GetTimeStamp();
                return SmPictureSearch::Found;
            }
        }
        mUndecodable = {*keyTime, time, end};
        return SmPictureSearch::DecodingFailed;
    }
}

bool CmRandomAccessVideoDecoder::CanContinueTo(const CmTimeStamp& time, const CmTimeStamp& keyTime) {
    if (!mRunActive || time <= mTargetTime) return false;
    return keyTime == mGopStartTime ||
           (keyTime > mGopStartTime && FindTime(keyTime, TimeMatch::Before, SmPictures::Keys) == mGopStartTime);
}

CmRandomAccessVideoDecoder::SmRunResult CmRandomAccessVideoDecoder::RunTo(const CmTimeStamp& time, DxSurfacePtr& output,
                                                                          CmTimeStamp& end) {
    // More than any decoder holds back. Without a limit, a damaged picture would cost a pass through all later data.
    constexpr int mostReadAhead = 64;
    bool isFirst = true;
    for (int readAhead = 0;;) {
        if (!std::exchange(isFirst, false) && mIsInterrupted && mIsInterrupted())
            NM_THROW(NmError::CmIntegrityError, "Decoding was interrupted",
                     NmError::CmIntegrityErrorCode::InvalidState);
        if (!mPacketPending) ReadPacket();
        DxSurfacePtr surface;
        bool taken;
        if (!DecodeSurface(mPacket, surface, mPacketPending, taken)) {
            if (mReadTime > time && !mEndOfData) {
                // The decoder may still hold the picture, which must not be lost for damage behind it.
                mPacketPending = false;
                EndData();
                continue;
            }
            end = CmTimeStamp(NmTimeStamp::SmStampKind::Maximum);  // Every run through this group ends here.
            return SmRunResult::Failed;
        }
        if (!taken && mEndOfData) {
            end = mReadTime + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
            return SmRunResult::EndOfData;
        }
        if (!mPacketPending) Advance();
        if (!mPacketPending && mReadTime > time && ++readAhead > mostReadAhead) EndData();
        if (!taken) continue;
        mCache.Insert(surface);
        if (surface->GetTimeStamp() > time) {
            end = surface->GetTimeStamp();
            output = std::move(surface);
            return SmRunResult::Overshot;
        }
        if (surface->GetTimeStamp() < time) continue;
        output = std::move(surface);
        return SmRunResult::Found;
    }
}

void CmRandomAccessVideoDecoder::ReadPacket() {
    if (!mEndOfData && !mDataAccess->GetVideoData(mReadTime, TimeMatch::AtOrAfter, false, mPacket)) EndData();
}

void CmRandomAccessVideoDecoder::Advance() {
    if (mEndOfData) return;
    std::optional<CmTimeStamp> next = FindTime(mReadTime, TimeMatch::After, SmPictures::All);
    // Pictures whose key picture is lost would disturb those of the group before, which the decoder may still hold.
    if (next && !FindTime(*next, TimeMatch::AtOrBefore, SmPictures::Keys))
        next = FindTime(*next, TimeMatch::After, SmPictures::Keys);
    // If the data access returned the same time again, RunTo would never end.
    if (next && *next > mReadTime)
        mReadTime = *next;
    else
        EndData();
}

// After this, RunTo feeds the empty packet, which flushes the decoder.
void CmRandomAccessVideoDecoder::EndData() {
    mEndOfData = true;
    mPacket.Clear();
}

}  // namespace NmMediaProcessing
