#include "Toolkits/Storage/Source/RecordingRuns.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "Database/Merge/RecordedRuns.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Storage/Source/StorageSourceToolkit.h"

using NmDatabase::SmRecordedTable;
using NmTimeStamp::CmTimeSlice;

namespace NmToolkit {
namespace {

constexpr char StorageSource[] = "//toolkit[provider='qvks']/config[table or get_source/table]";

constexpr std::chrono::milliseconds PollInterval{20};
constexpr auto LongestWait = NmTimeStamp::CmTimeSpan::FromMinutes(1);

// Returns the tables that a description's storage source plays, in the order in which they were recorded.
std::vector<SmNamedTable> FindTables(const std::string& description, const std::function<bool()>& isCancelled) {
    const auto document = NmXerces::CmXmlWrapper::LoadXml(description);
    const auto settings = document->SelectSingleNode(StorageSource);
    if (!settings) return {};
    CmQVKStorageSourceToolkit source(settings->SelectSingleNode("..")->ToString("UTF-8"));
    source.ConnectSimple(0);
    const auto end = NmThread::CmDeadline::After(LongestWait);
    auto tables = source.GetRecordedTables();
    for (; !tables && !isCancelled(); tables = source.GetRecordedTables()) {
        if (end.IsOver())
            throw CmStreamError<ImStreamError::Read>(
                "The database is still repairing a part of this recording after a crash.");
        std::this_thread::sleep_for(PollInterval);
    }
    source.Disconnect();
    return tables.value_or(std::vector<SmNamedTable>());
}

}  // namespace

std::vector<SmRecordingRun> FindRecordingRuns(const std::vector<std::string>& sources, const CmTimeSlice& span,
                                              const std::function<bool()>& isCancelled) {
    std::map<SmRecordingRun::CmKey, std::vector<SmRecordedTable>> found;
    for (std::size_t source = 0; source < sources.size(); ++source)
        for (const SmNamedTable& each : FindTables(sources[source], isCancelled))
            found[{source, each.name}].push_back(each.table);
    std::vector<std::vector<SmRecordedTable>> tables;
    for (const auto& each : found) tables.push_back(each.second);

    std::vector<SmRecordingRun> runs;
    for (const NmDatabase::SmRecordedRun& each : FindRecordedRuns(tables)) {
        SmRecordingRun& run = runs.emplace_back(SmRecordingRun{each.recorded});
        auto slice = each.slices.begin();
        for (const auto& live : found)
            if (const CmTimeSlice next = *slice++; next.IsValid()) run.slices[live.first] = next;
    }
    std::erase_if(runs, [&](const SmRecordingRun& run) {
        return std::ranges::none_of(run.slices, [&](const auto& each) { return each.second.Overlaps(span); });
    });
    if (runs.empty()) runs.emplace_back();
    return runs;
}

std::string LimitToRun(const std::string& source, const SmRecordingRun& run) {
    if (run.recorded == NmDatabase::SmRecordedSpan()) return source;
    const auto document = NmXerces::CmXmlWrapper::LoadXml(source);
    const auto settings = document->SelectSingleNode(StorageSource);
    if (!settings) return source;
    const auto table = settings->SelectSingleNode("table | get_source/table");
    table->SetAttributeValue("recorded_from", std::to_string(run.recorded.first.GetAsMilliseconds()));
    table->SetAttributeValue("recorded_to", std::to_string(run.recorded.last.GetAsMilliseconds()));
    return document->GetDocumentElement()->ToString("UTF-8");
}

}  // namespace NmToolkit
