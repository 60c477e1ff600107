/*
 * Checks that a read cursor shows a live table and its archives as one time line, whatever splits,
 * moves, deletions and clock jumps do to them. The fixture records into the live table "Camera",
 * turns its contents into archives and registers those in the archive map. The tests keep their
 * own list of expected time slices and compare it with what a reader finds by walking, searching
 * and asking for neighbours. A hook behind the map's searches changes tables at the moment when
 * the cursor has chosen one but not yet read it. Random tests seed their generators with
 * constants, so that a failing sequence comes again.
 */
#include "Database/TableRegistry/ArchiveTableReadCursor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <thread>

#include "Database/ArchiveMap/ArchiveMap.h"
#include "Database/Signing/Signature.h"
#include "Database/Table/TableForTests.h"
#include "Database/Table/TableSplit.h"
#include "Testing/Errors.h"
#include "Testing/FaultyFiles.h"
#include "Testing/ManualClock.h"

using namespace NmDatabase;
using namespace NmTesting;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeSpan;
using NmTimeStamp::CmTimeStamp;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// The archive map, with a hook that lets a test overtake the cursor.
class CmObservedArchives : public ImArchiveTableBrowseSupport {
public:
    using Name = const std::string&;

    explicit CmObservedArchives(ImEventSink& events) : map(events) {}

    // The two lock calls go straight to the map. Only the three searches below pass through
    // Observe and can set off the hook.
    NmThread::CmReadWriteLock& AcquireBrowseLock(Name live) override { return map.AcquireBrowseLock(live); }
    void ReleaseBrowseLock(Name live) override { map.ReleaseBrowseLock(live); }
    std::vector<SmPlayedTable> FindTablesAt(const SmBrowsedColumn& column, CmTimeStamp time, const SmTableKey& current,
                                            SmRecordings recordings) override {
        return Observe(map.FindTablesAt(column, time, current, recordings));
    }
    SmPlayedTable FindNeighbour(const SmBrowsedColumn& column, const SmTableKey& table,
                                SmPlayDirection direction) override {
        return Observe(map.FindNeighbour(column, table, direction));
    }
    SmWholeRecord FindWholeRecord(const SmBrowsedColumn& column, const SmTableKey& table,
                                  const CmTimeSlice& piece) override {
        return Observe(map.FindWholeRecord(column, table, piece));
    }

    // Public, because the fixture and the tests register and remove archives here directly. Such
    // calls do not set off the hook.
    CmArchiveMap map;
    // Runs once, before the next query returns its result.
    std::function<void()> afterQuery;

private:
    // The map has computed the result before the hook runs, so the cursor receives an answer that
    // the hook may just have made stale.
    template <class Result>
    Result Observe(Result result) {
        // The member is emptied before the hook is called. So searches made during the hook do not
        // start it again, and a hook can install its successor, which then waits for the following
        // search.
        if (afterQuery) std::exchange(afterQuery, {})();
        return result;
    }
};

// Provides a recorder's live table with its registry and archive map, and the engine's operations
// on them in a form that a test can call at a chosen moment.
class TimeLine : public testing::Test, public CmTestTables {
protected:
    TimeLine() {
        clock.SetWallTime(At(0));
        live->NoteArrival();
    }

    // The engine's split, without the catalogue.
    std::shared_ptr<CmTable> Split() {
        // Held to the end of the split. A cursor on another thread needs this lock to ask the map
        // or open a table, so it cannot get hold of a half exchanged pair.
        const CmScopedCriticalSectionLock lock(mainLock);
        // The counter goes on after deletions, so a name is not given to a second archive:
        // Archive1000, Archive1001 and so on.
        const std::string name = "Archive" + std::to_string(1000 + splits++);
        manager.AddTable(name, Create(name, {}));
        const CmTableLease archive(manager, name);
        std::vector<std::string> emptyColumns;
        // Taken before anything is exchanged, because the archive inherits it and the live table's
        // new place is derived from it.
        const CmTimeStamp recordingPlace = live->GetRecordingPlace();
        {
            // This object must live until the storage is exchanged and recording resumes. Its
            // constructor closes the files of the tables, which the renames below need.
            CmTableSplit split(*live, *archive);
            // Three renames make the directories change places: the recorded files end up under
            // the archive's path and the archive's fresh directory under the live path. The detour
            // is needed because a rename cannot put a directory in place of one that still has
            // contents.
            std::filesystem::rename(live->GetPath(), bank / "Camera_TEMP");
            std::filesystem::rename(archive->GetPath(), live->GetPath());
            std::filesystem::rename(bank / "Camera_TEMP", archive->GetPath());
            split.ExchangeStorage();
            archive->CopyConfigurationFrom(*live, live->GetName());
            // The live table now has the directory that was created for the archive, so its
            // configuration must be written there.
            live->SaveConfiguration();
            archive->SetRecordingPlace(recordingPlace);
            // The archive keeps the old place and the live table comes one millisecond later,
            // which keeps them in the order of recording. From a place P, two splits in a row give
            // archives at P and P + 1 ms and leave the live table at P + 2 ms.
            live->SetRecordingPlace(recordingPlace + CmTimeSpan::FromMilliseconds(1));
            split.Resume(SmContinuity::ContinueSequences);
            // The archive is announced last, when its storage and its recording place are settled,
            // because the map can name it to cursors from here on.
            archives.map.AddArchiveTableOfSource(archive.Get());
            emptyColumns = split.GetEmptyColumns();
        }
        // The list had to be fetched while the split existed, but the columns are deleted after
        // its end.
        for (const std::string& column : emptyColumns) archive->DeleteTableColumn(column);
        return archive.Get();
    }
    // The map must forget the archive before the registry does. In the opposite order it could
    // name a table that cannot be opened, which a cursor reports as an error. The files go last,
    // after the table has been released.
    void Delete(const std::shared_ptr<CmTable>& archive) {
        archives.map.RemoveArchiveTable("Camera", archive->GetName());
        manager.RemoveTable(archive->GetName());
        archive->ReleaseAndDeactivate();
        bank->RemoveTableBank(archive->GetName());
    }
    // Makes the engine's steps until an archive has left the registry. Only then does the engine deactivate it.
    void Unregister(const std::shared_ptr<CmTable>& archive) {
        archives.map.RemoveArchiveTable("Camera", archive->GetName());
        manager.RemoveTable(archive->GetName());
    }
    // Copies an archive under a new name and returns the copy. The copy enters the map before the
    // original leaves it, so the records can be found through one of them at each point in
    // between.
    std::shared_ptr<CmTable> Move(const std::shared_ptr<CmTable>& archive) {
        struct : ImProgressSink {
            bool ReportProgress(double) override { return true; }
        } progress;
        const std::string name = "Copy" + std::to_string(copies++);
        manager.AddTable(name, Create(name, {}))->ArchiveFrom(*archive, progress, {}, {});
        const CmTableLease copy(manager, name);
        // Without the original's recording place the copy would not take the original's position
        // in the order of the recordings.
        copy->SetRecordingPlace(archive->GetRecordingPlace());
        archives.map.AddArchiveTable("Camera", copy.Get());
        Unregister(archive);
        return copy.Get();
    }
    // Does what closing a write cursor does.
    void EndSequence() { live->CommitPreBuffer(At(0), SmSequence::Break); }
    // Each call makes a new cursor with an inner cursor of its own, so a new reader starts without
    // a place left by earlier moves.
    CmTestReader Read() {
        return CmTestReader(*live, std::make_unique<CmArchiveTableReadCursor>(GetTestCertificate(), archives, manager,
                                                                              *live, live->CreateTableReadCursor()));
    }

