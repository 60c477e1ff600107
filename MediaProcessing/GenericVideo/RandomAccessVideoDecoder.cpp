#include "MediaProcessing/GenericVideo/RandomAccessVideoDecoder.h"

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "MediaProcessing/DxSurface/ImageDxSurface.h"
#include "MediaProcessing/Error/MediaProcessingError.h"
#include "MediaProcessing/Image/PlaneRows.h"
#include "Primitives/TimeStamp/Recordings.h"

namespace NmMediaProcessing {

using NmTimeStamp::CmTimeStamp;

namespace {

// A playback is up to three pictures ahead of the one on the screen, where a pause will continue.
constexpr std::size_t LeastPicturesKept = 4;
// All decoders share it.
constexpr std::uint64_t MostBytesKept = 300 << 20;

std::atomic<std::uint64_t> shares{0};

}  // namespace

CmRandomAccessVideoDecoder::CmShare::CmShare() { ++shares; }
CmRandomAccessVideoDecoder::CmShare::~CmShare() { --shares; }
std::uint64_t CmRandomAccessVideoDecoder::CmShare::GetBytes() const { return MostBytesKept / shares; }

// --- Pictures that are kept ---

DxSurfacePtr CmRandomAccessVideoDecoder::FindKept(const CmTimeStamp& time) {
    const CmTimeStamp last = std::exchange(mLastRequest, time);
    if (time > last) mShare.reset();
    if (time < last && !mShare) mShare.emplace();
    // Those that were shown are no longer needed, or all if the requests have turned.
    while (mKept.size() > LeastPicturesKept && (!mShare || std::prev(mKept.end(), LeastPicturesKept)->first > time))
        mKept.erase(!mShare && mKept.begin()->first < time ? mKept.begin() : std::prev(mKept.end()));
    const auto found = mKept.find(time);
    return found != mKept.end() ? found->second : nullptr;
}

// A picture of a software decoder has its full size until somebody needs the texture, which is often much smaller. If
// many are kept, it is reduced to the smallest size that is not below the texture's.
std::uint32_t CmRandomAccessVideoDecoder::GetDivisor(const CmDxSurface& surface) {
    if (surface.GetInterlacingFormat() != SmInterlacing::Progressive) return 1;
    const SmSurfaceSize size = surface.GetImageSize(), texture = surface.GetTextureSize();
    return std::max(1u, std::min(size.width / texture.width, size.height / texture.height));
}

void CmRandomAccessVideoDecoder::Reduce(CmImageDxSurface& surface) {
    const std::uint32_t divisor = GetDivisor(surface);
    CmImage image, reduced;
    surface.GetImage(image, /*toPlanar420=*/false);
    if (image.GetWidth() != surface.GetImageSize().width || image.GetHeight() != surface.GetImageSize().height) return;
    const auto plane = [&](std::uint64_t index) { return ToByteRows(image.Allocator().GetPlane(index)); };
    NmPixels::SmSourcePlanes planes;
    if (image.Allocator().GetPlaneCount() == 3)
        planes = {plane(0), plane(1), plane(2)};
    else if (image.GetColorFormat() == SmColorFormat::Gray)
        planes.y = plane(0);
    else
        return;
    mScaler.ToImage(planes, image.GetColorFormat(), divisor, SmMatrixChange::None, reduced);
    reduced.SetAttributes(image.GetAttributes());
    surface.ReplaceImage(reduced);
}

void CmRandomAccessVideoDecoder::Keep(DxSurfacePtr surface) {
    const SmSurfaceSize size = surface->GetImageSize();
    const std::uint32_t divisor =
        GetConfiguration().surfaceOutput ? GetDivisor(*surface) : 1;  // Images keep their size.
    mPictureSize = std::max<std::uint64_t>(std::uint64_t{size.width / divisor} * (size.height / divisor) * 3 / 2, 1);
    if (auto* const held = dynamic_cast<CmImageDxSurface*>(surface.get()); held != nullptr && mShare && divisor > 1)
        Reduce(*held);
    const CmTimeStamp time = surface->GetTimeStamp();
    mKept[time] = std::move(surface);
    const std::size_t capacity = GetRunCapacity();
    while (mKept.size() > (capacity > LeastPicturesKept ? 2 * capacity : capacity)) mKept.erase(mKept.begin());
}

void CmRandomAccessVideoDecoder::ExpectToGoBack() {
    mLastRequest = CmTimeStamp(NmTimeStamp::SmStampKind::Maximum);
    if (!mShare) mShare.emplace();
}

// Hardware decoders have few surfaces. Half of the share is for the pictures that DecodeAhead adds.
std::size_t CmRandomAccessVideoDecoder::GetRunCapacity() const {
    const SmDecoderImplementation used = GetUsedImplementation();  // None before the first picture.
    if (!mShare || (used != SmDecoderImplementation::None && !IsSoftwareImplementation(used))) return LeastPicturesKept;
    return std::max<std::size_t>(LeastPicturesKept, mShare->GetBytes() / mPictureSize / 2);
}

bool CmRandomAccessVideoDecoder::DecodeAhead(const std::function<bool()>& isInterrupted) {
    if (!mAheadTarget) {
        const std::size_t capacity = GetRunCapacity();
        if (capacity == LeastPicturesKept || mKept.empty() || mKept.size() > capacity ||
            mKept.begin()->first == mAheadOf)
            return false;
        mAheadOf = mKept.begin()->first;
        const auto target = FindTime(mAheadOf, TimeMatch::Before, SmPictures::All);
        const auto keyTime = target ? FindTime(*target, TimeMatch::AtOrBefore, SmPictures::Keys) : std::nullopt;
        if (!keyTime || (mUndecodable && mUndecodable->Contains(*target, *keyTime))) return false;
        BeginRun(*target, *keyTime, *keyTime);
        mAheadTarget = target;
    }
    DxSurfacePtr surface;
    CmTimeStamp end;
    const CmTimeStamp target = *std::exchange(mAheadTarget, std::nullopt);
    const SmRunResult result = Run(target, isInterrupted, surface, end);
    if (result == SmRunResult::Interrupted) mAheadTarget = target;
    return true;
}

// --- Requests ---

SmPictureSearch CmRandomAccessVideoDecoder::GetSurface(const CmTimeStamp& time, TimeMatch match, DxSurfacePtr& output) {
    if (mDataAccess == nullptr)
        NM_THROW(NmError::CmIntegrityError, "No video data store specified",
                 NmError::CmIntegrityErrorCode::InvalidState);
    const bool onlyKeys = GetConfiguration().frameSelection == SmFrameSelection::KeyPictures;
    const std::optional<CmTimeStamp> pictureTime = FindTime(time, match, onlyKeys ? SmPictures::Keys : SmPictures::All);
    if (!pictureTime) return SmPictureSearch::NoMatch;
    DxSurfacePtr surface = FindKept(*pictureTime);
    if (!surface) {
        const SmPictureSearch result = DecodePicture(*pictureTime, surface);
        if (result != SmPictureSearch::Found) return result;
        // It can be the key picture instead, which is no step back from there.
        if (match == TimeMatch::Before && surface->GetTimeStamp() >= time) {
            const std::optional<CmTimeStamp> keyTime = FindTime(*pictureTime, TimeMatch::AtOrBefore, SmPictures::Keys);
            return keyTime ? GetSurface(*keyTime, match, output) : SmPictureSearch::NoMatch;
        }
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
    mShare.reset();
    mLastRequest = CmTimeStamp();
    RestartRun();
}

void CmRandomAccessVideoDecoder::RestartRun() {
    if (!mShare) mKept.clear();
    mAheadTarget.reset();
    mPacket.Clear();
    mRunActive = mPacketPending = mEndOfData = false;
    mReadTime = mFedTime = mOutputTime = mLastBefore = mSeekTarget = CmTimeStamp();
    CmGenericVideoDecoder::Reset();
    SetSeekTarget(CmTimeStamp());
}

std::optional<CmTimeStamp> CmRandomAccessVideoDecoder::FindTime(const CmTimeStamp& time, TimeMatch match,
                                                                SmPictures pictures) {
    CmTimeStamp found;
    if (!mDataAccess->GetVideoDataTime(time, match, pictures == SmPictures::Keys, found)) return std::nullopt;
    return found;
}

SmPictureSearch CmRandomAccessVideoDecoder::DecodePicture(const CmTimeStamp& time, DxSurfacePtr& output) {
    std::optional<CmTimeStamp> keyTime = FindTime(time, TimeMatch::AtOrBefore, SmPictures::Keys);
    mIsMixed = false;
    if (!keyTime || (mUndecodable && mUndecodable->Contains(time, *keyTime))) return SmPictureSearch::DecodingFailed;
    bool hasReset = false;
    for (CmTimeStamp start = *keyTime;;) {
        const bool continued = BeginRun(time, *keyTime, start);
        CmTimeStamp end;
        const SmRunResult result = Run(time, mIsInterrupted, output, end);
        if (result == SmRunResult::Found) return SmPictureSearch::Found;
        if (result == SmRunResult::Interrupted)
            NM_THROW(NmError::CmIntegrityError, "Decoding was interrupted",
                     NmError::CmIntegrityErrorCode::InvalidState);
        if (mIsMixed && !std::exchange(hasReset, true)) {
            mDataAccess->Reset();
            RestartRun();
            keyTime = FindTime(time, TimeMatch::AtOrBefore, SmPictures::Keys);
            if (!keyTime) return SmPictureSearch::DecodingFailed;
            start = *keyTime;
            continue;
        }
        // Continuing from the last request can fail because the previous group is damaged, or because the data ended
        // there and has grown since. The next attempt begins at the key picture.
        if (continued) continue;
        if (result == SmRunResult::Overshot && mRunStart == *keyTime) {
            // The first pictures of an open group refer to the previous group, so the next attempt begins there.
            start = FindPreviousGroup(*keyTime).value_or(start);
            if (start != *keyTime) continue;
            // If a recording begins here, those pictures never exist, and the key picture is the first one.
            if (output->IsKeyFrame()) {
                mRunActive = true;
                return SmPictureSearch::Found;
            }
        }
        // No picture from the damaged one on can be found, whichever of them is wanted next.
        const bool isDamagedHere = result == SmRunResult::Failed && mReadTime >= *keyTime;
        CmTimeStamp begin = isDamagedHere ? std::min(time, mReadTime) : time;
        // A run that began in an earlier group has looked for all pictures of this one, unless it has failed.
        if (result != SmRunResult::Failed && mRunStart < *keyTime && mSeekTarget <= *keyTime)
            begin = std::max(*keyTime, mLastBefore + NmTimeStamp::CmTimeSpan::FromTicks(1));
        mUndecodable = {*keyTime, begin, end};
        return SmPictureSearch::DecodingFailed;
    }
}

bool CmRandomAccessVideoDecoder::BeginRun(const CmTimeStamp& time, const CmTimeStamp& keyTime,
                                          const CmTimeStamp& start) {
    const bool continued = CanContinueTo(time, keyTime);
    if (!continued) {
        RestartRun();
        mReadTime = mRunKey = mRunStart = mWantedStart = start;
        mMayBeginEarlier = true;
    } else if (mEndOfData && !mIsFlushed) {  // The recording may have grown.
        mEndOfData = false;
        if (mReadTime == mFedTime) Advance();
    }
    mAheadTarget.reset();
    mReadAhead = 0;
    // Decoding an earlier group costs the most, so that should tell which pictures of the wanted one are missing.
    mSeekTarget = !continued && start < keyTime ? keyTime : time;
    return continued;
}

void CmRandomAccessVideoDecoder::ExtendSeekTarget() {
    const auto keyTime = FindTime(mSeekTarget, TimeMatch::AtOrBefore, SmPictures::Keys);
    for (std::size_t kept = GetRunCapacity(); kept > 1 && keyTime < mSeekTarget; --kept) {
        const auto earlier = FindTime(mSeekTarget, TimeMatch::Before, SmPictures::All);
        if (!earlier) break;
        mSeekTarget = *earlier;
    }
}

bool CmRandomAccessVideoDecoder::CanContinueTo(const CmTimeStamp& time, const CmTimeStamp& keyTime) {
    // Pictures that have come out, or were fed and are not wanted, do not come again.
    if (!mRunActive || time <= mOutputTime || (time <= mFedTime && time < mSeekTarget)) return false;
    // A run that began in an earlier group may be on its way to the picture's group.
    return keyTime == mRunKey || time < mRunKey || keyTime <= mSeekTarget;
}

std::optional<CmTimeStamp> CmRandomAccessVideoDecoder::FindPreviousGroup(const CmTimeStamp& keyTime) {
    const std::optional<CmTimeStamp> last = FindTime(keyTime, TimeMatch::Before, SmPictures::All);
    if (!last || keyTime - *last > NmTimeStamp::LongestPictureInterval) return std::nullopt;
    return FindTime(keyTime, TimeMatch::Before, SmPictures::Keys);
}

CmRandomAccessVideoDecoder::SmRunResult CmRandomAccessVideoDecoder::Run(const CmTimeStamp& time,
                                                                        const std::function<bool()>& isInterrupted,
                                                                        DxSurfacePtr& output, CmTimeStamp& end) {
    // If several key pictures in a row lack data, looking for a whole one would take too long. A run that began further
    // than this before the wanted picture is not begun any earlier. Where all pictures are key pictures, the number of
    // attempts ends the search.
    constexpr auto longestRepeatedRun = NmTimeStamp::CmTimeSpan::FromSeconds(10);
    constexpr int mostAttempts = 10;
    const bool wasMixed = mIsMixed;
    for (int attempt = 1;; ++attempt) {
        SmRunResult result = SmRunResult::Failed;
        try {
            result = RunTo(time, isInterrupted, output, end);
        } catch (const NmError::CmIntegrityError&) {  // The codec is not supported.
            if (mRunStart == mWantedStart) throw;
        }
        const bool isDone = result == SmRunResult::Found || result == SmRunResult::Interrupted;
        if (isDone || (!mMayBeginEarlier && mReadTime >= mWantedStart)) return result;
        const CmTimeStamp wantedStart = mWantedStart;
        std::optional<CmTimeStamp> earlier;
        if (mMayBeginEarlier && attempt < mostAttempts &&
            (mRunStart == wantedStart || time - mRunStart < longestRepeatedRun))
            earlier = FindPreviousGroup(mRunStart);
        BeginRun(time, wantedStart, earlier.value_or(wantedStart));
        mWantedStart = wantedStart;
        mMayBeginEarlier = earlier.has_value();
        mIsMixed = wasMixed;
    }
}

CmRandomAccessVideoDecoder::SmRunResult CmRandomAccessVideoDecoder::RunTo(const CmTimeStamp& time,
                                                                          const std::function<bool()>& isInterrupted,
                                                                          DxSurfacePtr& output, CmTimeStamp& end) {
    // More than any decoder holds back. Without a limit, a damaged picture would cost a pass through all later data.
    constexpr int mostReadAhead = 64;
    // Cleared until the run has succeeded, so that the next call starts from scratch if this one throws.
    mRunActive = false;
    for (bool isFirst = true, hasTarget = false;; isFirst = false) {
        if (!isFirst && isInterrupted && isInterrupted()) {
            mRunActive = true;
            return SmRunResult::Interrupted;
        }
        if (!mPacketPending) ReadPacket();
        DxSurfacePtr surface;
        bool taken;
        mIsFlushed = mEndOfData;
        const bool isDecoded = DecodeSurface(mPacket, surface, mPacketPending, taken);
        if (GetCodec() == SmVideoCodec::JPEG) mMayBeginEarlier = false;  // No picture refers to another one.
        if (!isDecoded) {
            if (mReadTime > time && !mEndOfData) {
                // The decoder may still hold the picture, which must not be lost for damage behind it.
                mPacketPending = false;
                EndData();
                continue;
            }
            end = CmTimeStamp(NmTimeStamp::SmStampKind::Maximum);  // Every run through this group ends here.
            return SmRunResult::Failed;
        }
        if (taken) {
            if (mMayBeginEarlier && surface->GetMarkerFlag()) return SmRunResult::Failed;
            mMayBeginEarlier = false;
            mOutputTime = surface->GetTimeStamp();
            Keep(surface);
        }
        // The first picture always comes out, which shows that the decoder can cope with the stream, and how many
        // pictures the run can keep.
        if (!hasTarget && !mMayBeginEarlier) {
            hasTarget = true;
            if (mSeekTarget == time) ExtendSeekTarget();
            SetSeekTarget(mSeekTarget);
        }
        if (!taken && mEndOfData && !mPacketPending) {
            end = mReadTime + NmTimeStamp::CmTimeSpan::FromMilliseconds(1);
            return SmRunResult::EndOfData;
        }
        if (!mEndOfData) mFedTime = mReadTime;
        if (!mPacketPending) Advance();
        const bool hasPassedEnd = time <= mEnd && mReadTime > mEnd;
        if (!mPacketPending && mReadTime > time && (hasPassedEnd || ++mReadAhead > mostReadAhead)) EndData();
        if (!taken) continue;
        if (mOutputTime > time) {
            end = mOutputTime;
            output = std::move(surface);
            return SmRunResult::Overshot;
        }
        if (mOutputTime < time) {
            mLastBefore = mOutputTime;
            continue;
        }
        output = std::move(surface);
        mRunActive = true;
        return SmRunResult::Found;
    }
}

void CmRandomAccessVideoDecoder::ReadPacket() {
    if (!mEndOfData && !mDataAccess->GetVideoData(mReadTime, TimeMatch::AtOrAfter, false, mPacket)) EndData();
}

void CmRandomAccessVideoDecoder::Advance() {
    if (mEndOfData) return;
    std::optional<CmTimeStamp> next = FindTime(mReadTime, TimeMatch::After, SmPictures::All);
    std::optional<CmTimeStamp> key = next ? FindTime(*next, TimeMatch::AtOrBefore, SmPictures::Keys) : std::nullopt;
    // Pictures whose key picture is lost would disturb those of the group before, which the decoder may still hold.
    if (next && !key) next = key = FindTime(*next, TimeMatch::After, SmPictures::Keys);
    const bool isAfterGap = next && next == key && *next - mReadTime > NmTimeStamp::LongestPictureInterval;
    // A picture that depends on another key picture than the last one is from another recording of the same time.
    if (next && key != mRunKey && next != key && !std::exchange(mIsMixed, true)) return EndData();
    // If the data access returned the same time again, RunTo would never end.
    if (!next || *next <= mReadTime || isAfterGap) return EndData();
    mReadTime = *next;
    mRunKey = *key;
}

// After this, RunTo feeds the empty packet, which flushes the decoder.
void CmRandomAccessVideoDecoder::EndData() {
    mEndOfData = true;
    mPacket.Clear();
}

}  // namespace NmMediaProcessing
