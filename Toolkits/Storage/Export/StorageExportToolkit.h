// Exports a span of a playback source into a new database table. See doc/toolkits/storage-export.md.
//
// Export and Estimate run on the caller's thread, and each run creates its own source, server and writer. Stop and
// Abort set a flag and break the source. The run tests the flag before every call into the source, and a Break stays
// pending, so a run cannot miss both. No lock is held while the source or the database works.
//
// Threads: one Export or Estimate at a time; any thread may call the other methods meanwhile.
// Failures: toolkit errors, and NmError::CmError for a bad certificate or for DES in FIPS mode.
#pragma once

#include <Ostrakit/WorkToolkits.h>

#include <atomic>
#include <optional>
#include <string>

#include "Toolkits/Storage/Export/ExportReader.h"
#include "Toolkits/Storage/Export/ExportSettings.h"

namespace NmToolkit {

class CmQVKStorageExportToolkit final : public ImExportToolkit {
public:
    explicit CmQVKStorageExportToolkit(std::string description) : mDescription(std::move(description)) {}

    void Break() override {}
    std::uint32_t Export(ImData*& result, std::string* text) override;
    void Stop(bool keep) override;
    std::uint32_t Estimate(std::uint64_t& size) override;
    void Abort() override;
    std::uint64_t GetProgress(std::string* text) override;
    void UpdateConfigurationList(const ConfigurationList& settings) override;
    void UpdateConfiguration(const std::string& name, const std::string& value) override;

private:
    enum class SmStop { No, KeepTable, DeleteTable };

    const SmStorageExportSettings& GetSettings();
    SmRunControl MakeControl(std::function<bool()> isCancelled);
    template <class Work>
    std::uint32_t Run(const Work& work);
    bool PlaysExport(const SmFoundRuns& found, const SmRunControl& control);
    std::uint32_t RunExport(CmExportReader& reader, SmFoundRuns& found, bool verifiesExport,
                            const SmRunControl& control, ImData*& result, std::string* text);

    const std::string mDescription;
    std::optional<SmStorageExportSettings> mSettings;  // Read by the first run.
    // These are separate so that Stop cannot break an estimate, nor Abort an export.
    CmExportSourceFactory mExportSources, mEstimateSources;
    std::atomic<SmStop> mStop = SmStop::No;  // Never reset.
    std::atomic<bool> mAborted = false;
    std::atomic<std::uint64_t> mProgress = 0;
};

ImToolkit* CreateQVKStorageExportToolkit(const std::string& description);

}  // namespace NmToolkit