    // The order of the members matters. The manager needs the lock, the live table is made by the
    // manager, and the last two need the live table; destruction runs the other way, so the writer
    // goes first.
    CmManualClock clock{SmSleeps::AdvanceTheClock};
    CmSkippedSyncs skippedSyncs;
    NmThread::CmCriticalSection mainLock;
    CmTableManager manager{mainLock};
    CmObservedArchives archives{bank.events};
    int splits = 0;
    int copies = 0;
    const std::shared_ptr<CmTable> live = manager.AddTable("Camera", CreateCamera("Camera"));
    const CmScopedTableOpen open{*live};
    CmTestWriter writer{*live};
};

// Returns the index of the record that a move must find, or nothing. It leaves ties of the mode Nearest open.
std::optional<std::size_t> Find(const CmSlices& records, CmTimeStamp time, SmMoveMode mode) {
    std::optional<std::size_t> found;
    // The records must be in ascending order. The two forward modes can then return the first
    // match, while the others keep the last match and have to run to the end.
    for (std::size_t i = 0; i < records.size(); ++i) {
        const CmTimeStamp begin = records[i].GetBegin(), end = records[i].GetEnd();
        if (mode == SmMoveMode::After && begin > time) return i;
        // The end of a record does not belong to it: of the records 0-10 and 10-20, time 10 finds
        // the second. The comparison of the begin matters for a record without length, whose end
        // is not after its begin.
        if (mode == SmMoveMode::AtOrAfter && (begin == time || end > time)) return i;
        // A record that still runs at the time is not before it. With the records 0-10 and 20-30,
        // time 25 gives the first one here but the second one in the mode AtOrBefore.
        if (mode == SmMoveMode::Before && begin < time && end <= time) found = i;
        if (mode == SmMoveMode::AtOrBefore && begin <= time) found = i;
        // Compares the way forward to this record with the way back to the end of the best one so
        // far. With 0-10 and 20-30, time 12 keeps the first (8 against 2) and time 18 takes the
        // second (2 against 8).
        if (mode == SmMoveMode::Nearest && (!found || begin - time <= time - records[*found].GetEnd())) found = i;
    }
    return found;
}

// Makes 100 random searches, 20 in each mode, with one reader, so that each search starts from
// where the last probe left it. After a hit, the neighbours that GetRecords reports must agree
// with the model and with a real step.
void ExpectSearches(const CmTestReader& reader, CmColumnId id, const CmSlices& records, std::mt19937& random) {
    for (int probe = 0; probe < 100; ++probe) {
        // Records begin and end at multiples of 10 ms, so these times hit their edges but never the middle of a gap.
        const CmTimeSlice near = records[random() % records.size()];
        // Zero stands here twice, so that a third of the probes hit an edge exactly. One
        // millisecond tests either side of an edge, and 13 ms goes beyond a record or gap of 10
        // ms.
        const std::int64_t offsets[] = {0, 0, -1, 1, -13, 13};
        const CmTimeStamp edge = random() % 2 ? near.GetBegin() : near.GetEnd();
        const CmTimeStamp time = edge + CmTimeSpan::FromMilliseconds(offsets[random() % 6]);
        const auto mode = static_cast<SmMoveMode>(probe % 5);
        SCOPED_TRACE(testing::PrintToString(time) + " in mode " + std::to_string(probe % 5));
        const CmTimeStamp before = reader->GetCurrentTimeStamp();
        const std::optional<std::size_t> expected = Find(records, time, mode);
        ASSERT_EQ(reader->MoveTo(id, time, mode), expected.has_value());
        if (!expected) {
            // A search that finds nothing must leave the cursor where it was.
            ASSERT_EQ(reader->GetCurrentTimeStamp(), before);
            continue;
        }
        const std::size_t i = *expected;
        CmTimeSlice previous, next;
        SmRecordRequest request{nullptr, &previous, &next};
        reader->GetRecords({&id, 1}, {&request, 1});
        ASSERT_NE(request.record, nullptr);
        ASSERT_EQ(request.record->GetTimeSlice(), records[i]);
        ASSERT_EQ(previous, i > 0 ? records[i - 1] : CmTimeSlice());
        ASSERT_EQ(next, i + 1 < records.size() ? records[i + 1] : CmTimeSlice());
        const bool forwards = random() % 2;
        // An invalid slice from GetRecords means that there is no neighbour, and the step must
        // then fail as well. At the last record, for example, next is invalid and MoveNext returns
        // false.
        ASSERT_EQ(forwards ? reader->MoveNext(id) : reader->MovePrevious(id), (forwards ? next : previous).IsValid());
        if ((forwards ? next : previous).IsValid()) {
            ASSERT_EQ(reader->GetTimeSlice(id), forwards ? next : previous);
        }
    }
}

// Reads a column forwards, backwards and by searching, and expects the same records from all three
// ways.
void ExpectColumn(const CmTestReader& reader, const std::string& column, const CmSlices& records,
                  std::mt19937& random) {
    SCOPED_TRACE(column);
    const CmColumnId id = reader.Id(column);
    ASSERT_EQ(reader.Walk(column), records);
    CmSlices backwards;
    for (bool more = reader->MoveLast(id); more; more = reader->MovePrevious(id))
        backwards.insert(backwards.begin(), reader->GetTimeSlice(id));
    ASSERT_EQ(backwards, records);
    // The searches choose their times near an existing record and would divide by zero if there
    // were none.
    if (!records.empty()) ExpectSearches(reader, id, records, random);
}

// Writes random frames, motion and sequences in 20 rounds with a split after each, and keeps a
// model of what one unsplit table would contain. The same reader serves all rounds, so its state
// must survive the splits too.
TEST_F(TimeLine, ReadsLikeOneTableHoweverItIsSplit) {
    std::mt19937 random(16);
    const CmTestReader reader = Read();
    CmSlices media, motion, sequences;
    bool moving = false, recording = false;
    std::int64_t now = 0;
    CmTimeStamp splitTime = At(-1);
    constexpr CmTimeSpan minimum = CmTimeSpan::FromMilliseconds(1);
    for (int round = 0; round < 20; ++round) {
        SCOPED_TRACE(round);
        for (unsigned i = 0, frames = 1 + random() % 6; i < frames; ++i) {
            // On average one frame in eight follows a break, which ends both the sequence and the
            // motion.
            if (random() % 8 == 0) {
                live->CommitPreBuffer(At(now), SmSequence::Break);
                // Motion that has just gone on after a split is ended with the minimum length.
                if (moving && i == 0) motion.back().SetEnd(motion.back().GetEnd() + minimum);
                moving = recording = false;
            }
            now += 10 * (random() % 3);
            const CmTimeSlice frame = Slice(now, now + 10 + 10 * (random() % 3));
            writer.Add(media.emplace_back(frame));
            // The first frame after a break opens a new sequence. A split does not reset this
            // flag, because a sequence must go on over it.
            if (!std::exchange(recording, true)) sequences.push_back(frame);
            // What has just gone on after a split keeps the minimum length there.
            if (moving)
                motion.back().SetEnd(std::max(frame.GetBegin(), i == 0 ? splitTime + minimum : frame.GetBegin()));
            // Motion now ends where this frame begins, which is right if it stops here. If it goes
            // on, the end moves to the frame's end below. After a split at 20, a frame from 20 to
            // 30 that stops the motion leaves the end at 21, because the piece behind the split
            // has at least 1 ms.
            if (random() % 4 == 0) {
                writer.SetMotion(now, moving = !moving);
                if (moving) motion.push_back(frame);
            }
            sequences.back().SetEnd(frame.GetEnd());
            if (moving) motion.back().SetEnd(frame.GetEnd());
            // Turns the absolute end of the frame back into milliseconds after At(0), the unit in
            // which the next frame is chosen.
            now = frame.GetEnd().GetAsMilliseconds() - At(0).GetAsMilliseconds();
        }
        splitTime = At(now);
        const auto expectAll = [&] {
            ExpectColumn(reader, MediaColumnName, media, random);
            ExpectColumn(reader, MotionColumnName, motion, random);
            ExpectColumn(reader, CommitSequenceColumnName, sequences, random);
        };
        // The same expectations are checked right before and right after the split, so the split
        // alone must not change anything that a reader can see.
        ASSERT_NO_FATAL_FAILURE(expectAll());
        Split();
        ASSERT_NO_FATAL_FAILURE(expectAll());
    }
    writer.Close();
    // The space that the bank has counted must still equal what is measured on the disk after 20
    // exchanges of directories.
    EXPECT_EQ(bank->GetUsedSpace(), bank.MeasureUsedSpace());
}

