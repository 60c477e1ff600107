#include "Database/Column/Internal/RecordOrder.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <span>
#include <tuple>
#include <utility>

namespace NmDatabase {
namespace {

// The earliest time at which the next record may begin.
std::uint64_t GetNextBegin(const SmSecondaryEntry& record) {
    return std::max(record.times.endTicks, record.times.beginTicks + 1);
}

// The longest chain of records of which each follows the one before it. For each length, `ends` has the last record of
// the chain that ends earliest.
std::vector<bool> FindLongestChain(const std::vector<SmSecondaryEntry>& records) {
    constexpr std::size_t none = SIZE_MAX;
    std::vector<std::size_t> ends, previous(records.size(), none);
    for (std::size_t index = 0; index != records.size(); ++index) {
        const SmIndexTimes& times = records[index].times;
        if (times.beginTicks > times.endTicks) continue;
        const auto end = std::partition_point(ends.begin(), ends.end(), [&](std::size_t each) {
            return GetNextBegin(records[each]) <= times.beginTicks;
        });
        if (end != ends.begin()) previous[index] = *std::prev(end);
        if (end == ends.end())
            ends.push_back(index);
        else if (GetNextBegin(records[index]) < GetNextBegin(records[*end]))
            *end = index;
    }
    std::vector<bool> chain(records.size());
    for (std::size_t index = ends.empty() ? none : ends.back(); index != none; index = previous[index])
        chain[index] = true;
    return chain;
}

// Puts the blocks of records that are sorted by block and offset in time order. The median tells the place of a block,
// whatever a single damaged time says. Of two records in the middle, the earlier or the later one can be damaged.
enum class SmMedian { Earlier, Later };

std::vector<SmSecondaryEntry> OrderBlocks(std::span<const SmSecondaryEntry> records, SmMedian median) {
    struct SmBlockOfRecords {
        std::uint64_t time;
        std::span<const SmSecondaryEntry> records;
    };
    std::vector<SmBlockOfRecords> blocks;
    std::vector<std::uint64_t> times;
    for (std::span<const SmSecondaryEntry> rest = records; !rest.empty(); rest = rest.subspan(times.size())) {
        times.clear();
        for (const SmSecondaryEntry& each : rest) {
            if (each.blockNumber != rest.front().blockNumber) break;
            times.push_back(each.times.beginTicks);
        }
        const std::size_t index = (times.size() - (median == SmMedian::Earlier ? 1 : 0)) / 2;
        const auto middle = times.begin() + static_cast<std::ptrdiff_t>(index);
        std::nth_element(times.begin(), middle, times.end());
        blocks.push_back({*middle, rest.first(times.size())});
    }
    std::stable_sort(blocks.begin(), blocks.end(),
                     [](const SmBlockOfRecords& a, const SmBlockOfRecords& b) { return a.time < b.time; });
    std::vector<SmSecondaryEntry> ordered;
    ordered.reserve(records.size());
    for (const SmBlockOfRecords& block : blocks)
        ordered.insert(ordered.end(), block.records.begin(), block.records.end());
    return ordered;
}

}  // namespace

void DropContradictions(std::vector<SmSecondaryEntry>& records, std::vector<SmSecondaryEntry>& dropped) {
    std::sort(records.begin(), records.end(), [](const SmSecondaryEntry& a, const SmSecondaryEntry& b) {
        return std::tie(a.blockNumber, a.beginOffset) < std::tie(b.blockNumber, b.beginOffset);
    });
    const auto count = [](const std::vector<bool>& chain) { return std::count(chain.begin(), chain.end(), true); };
    std::vector<SmSecondaryEntry> ordered = OrderBlocks(records, SmMedian::Earlier);
    std::vector<bool> chain = FindLongestChain(ordered);
    if (static_cast<std::size_t>(count(chain)) != ordered.size()) {
        std::vector<SmSecondaryEntry> other = OrderBlocks(records, SmMedian::Later);
        if (std::vector<bool> longer = FindLongestChain(other); count(longer) > count(chain)) {
            ordered = std::move(other);
            chain = std::move(longer);
        }
    }
    records.clear();
    for (std::size_t index = 0; index != ordered.size(); ++index)
        (chain[index] ? records : dropped).push_back(ordered[index]);
}

}  // namespace NmDatabase
