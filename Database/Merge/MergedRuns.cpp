#include "Database/Merge/MergedRuns.h"

#include <algorithm>
#include <set>
#include <utility>

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

struct SmRecording : SmRecordedTable {
    std::size_t live;  // The number of its live table.
    std::set<CmTimeStamp> ages = {};
    bool isNewest = false;  // A live table plays it last.
};

std::vector<SmRecording> FindRecordings(const std::vector<std::vector<SmRecordedTable>>& tables,
                                        CmTimeStamp searchedAt) {
    std::vector<SmRecording> recordings;
    for (std::size_t live = 0; live < tables.size(); ++live) {
        for (const SmRecordedTable& table : tables[live]) {
            const bool continues = !recordings.empty() && recordings.back().live == live &&
                                   Continues(recordings.back(), table.slice.GetBegin());
            if (!continues) recordings.push_back({table, live});
            recordings.back().ages.insert(table.recorded);
            recordings.back().slice.SetEnd(table.slice.GetEnd());
            recordings.back().lastRecord = table.lastRecord;
        }
        if (!tables[live].empty()) recordings.back().isNewest = true;
    }
    const auto rank = [searchedAt](const SmRecording& each) {
        const bool isLate = each.live == 0 && (each.isNewest || *each.ages.rbegin() >= searchedAt);
        return std::pair(isLate, isLate ? CmTimeStamp() : each.slice.GetBegin());
    };
    std::stable_sort(recordings.begin(), recordings.end(),
                     [&](const SmRecording& a, const SmRecording& b) { return rank(a) < rank(b); });
    return recordings;
}

}  // namespace

std::vector<SmMergedRun> FindMergedRuns(const std::vector<std::vector<SmRecordedTable>>& tables,
                                        CmTimeStamp searchedAt) {
    std::vector<SmMergedRun> runs;
    std::vector<const SmRecording*> last;  // In the current run, for each live table.
    const std::vector<SmRecording> recordings = FindRecordings(tables, searchedAt);
    for (const SmRecording& recording : recordings) {
        const SmRecording* const previous = runs.empty() ? nullptr : last[recording.live];
        const bool continues =
            previous == nullptr || (!previous->isNewest && CanFollow(*previous, recording.slice.GetBegin()));
        if (runs.empty() || !continues) {
            last.assign(tables.size(), nullptr);
            // No table is as old as this.
            const SmRecordedSpan nothing{.last = CmTimeStamp(NmTimeStamp::SmStampKind::Minimum)};
            runs.push_back({std::vector<SmRecordedSpan>(tables.size(), nothing), {}});
        }
        SmRecordedSpan& recorded = runs.back().recorded[recording.live];
        recorded.last = CmTimeStamp(NmTimeStamp::SmStampKind::Maximum);
        recorded.only.insert(recording.ages.begin(), recording.ages.end());
        runs.back().slice = runs.back().slice.Unite(recording.slice);
        if (recording.isNewest) runs.back().slice.SetEnd(recorded.last);
        last[recording.live] = &recording;
    }
    return runs;
}

}  // namespace NmDatabase