// The expected order is that of the tables and not of the times: 0, 10, 20, 1000, then 40, 50,
// then 5000, 5010, then 70, 80, 90.
TEST_F(TimeLine, PlaysEachTableToItsEndAfterTheClockWasSetBack) {
    // The recorder's clock ran ahead during the last record of the first table and throughout the third one.
    std::vector<CmSlices> tables{Frames(0, 30, 10), Frames(40, 60, 10), Frames(5000, 5020, 10), Frames(70, 100, 10)};
    tables.front().push_back(Slice(1000, 1010));
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    CmSlices all;
    for (const CmSlices& table : tables) {
        SCOPED_TRACE(all.size());
        // Splitting before writing keeps the newest records in the live table, so the last step of
        // a walk leads from an archive into it.
        Split();
        writer.AddAll(table);
        all.insert(all.end(), table.begin(), table.end());
        ASSERT_EQ(reader.Walk(), all);
        CmSlices backwards;
        for (bool more = reader->MoveLast(media); more; more = reader->MovePrevious(media))
            backwards.insert(backwards.begin(), reader->GetTimeSlice(media));
        ASSERT_EQ(backwards, all);
        for (std::size_t i = 0; i < all.size(); ++i) {
            // The begin of a record occurs once among all tables, so the search must land on
            // exactly this record although times before and after it lie in other tables.
            ASSERT_TRUE(reader->MoveTo(media, all[i].GetBegin(), SmMoveMode::AtOrBefore));
            ASSERT_EQ(reader->GetTimeSlice(media), all[i]);
            ASSERT_EQ(reader->MoveNext(media), i + 1 < all.size());
            // After the last record the step fails and the cursor must stay there, hence the limit
            // on the index.
            ASSERT_EQ(reader->GetTimeSlice(media), all[std::min(i + 1, all.size() - 1)]);
        }
    }
}

// Each recording continues over splits and new write cursors, until the camera's clock is set to another time.
TEST_F(TimeLine, PlaysWholeRecordingsForwardAndBackward) {
    std::mt19937 random(35);
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    std::vector<CmSlices> recordings;
    CmSlices forward;
    std::size_t recorded = 0;
    std::int64_t time = 0;
    for (int table = 0; table < 20; ++table) {
        SCOPED_TRACE(table);
        // Sequence breaks and new recordings are drawn independently, so a recording is also
        // continued after a break and a clock jump can come without one.
        if (table > 0 && random() % 2 == 0) EndSequence();
        if (table > 0) Split();
        if (table == 0 || random() % 2 == 0) {
            time = 1000 * (random() % 100) + table;  // No two recordings have the same times.
            recordings.emplace_back();
        }
        const CmSlices slices = Frames(time, time + 1000 * (1 + random() % 15), 1000);
        // The optional gap of 40 ms does not change the remainder of the times modulo 40. That
        // remainder is the number of the table where the recording began, which is below 20, so it
        // still tells recordings apart.
        time += 1000 * slices.size() + 40 * (random() % 2);
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        writer.AddAll(slices);
        recordings.back().insert(recordings.back().end(), slices.begin(), slices.end());
        recorded += slices.size();

        forward = reader.Walk();
        ASSERT_EQ(forward.size(), recorded);
        CmSlices backward;
        // The limit on the size ends the loop if the cursor should go round in a circle between
        // recordings.
        for (bool more = reader->MoveLast(media); more && backward.size() < recorded;
             more = reader->MovePrevious(media))
            backward.insert(backward.begin(), reader->GetTimeSlice(media));
        ASSERT_EQ(backward, forward);
        ASSERT_EQ(backward.back(), slices.back());
        for (const CmSlices& each : recordings)
            ASSERT_NE(std::search(forward.begin(), forward.end(), each.begin(), each.end()), forward.end());
    }
}

// Returns how far the record is from the time, or nothing if the mode must not find it.
std::optional<std::int64_t> GetDistance(const CmTimeSlice& record, CmTimeStamp time, SmMoveMode mode) {
    const CmTimeStamp begin = record.GetBegin(), end = record.GetEnd();
    // The same conditions as in Find, but judged for one record alone, because here the records of
    // several recordings overlap and have no common order.
    const bool suits = mode == SmMoveMode::Before       ? begin < time && end <= time
                       : mode == SmMoveMode::AtOrBefore ? begin <= time
                       : mode == SmMoveMode::After      ? begin > time
                       : mode == SmMoveMode::AtOrAfter  ? begin == time || end > time
                                                        : true;
    if (!suits) return std::nullopt;
    if (begin >= time) return (begin - time).GetTicks();
    // The end is outside the record, so its last instant is one tick earlier. A record from 10 to
    // 20 is thus one tick away from time 20, while one that begins at 20 has the distance 0 and
    // wins.
    return end <= time ? (time - end).GetTicks() + 1 : 0;
}

