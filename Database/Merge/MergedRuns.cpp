#include "Database/Merge/MergedRuns.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "Database/ArchiveMap/PlayingOrder.h"

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

struct SmPart {
    std::size_t live;  // The number of the live table.
    bool isLate;       // It was recorded after the search, and is played after all others.
    // When it is played. Where a clock was set back, that is when the table before it ended.
    CmTimeStamp time;
    SmRecordedTable table;
};

// Adds the tables of one live table in the order in which it is played alone. Those of the same place are one part,
// because a cursor cannot tell them apart. Most of them are copies.
void AddParts(std::size_t live, const std::vector<SmRecordedTable>& tables, CmTimeStamp searchedAt,
              std::vector<SmPart>& parts) {
    if (tables.empty()) return;
    std::map<CmTimeStamp, SmRecordedTable> byRecordingPlace;
    for (const SmRecordedTable& table : tables) {
        SmRecordedTable& joined = byRecordingPlace.try_emplace(table.recordingPlace, table).first->second;
        joined.slice = joined.slice.Unite(table.slice);
        joined.lastRecord = std::max(joined.lastRecord, table.lastRecord);
    }
    const SmRecordedTable newest = byRecordingPlace.extract(tables.back().recordingPlace).mapped();
    CmPlayingOrder order;
    std::vector<std::pair<SmPlayingPlace, SmRecordedTable>> played;
    for (const auto& [recordingPlace, table] : byRecordingPlace) played.emplace_back(order.Add(table), table);
    order.SetLive(newest.recordingPlace, newest.slice, searchedAt);
    for (auto& each : played) each.first = order.GetPlace(each.first);
    std::ranges::sort(played, {}, [](const auto& each) { return each.first.number; });
    played.emplace_back(order.GetPlaceOfLive(), newest);

    for (std::size_t i = 0; i < played.size(); ++i) {
        const SmRecordedTable& table = played[i].second;
        CmTimeStamp time = table.slice.GetBegin();
        if (i != 0) time = std::max({time, parts.back().time, played[i - 1].second.slice.GetEnd()});
        parts.push_back({live, table.recordingPlace > searchedAt, time, table});
    }
}

}  // namespace

std::vector<SmMergedRun> FindMergedRuns(const std::vector<std::vector<SmRecordedTable>>& tables,
                                        CmTimeStamp searchedAt) {
    constexpr auto isEarlier = [](const SmPart& a, const SmPart& b) {
        return std::tie(a.isLate, a.time) < std::tie(b.isLate, b.time);
    };
    const CmTimeStamp never(NmTimeStamp::SmStampKind::Maximum);
    std::vector<SmPart> parts;
    for (std::size_t live = 0; live < tables.size(); ++live)
        AddParts(live, tables[live], live == 0 ? searchedAt : never, parts);
    std::stable_sort(parts.begin(), parts.end(), isEarlier);

    std::vector<SmMergedRun> runs;
    std::vector<const SmRecordedTable*> last;  // In the current run, for each live table.
    for (const SmPart& part : parts) {
        if (runs.empty() || (last[part.live] && !CanFollow(*last[part.live], part.table.slice.GetBegin()))) {
            last.assign(tables.size(), nullptr);
            runs.push_back({std::vector<SmMergedRun::SmTables>(tables.size()), {}});
        }
        SmMergedRun& run = runs.back();
        run.recorded[part.live].only.insert(part.table.recordingPlace);
        run.slice = run.slice.Unite(part.table.slice);
        if (part.table.recordingPlace == tables[part.live].back().recordingPlace) run.slice.SetEnd(never);
        last[part.live] = &part.table;
    }
    return runs;
}

}  // namespace NmDatabase
