// Random tables, and the rules that a merge cursor must keep over any two of them. The tests of this module apply them
// to cursors in memory, and those of the client to real tables.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "Database/Table/ImTableReadCursor.h"

namespace NmDatabase::NmMergeTesting {

using NmInterface::ImTableReadCursor;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using enum SmMoveMode;

// A record is the list of its picture times, a sequence a list of records, and a table a list of sequences.
using CmTimes = std::vector<std::int64_t>;
using CmSequence = std::vector<CmTimes>;
using CmTimeLine = std::vector<CmSequence>;

inline CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }

inline std::string Describe(const CmTimeSlice& slice) {
    if (!slice.IsValid()) return "none";
    return std::to_string(slice.GetBegin().GetAsMilliseconds()) + "-" +
           std::to_string(slice.GetEnd().GetAsMilliseconds());
}

inline std::string Describe(const std::vector<CmTimeSlice>& slices) {
    std::string text;
    for (const CmTimeSlice& slice : slices) text += (text.empty() ? "" : " ") + Describe(slice);
    return text;
}

// What a move mode means for a plain list of records. At equal distance a table takes the earlier record.
inline std::optional<std::size_t> Select(const std::vector<CmTimeSlice>& slices, CmTimeStamp time, SmMoveMode mode) {
    std::optional<std::size_t> found;
    // The distance is zero or negative inside a slice, so a record that holds the time beats those
    // that do not. At 1100, the slices 1000-1080 and 1120-1200 both give 20, and the strict
    // comparison below keeps the first.
    const auto distance = [&](const CmTimeSlice& s) { return std::max(s.GetBegin() - time, time - s.GetEnd()); };
    for (std::size_t i = 0; i < slices.size(); ++i) {
        const CmTimeStamp begin = slices[i].GetBegin(), end = slices[i].GetEnd();
        // Before needs a record that has ended by the time, AtOrBefore only one that has begun.
        // The loop goes on, so the last match wins. At 1040, the slice 1000-1080 matches
        // AtOrBefore but not Before.
        if ((mode == Before && begin < time && end <= time) || (mode == AtOrBefore && begin <= time)) found = i;
        // Slices are in order of time, so the first match is the answer. At 1080, AtOrAfter passes
        // over 1000-1080, whose end is not later, but takes a record of the single picture 1080.
        if ((mode == After && begin > time) || (mode == AtOrAfter && (begin == time || end > time))) return i;
        if (mode == Nearest && (!found || distance(slices[i]) < distance(slices[*found]))) found = i;
    }
    return found;
}

inline std::vector<CmTimeSlice> Walk(ImTableReadCursor& cursor, CmColumnId column, SmMoveMode direction) {
    std::vector<CmTimeSlice> walk;
    const bool forward = direction == After;
    // The limit of 200 records ends the walk even if a cursor never reports its end.
    for (bool found = forward ? cursor.MoveFirst(column) : cursor.MoveLast(column); found && walk.size() < 200;
         found = forward ? cursor.MoveNext(column) : cursor.MovePrevious(column))
        walk.push_back(cursor.GetTimeSlice(column));
    if (!forward) std::reverse(walk.begin(), walk.end());
    return walk;
}

inline CmTimes Group(std::int64_t begin, std::int64_t end) {
    CmTimes times;
    // Pictures are 40 ms apart and the end counts: 1000 to 1080 gives 1000, 1040 and 1080.
    for (std::int64_t time = begin; time <= end; time += 40) times.push_back(time);
    return times;
}

inline CmTimeLine MakeRandomTable(std::mt19937& random) {
    const auto below = [&](unsigned limit) { return static_cast<std::int64_t>(random() % limit); };
    // About one table in three has only records of a single picture, whose begin and end are
    // equal. In the others a record has one to six pictures.
    const unsigned longestGroup = below(3) == 0 ? 1 : 6;
    // Steps of 20 under a picture distance of 40 let the pictures of two tables coincide or fall
    // halfway between each other.
    std::int64_t time = 1000 + 20 * below(20);
    CmTimeLine table(below(4));
    for (CmSequence& sequence : table) {
        sequence.resize(1 + below(4));
        for (CmTimes& record : sequence) {
            record = Group(time, time + 40 * below(longestGroup));
            // The next record starts one picture distance later, so records of a table never
            // overlap or touch. A new sequence adds 0 to 380 to that.
            time = record.back() + 40;
        }
        time += 20 * below(20);
    }
    return table;
}

inline void CheckRecordsAndNeighbours(ImTableReadCursor& merged, CmColumnId column,
                                      const std::vector<CmTimeSlice>& walk) {
    for (std::size_t i = 0; i < walk.size(); ++i) {
        // Reading the record in the last round must not have moved the cursor, or MoveNext would
        // lead to a wrong record.
        ASSERT_TRUE(i == 0 ? merged.MoveFirst(column) : merged.MoveNext(column));
        CmTimeSlice previous, next;
        SmRecordRequest request{nullptr, &previous, &next};
        merged.GetRecords({&column, 1}, {&request, 1});
        ASSERT_TRUE(request.record);
        ASSERT_EQ(Describe(request.record->GetTimeSlice()), Describe(walk[i]));
        ASSERT_EQ(merged.GetNumberOfSubRecords(column), request.record->GetNumberOfSubRecords());
        ASSERT_EQ(Describe(previous), Describe(i > 0 ? walk[i - 1] : CmTimeSlice()));
        ASSERT_EQ(Describe(next), Describe(i + 1 < walk.size() ? walk[i + 1] : CmTimeSlice()));
    }
}