// Recordings overlap here, and splits cut their motion and sequences into pieces.
TEST_F(TimeLine, ASearchFindsTheNearestRecordOfAllUnlessItsOwnRecordingCoversTheTime) {
    std::mt19937 random(54);
    // Recordings begin at a multiple of 1000 ms plus the number of their table, and pictures
    // follow every 1000 ms. As there are 40 tables, the remainder modulo 50 identifies the
    // recording: a picture at 7012 belongs to the one begun in table 12.
    const auto getRecording = [](CmTimeStamp time) {
        return (time.GetAsMilliseconds() - At(0).GetAsMilliseconds()) % 50;
    };
    std::map<std::int64_t, CmTimeSlice> recordings;
    std::int64_t time = 0;
    bool moving = false;
    for (int table = 0; table < 40; ++table) {
        if (table > 0) Split();
        if (table == 0 || random() % 3 == 0) {
            EndSequence();
            moving = false;
            time = 1000 * (random() % 60) + table;
        }
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        for (unsigned i = 0, pictures = 1 + random() % 5; i < pictures; ++i, time += 1000) {
            const CmTimeSlice picture = Slice(time, time + 900);
            writer.Add(picture);
            CmTimeSlice& recording = recordings[getRecording(picture.GetBegin())];
            // Grows to the span from the first to the last picture of the recording, including the
            // gaps of 100 ms between pictures.
            recording = recording.Unite(picture);
            if (random() % 3 == 0) writer.SetMotion(time, moving = !moving);
        }
    }
    for (const char* const column : {MediaColumnName, MotionColumnName, CommitSequenceColumnName}) {
        const CmSlices records = Read().Walk(column);
        for (int probe = 0; probe < 500; ++probe) {
            // Each probe has a new reader, because the place reached by an earlier search would
            // influence which recording is preferred.
            const CmTestReader reader = Read();
            const CmColumnId id = reader.Id(column);
            const auto chooseTime = [&] {
                const CmTimeSlice& near = records[random() % records.size()];
                const CmTimeStamp edge = random() % 2 ? near.GetBegin() : near.GetEnd();
                // Gives -1, 0 or 1 ms. Without the cast the subtraction would be unsigned, and 0 -
                // 1 would become a huge number.
                return edge + CmTimeSpan::FromMilliseconds(static_cast<int>(random() % 3) - 1);
            };
            const CmTimeStamp wanted = chooseTime();
            const auto mode = static_cast<SmMoveMode>(probe % 5);
            SCOPED_TRACE(column + testing::PrintToString(wanted) + " in mode " + std::to_string(probe % 5));
            std::optional<std::int64_t> least;
            for (const CmTimeSlice& each : records)
                if (const auto distance = GetDistance(each, wanted, mode); distance && (!least || *distance < *least))
                    least = distance;
            ASSERT_EQ(reader->MoveTo(id, wanted, mode), least.has_value());
            if (!least) continue;
            const CmTimeSlice found = reader->GetTimeSlice(id);
            // Compares distances and not records, since overlapping recordings can have several
            // records that are equally near.
            ASSERT_EQ(GetDistance(found, wanted, mode), least) << found.GetAsString();

            const CmTimeStamp next = chooseTime();
            const std::int64_t recording = getRecording(found.GetBegin());
            // Once the cursor is in a recording whose span covers the next time, the search must
            // stay there, even if that time falls into a gap between its pictures and another
            // recording has a picture right there.
            if (column != std::string(MediaColumnName) || !recordings[recording].Contains(next)) continue;
            ASSERT_TRUE(reader->MoveTo(id, next, SmMoveMode::Nearest));
            EXPECT_EQ(getRecording(reader->GetTimeSlice(id).GetBegin()), recording) << testing::PrintToString(next);
        }
    }
}

// Whoever goes back from the third recording to a time that both others have is in the second one.
TEST_F(TimeLine, ASearchLeadsToTheRecordingThatComesFirstOnTheWay) {
    for (const auto& [begin, end] : {std::pair(0, 9000), std::pair(0, 5000), std::pair(20'000, 25'000)}) {
        // Splits before the second and the third recording, so that each has a table of its own.
        if (begin != 0 || end != 9000) Split();
        EndSequence();
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        for (int time = begin; time < end; time += 1000) writer.Add(Slice(time, time + 900));
    }
    const CmTestReader reader = Read();
    const CmColumnId id = reader.Id(MediaColumnName);
    // Counts the records that follow the found one. The count reveals which recording the search
    // has chosen, since the time 3000 exists in two of them.
    const auto stepsToEnd = [&](int time) {
        EXPECT_TRUE(reader->MoveTo(id, At(time), SmMoveMode::AtOrBefore));
        int steps = 0;
        while (reader->MoveNext(id)) ++steps;
        return steps;
    };
    EXPECT_TRUE(reader->MoveLast(id));
    // Coming from the end, the search stops in the second recording at its fourth picture of five:
    // one step is left there and five lie in the third recording.
    EXPECT_EQ(stepsToEnd(3000), 1 + 5);
    EXPECT_TRUE(reader->MoveFirst(id));
    // Coming from the start, the search stays in the first recording, where five of nine pictures
    // follow, and the two others have five each.
    EXPECT_EQ(stepsToEnd(3000), 5 + 5 + 5);
}

// The clock was set back by half a second. Between two pictures, one of the other table can be nearer.
TEST_F(TimeLine, ASearchStaysInItsTableIfTheClockWasSetBackALittle) {
    constexpr int interval = 40;
    for (const int begin : {0, 1513}) {
        if (begin != 0) Split();
        for (int time = begin; time < begin + 2000; time += interval) writer.Add(Slice(time, time + 1));
    }
    const CmTestReader reader = Read();
    const CmColumnId id = reader.Id(MediaColumnName);
    for (const int begin : {0, 1513}) {
        // Enters one of the two tables at a time that the other does not have: 1000 lies before
        // the second table begins, and 2513 after the first one ends.
        ASSERT_TRUE(reader->MoveTo(id, At(begin + 1000), SmMoveMode::AtOrBefore));
        for (int time = 1553; time < 1960; time += 9) {
            ASSERT_TRUE(reader->MoveTo(id, At(time), SmMoveMode::AtOrBefore));
            // The last picture of the entered table at or before the time. For 1553 this is 1520
            // in the first table (1553 % 40 = 33), although the second has a picture at exactly
            // 1553.
            EXPECT_EQ(reader->GetTimeSlice(id).GetBegin(), At(time - (time - begin) % interval)) << begin;
        }
    }
}

// When a recording ends, it can move to a gap between earlier ones. A follower must not see those again.
TEST_F(TimeLine, AFollowerSeesEachRecordingOnceWhereverTheClockJumps) {
    std::mt19937 random(35);
    constexpr int day = 86'400'000;
    clock.SetWallTime(At(day));
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    CmSlices recorded, followed;
    std::int64_t time = 0;
    for (int table = 0; table < 30; ++table) {
        SCOPED_TRACE(table);
        if (table > 0) {
            // The next recording goes on where the last one stopped, lands among the first 100
            // seconds, or lies about a day before or two days after At(0).
            const std::int64_t jumps[] = {time, std::int64_t(1000 * (random() % 100)), -day + 1000 * table,
                                          2 * day + 1000 * table};
            const std::int64_t next = jumps[random() % 4];
            // A jump needs a break, while a recording that simply goes on gets one in half of the
            // cases.
            if (next != time || random() % 2 == 0) EndSequence();
            if (followed == recorded) {
                // A follower that has seen everything stands at the last record. Both ways must
                // leave it there: MoveLast succeeds, and MoveNext finds nothing and returns false.
                const bool seeks = random() % 2 == 0;
                ASSERT_EQ(seeks ? reader->MoveLast(media) : reader->MoveNext(media), seeks);
            }
            Split();
            time = next == time ? time : next + table;  // No two recordings have the same times.
        }
        const CmSlices slices = Frames(time, time + 1000 * (1 + random() % 15), 1000);
        time += 1000 * slices.size();
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        writer.AddAll(slices);
        recorded.insert(recorded.end(), slices.begin(), slices.end());
        if (table > 0 && random() % 4 == 0) continue;  // The follower is late.
        // Stops after one record too many, so a cursor that shows old records again fails the
        // comparison below instead of looping without end.
        while (followed.size() <= recorded.size() &&
               (followed.empty() ? reader->MoveFirst(media) : reader->MoveNext(media)))
            followed.push_back(reader->GetTimeSlice(media));
        ASSERT_EQ(followed, recorded);
    }
}

