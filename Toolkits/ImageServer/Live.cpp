// The live operations of the image-server source.
#include "Toolkits/Framework/Data/LiveStatusData.h"
#include "Toolkits/Framework/Live/DamagedItems.h"
#include "Toolkits/Framework/Live/LiveStreamSelection.h"
#include "Toolkits/ImageServer/ErrorNames.h"
#include "Toolkits/ImageServer/ImageServerSourceToolkit.h"
#include "Toolkits/ImageServer/PropertySets.h"

namespace NmToolkit {
namespace {

using namespace NmImageServerErrors;
using NmThread::SmInverse;

// Both kinds of parse failure become one damaged-item error, which costs the host a single read
// while the stream goes on.
std::unique_ptr<ImData> ReadLiveStatus(const std::string& xml) {
    try {
        return std::make_unique<CmLiveStatusData>(xml);
    } catch (const NmError::CmError&) {
    } catch (const ImConfigurationError&) {
    }
    throw CmDamagedItemError("Failed to parse out of band data.");
}

}  // namespace

// Drops an old Break here and not in RequestLiveStream, since a restart by UpdateConfigurationList
// must keep it. The cast gives null for a null selection and for one that does not implement the
// internal interface.
void CmImageServerSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) {
    const Lock lock(mLock);
    mSignalling.ForgetBreak();
    mSelection = std::dynamic_pointer_cast<ImInternalLiveStreamSelection>(selection);
    if (!IsConnected()) throw NotConnected();
    RequestLiveStream();
}

// Sends the request with the current settings and selection, both for a first start and for a
// restart. The state changes only after the request was sent, so a failed restart leaves a running
// stream live, and a failed first start leaves the toolkit in playback.
void CmImageServerSourceToolkit::RequestLiveStream() {
    // The record found by an earlier move is given up, so GetData has nothing to return after live
    // until another move.
    mPosition = {};
    const CmVideoStreamAttributes& attributes = mSettings.videoStreamAttributes;
    bool isSent = false;
    try {
        // The initial image is asked for only if motion-only is off, whatever sendInitialImage
        // says.
        isSent =
            mSettings.multicast.multicast
                ? mConnection->StartMulticast()
                : mConnection->StartLive(mSettings.compressionRate, attributes.GetAttributesText(),
                                         mSettings.sendInitialImage && !attributes.IsMotionOnly(), mSelection.get());
    } catch (const NmError::CmError& error) {
        throw StartLiveFailed("Failed to start live stream: " + error.GetDescription());
    }
    if (!isSent) throw StartLiveFailed("Failed to start live stream: start live request could not be sent!", GetLoss());
    mState = SmState::Live;
}

// The selection is stored as well as sent, so that a restart after a new frame rate asks for it
// again.
void CmImageServerSourceToolkit::UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection> selection) {
    const Lock lock(mLock);
    mSelection = std::dynamic_pointer_cast<ImInternalLiveStreamSelection>(selection);
    if (mState == SmState::Live) mConnection->UpdateLiveStreamSelection(mSelection.get());
}

void CmImageServerSourceToolkit::StopLiveStream() {
    const Lock lock(mLock);
    mSignalling.TakeBreak();
    if (mState != SmState::Live) return;
    // Multicast is stopped by closing the connection, so there is no stop answer to wait for.
    if (mSettings.multicast.multicast) mConnection->Disconnect();
    const bool isSent = !mSettings.multicast.multicast && mConnection->StopLive();
    // Set before the lock is released: a Disconnect during the wait then has the last word, and
    // its Idle is not overwritten.
    mState = SmState::Playback;
    if (isSent) {
        const Lock unlock(mLock, SmInverse::Unlock);
        mSignalling.WaitForLiveStop(NmThread::CmDeadline::After(mTimeouts.response));
    }
    mSignalling.EndLive();
}

// Returns StatusNone on timeout, throws on failure, and otherwise hands over data that the caller
// owns. The pointer is cleared first, so it is null after a timeout or an error.
std::uint32_t CmImageServerSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    const Lock lock(mLock);
    if (mState != SmState::Live) {
        // A pending Break is reported before the state errors and is used up by it; the next call
        // then reports the state.
        if (mSignalling.TakeBreak()) throw BreakRequested();
        if (!IsConnected()) throw NotConnected();
        throw CmInvalidOperationError<ImInvalidOperationError::InPlaybackMode>("GetLiveData");
    }
    std::unique_ptr<NmImageServer::CmResponseBase> response;
    SmWait result = SmWait::Done;
    {
        // Only the wait runs unlocked. The response is moved into a local variable, so it does not
        // depend on the connection once the wait is over.
        const Lock unlock(mLock, SmInverse::Unlock);
        result = mSignalling.WaitForLiveData(GetDeadline(timeout), response);
    }
    switch (result) {
        case SmWait::Done:
            break;
        case SmWait::TimedOut:
            return StatusNone;
        case SmWait::Broken:
            throw BreakRequested();
        case SmWait::Disconnected:
            throw Cancelled({}, GetLoss());
        case SmWait::NotLive:
            throw NotConnected("GetLiveData failed: connection to image server was broken while waiting for data!",
                               GetLoss());
    }
    // Null means an item without usable media. The state stays Live, so the next call continues
    // with the following item.
    data = BuildLiveData(*response).release();
    if (data == nullptr) throw CmDamagedItemError("GetLiveData failed: Data received from image server was corrupted!");
    return StatusSuccess;
}

// Handles the two kinds of queued item, status XML and media. Of a media response only the first
// packet is used, stamped with the response's current time.
std::unique_ptr<ImData> CmImageServerSourceToolkit::BuildLiveData(const NmImageServer::CmResponseBase& response) {
    if (const auto* status = response.As<NmImageServer::CmLiveStatusInfoResponse>())
        return ReadLiveStatus(status->statusXml);
    const MediaResponse& media = *response.As<MediaResponse>();
    if (media.packets.empty()) return nullptr;
    try {
        return mFactory.CreateMediaDataFromPacket(
            media.packets.front(), NmTimeStamp::CmTimeStamp(media.currentTime),
            std::make_unique<CmImageServerPropertySet>(mLastWantedProperties, media));
    } catch (const NmError::CmError& error) {
        throw CmDamagedItemError("GetLiveData failed: " + error.GetDescription());
    }
}

}  // namespace NmToolkit
