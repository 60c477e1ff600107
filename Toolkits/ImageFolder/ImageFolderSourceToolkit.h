// Plays a folder of JPEG files as an endless live stream: each file is a frame, in the order of the names.
//
// An XML file of the same name travels with its frame as the property "Metadata", the frame's time written into it. A
// thread loads frames ahead; GetLiveData hands each out when its time has come. Files are passed on as they are.
//
// Threads: as ImToolkit says. Failures: toolkit errors; once a file cannot be read, the stream fails until it is
// started again.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "Primitives/File/Directory.h"
#include "Primitives/Thread/ConditionVariable.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Mutex.h"
#include "Primitives/Thread/Thread.h"
#include "Primitives/TimeStamp/TimeStamp.h"
#include "Toolkits/Framework/Data/ToolkitMediaDataFactory.h"

namespace NmToolkit {

class CmImageFolderSourceToolkit : public ImLiveSourceToolkit {
public:
    // The configuration is read by Connect.
    explicit CmImageFolderSourceToolkit(const std::string& configuration) : mConfiguration(configuration) {}
    ~CmImageFolderSourceToolkit() override;

    void Break() override;
    void Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                 std::uint64_t timeout) override;
    void ConnectSimple(std::uint64_t timeout) override;
    void Disconnect() override;
    void UpdateConfigurationList(const ConfigurationList&) override {}
    void UpdateConfiguration(const std::string&, const std::string&) override {}
    void StartLiveStream(std::shared_ptr<ImLiveStreamSelection> selection) override;
    void UpdateLiveStreamSelection(std::shared_ptr<ImLiveStreamSelection>) override {}
    void StopLiveStream() override;
    std::uint32_t GetLiveData(ImData*& data, std::int64_t timeout) override;

private:
    // File names without their directory; no name for a frame without metadata.
    struct SmFrame {
        std::string imageFile, metadataFile;
    };
    struct SmLoadedFrame {
        std::unique_ptr<ImData> data;
        NmThread::CmDeadline due;
    };

    void ReadConfiguration();
    void InitializeFrames();
    static bool ReadAheadThreadFunction(void* toolkit);
    // What fails in these two is told under the location given.
    void ReadAhead(const std::string& location);
    std::unique_ptr<ImData> LoadFrame(const SmFrame& frame, const NmTimeStamp::CmTimeStamp& time,
                                      const std::string& location);
    std::unique_ptr<ImPropertySet> LoadMetadata(const SmFrame& frame, const NmTimeStamp::CmTimeStamp& time) const;
    void RecordError(const std::string& text);
    void StopThread();

    const std::string mConfiguration;

    // Written only while there is no thread.
    NmFile::CmDirectory mFolder;
    NmTimeStamp::CmTimeSpan mFrameInterval;
    std::int32_t mFramesToReadAhead = 0;
    std::vector<SmFrame> mFrames;
    bool mConnected = false;
    bool mStarted = false;

    CmMediaDataFactory mFactory;  // of the thread
    NmThread::CmThread mThread{ReadAheadThreadFunction};

    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mChanged;         // for GetLiveData: a frame, an error, a break or a stop
    NmThread::CmConditionVariable mSpaceAvailable;  // for the thread: a frame was taken, or it must end
    std::deque<SmLoadedFrame> mLoaded NM_GUARDED_BY(mMutex);
    std::string mError NM_GUARDED_BY(mMutex);  // why the thread ended, if it failed
    bool mStopThread NM_GUARDED_BY(mMutex) = false;
    bool mBreak NM_GUARDED_BY(mMutex) = false;
    std::uint64_t mStops NM_GUARDED_BY(mMutex) = 0;  // each ends the waits that began before it
};

}  // namespace NmToolkit