// The recording whose motion is played last is older than the one before it.
TEST_F(TimeLine, AFollowerAtTheEndGetsOnlyWhatIsNew) {
    constexpr std::int64_t hour = 3'600'000, length = 5000;
    for (const std::int64_t begin : {2 * hour, hour, 3 * hour}) {
        // The comma makes both calls depend on the condition: from the second recording on, the
        // sequence ends and the table is split.
        if (begin != 2 * hour) EndSequence(), Split();
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        if (begin != 3 * hour) writer.SetMotion(begin, true);
        writer.AddAll(Frames(begin, begin + length, 1000));
        if (begin != 3 * hour) writer.SetMotion(begin + length, false);
    }
    const CmTestReader players[] = {Read(), Read()};
    const CmColumnId id = players[0].Id(MotionColumnName);
    EXPECT_EQ(players[0].Walk(MotionColumnName),
              (CmSlices{Slice(hour, hour + length), Slice(2 * hour, 2 * hour + length)}));
    EXPECT_TRUE(players[1]->MoveLast(id));
    // One player has come to the end by walking and the other by MoveLast. Trying twice shows that
    // a failed step does not move a player to a place from which old motion would count as new.
    for (const CmTestReader& player : players)
        for (int attempt = 0; attempt < 2; ++attempt) EXPECT_FALSE(player->MoveNext(id));
    // Motion starts in the live table, in the newest recording, which had none so far. Both
    // players must get exactly this record next.
    writer.SetMotion(3 * hour + length, true);
    for (const CmTestReader& player : players) {
        ASSERT_TRUE(player->MoveNext(id));
        EXPECT_EQ(player->GetCurrentTimeStamp(), At(3 * hour + length));
    }
}

// Records are the same if their time and payload are, so both copies of the repeated hour begin with other pictures.
TEST_F(TimeLine, MotionIsFollowedFromTheRecordingThatASearchHasFound) {
    constexpr std::int64_t hour = 3'600'000, length = 5000;
    CmSlices motion;
    for (const std::int64_t begin : {3 * hour, hour, 5 * hour}) {  // The clock was set back, and corrected.
        if (!motion.empty()) EndSequence(), Split();
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        writer.SetMotion(begin, true);
        writer.AddAll(Frames(begin, begin + 2 * length, 1000));
        writer.SetMotion(begin + length, false);
        motion.push_back(Slice(begin, begin + length));
    }
    // The slices were collected in the order of recording: hours 3, 1 and 5. Playback is expected
    // to run through hours 1, 3 and 5.
    std::swap(motion[0], motion[1]);
    const CmTestReader reader = Read();
    const CmColumnId id = reader.Id(MotionColumnName);
    ASSERT_EQ(reader.Walk(MotionColumnName), motion);
    // The picture column is moved, and the motion column must follow from the place that this has
    // reached, without a move of its own.
    ASSERT_TRUE(reader->MoveTo(reader.Id(), At(hour), SmMoveMode::Nearest));
    EXPECT_EQ(reader->GetTimeSlice(id), motion[0]);
    ASSERT_TRUE(reader->MoveNext(id));
    EXPECT_EQ(reader->GetTimeSlice(id), motion[1]);
}

// Both recordings have pictures at the same times, but they last 10 ms in the first and 5 ms in
// the second. The length of a picture therefore shows from which recording it was read.
TEST_F(TimeLine, ThePictureComesFromTheRecordingToWhichMotionHasLed) {
    for (const std::int64_t length : {10, 5}) {  // The same times are recorded twice.
        writer.SetMotion(20, true);
        for (std::int64_t begin = 0; begin < 100; begin += 10) writer.Add(Slice(begin, begin + length));
        writer.SetMotion(50, false);
        if (length == 5) writer.SetMotion(70, true);
        EndSequence();
        Split();
    }
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id(), motion = reader.Id(MotionColumnName);
    for (const bool steps : {false, true}) {
        ASSERT_TRUE(reader->MoveFirst(motion));
        ASSERT_TRUE(reader->MoveTo(media, At(20), SmMoveMode::Nearest));
        EXPECT_EQ(reader->GetTimeSlice(media), Slice(20, 30));
        // The second recording's motion also begins at 20, so the current time stays the same.
        // Only the place that the cursor remembers can lead the next picture read to the second
        // recording.
        ASSERT_TRUE(reader->MoveNext(motion));
        ASSERT_TRUE(steps ? reader->MoveNext(media) : reader->MoveTo(media, At(20), SmMoveMode::Nearest));
        EXPECT_EQ(reader->GetTimeSlice(media), steps ? Slice(30, 35) : Slice(20, 25));
    }

    // Who only looks for motion finds back to the picture.
    ASSERT_TRUE(reader->MoveFirst(media));
    ASSERT_TRUE(reader->MoveTo(media, At(60), SmMoveMode::Nearest));
    // The next motion after 60 begins at 70 in the second recording. The search back to 60 must
    // nevertheless return to the first one, where the viewer has come from.
    ASSERT_TRUE(reader->MoveTo(motion, At(60), SmMoveMode::After));
    ASSERT_TRUE(reader->MoveTo(media, At(60), SmMoveMode::AtOrBefore));
    EXPECT_EQ(reader->GetTimeSlice(media), Slice(60, 70));
}

TEST_F(TimeLine, AFollowerOfMotionSeesWhatComesAfterASplitDuringMotion) {
    const CmTestReader reader = Read();
    const CmColumnId motion = reader.Id(MotionColumnName);
    for (std::int64_t begin = 0; begin < 360; begin += 60) {
        clock.Advance(CmTimeSpan::FromMinutes(1));
        writer.SetMotion(begin, true);
        writer.AddAll(Frames(begin, begin + 20, 10));
        // Splits during every other motion, so that motion in two pieces and motion in one piece
        // alternate.
        if (begin % 120 == 0) Split();
        writer.AddAll(Frames(begin + 20, begin + 40, 10));
        // One step must yield the whole motion, including the part recorded after the split. The
        // second piece must not appear as a new record, so the next step fails until the following
        // motion begins.
        ASSERT_TRUE(reader->MoveNext(motion));
        EXPECT_EQ(reader->GetTimeSlice(motion), Slice(begin, begin + 40));
        EXPECT_FALSE(reader->MoveNext(motion));
        writer.SetMotion(begin + 40, false);
        writer.AddAll(Frames(begin + 40, begin + 60, 10));
    }
}

TEST_F(TimeLine, SequencesAreFollowedFromThePictureAndNotFromWhereTheirColumnWas) {
    constexpr std::int64_t second = 1000, hour = 3600 * second;
    for (const std::int64_t begin : {std::int64_t{0}, 7 * second, hour}) {  // The clock is set back by three seconds.
        clock.Advance(CmTimeSpan::FromMinutes(1));
        live->NoteArrival();
        writer.AddAll(Frames(begin, begin + 10 * second, second));
        EndSequence();
        Split();
    }
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id(), sequence = reader.Id(CommitSequenceColumnName);
    ASSERT_TRUE(reader->MoveFirst(sequence));
    // Nine steps lead to the picture at 9 s, the last of the first recording. The tenth enters the
    // second recording, which begins at 7 s.
    for (int i = 0; i < 10; ++i) ASSERT_TRUE(reader->MoveNext(media));
    ASSERT_EQ(reader->GetCurrentTimeStamp(), At(7 * second));
    // The picture is already in the second sequence, so the next one is that of the third
    // recording. Counted from the first sequence, where this column stood, it would wrongly be the
    // one at 7 s.
    ASSERT_TRUE(reader->MoveNext(sequence));
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(hour));

    ASSERT_TRUE(reader->MoveFirst(sequence));
    ASSERT_TRUE(reader->MoveLast(media));
    EXPECT_FALSE(reader->MoveNext(sequence));
    ASSERT_TRUE(reader->MoveFirst(media));
    ASSERT_TRUE(reader->MoveNext(sequence));
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(7 * second));
}

