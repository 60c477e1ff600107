/*
 * Copies the items of each recording run of a source into one table, or estimates how large that
 * would be. Export finds the runs and opens a reader over them; RunExport then holds the bank lock
 * while CopyRun passes items from the reader to the writer, run by run. The writer is closed after
 * the last run and the search for losses, and the result is built after that. Export and Estimate
 * share Run, which converts errors, and mProgress, which the control from MakeControl updates and
 * GetProgress reads.
 */
#include "Toolkits/Storage/Export/StorageExportToolkit.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <utility>

#include "Toolkits/Framework/Data/ExportData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Storage/Export/BankLock.h"
#include "Toolkits/Storage/Export/ExportWriter.h"
#include "Toolkits/Storage/Export/SizeEstimate.h"

namespace NmToolkit {

using PropertyKeys::ExportedSignatures;

namespace {

constexpr std::int64_t Complete = 100;

// Nobody who verifies copied signatures could tell an unreadable record from a removed one.
void RequireWholeRecords(const CmExportReader& reader, const SmStorageExportSettings& settings) {
    const SmSigningSettings& signing = settings.signing;
    // Without copied signatures, an unreadable record does not end the export. RunExport reports
    // it with the losses instead.
    if (signing.recorded != SmSignatureMode::Include && signing.exported != SmSignatureMode::Include) return;
    const std::string missing = reader.GetPassedRecords().DescribeUnreadable(settings.span);
    if (!missing.empty())
        throw CmStreamError<ImStreamError::Read>("Signatures are copied, but these records cannot be read: " + missing);
}

// Copies what one run has in the span, and returns whether there was anything. The rest is only verified, if it is.
bool CopyRun(CmExportReader& reader, CmExportWriter& writer, const SmStorageExportSettings& settings,
             const SmRunControl& control, bool verifiesRest) {
    const std::int64_t begin = settings.span.GetBegin().GetAsMilliseconds(),
                       end = settings.span.GetEnd().GetAsMilliseconds();
    bool isFound = reader.MoveTo(begin, end);
    // Without verification, first is the lowest time there is, so an item that begins before the
    // span but is delivered for it is copied too.
    std::int64_t first = AnyTime.GetBegin().GetAsMilliseconds(), last = end;
    if (verifiesRest) {
        // This look ahead finds where copying starts. If the span is 1000 to 5000 and its first
        // item begins at 800, first becomes 800: items before 800 and after 5000 are only
        // verified, and those between are written. If the span has no item, first becomes the end
        // of all time.
        const std::optional<SmExportItem> item = isFound ? reader.Read(end) : std::nullopt;
        isFound = reader.MoveTo(first, last = AnyTime.GetEnd().GetAsMilliseconds());
        first = item ? item->data->GetBeginTimeStamp() : last;
    }
    if (!isFound) return false;
    bool copied = false;
    while (const std::optional<SmExportItem> item = reader.Read(last)) {
        // Reading the item may have passed an unreadable record, so this comes before the item is
        // written. The call after the loop covers records passed behind the last item.
        RequireWholeRecords(reader, settings);
        const std::int64_t time = item->data->GetBeginTimeStamp();
        if (item->goesBack) writer.BeginRun();
        if (first <= time && time <= end) {
            writer.Write(*item);
            copied = true;
        } else {
            writer.VerifyOnly(*item);
        }
        // With a span of 1000 to 5000, an item at 2000 gives 1000 * 100 / 4000 = 25. An item at
        // 800 gives -5, which MakeControl clamps to 0. An empty span would divide by zero, so it
        // counts as complete.
        control.setProgress(end == begin ? Complete : (time - begin) * Complete / (end - begin));
    }
    RequireWholeRecords(reader, settings);
    return copied;
}

}  // namespace

const SmStorageExportSettings& CmQVKStorageExportToolkit::GetSettings() {
    // A bad description shows up here, in a run, and not in the constructor. If reading throws,
    // mSettings stays empty and the next call tries again.
    if (!mSettings) mSettings = ReadStorageExportSettings(mDescription);
    return *mSettings;
}

SmRunControl CmQVKStorageExportToolkit::MakeControl(std::function<bool()> isCancelled) {
    // The progress function holds this toolkit's pointer, so the control must not outlive the
    // toolkit.
    return {std::move(isCancelled),
            [this](std::int64_t percent) { mProgress = std::clamp<std::int64_t>(percent, 0, Complete); }};
}

// Keeps the progress of a run, and lets only toolkit errors out of it.
template <class Work>
std::uint32_t CmQVKStorageExportToolkit::Run(const Work& work) {
    // The destructor runs on return and on throw alike, so progress reaches 100 even if the run
    // fails or is cancelled, and nobody who polls for it waits forever.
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
    // A Stop that came before Export still counts, because the flag is not cleared here.
    const SmRunControl control = MakeControl([this] { return mStop != SmStop::No; });
    const SmStorageExportSettings& settings = GetSettings();
    SmFoundRuns found = FindRecordingRuns({settings.source}, settings.span, control.isCancelled);
    // PlaysExport connects a reader of its own, so it is asked only if exported signatures are to
    // be copied.
    const bool verifiesExport = settings.signing.exported == SmSignatureMode::Include && PlaysExport(found, control);
    // A player of the folder shows more than the span.
    if (verifiesExport) found = FindRecordingRuns({settings.source}, AnyTime, control.isCancelled);
    // By now found may cover all times, so twins outside the span count as well.
    if (settings.signing.exported == SmSignatureMode::Include &&
        std::ranges::any_of(found.runs, &SmRecordingRun::hasTwins))
        throw CmStreamError<ImStreamError::Read>(
            "Two tables have the same place in the order of recording, so one of them is not from the export.");
    CmExportReader reader(mExportSources, BuildConditionalDecoderConfigXml(settings.source, settings), found.runs,
                          control, "Received two consecutive data records with same time stamp: ");
    return Run([&] { return RunExport(reader, found, verifiesExport, control, result, text); });
}

// Returns whether the first item of the span has an exported signature. All others must have one then.
bool CmQVKStorageExportToolkit::PlaysExport(const SmFoundRuns& found, const SmRunControl& control) {
    const SmStorageExportSettings& settings = GetSettings();
    const std::int64_t begin = settings.span.GetBegin().GetAsMilliseconds(),
                       end = settings.span.GetEnd().GetAsMilliseconds();
    CmExportReader reader(mExportSources, settings.source, found.runs, control, "");
    // Runs with nothing in the span are passed over until one delivers an item, and that item
    // alone decides.
    for (bool isOpen = reader.Connect({ExportedSignatures}); isOpen; isOpen = reader.ConnectToNextRun())
        if (reader.MoveTo(begin, end))
            if (const std::optional<SmExportItem> item = reader.Read(end))
                return item->GetBytes(ExportedSignatures) != nullptr;
    return false;
}

std::uint32_t CmQVKStorageExportToolkit::RunExport(CmExportReader& reader, SmFoundRuns& found, bool verifiesExport,
                                                   const SmRunControl& control, ImData*& result, std::string* text) {
    const SmStorageExportSettings& settings = GetSettings();
    // Declared before the writer and so destroyed after it: the folder stays locked until the
    // writer is gone.
    CmBankLock bankLock(settings.bankPath);
    // Connecting comes first, so no bank folder is created for a source that does not connect.
    if (!reader.Connect(CmExportWriter::GetRequiredProperties(settings.signing)) ||
        !bankLock.Acquire(control.isCancelled))
        return StatusEnded;

    CmExportWriter writer(settings);
    // This runs after a complete copy and after a signing error. In the second case, its read
    // error replaces the signing error if records prove unreadable.
    const auto findLosses = [&] {
        mExportSources.FindLosses({settings.source}, settings.span, control.isCancelled, found);
        RequireWholeRecords(reader, settings);
    };
    bool copied = false;
    try {
        copied = CopyRun(reader, writer, settings, control, verifiesExport);
        while (reader.ConnectToNextRun()) {
            writer.BeginRun();
            // CopyRun must stand on the left. Behind a true copied, it would not be called, and
            // all later runs would be skipped.
            copied = CopyRun(reader, writer, settings, control, verifiesExport) || copied;
        }
    } catch (const ImSigningError&) {
        findLosses();  // Nobody has changed anything if an archive was deleted, or its disk was away.
        throw;
    }
    findLosses();
    // Stop can change the flag at any moment. One copy makes the fate of the table, the removal of
    // folders and the returned status agree.
    const SmStop stop = mStop;
    writer.Close(stop == SmStop::DeleteTable ? SmTableFate::Delete : SmTableFate::Keep);
    // This deletes the whole bank directory, so the writer must be closed by now and the lock
    // still held.
    if (stop == SmStop::DeleteTable) bankLock.RemoveCreatedFolders();
    if (stop != SmStop::No) return StatusEnded;

    const std::string missing = reader.GetPassedRecords().Describe(settings.span);
    // Having copied nothing is an error only if records were unreadable. With an empty span, the
    // run goes on to StatusNone and still returns a result.
    if (!copied && !missing.empty())
        throw CmStreamError<ImStreamError::Read>("None of the records can be read: " + missing);
    if (text != nullptr) *text = BuildStorageSourceConfigXml(settings);
    auto properties = writer.GetResultProperties();
    found.DescribeLosses(missing, *properties);
    // Nothing here keeps the pointer, so the object passes to the caller. On every earlier way
    // out, result is still null.
    result = new CmToolkitExportData(std::move(properties));
    return copied ? StatusSuccess : StatusNone;
}

void CmQVKStorageExportToolkit::Stop(bool keep) {
    mStop = keep ? SmStop::KeepTable : SmStop::DeleteTable;
    // The flag is set before the break, so a run that is interrupted by it finds the reason.
    mExportSources.BreakAll();
}

std::uint32_t CmQVKStorageExportToolkit::Estimate(std::uint64_t& size) {
    // Unlike mStop, this flag starts anew, so an estimate can follow one that was aborted.
    mAborted = false;
    const SmStorageExportSettings& settings = GetSettings();
    const SmRunControl control = MakeControl([this] { return mAborted.load(); });
    CmExportReader reader(mEstimateSources, settings.source,
                          FindRecordingRuns({settings.source}, settings.span, control.isCancelled).runs, control,
                          "Estimation received two consecutive data records with same time stamp: ");
    return Run([&] {
        size = EstimateExportSize(reader, settings, control);
        // After an Abort, size is set all the same, and the status alone tells that it is partial.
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
    // The description is not parsed yet, so a bad one does not fail here.
    return new CmQVKStorageExportToolkit(description);
}

}  // namespace NmToolkit