inline void CheckMoveTo(ImTableReadCursor& merged, CmColumnId column, const std::vector<CmTimeSlice>& walk,
                        std::mt19937& random) {
    for (int i = 0; i < 40; ++i) {
        // Times from 960 to 3450 in steps of 10 reach before the earliest possible record and fall
        // between pictures as well as on them.
        const CmTimeStamp time(960 + 10 * static_cast<std::int64_t>(random() % 250));
        const auto mode = static_cast<SmMoveMode>(random() % 5);
        const auto expected = Select(walk, time, mode);
        const CmTimeSlice found = merged.MoveTo(column, time, mode) ? merged.GetTimeSlice(column) : CmTimeSlice();
        // Nearest may take either record at equal distance. With 1000-1080 and 1120-1200 at 1100,
        // Select gives the first, but 1120-1100 equals 1100-1080, so the second is accepted too.
        const bool isTie = mode == Nearest && expected && found.GetBegin() - time == time - walk[*expected].GetEnd();
        ASSERT_EQ(Describe(found),
                  Describe(expected ? walk[*expected + (isTie && found != walk[*expected])] : CmTimeSlice()))
            << "column " << column << ", time " << time.GetAsMilliseconds() << ", mode " << static_cast<int>(mode)
            << ", walk " << Describe(walk);
        if (found.IsValid() && i % 2 == 0) {  // Lets the next move use the known neighbours.
            CmTimeSlice previous, next;
            SmRecordRequest request{nullptr, &previous, &next};
            merged.GetRecords({&column, 1}, {&request, 1});
        }
    }
}

// `first` and `second` read the two tables alone.
inline void CheckMergedCursor(ImTableReadCursor& merged, ImTableReadCursor& first, ImTableReadCursor& second,
                              std::mt19937& random) {
    for (const char* const name : {MediaColumnName, CommitSequenceColumnName}) {
        const CmColumnId column = merged.GetColumnId(name);
        const std::vector<CmTimeSlice> walk = Walk(merged, column, After);
        // Merged records must be in order and must not share even a single time.
        for (std::size_t i = 1; i < walk.size(); ++i)
            ASSERT_LT(walk[i - 1].GetEnd(), walk[i].GetBegin()) << Describe(walk);
        ASSERT_EQ(Describe(Walk(merged, column, Before)), Describe(walk)) << "column " << column;
        // An ASSERT in a called function only leaves that function, so the macro is needed to stop
        // here as well.
        ASSERT_NO_FATAL_FAILURE(CheckRecordsAndNeighbours(merged, column, walk)) << "column " << column;
        ASSERT_NO_FATAL_FAILURE(CheckMoveTo(merged, column, walk, random));
    }
    const auto list = [](ImTableReadCursor& cursor, const char* name) {
        return Walk(cursor, cursor.GetColumnId(name), After);
    };
    const std::vector<CmTimeSlice> walk = list(merged, MediaColumnName);
    // "Next sequence" finds each sequence of the first table, also if a record of the second one hides it.
    const std::vector<CmTimeSlice> sequences = list(merged, CommitSequenceColumnName),
                                   media = list(first, MediaColumnName);
    for (const CmTimeSlice& sequence : list(first, CommitSequenceColumnName)) {
        const auto begin = std::ranges::find_if(media, [&](const auto& record) { return record.Overlaps(sequence); });
        if (begin == media.end()) continue;  // It was thinned.
        // A record of the other table may cover the start, so the merged record at or after it
        // must begin exactly one merged sequence.
        const CmTimeStamp shown = walk[Select(walk, begin->GetBegin(), AtOrAfter).value()].GetBegin();
        ASSERT_EQ(std::ranges::count(sequences, shown, &CmTimeSlice::GetBegin), 1)
            << Describe(*begin) << " in " << Describe(sequences);
    }
    for (ImTableReadCursor* const own : {&first, &second}) {
        const std::vector<CmTimeSlice> others = list(own == &first ? second : first, CommitSequenceColumnName);
        for (const CmTimeSlice& record : list(*own, MediaColumnName)) {
            // Nothing in the other table competes with a record outside all its sequences, so it
            // must appear once and uncut. Records that overlap a sequence may be cut or hidden and
            // are left out.
            if (std::any_of(others.begin(), others.end(), [&](const auto& s) { return s.Overlaps(record); })) continue;
            ASSERT_EQ(std::count(walk.begin(), walk.end(), record), 1) << Describe(record) << " in " << Describe(walk);
        }
    }
}

}  // namespace NmDatabase::NmMergeTesting
