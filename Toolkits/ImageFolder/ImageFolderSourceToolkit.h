// Plays a folder of JPEG files as an endless live stream. See doc/toolkits/image-folder.md.
//
// A background thread loads frames ahead, and GetLiveData delivers each one when it is due. An XML file with the same
// name as a picture becomes the frame's "Metadata" property, with the frame's time written into it.
//
// Threads: as ImToolkit. Failures: toolkit errors. After a file could not be read, the stream keeps failing until it is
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
    // The names have no directory. metadataFile is empty if the frame has no metadata.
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
    // These two report their errors with the given location.
    void ReadAhead(const std::string& location);
    std::unique_ptr<ImData> LoadFrame(const SmFrame& frame, const NmTimeStamp::CmTimeStamp& time,
                                      const std::string& location);
    std::unique_ptr<ImPropertySet> LoadMetadata(const SmFrame& frame, const NmTimeStamp::CmTimeStamp& time) const;
    void RecordError(const std::string& text);
    void StopThread();

    const std::string mConfiguration;

    // These are written only while the background thread is not running.
    NmFile::CmDirectory mFolder;
    NmTimeStamp::CmTimeSpan mFrameInterval;
    std::int32_t mFramesToReadAhead = 0;
    std::vector<SmFrame> mFrames;
    bool mConnected = false;
    bool mStarted = false;

    CmMediaDataFactory mFactory;  // Used by the background thread.
    NmThread::CmThread mThread{ReadAheadThreadFunction};

    NmThread::CmMutex mMutex;
    NmThread::CmConditionVariable mChanged;         // Wakes GetLiveData for a frame, error, break or stop.
    NmThread::CmConditionVariable mSpaceAvailable;  // Wakes the thread when a frame is taken or it must end.
    std::deque<SmLoadedFrame> mLoaded NM_GUARDED_BY(mMutex);
    std::string mError NM_GUARDED_BY(mMutex);  // Why the thread ended, if it failed.
    bool mStopThread NM_GUARDED_BY(mMutex) = true;
    bool mBreak NM_GUARDED_BY(mMutex) = false;
    std::uint64_t mStops NM_GUARDED_BY(mMutex) = 0;  // Each stop ends the waits that began before it.
};

}  // namespace NmToolkit
