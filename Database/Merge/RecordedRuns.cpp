/*
 * Sorts the tables of all live tables by the age of their recording and walks through them in
 * groups of equal age. A group extends the current run if each of its tables follows the last one
 * of its live table, and otherwise opens a new run, which forgets those last tables.
 */
#include "Database/Merge/RecordedRuns.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <utility>

using NmTimeStamp::CmTimeStamp;

namespace NmDatabase {
namespace {

// Returns whether a table goes on where the one that was recorded before it has ended.
bool Follows(const SmRecordedTable& table, const SmRecordedTable& last, const std::set<CmTimeStamp>& begins) {
    const CmTimeStamp begin = table.slice.GetBegin();
    // No other table of the live table may begin between the two, whichever run it belongs to.
    // With begins 10, 20 and 30, the table of 30 does not follow that of 10, because the united
    // slice would cover 20 as well.
    const auto next = begins.upper_bound(last.slice.GetBegin());
    return next != begins.end() && *next == begin && begin > last.lastRecord && begin >= last.slice.GetEnd();
}

}  // namespace

std::vector<SmRecordedRun> FindRecordedRuns(const std::vector<std::vector<SmRecordedTable>>& tables) {
    std::multimap<CmTimeStamp, std::pair<std::size_t, const SmRecordedTable*>> byAge;
    std::vector<std::set<CmTimeStamp>> begins(tables.size());
    for (std::size_t live = 0; live < tables.size(); ++live)
        for (const SmRecordedTable& table : tables[live]) {
            byAge.insert({table.recorded, {live, &table}});
            begins[live].insert(table.slice.GetBegin());
        }

    std::vector<SmRecordedRun> runs;
    std::vector<const SmRecordedTable*> last;  // Of the current run, for each live table.
    for (auto first = byAge.begin(); first != byAge.end();) {
        // Tables of equal age are accepted or refused together, so no age is split between two
        // runs.
        const auto end = byAge.upper_bound(first->first);
        const bool continues = !runs.empty() && std::all_of(first, end, [&](const auto& each) {
            const auto& [live, table] = each.second;
            return last[live] == nullptr || Follows(*table, *last[live], begins[live]);
        });
        if (!continues) {
            last.assign(tables.size(), nullptr);
            runs.push_back({{first->first, first->first}, std::vector<NmTimeStamp::CmTimeSlice>(tables.size())});
        }
        SmRecordedRun& run = runs.back();
        run.recorded.last = first->first;
        for (; first != end; ++first) {
            const auto& [live, table] = first->second;
            run.slices[live] = run.slices[live].Unite(table->slice);
            last[live] = table;
        }
    }
    return runs;
}

}  // namespace NmDatabase