TEST_F(TimeLine, ThePreviousSequenceIsNotTheOneThatASplitHasCut) {
    writer.AddAll(Frames(0, 40, 10));
    EndSequence();
    Split();
    // There is no EndSequence in this loop, so the splits cut one sequence from 5000 to 5120 into
    // three pieces.
    for (const std::int64_t begin : {5000, 5040, 5080}) {
        writer.AddAll(Frames(begin, begin + 40, 10));
        Split();
    }
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id(), sequence = reader.Id(CommitSequenceColumnName);
    // These times lie in the third, second and first piece. From each of them the previous
    // sequence is the one before the whole record, and not an earlier piece of the same one.
    for (const std::int64_t time : {5110, 5060, 5000}) {
        SCOPED_TRACE(time);
        ASSERT_TRUE(reader->MoveTo(media, At(time), SmMoveMode::Nearest));
        ASSERT_TRUE(reader->MovePrevious(sequence));
        EXPECT_EQ(reader->GetTimeSlice(sequence), Slice(0, 40));
    }
}

// Two recordings share the times from 50 to 100, and each is cut by a split. The reader must play
// the first to its end before it begins the second, and take each signature from the picture's own
// recording.
TEST_F(TimeLine, KeepsToOneRecordingIfTheOldTimesComeAgain) {
    live->EnableSigning();
    const CmSlices first = Frames(0, 100, 10), again = Frames(50, 150, 10);
    // The payloads differ between the recordings, so a signature of the other recording does not
    // fit a picture that has the same time.
    const auto record = [&](const CmSlices& slices, const std::string& payload) {
        for (const CmTimeSlice& slice : slices) {
            CmRecord picture({slice.GetBegin(), slice.GetEnd(), 0, payload.size(), payload.data()});
            const SmRecordToWrite toWrite{&picture};
            const std::string column = MediaColumnName;
            live->AddRecords(writer.GetHandle(), {&column, 1}, {&toWrite, 1});
        }
    };
    const auto split = [&] {
        live->CommitPreBuffer(At(1000), SmSequence::Break);  // Ends the sequence, as a new cursor does.
        Split();
    };
    record({first.begin(), first.begin() + 7}, "first");
    Split();
    record({first.begin() + 7, first.end()}, "first");
    split();
    record({again.begin(), again.begin() + 3}, "again");
    Split();
    record({again.begin() + 3, again.end()}, "again");

    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    std::size_t i = 0;
    for (bool more = reader->MoveFirst(media); more; more = reader->MoveNext(media), ++i) {
        // Ends the test before the expectation below would read past the end of the second list.
        ASSERT_LT(i, first.size() + again.size());
        EXPECT_EQ(reader->GetTimeSlice(media), i < first.size() ? first[i] : again[i - first.size()]);
        CmSignature signature;
        signature.DeserializeFromRecord(reader.Get(SignatureColumnName).get());
        EXPECT_TRUE(signature.VerifyRecord(reader.Get().get())) << i;
    }
    EXPECT_EQ(i, first.size() + again.size());
}

TEST_F(TimeLine, ShowsEachColumnsRecordAtTheCurrentTime) {
    live->EnableSigning();
    writer.AddAll(Frames(0, 100, 50));
    Split();
    writer.AddAll(Frames(100, 200, 50));
    Split();
    writer.AddAll(Frames(200, 300, 50));
    const CmTestReader reader = Read();
    std::vector<std::string> initialHashes;
    for (bool more = reader->MoveFirst(reader.Id()); more; more = reader->MoveNext(reader.Id())) {
        CmSignature signature;
        signature.DeserializeFromRecord(reader.Get(SignatureColumnName).get());
        EXPECT_TRUE(signature.VerifyRecord(reader.Get().get()));
        initialHashes.push_back(signature.GetInitialHash());
        // Two splits cut the sequence into three pieces, yet it must appear as one record from 0
        // to 300 at each of the six pictures.
        EXPECT_EQ(reader.Get(CommitSequenceColumnName)->GetTimeSlice(), Slice(0, 300));
        EXPECT_EQ(reader.Get(MotionColumnName), nullptr);
    }
    ASSERT_EQ(initialHashes.size(), 6u);
    // The last picture is still in the live table. Its signature must verify like the others,
    // although its initial hash is this marker.
    EXPECT_EQ(initialHashes.back(), "Unwritten!");
}

// A split comes while records are still buffered. The archive then stays open with its uncommitted
// records, which no reader may see until they are committed there.
TEST_F(TimeLine, BufferedRecordsCanBeCommittedInTheArchive) {
    live->EnableSigning();
    live->SetPrebufferConfiguration(pre_buffer_mode_t::Disk, CmTimeSpan::FromSeconds(10));
    live->BeginBufferingRecords();
    writer.AddAll(Frames(0, 3000, 1000));
    writer.SetMotion(500, true);
    writer.SetMotion(1500, false);
    const std::shared_ptr<CmTable> archive = Split();
    writer.AddAll(Frames(3000, 5000, 1000));
    EXPECT_THAT(Read().Walk(), IsEmpty());
    ASSERT_TRUE(archive->IsKeptOpen());

    // The buffered records are spread over two tables, and each table has to be committed by
    // itself. The archive closes once its own commit is done.
    EXPECT_TRUE(live->CommitPreBuffer(At(0)));
    EXPECT_TRUE(archive->CommitRecords(At(0)));
    EXPECT_FALSE(archive->IsOpen());
    // The map is told about the archive again, because the commit has changed what can be read
    // from it.
    archives.map.AddArchiveTableOfSource(CmTableLease(manager, archive->GetName()).Get());
    const CmTestReader reader = Read();
    EXPECT_EQ(reader.Walk(), Frames(0, 5000, 1000));
    EXPECT_THAT(reader.Walk(MotionColumnName), ElementsAre(Slice(500, 1500)));
    EXPECT_THAT(reader.Walk(SignatureColumnName), ElementsAre(Slice(0, 3000)));
    EXPECT_THAT(reader.Walk(CommitSequenceColumnName), ElementsAre(Slice(0, 3000), Slice(3000, 5000)));
}

