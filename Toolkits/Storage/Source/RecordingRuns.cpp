/*
 * Cuts the recorded tables of several sources into runs. Each description is loaded, its storage
 * source is connected for as long as it takes to list the tables, and the tables of all sources
 * are sorted by recording place. A table that does not follow the last one of its key starts a new
 * run. Runs outside the span are dropped at the end, since the cutting needs their tables as
 * neighbours. LimitToRun writes the places of a run into a description, where
 * ReadStorageSourceSettings reads them.
 */
#include "Toolkits/Storage/Source/RecordingRuns.h"

#include <Ostrakit/PropertyKeys.h>

#include <algorithm>
#include <chrono>
#include <set>
#include <thread>

#include "Database/Merge/MergedRuns.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/Recordings.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Data/ExportData.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/Properties.h"
#include "Toolkits/Storage/Source/SourceSettings.h"
#include "Toolkits/Storage/Source/StorageSourceToolkit.h"

using NmDatabase::SmRecordedTable;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmToolkit {
namespace {

// Cancelling is looked at once in each of these steps while a repair is awaited.
constexpr std::chrono::milliseconds PollInterval{20};
constexpr auto LongestWait = NmTimeStamp::CmTimeSpan::FromMinutes(1);

// Returns null if the description has no storage source.
boost::shared_ptr<NmXerces::CmXmlNodeWrapper> FindStorageSource(NmXerces::CmXmlDocumentWrapper& description) {
    // For a source with a shared server, the outer toolkit matches, because its table stands
    // beside the inner toolkit under get_source.
    for (const auto& toolkit : description.SelectNodes("//toolkit"))
        if (toolkit->SelectSingleNode(GetStorageTablePath(*toolkit))) return toolkit;
    return nullptr;
}

// Returns the tables that a description's storage source plays, as CmQVKStorageSourceToolkit::GetRecordedTables does.
std::vector<SmNamedTable> FindTables(const std::string& description, const std::function<bool()>& isCancelled,
                                     SmFoundRuns& found) {
    const auto toolkit = FindStorageSource(*NmXerces::CmXmlWrapper::LoadXml(description));
    if (!toolkit) return {};
    // Only the storage source's own element is used, so the processing chains around it are not
    // built.
    CmQVKStorageSourceToolkit source(toolkit->ToString("UTF-8"));
    source.ConnectSimple(0);
    const auto end = NmThread::CmDeadline::After(LongestWait);
    auto tables = source.GetRecordedTables();
    // An empty optional means that the tables are not known yet. If the wait is cancelled, it
    // stays empty, and the caller gets an empty list instead of an error.
    for (; !tables && !isCancelled(); tables = source.GetRecordedTables()) {
        if (end.IsOver())
            throw CmStreamError<ImStreamError::Read>(
                "The database is still repairing a part of this recording after a crash.");
        std::this_thread::sleep_for(PollInterval);
    }
    SmSourceBanks banks = source.GetBanks();
    found.missingBanks.merge(banks.missing);
    found.absences += banks.absences;
    return tables.value_or(std::vector<SmNamedTable>());
}

// Returns whether a table continues where the one that was recorded before it has ended. What fills a gap between them
// is played there.
bool Follows(const SmRecordedTable& table, const SmRecordedTable& last, const std::set<CmTimeStamp>& begins) {
    const CmTimeStamp begin = table.slice.GetBegin();
    // This is the first table that begins after the last one did. If the last table is 0 to 10 and
    // this one begins at 100, it follows as long as no other begin, such as 50, lies between.
    const auto next = begins.upper_bound(last.slice.GetBegin());
    return CanFollow(last, begin) && (begin <= last.slice.GetEnd() + NmTimeStamp::LongestRecordInterval ||
                                      (next != begins.end() && *next == begin));
}

}  // namespace

void SmFoundRuns::DescribeLosses(const std::string& missingRecords, CmExportPropertySet& result) const {
    const auto tell = [&](const char* name, const std::string& text) {
        if (!text.empty()) result.AddProperty(name, new CmStringProperty(text));
    };
    std::string banks;  // One a line.
    for (const std::string& path : missingBanks) banks += (banks.empty() ? "" : "\n") + path;
    tell(PropertyKeys::RecordsMissing, missingRecords);
    tell(PropertyKeys::BanksMissing, banks);
}

std::unique_ptr<ImData> SmFoundRuns::MakeExportResult(const std::string& missingRecords) const {
    if (missingBanks.empty() && missingRecords.empty()) return nullptr;
    auto properties = std::make_unique<CmExportPropertySet>();
    DescribeLosses(missingRecords, *properties);
    return std::make_unique<CmToolkitExportData>(std::move(properties));
}

SmFoundRuns FindRecordingRuns(const std::vector<std::string>& sources, const CmTimeSlice& span,
                              const std::function<bool()>& isCancelled) {
    using CmKey = SmRecordingRun::CmKey;
    // Tables with the same place stay next to each other here, so that the loop below can treat
    // them as one group.
    std::multimap<CmTimeStamp, std::pair<CmKey, SmRecordedTable>> tables;  // By their places.
    std::map<CmKey, std::set<CmTimeStamp>> begins;
    std::map<CmKey, CmTimeStamp> livePlaces;  // A live table is played last, even if an archive is newer.
    SmFoundRuns found;
    for (std::size_t source = 0; source < sources.size(); ++source)
        for (const SmNamedTable& each : FindTables(sources[source], isCancelled, found)) {
            tables.insert({each.table.recordingPlace, {{source, each.name}, each.table}});
            begins[{source, each.name}].insert(each.table.slice.GetBegin());
            // Each table of a name overwrites the place of the one before it, so the last one that
            // the source lists counts as the live table.
            livePlaces[{source, each.name}] = each.table.recordingPlace;
        }

    std::map<CmKey, std::set<CmTimeStamp>> laterBegins = begins;  // Of the tables that are in no run yet.
    std::vector<SmRecordingRun>& runs = found.runs;
    std::map<CmKey, SmRecordedTable> last;  // The last table of each key in the current run.
    for (auto first = tables.begin(); first != tables.end();) {
        // Tables of one place are judged together. If one of them does not follow, the whole group
        // starts a new run, so no place is shared by two runs.
        const auto end = tables.upper_bound(first->first);
        const bool continues = !runs.empty() && std::all_of(first, end, [&](const auto& each) {
            const auto& [key, table] = each.second;
            const auto previous = last.find(key);
            if (previous == last.end()) return true;
            // A table from outside the span can have the key frame that this one needs, whatever was recorded before.
            const bool isInSpan = previous->second.slice.Overlaps(span);
            // Nothing follows a live table. After a table outside the span, begins that are
            // already in a run no longer count as lying between: with 0 to 10 last and 100 next,
            // an earlier recorded 50 does not cut.
            return previous->second.recordingPlace != livePlaces[key] &&
                   Follows(table, previous->second, isInSpan ? begins[key] : laterBegins[key]);
        });
        if (!continues) {
            last.clear();
            runs.push_back({{first->first, first->first}});
        }
        SmRecordingRun& run = runs.back();
        run.recorded.last = first->first;
        for (; first != end; ++first) {
            const auto& [key, table] = first->second;
            run.slices[key] = run.slices[key].Unite(table.slice);
            run.tables[key.first].push_back(table);
            const auto previous = last.find(key);
            // The map of last tables is updated one by one here, so the second table of a group
            // with the same key meets its twin.
            run.hasTwins |= previous != last.end() && previous->second.recordingPlace == table.recordingPlace;
            last.insert_or_assign(key, table);
            // The begin is removed only after the group was judged, because Follows has to find it
            // in the set.
            laterBegins[key].erase(table.slice.GetBegin());
        }
    }
    std::erase_if(runs, [&](const SmRecordingRun& run) {
        return std::ranges::none_of(run.slices, [&](const auto& each) { return each.second.Overlaps(span); });
    });
    // Callers can rely on at least one run. Its default span makes LimitToRun return the source
    // unchanged.
    if (runs.empty()) runs.emplace_back();
    return found;
}

std::string LimitToRun(const std::string& source, const SmRecordingRun& run) {
    if (run.recorded == NmDatabase::SmRecordedSpan()) return source;
    const auto document = NmXerces::CmXmlWrapper::LoadXml(source);
    const auto toolkit = FindStorageSource(*document);
    if (!toolkit) return source;
    // This finds a node, because FindStorageSource has chosen the toolkit by the same path.
    const auto table = toolkit->SelectSingleNode(GetStorageTablePath(*toolkit));
    table->SetAttributeValue("recorded_from", std::to_string(run.recorded.first.GetAsMilliseconds()));
    table->SetAttributeValue("recorded_to", std::to_string(run.recorded.last.GetAsMilliseconds()));
    return document->GetDocumentElement()->ToString("UTF-8");
}

}  // namespace NmToolkit
