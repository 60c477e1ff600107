/*
 * Pairs the pictures of a folder with their metadata, loads them in a loop on a background thread
 * and hands them out at a steady pace. Connect reads the settings and builds mFrames;
 * StartLiveStream runs the thread, which loads frames into mLoaded; GetLiveData takes them out and
 * so makes room for more. mMutex guards the queue, the error and the stop and break flags. The
 * settings and mFrames are read by the thread without a lock, so they may change only after
 * StopThread has joined it.
 */
#include "Toolkits/ImageFolder/ImageFolderSourceToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <exception>
#include <limits>
#include <map>
#include <utility>

#include "MediaProcessing/GenericByteData/GenericByteDataSinglePacket.h"
#include "Primitives/Common/TextEncoding.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Thread/DebugLine.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Configuration/ReadSetting.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/ToolkitCreators.h"

namespace NmToolkit {
namespace {

using NmMediaProcessing::CmGenericVideoStreamDataPacket;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;

constexpr char OnvifSchema[] = "http://www.onvif.org/ver10/schema";
constexpr std::int64_t NoLimit = 0xFFFFFFFF;  // In milliseconds. A deadline cannot hold much more.

}  // namespace

ImToolkit* CreateImageFolderSourceToolkit(const std::string& description) {
    return new CmImageFolderSourceToolkit(description);
}

CmImageFolderSourceToolkit::~CmImageFolderSourceToolkit() {
    try {
        // The thread uses the mutex, the queue and other members, so it must have ended before
        // they are destroyed.
        StopThread();
    } catch (const std::exception&) {  // A destructor cannot report it.
    }
}

void CmImageFolderSourceToolkit::Break() {
    const NmThread::CmScopedMutexLock lock(mMutex);
    // The flag stays set until one GetLiveData call takes it, so a break also reaches a call that
    // begins later, unless a connect, start or stop clears it first.
    mBreak = true;
    mChanged.Broadcast();
}

void CmImageFolderSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmImageFolderSourceToolkit::Connect(const std::set<std::string>&, std::set<std::string>&, std::uint64_t) {
    {
        const NmThread::CmScopedMutexLock lock(mMutex);
        mBreak = false;
    }
    if (mConnected) return;
    try {
        ReadConfiguration();
        InitializeFrames();
        const auto frames = std::min<std::size_t>(mFrames.size(), std::numeric_limits<std::int32_t>::max());
        // A queue longer than the list would hold the same picture twice. With 3 to read ahead and
        // one picture, the limit is 1. With no pictures it is 0, which makes ReadAhead wait for a
        // stop and never index the empty list.
        mFramesToReadAhead = std::min(mFramesToReadAhead, static_cast<std::int32_t>(frames));
        mConnected = true;
    } catch (const NmError::CmError& error) {
        Disconnect();
        throw CmNotConnectedError<ImNotConnectedError::ConnectFailed>(error.GetDescription());
    } catch (const ImToolkitError& error) {
        Disconnect();
        throw CmNotConnectedError<ImNotConnectedError::ConnectFailed>("Error connecting transfer source toolkit!",
                                                                      error);
    }
}

void CmImageFolderSourceToolkit::ReadConfiguration() {
    const auto document = LoadDescription(mConfiguration);
    mFolder = NmFile::CmDirectory(ReadSetting<std::string>(*document, "folder"));
    const auto readCount = [&](const char* name) {
        const auto count = ReadSetting<std::int32_t>(*document, name);
        if (count < 1)
            throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(GetSettingPath(name),
                                                                               std::to_string(count));
        return count;
    };
    // readCount has ruled out 0 as divisor. The division drops the fraction: 30 frames per second
    // give 33 ms, and a rate above 1000 gives 0, so that each frame is due at once.
    mFrameInterval = CmTimeSpan::FromMilliseconds(1000 / readCount("frames_per_second"));
    mFramesToReadAhead = readCount("frames_to_read_ahead");
    ReportUnreadSettings(*document);
}

void CmImageFolderSourceToolkit::InitializeFrames() {
    std::list<NmFile::CmFile> files;
    std::list<NmFile::CmDirectory> folders;
    // Subfolders go to a list of their own that is not used, so even one named like a picture is
    // no frame.
    mFolder.List(files, folders);
    std::vector<std::string> names;
    for (const NmFile::CmFile& file : files) names.push_back(file.GetName());
    std::sort(names.begin(), names.end());  // Makes the choice between a.JPG and a.jpg predictable.

    // Being sorted by name without extension, the map also sets the order of play, byte by byte:
    // frame10 comes before frame2.
    std::map<std::string, SmFrame> frames;
    for (const std::string& name : names) {
        const NmFile::CmFile file(name);
        // Creates the entry for files of any type, so a lone readme.txt becomes a frame without a
        // picture and makes the connect fail below. Beside a readme.jpg it would be ignored.
        SmFrame& frame = frames[file.GetNameWithoutExtension()];
        const std::string extension = file.GetExtension();
        // The last match wins: a.JPG sorts before a.jpg, so a.jpg is played.
        if (NmCommon::CompareNoCase(extension, "jpg") == 0) frame.imageFile = name;
        if (NmCommon::CompareNoCase(extension, "xml") == 0) frame.metadataFile = name;
    }
    mFrames.clear();
    for (const auto& [name, frame] : frames) {
        if (frame.imageFile.empty())
            NM_THROW(NmError::CmError,
                     "Error initialize set of frame! The frame '" + name + "' has no jpg associated with it.");
        mFrames.push_back(frame);
    }
    if (mFrames.empty())
        NmThread::WriteDebugLine("Image folder: '" + mFolder.GetPath() + "' has no pictures, so nothing is delivered");
}

void CmImageFolderSourceToolkit::Disconnect() {
    // Must come before mConnected is cleared, because StopLiveStream throws when not connected. It
    // also ends the thread that reads mFrames.
    if (mStarted) StopLiveStream();
    {
        const NmThread::CmScopedMutexLock lock(mMutex);
        mLoaded.clear();
        ++mStops;
        mChanged.Broadcast();
    }
    mFrames.clear();
    mConnected = false;
}

void CmImageFolderSourceToolkit::StartLiveStream(std::shared_ptr<ImLiveStreamSelection>) {
    if (!mConnected)
        throw CmNotConnectedError<ImNotConnectedError::NotConnected>(
            "Cannot start the live stream when not connected!");
    try {
        // Lets a running stream be started again, and ends the old thread before its queue and
        // error are cleared. A frame it was still loading is dropped with the rest.
        StopThread();
        {
            const NmThread::CmScopedMutexLock lock(mMutex);
            mLoaded.clear();
            mError.clear();
            // Must precede Run, or the new thread could see the old stop request and return.
            mStopThread = mBreak = false;
        }
        mThread.Run(this);
        mStarted = true;
    } catch (const NmError::CmError& error) {
        throw CmStreamError<ImStreamError::StartLive>(error.GetDescription());
    }
}

void CmImageFolderSourceToolkit::StopLiveStream() {
    if (!mConnected)
        throw CmNotConnectedError<ImNotConnectedError::NotConnected>("Cannot stop the live stream when no connected!");
    try {
        StopThread();
    } catch (const NmError::CmError& error) {
        throw CmToolkitIntegrityError<ImToolkitIntegrityError::Unspecified>(error.GetDescription());
    }
    mStarted = false;
}

void CmImageFolderSourceToolkit::StopThread() {
    {
        const NmThread::CmScopedMutexLock lock(mMutex);
        mStopThread = true;
        mBreak = false;
        // Waiting calls compare this count, since mStopThread may be false again by the time they
        // wake, when StartLiveStream follows at once.
        ++mStops;
        mSpaceAvailable.Broadcast();
        mChanged.Broadcast();
    }
    // Joins without the lock, because the thread needs the mutex to see the stop request. The join
    // lasts until a load in progress has ended.
    mThread.Join();
}

bool CmImageFolderSourceToolkit::ReadAheadThreadFunction(void* argument) {
    auto& toolkit = *static_cast<CmImageFolderSourceToolkit*>(argument);
    // An exception must not leave the thread function, so failures become text that GetLiveData
    // throws as a stream error on the caller's thread.
    try {
        toolkit.ReadAhead(NM_LOCATION);
        return true;
    } catch (const NmError::CmError& error) {
        toolkit.RecordError(error.GetDescription());
    } catch (const ImToolkitError& error) {
        toolkit.RecordError(error.GetDescription());
    } catch (const std::exception& error) {
        toolkit.RecordError(error.what());
    }
    return false;
}

void CmImageFolderSourceToolkit::RecordError(const std::string& text) {
    const NmThread::CmScopedMutexLock lock(mMutex);
    mError = text;
    mChanged.Broadcast();
}

void CmImageFolderSourceToolkit::ReadAhead(const std::string& location) {
    // Frames are stamped with the time of day, but paced by the monotonic clock, which nobody can set.
    CmTimeStamp time(NmTimeStamp::SmStampKind::Now);
    // The first frame is due at once. Later due times are counted from here and not from the
    // delivery, so a late caller or a slow load causes no drift: at 10 ms the frames are due at 0,
    // 10, 20 and so on.
    auto due = NmThread::CmDeadline::ExactlyAfter({});
    for (std::size_t next = 0;; next = (next + 1) % mFrames.size()) {
        {
            const NmThread::CmScopedMutexLock lock(mMutex);
            while (!mStopThread && static_cast<std::int64_t>(mLoaded.size()) >= mFramesToReadAhead)
                mSpaceAvailable.Wait(mMutex);
            if (mStopThread) return;
        }
        std::unique_ptr<ImData> data = LoadFrame(mFrames[next], time, location);
        time += mFrameInterval;
        const NmThread::CmScopedMutexLock lock(mMutex);
        mLoaded.push_back({std::move(data), due});
        mChanged.Signal();
        due = due + mFrameInterval;
    }
}

std::unique_ptr<ImData> CmImageFolderSourceToolkit::LoadFrame(const SmFrame& frame, const CmTimeStamp& time,
                                                              const std::string& location) {
    const NmFile::CmFile file = mFolder + NmFile::CmFile(frame.imageFile);
    const auto check = [&](bool done, const char* message) {
        if (!done) throw NmError::CmError(location, message);
    };
    if (!file.IsRegular()) throw NmError::CmError(location, "Error finding file '" + file.GetPath() + "'");
    auto packet = std::make_unique<CmGenericVideoStreamDataPacket>(true);
    try {
        const std::uint64_t size = file.GetSize();
        check(packet->Allocate(size), "Error pre-allocating data of video stream data packet!");
        check(packet->SetCodec(NmMediaProcessing::SmVideoCodec::JPEG),
              "Error setting codec type of video stream data packet!");
        check(packet->SetSequenceNumber(0), "Error setting sequence number of video stream data packet!");
        check(packet->SetKeyFrame(true), "Error setting sync flag of video stream data packet!");
        check(packet->SetBeginTimeStamp(time), "Error setting sync time stamp of video stream data packet!");
        check(packet->SetEndTimeStamp(time), "Error setting frame time stamp of video stream data packet!");
        check(file.OpenInputFileStream()->Read(packet->GetPayload(), size) == size, "Unexpected end of file");
    } catch (const NmError::CmError& error) {
        throw NmError::CmError(location, "Error loading file '" + file.GetPath() + "'", error);
    }
    return mFactory.CreateSingleMediaDataFromByteData(CmSharedPacket(packet.release()), time,
                                                      LoadMetadata(frame, time));
}

std::unique_ptr<ImPropertySet> CmImageFolderSourceToolkit::LoadMetadata(const SmFrame& frame,
                                                                        const CmTimeStamp& time) const {
    if (frame.metadataFile.empty()) return nullptr;
    const NmFile::CmFile file = mFolder + NmFile::CmFile(frame.metadataFile);
    // Unlike a picture, a metadata file that is missing or not a regular file is skipped without
    // an error.
    if (!file.IsRegular()) return nullptr;
    const auto document = NmXerces::CmXmlWrapper::Load(file);
    // The empty prefix stands for the ONVIF namespace, so the path matches by namespace, whatever
    // prefix the file uses. A document without this attribute is passed on with its times as they
    // are.
    if (const auto frameTime =
            document->SelectSingleNode("/MetadataStream/VideoAnalytics/Frame/@UtcTime", {{"", OnvifSchema}}))
        frameTime->SetValue(time.GetAsRFC3339String(true));
    auto properties = std::make_unique<CmPropertySet>();
    properties->SetProperty(PropertyKeys::Metadata, new CmStringProperty(document->ToString("utf-8")));
    return properties;
}

std::uint32_t CmImageFolderSourceToolkit::GetLiveData(ImData*& data, std::int64_t timeout) {
    data = nullptr;
    try {
        // Every negative timeout becomes -1, a wait without limit, and a huge one is cut to about
        // 49 days.
        const auto span = CmTimeSpan::FromMilliseconds(std::clamp<std::int64_t>(timeout, -1, NoLimit));
        const auto deadline = NmThread::CmDeadline::After(span);
        const NmThread::CmScopedMutexLock lock(mMutex);
        const std::uint64_t stops = mStops;
        // The order of the checks matters: a break is taken before a frame is, so no frame is
        // lost, and an error comes before frames that are still queued. After a timeout, inTime
        // sends the loop round once more, so that a frame that arrived at the last moment is still
        // seen.
        for (bool inTime = true;;) {
            if (std::exchange(mBreak, false)) throw CmBreakError<ImBreakError::Requested>();
            if (!mError.empty()) NM_THROW(NmError::CmError, mError);
            if (mStops != stops) return StatusNone;
            if (mLoaded.empty()) {
                if (!inTime) {
                    if (mStopThread)
                        ReportMistake("Image folder: GetLiveData delivers nothing before StartLiveStream.");
                    return StatusNone;
                }
                inTime = mChanged.WaitUntil(mMutex, deadline);
            } else if (!mLoaded.front().due.IsOver()) {
                const NmThread::CmDeadline due =
                    mLoaded.front().due;  // A copy, because the frame may go during the wait.
                mChanged.WaitUntil(mMutex, due);
            } else {
                data = mLoaded.front().data.release();
                mLoaded.pop_front();
                mSpaceAvailable.Signal();
                return StatusSuccess;
            }
        }
    } catch (const NmError::CmError& error) {
        throw CmStreamError<ImStreamError::Read>(error.GetDescription());
    }
}

}  // namespace NmToolkit
