// Exports recorded video as one JPEG or bitmap file for each picture (provider "qvsi").
// See doc/toolkits/still-image-export.md.
//
// Threads: Export and Estimate run on the caller's thread, one at a time, and read the source on a second thread. Any
// thread may call the other methods. Failures: toolkit errors, and NmFile::CmFileError if a file cannot be written.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "Primitives/TimeStamp/Recordings.h"
#include "Toolkits/Export/Source/ExportSource.h"

namespace NmToolkit {

class CmQVStillImageExportToolkit final : public ImExportToolkit {
public:
    // Each Export and Estimate reads the description again.
    explicit CmQVStillImageExportToolkit(std::string description) : mDescription(std::move(description)) {}

    void Break() override {}
    std::uint32_t Export(ImData*& result, std::string* text) override;
    void Stop(bool keep) override;
    std::uint32_t Estimate(std::uint64_t& size) override;
    void Abort() override { mState = SmState::StopAndKeep; }
    std::uint64_t GetProgress(std::string* /*text*/) override { return mProgress; }
    void UpdateConfigurationList(const ConfigurationList& settings) override { mSources.Update(settings); }
    void UpdateConfiguration(const std::string& name, const std::string& value) override {
        UpdateConfigurationList({{name, value}});
    }

private:
    // The state never returns to Idle or Running.
    enum class SmState { Idle, Running, StopAndKeep, StopAndDiscard };
    struct SmJob;

    SmJob BeginJob();
    // Runs the work, and keeps the progress at 100 after it returns or throws a toolkit error.
    void WithProgress(const std::function<void()>& work);
    // Gets each picture with the item that it belongs to, which can hold several.
    using CmHandler = std::function<bool(const ImData& item, ImData& picture)>;

    // Returns null if the run is cancelled.
    std::unique_ptr<CmExportSource> Open(const std::string& description, const SmRecordingRun& run,
                                         const std::function<bool()>& isCancelled);
    // Reads the pictures from `begin` on through a new source, until `handle` returns false or the run is cancelled.
    // Pictures after `end` may follow, but are not searched for.
    void ReadPictures(const SmJob& job, std::int64_t begin, std::int64_t end, const std::function<bool()>& isCancelled,
                      const CmHandler& handle);
    // Returns whether a file was written. `result` receives that of the export.
    bool ExportImages(SmJob& job, std::unique_ptr<ImData>& result);
    // Does it for a source in which no time repeats.
    bool ExportRecording(const SmJob& job, const std::function<bool()>& isStopped);
    // Call this if no picture was found. Throws if the span has some, which then cannot be decoded.
    void RequireNoVideo(const SmJob& job, const std::function<bool()>& isCancelled);
    // Returns nothing if no picture was found.
    std::optional<std::uint64_t> EstimateImages(const SmJob& job);

    const std::string mDescription;
    CmExportSourceFactory mSources{NmTimeStamp::LongestRecordInterval};
    std::atomic<SmState> mState = SmState::Idle;
    std::atomic<std::uint64_t> mProgress = 0;
};

ImToolkit* CreateQVStillImageExportToolkit(const std::string& description);

}  // namespace NmToolkit
