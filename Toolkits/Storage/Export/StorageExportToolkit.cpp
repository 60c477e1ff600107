#include "Toolkits/Storage/Export/StorageExportToolkit.h"

#include <algorithm>
#include <utility>

#include "Toolkits/Framework/Data/ExportData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Storage/Export/BankLock.h"
#include "Toolkits/Storage/Export/ExportWriter.h"
#include "Toolkits/Storage/Export/SizeEstimate.h"

namespace NmToolkit {
namespace {

constexpr std::int64_t Complete = 100;

// Nobody who verifies copied signatures could tell an unreadable record from a removed one.
void RequireWholeRecords(const CmExportReader& reader, const SmStorageExportSettings& settings) {
    const SmSigningSettings& signing = settings.signing;
    if (signing.recorded != SmSignatureMode::Include && signing.exported != SmSignatureMode::Include) return;
    const std::string missing = reader.GetPassedRecords().Describe(settings.span);
    if (!missing.empty())
        throw CmStreamError<ImStreamError::Read>("Signatures are copied, but these records cannot be read: " + missing);
}

// Returns whether there was anything to copy.
bool CopySpan(CmExportReader& reader, CmExportWriter& writer, const SmStorageExportSettings& settings,
              const SmRunControl& control) {
    const NmTimeStamp::CmTimeSlice& span = settings.span;
    const std::int64_t begin = span.GetBegin().GetAsMilliseconds(), end = span.GetEnd().GetAsMilliseconds();
    if (!reader.MoveTo(begin, end)) return false;
    bool copied = false;
    while (const std::optional<SmExportItem> item = reader.Read(end)) {
        RequireWholeRecords(reader, settings);
        if (item->goesBack) writer.BeginRun();
        writer.Write(*item);
        copied = true;
        control.setProgress(end == begin ? Complete
                                         : (item->data->GetBeginTimeStamp() - begin) * Complete / (end - begin));
    }
    RequireWholeRecords(reader, settings);
    return copied;
}

}  // namespace

const SmStorageExportSettings& CmQVKStorageExportToolkit::GetSettings() {
    if (!mSettings) mSettings = ReadStorageExportSettings(mDescription);
    return *mSettings;
}

SmRunControl CmQVKStorageExportToolkit::MakeControl(std::function<bool()> isCancelled) {
    return {std::move(isCancelled),
            [this](std::int64_t percent) { mProgress = std::clamp<std::int64_t>(percent, 0, Complete); }};
}

// Keeps the progress of a run, and lets only toolkit errors out of it.
template <class Work>
std::uint32_t CmQVKStorageExportToolkit::Run(const Work& work) {
    struct SmCompletion {
        ~SmCompletion() { progress = Complete; }
        std::atomic<std::uint64_t>& progress;
    } completion{mProgress};
    mProgress = 0;
    try {
        return work();
    } catch (const ImToolkitError&) {
        throw;
    } catch (const NmError::CmError& error) {
        throw CmStreamError<ImStreamError::Write>(error.GetDescription());
    } catch (const std::exception& error) {
        throw CmStreamError<ImStreamError::Write>(error.what());
    }
}

std::uint32_t CmQVKStorageExportToolkit::Export(ImData*& result, std::string* text) {
    result = nullptr;
    const SmRunControl control = MakeControl([this] { return mStop != SmStop::No; });
    const SmStorageExportSettings& settings = GetSettings();
    SmFoundRuns found = FindRecordingRuns({settings.source}, settings.span, control.isCancelled);
    if (settings.signing.exported == SmSignatureMode::Include &&
        std::ranges::any_of(found.runs, &SmRecordingRun::hasTwins))
        throw CmStreamError<ImStreamError::Read>(
            "Two tables have the same age, so one of them is not from the export.");
    CmExportReader reader(mExportSources, BuildConditionalDecoderConfigXml(settings.source, settings), found.runs,
                          control, "Received two consecutive data records with same time stamp: ");
    return Run([&] { return RunExport(reader, found, control, result, text); });
}

std::uint32_t CmQVKStorageExportToolkit::RunExport(CmExportReader& reader, SmFoundRuns& found,
                                                   const SmRunControl& control, ImData*& result, std::string* text) {
    const SmStorageExportSettings& settings = GetSettings();
    CmBankLock bankLock(settings.bankPath);
    if (!reader.Connect(CmExportWriter::GetRequiredProperties(settings.signing)) ||
        !bankLock.Acquire(control.isCancelled))
        return StatusEnded;

    CmExportWriter writer(settings);
    const auto findLosses = [&] {
        mExportSources.FindLosses({settings.source}, settings.span, control.isCancelled, found);
        RequireWholeRecords(reader, settings);
    };
    bool copied = false;
    try {
        copied = CopySpan(reader, writer, settings, control);
        while (reader.ConnectToNextRun()) {
            writer.BeginRun();
            copied = CopySpan(reader, writer, settings, control) || copied;
        }
    } catch (const ImSigningError&) {
        findLosses();  // Nobody has changed anything if an archive was deleted, or its disk was away.
        throw;
    }
    findLosses();
    const SmStop stop = mStop;
    writer.Close(stop == SmStop::DeleteTable ? SmTableFate::Delete : SmTableFate::Keep);
    if (stop == SmStop::DeleteTable) bankLock.RemoveCreatedFolders();
    if (stop != SmStop::No) return StatusEnded;

    const std::string missing = reader.GetPassedRecords().Describe(settings.span);
    if (!copied && !missing.empty())
        throw CmStreamError<ImStreamError::Read>("None of the records can be read: " + missing);
    if (text != nullptr) *text = BuildStorageSourceConfigXml(settings);
    auto properties = writer.GetResultProperties();
    found.DescribeLosses(missing, *properties);
    result = new CmToolkitExportData(std::move(properties));
    return copied ? StatusSuccess : StatusNone;
}

void CmQVKStorageExportToolkit::Stop(bool keep) {
    mStop = keep ? SmStop::KeepTable : SmStop::DeleteTable;
    mExportSources.BreakAll();
}

std::uint32_t CmQVKStorageExportToolkit::Estimate(std::uint64_t& size) {
    mAborted = false;
    const SmStorageExportSettings& settings = GetSettings();
    const SmRunControl control = MakeControl([this] { return mAborted.load(); });
    CmExportReader reader(mEstimateSources, settings.source,
                          FindRecordingRuns({settings.source}, settings.span, control.isCancelled).runs, control,
                          "Estimation received two consecutive data records with same time stamp: ");
    return Run([&] {
        size = EstimateExportSize(reader, settings, control);
        return mAborted ? StatusEnded : StatusSuccess;
    });
}

void CmQVKStorageExportToolkit::Abort() {
    mAborted = true;
    mEstimateSources.BreakAll();
}

std::uint64_t CmQVKStorageExportToolkit::GetProgress(std::string* text) {
    if (text != nullptr) text->clear();
    return mProgress;
}

void CmQVKStorageExportToolkit::UpdateConfigurationList(const ConfigurationList& settings) {
    mExportSources.Update(settings);
    mEstimateSources.Update(settings);
}

void CmQVKStorageExportToolkit::UpdateConfiguration(const std::string& name, const std::string& value) {
    UpdateConfigurationList({{name, value}});
}

ImToolkit* CreateQVKStorageExportToolkit(const std::string& description) {
    return new CmQVKStorageExportToolkit(description);
}

}  // namespace NmToolkit
