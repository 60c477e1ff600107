#include "Toolkits/Storage/Source/RecordingRuns.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <thread>

#include "Primitives/Thread/Deadline.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Storage/Source/StorageSourceToolkit.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

constexpr char StorageSource[] = "//toolkit[provider='qvks']/config[table or get_source/table]";

constexpr std::chrono::milliseconds PollInterval{20};
constexpr auto LongestWait = NmTimeStamp::CmTimeSpan::FromMinutes(1);

struct SmRun {
    NmDatabase::SmRecordedSpan recorded;
    CmTimeSlice slice;
    CmTimeStamp lastRecord;
    std::map<std::string, NmDatabase::SmRecordedTable> last;  // For each name, the table that was recorded last.
};

std::vector<SmRun> FindRuns(const std::vector<SmNamedTable>& tables) {
    std::map<std::string, std::set<CmTimeStamp>> begins;
    for (const SmNamedTable& each : tables) begins[each.name].insert(each.table.slice.GetBegin());
    std::vector<SmRun> runs;
    for (const SmNamedTable& each : tables) {
        const std::string& name = each.name;
        const NmDatabase::SmRecordedTable& table = each.table;
        const CmTimeStamp begin = table.slice.GetBegin();
        const auto follows = [&](const NmDatabase::SmRecordedTable& last) {
            const auto next = begins[name].upper_bound(last.slice.GetBegin());
            return next != begins[name].end() && *next == begin && begin > last.lastRecord &&
                   begin >= last.slice.GetEnd();
        };
        const bool isFirst = runs.empty() || !runs.back().last.contains(name);
        if (runs.empty() || (!isFirst && !follows(runs.back().last[name])))
            runs.push_back({{table.recorded, table.recorded}, table.slice, {}, {}});
        SmRun& run = runs.back();
        run.recorded.last = table.recorded;
        run.slice = run.slice.Unite(table.slice);
        run.lastRecord = std::max(run.lastRecord, table.lastRecord);
        run.last.insert_or_assign(name, table);
    }
    return runs;
}

}  // namespace

std::vector<SmRecordingRun> FindRecordingRuns(const std::string& description, const CmTimeSlice& span,
                                              const std::function<bool()>& isCancelled) {
    const auto document = NmXerces::CmXmlWrapper::LoadXml(description);
    const auto settings = document->SelectSingleNode(StorageSource);
    if (!settings) return {{description}};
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

    std::vector<SmRecordingRun> runs;
    const auto table = settings->SelectSingleNode("table | get_source/table");
    for (const SmRun& run : FindRuns(tables.value_or(std::vector<SmNamedTable>()))) {
        if (!run.slice.Overlaps(span)) continue;
        table->SetAttributeValue("recorded_from", std::to_string(run.recorded.first.GetAsMilliseconds()));
        table->SetAttributeValue("recorded_to", std::to_string(run.recorded.last.GetAsMilliseconds()));
        runs.push_back({document->GetDocumentElement()->ToString("UTF-8"), run.lastRecord});
    }
    if (runs.empty()) runs.push_back({description});
    return runs;
}

}  // namespace NmToolkit