TEST_F(TimeLine, FindsWhatWasCommittedBesideBufferedRecords) {
    live->SetPrebufferConfiguration(pre_buffer_mode_t::Disk, CmTimeSpan::FromSeconds(10));
    for (int event = 0; event < 2; ++event) {
        live->BeginBufferingRecords();
        const int begin = 10'000 * event;
        writer.AddAll(Frames(begin, begin + 2000, 1000));
        live->CommitPreBuffer(At(0));
        writer.AddAll(Frames(begin + 2000, begin + 4000, 1000));
        live->BeginBufferingRecords();
        // These two seconds are buffered and not committed, so the expected lists below leave them
        // out: 4000-6000 in the archive and 14000-16000 in the live table.
        writer.AddAll(Frames(begin + 4000, begin + 6000, 1000));
        if (event != 0) continue;
        EXPECT_TRUE(Split()->IsKeptOpen());
    }
    const CmTestReader reader = Read();
    CmSlices media = Frames(0, 4000, 1000);
    for (const CmTimeSlice& each : Frames(10'000, 14'000, 1000)) media.push_back(each);
    std::mt19937 random(54);
    ExpectColumn(reader, MediaColumnName, media, random);
    ExpectColumn(reader, CommitSequenceColumnName, {Slice(0, 4000), Slice(10'000, 14'000)}, random);
}

TEST_F(TimeLine, AnAbandonedSplitLeavesTheLiveTableRecording) {
    writer.AddAll(Frames(0, 30, 10));
    const CmTestReader reader = Read();
    ASSERT_TRUE(reader->MoveFirst(reader.Id()));
    {
        // Destruction runs in the reverse order: the split is given up first, while both tables
        // are still open, and the archive goes last.
        const std::unique_ptr<CmTable> archive = Create("Abandoned", {});
        const CmScopedTableOpen openArchive(*archive);
        const CmTableSplit split(*live, *archive);
        EXPECT_EQ(CountOpenFilesIn(bank.GetPath()), 0);
        EXPECT_TRUE(ReadText(live->GetPath() + "/" + MediaColumnName + "/pindex.idx").ends_with("CLOS"));
    }
    writer.AddAll(Frames(30, 50, 10));
    // The reader was placed before the split began and must still show its record after the files
    // were closed and opened again.
    EXPECT_EQ(reader.Get()->GetTimeSlice(), Slice(0, 10));
    EXPECT_EQ(reader.Walk(), Frames(0, 50, 10));
}

TEST_F(TimeLine, IsNotMisledByASplitBetweenChoosingATableAndReadingIt) {
    writer.AddAll(Frames(0, 30, 10));
    const CmTestReader reader = Read();
    // The map has just named a table, and now the split carries the records 0-30 into an archive
    // and leaves only 30-40 in the live table. Reading there would find 30, so the cursor has to
    // notice the split and start again to find 10.
    archives.afterQuery = [&] {
        Split();
        writer.Add(Slice(30, 40));
    };
    ASSERT_TRUE(reader->MoveTo(reader.Id(), At(0), SmMoveMode::After));
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(10));
}

TEST_F(TimeLine, FindsItsWayWhenArchivesAreDeletedOrMoved) {
    std::vector<std::shared_ptr<CmTable>> tables;
    for (std::int64_t begin = 0; begin < 80; begin += 20) {
        writer.AddAll(Frames(begin, begin + 20, 10));
        tables.push_back(Split());
    }
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    EXPECT_EQ(reader.Walk(), Frames(0, 80, 10));
    ASSERT_TRUE(reader->MoveFirst(media));

    Delete(tables[0]);
    // The reader's table is already gone, and the next one disappears after the map has been asked
    // for it. The step must therefore go on to the third table, which begins at 40.
    archives.afterQuery = [&] { Delete(tables[1]); };
    ASSERT_TRUE(reader->MoveNext(media));
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(40));

    // A move leaves a new table under the old name.
    manager.RemoveTable(tables[2]->GetName());
    tables[2]->Deactivate();
    manager.AddTable(tables[2]->GetName(), Wrap(tables[2]->GetTableBank()));
    EXPECT_TRUE(HasItsPayload(*reader.Get()));
    ASSERT_TRUE(reader->MoveNext(media));
    EXPECT_EQ(reader->GetCurrentTimeStamp(), At(50));

    // If the map still names a table that no longer exists, that is an error and not an endless search.
    manager.RemoveTable(tables[3]->GetName());
    EXPECT_EQ(CodeOf<CmTableReadCursorError>([&] { reader->MoveTo(media, At(70), SmMoveMode::Nearest); }),
              CmTableReadCursorError::MoveNext);
    // The searches in these tests use the modes 0 to 4. An unknown mode finds nothing and is not
    // an error.
    EXPECT_FALSE(reader->MoveTo(media, At(50), static_cast<SmMoveMode>(5)));
    live->Deactivate();
    // Reports its own code, unlike MoveTo above, whose failures come under the code MoveNext.
    EXPECT_EQ(CodeOf<CmTableReadCursorError>([&] { reader->MoveFirst(media); }), CmTableReadCursorError::MoveFirst);
}

// Returns what each column shows at the current time stamp.
std::string Describe(const CmTestReader& reader) {
    std::string text;
    for (const char* const column :
         {MediaColumnName, CommitSequenceColumnName, MotionColumnName, SignatureColumnName}) {
        const CmColumnId id = reader.Id(column);
        CmTimeSlice previous, next;
        SmRecordRequest request{nullptr, &previous, &next};
        reader->GetRecords({&id, 1}, {&request, 1});
        if (request.record)
            for (const CmTimeSlice& slice : {previous, request.record->GetTimeSlice(), next})
                text += testing::PrintToString(slice);
        // A column without a record still gets its line end, so two descriptions are compared
        // column by column.
        text += '\n';
    }
    return text;
}

// Walks through twelve pictures twice in each direction, first undisturbed and then with the
// current archive replaced by a copy at every record. What all four columns show, including their
// neighbours, must be the same.
TEST_F(TimeLine, ShowsTheSameIfTheCurrentArchiveHasJustMovedAtEachRecord) {
    live->EnableSigning();
    writer.SetMotion(0, true);
    std::vector<std::shared_ptr<CmTable>> tables;
    for (const std::int64_t begin : {0, 40, 80}) {
        writer.AddAll(Frames(begin, begin + 40, 10));
        tables.push_back(Split());
    }
    for (const bool forwards : {true, false}) {
        const auto walk = [&](bool moving) {
            const CmTestReader reader = Read();
            const CmColumnId media = reader.Id();
            std::vector<std::string> shown;
            for (bool more = forwards ? reader->MoveFirst(media) : reader->MoveLast(media); more;
                 more = forwards ? reader->MoveNext(media) : reader->MovePrevious(media)) {
                // Each table holds 40 ms, so the time gives the index: the picture at 70 is in
                // table 70 / 40 = 1. The reference lets the copy take the original's position, so
                // that the next move starts from the copy.
                std::shared_ptr<CmTable>& current =
                    tables[(reader->GetCurrentTimeStamp() - At(0)).GetMilliseconds() / 40];
                if (moving) current = Move(current);
                shown.push_back(Describe(reader));
            }
            return shown;
        };
        const std::vector<std::string> undisturbed = walk(false);
        EXPECT_EQ(undisturbed.size(), 12u);
        EXPECT_EQ(walk(true), undisturbed);
    }
}

