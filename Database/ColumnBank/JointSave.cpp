/*
 * Finishes the saves of several columns with one shared wait for the disk. Take collects each
 * primary index still ending in "OPEN". Finish gathers the syncs of all columns, runs them in
 * parallel, and only then writes "CLOS" into any index. A sync that throws therefore leaves every
 * collected index without "CLOS".
 */
#include "Database/ColumnBank/JointSave.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <functional>
#include <future>
#include <iterator>
#include <utility>

#include "Primitives/Thread/Signals.h"

namespace NmDatabase {
namespace {

// Runs all steps at the same time, or many of them in turn.
void RunTogether(const std::vector<std::function<void()>>& steps) {
    constexpr std::size_t mostThreads = 16;
    std::atomic<std::size_t> next = 0;
    const auto work = [&] {
        // The threads share one counter, so each step is taken once. A step that throws ends its
        // own thread's loop, and get() passes the exception on.
        for (std::size_t step = next++; step < steps.size(); step = next++) steps[step]();
    };
    std::vector<std::future<void>> threads;
    {
        const NmThread::CmBlockedSignals blocked;
        // If no thread can be started, get() does the work.
        for (std::size_t i = 0; i < std::min(steps.size(), mostThreads); ++i)
            threads.push_back(std::async(std::launch::async | std::launch::deferred, work));
    }
    for (std::future<void>& thread : threads) thread.get();
}

}  // namespace

CmJointSave::~CmJointSave() {
    try {
        Finish();
    } catch (const std::exception&) {
        // The columns are repaired when they are opened again.
    }
}

void CmJointSave::Add(CmColumnBank& column) {
    mColumns.push_back(&column);
    column.mJointSave = this;
}

void CmJointSave::Take(CmColumnBank& column, NmFile::CmRandomAccessFile index) {
    mSaves.push_back({&column, std::move(index)});
}

void CmJointSave::Finish() {
    // Emptying both lists first makes a second call, such as the destructor's, do nothing.
    for (CmColumnBank* const column : std::exchange(mColumns, {})) column->mJointSave = nullptr;
    std::vector<SmSave> saves = std::exchange(mSaves, {});
    std::vector<std::function<void()>> syncs;
    for (const SmSave& save : saves) {
        // A primary index of 25 entries takes 8 + 25 * 20 + 4 = 512 bytes, one sector, so its
        // marker cannot reach the disk without its entries. With 26 entries it has 532 bytes and
        // must be synced before "CLOS".
        if (save.index.GetSize() > SectorSize) syncs.emplace_back([&save] { save.index.Sync(); });
        std::vector<std::function<void()>> ofColumn = save.column->mUnsynced.ListSyncs(save.column->GetDirectory());
        std::move(ofColumn.begin(), ofColumn.end(), std::back_inserter(syncs));
    }
    RunTogether(syncs);
    for (SmSave& save : saves) {
        save.column->mUnsynced.NoteSynced();
        save.index.WriteAt(save.index.GetSize() - MarkerSize, ClosedMarker, MarkerSize);
        save.index.Close();
    }
}

}  // namespace NmDatabase