TEST_F(TimeLine, LeavesAnArchiveThatRetentionIsDeleting) {
    live->EnableSigning();
    std::vector<std::shared_ptr<CmTable>> tables;
    for (const std::int64_t begin : {0, 20, 40}) {
        writer.AddAll(Frames(begin, begin + 20, 10));
        tables.push_back(Split());
    }
    const CmTestReader forward = Read(), backward = Read();
    ASSERT_TRUE(forward->MoveTo(forward.Id(), At(20), SmMoveMode::Nearest));
    ASSERT_TRUE(backward->MoveTo(backward.Id(), At(30), SmMoveMode::Nearest));
    // The archive is no longer registered but still active, and both readers hold a place in it.
    Unregister(tables[1]);
    for (const CmTestReader* const reader : {&forward, &backward}) EXPECT_NO_THROW(Describe(*reader));
    EXPECT_TRUE(forward->MoveNext(forward.Id()));
    EXPECT_TRUE(backward->MovePrevious(backward.Id()));
    // The archive also has the picture at 30, and the backward reader could still step to 20. Both
    // must leave the unregistered table and go to its neighbours.
    EXPECT_EQ(forward->GetCurrentTimeStamp(), At(40));
    EXPECT_EQ(backward->GetCurrentTimeStamp(), At(10));
}

// The archive is replaced by a copy that lacks the current picture, while the picture and its
// signature are being read in one request. The reader must then report no picture, and not combine
// the old picture with what the copy has.
TEST_F(TimeLine, APictureHasNoSignatureOfTheThinnedCopyThatReplacesItsTable) {
    live->EnableSigning();
    for (const bool isDeactivated : {false, true}) {
        SCOPED_TRACE(isDeactivated);
        writer.AddAll({Slice(0, 5), Slice(10, 15)});
        const std::shared_ptr<CmTable> original = Split();
        const CmTestReader reader = Read();
        const CmColumnId columns[] = {reader.Id(), reader.Id(SignatureColumnName)};
        ASSERT_TRUE(reader->MoveFirst(columns[0]));
        std::shared_ptr<CmTable> copy;
        const auto replace = [&] {
            copy = Move(original);
            const CmTableLease lease(manager, copy->GetName());
            // The slice covers the picture from 0 to 5 completely, so the copy keeps only the one
            // at 10.
            EXPECT_TRUE(lease->RemoveRecordsInTimeSlice(Slice(-5, 7), {.committed = true}));
            archives.map.AddArchiveTable("Camera", copy);
            // Without this, the original can still be read although it is no longer registered.
            // The cursor must give the same answer in both cases.
            if (isDeactivated) original->ReleaseAndDeactivate();
        };
        // When the picture has been read, two queries look for its neighbour.
        archives.afterQuery = [&] { archives.afterQuery = replace; };
        CmTimeSlice previous;
        SmRecordRequest requests[] = {{nullptr, &previous, nullptr}, {}};
        reader->GetRecords(columns, requests);
        EXPECT_EQ(requests[0].record, nullptr);
        ASSERT_TRUE(reader->MoveNext(columns[0]));
        EXPECT_EQ(reader->GetCurrentTimeStamp(), At(10));
        // The original has already left the map and the registry. With the copy gone too, the
        // second round can record the same times again.
        Delete(copy);
    }
}

TEST_F(TimeLine, StepsIntoItsTableAfterTheRecordAtItsEndWasRemoved) {
    std::vector<std::shared_ptr<CmTable>> tables;
    for (const std::int64_t begin : {0, 5000, 10'000}) {  // Three recordings.
        writer.AddAll(Frames(begin, begin + 40, 10));
        tables.push_back(Split());
    }
    const CmTestReader reader = Read();
    const CmColumnId media = reader.Id();
    // The first round cuts the end of the middle recording and the second its beginning. The
    // picture from 5010 to 5020 survives both, because it lies across an edge of each removed
    // slice.
    for (const std::int64_t removed : {5030, 5000}) {
        SCOPED_TRACE(removed);
        ASSERT_TRUE(reader->MoveTo(media, At(removed), SmMoveMode::Nearest));
        const CmTableLease table(manager, tables[1]->GetName());
        ASSERT_TRUE(table->RemoveRecordsInTimeSlice(Slice(removed - 15, removed + 15), {.committed = true}));
        archives.map.AddArchiveTable("Camera", tables[1]);
        // The reader stands at a time that its table no longer covers. It must still step inwards
        // to 5010, and not into the neighbouring recording at 40 or 10000.
        ASSERT_TRUE(removed == 5030 ? reader->MovePrevious(media) : reader->MoveNext(media));
        EXPECT_EQ(reader->GetCurrentTimeStamp(), At(5010));
    }
}

TEST_F(TimeLine, GoesOnBehindAnArchiveThatHasLostItsRecords) {
    writer.SetMotion(0, true);
    writer.AddAll(Frames(0, 20, 10));
    writer.SetMotion(10, false);
    Split();
    writer.SetMotion(20, true);
    writer.AddAll(Frames(20, 40, 10));
    const std::shared_ptr<CmTable> lost = Split();
    writer.AddAll(Frames(40, 60, 10));
    // The map is not told, so it still leads to this archive. The cursor has to find it empty and
    // go on behind it.
    CmTableLease(manager, lost->GetName())->RemoveAllRecords();
    const CmTestReader reader = Read();
    const CmColumnId motion = reader.Id(MotionColumnName);
    // Finds the motion in the live table that continues over the split. Its earlier piece was in
    // the emptied archive, so the previous record is the motion from 0 to 10 in the first one.
    ASSERT_TRUE(reader->MoveTo(motion, At(50), SmMoveMode::Nearest));
    ASSERT_TRUE(reader->MovePrevious(motion));
    EXPECT_EQ(reader->GetTimeSlice(motion), Slice(0, 10));
}

TEST_F(TimeLine, AFollowerSeesEveryRecordOnceWhileTheTableIsSplit) {
    constexpr int Splits = 25;
    std::atomic<std::int64_t> written{0};
    std::atomic<bool> stop{false}, finished{false};
    CmSlices seen;
    writer.SetMotion(0, true);
    const auto pause = [] { std::this_thread::sleep_for(std::chrono::microseconds(200)); };
    std::jthread recorder([&] {
        // The counter rises after the record has been added, so it does not count a record that is
        // still being written.
        for (; !stop; ++written, pause()) writer.Add(Slice(written * 10, written * 10 + 10));
        finished = true;
    });
    std::jthread follower([&] {
        const CmTestReader reader = Read();
        for (bool last = false; !last; pause()) {
            // The flag is read before the records are. If it is set by then, nothing more is
            // written and this pass reads the rest; read afterwards, it could hide records that
            // arrived after the last step.
            last = finished;
            while (reader->MoveNext(reader.Id())) {
                const std::unique_ptr<CmRecord> record = reader.Get(), motion = reader.Get(MotionColumnName);
                ASSERT_TRUE(record && HasItsPayload(*record));
                // Motion has run since the start, so at each picture it must appear as one record
                // from At(0), even while a split is cutting it.
                ASSERT_TRUE(motion && motion->GetBeginTime() == At(0));
                seen.push_back(record->GetTimeSlice());
            }
        }
    });
    for (int i = 0; i < Splits; ++i) {
        // Waits until at least five more records are written, so that no split meets an empty live
        // table.
        for (const std::int64_t enough = written + 5; written < enough;) pause();
        Split();
    }
    stop = true;
    // After both joins the counter is final and the list of seen records belongs to this thread
    // alone, so the checks below need no lock.
    recorder.join();
    follower.join();
    EXPECT_EQ(seen, Frames(0, written * 10, 10));
    EXPECT_THAT(Read().Walk(CommitSequenceColumnName), ElementsAre(Slice(0, written * 10)));
    EXPECT_THAT(Read().Walk(MotionColumnName), ElementsAre(Slice(0, written * 10)));
}

}  // namespace
