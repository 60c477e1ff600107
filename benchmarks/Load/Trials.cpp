/*
 * Runs the load trials and turns their measurements into verdicts. The main trial records, shows
 * and reads through camera outages and full disks, samples the resources every second, then
 * deletes everything and checks the recordings. The kill trial ends a recording child process at
 * random moments, and the scaling trial compares the cost of a camera among few and among many. In
 * each, the recording side must be gone before ReadBack starts the database again.
 */
#include "Trials.h"

#include <malloc.h>

#include <cinttypes>
#include <cstdio>
#include <iostream>
#include <optional>
#include <random>
#include <stdexcept>

#include "Attackers.h"
#include "Cameras.h"
#include "FaultyDisk.h"
#include "Quirks.h"
#include "QuirkyRecordings.h"
#include "Readers.h"
#include "Site.h"
#include "Verdict.h"
#include "benchmarks/Compare.h"
#include "benchmarks/Usage.h"

namespace NmLoad {
namespace {

using namespace NmMeasure;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int SecondsInMinute = 60, SecondsBetweenOutages = 120, OutageSeconds = 2;
// An outage also costs the recorder's pause before it reconnects, and the wait for a key frame.
constexpr int SecondsLostInOutage = 8;
// The shortest run still has room for one outage and one disk fault in order: in 8 seconds the
// server is killed at 2 and restarted at 4, and the disk fills at 6.
constexpr int ShortestRun = 4 * OutageSeconds, SplitsInRun = 12;
constexpr int SecondsBetweenTrims = 10;
constexpr int SettlingMinutes = 2, FewCameras = 16;
// The ledger and the block files of the media, sequences, motion and signatures. The last is open only between the
// first signature and the next split, so the number of open files rises and falls with the age of the tables.
constexpr int FilesOfCamera = 5;
constexpr int OtherFiles = 30;  // Those of logs, exports, seeks and archivers.

// Taken from the system clock so that it can be compared with the times of pictures. Durations use
// the steady clock, which does not jump when the system's time is set.
std::int64_t GetWallTime() {
    return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

double GetSecondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// The condition is asked before the deadline is looked at, so one that already holds costs no
// pause. An exception from it ends the wait at once.
template <class Condition>
void WaitUntil(const std::string& what, Condition condition) {
    for (const auto deadline = Clock::now() + 5min; !condition(); std::this_thread::sleep_for(100ms))
        if (Clock::now() > deadline) throw std::runtime_error("Waited in vain until " + what);
}

// The resources in use, as the medians of a period's samples. An outage or an export does not move those.
struct SmUsage {
    double processorSeconds, mebibytes, heapMebibytes, threads, files, otherDescriptors;
};

// Covers the span from its construction to GetUsage: processor time is the difference from mStart,
// and the other figures are medians of the samples. A new span therefore needs a new meter.
class CmMeter {
public:
    void Sample() {
        mMebibytes.push_back(GetResidentKibibytes() / 1024);
        const struct mallinfo2 heap = mallinfo2();
        // Large blocks that malloc maps separately are counted in hblkhd and not in uordblks, so
        // the heap in use is the sum of both.
        mHeapMebibytes.push_back(static_cast<double>(heap.uordblks + heap.hblkhd) / 1024 / 1024);
        mThreads.push_back(CountThreads());
        mFiles.push_back(CountOpenFiles());
        mOtherDescriptors.push_back(CountDescriptors() - mFiles.back());
    }
    SmUsage GetUsage() const {
        return {GetProcessorSeconds() - mStart,
                Median(mMebibytes),
                Median(mHeapMebibytes),
                Median(mThreads),
                Median(mFiles),
                Median(mOtherDescriptors)};
    }

private:
    double mStart = GetProcessorSeconds();
    std::vector<double> mMebibytes, mHeapMebibytes, mThreads, mFiles, mOtherDescriptors;
};

void Print(const std::string& label, const SmUsage& usage) {
    std::printf(
        "%-12s processor %6.1f s   memory %6.0f MiB (heap in use %5.0f)   threads %4.0f   open files %4.0f   "
        "other descriptors %4.0f\n",
        label.c_str(), usage.processorSeconds, usage.mebibytes, usage.heapMebibytes, usage.threads, usage.files,
        usage.otherDescriptors);
}

void Print(const SmReadBack& pictures) {
    std::printf("Pictures stored %" PRIu64 ", deleted by retention %" PRIu64 ", read back %" PRIu64 "\n",
                pictures.stored, pictures.stored - pictures.read, pictures.read);
}

// Holds each later minute against the first one after settling.
void JudgeLevels(const std::vector<SmUsage>& minutes, int cameras, CmVerdict& verdict) {
    // A run with fewer than four full minutes gets none of these checks. Index 2 is the third
    // minute, so a run of ten minutes compares it with the highest of the fourth to the tenth.
    if (minutes.size() < SettlingMinutes + 2) return;
    const auto getHighest = [&](double SmUsage::*figure) {
        double highest = 0;
        for (std::size_t i = SettlingMinutes + 1; i < minutes.size(); ++i)
            highest = std::max(highest, minutes[i].*figure);
        return highest;
    };
    const auto getGrowth = [&](double SmUsage::*figure) {
        return getHighest(figure) / minutes[SettlingMinutes].*figure;
    };
    verdict.AtMost("Highest memory against the third minute's", getGrowth(&SmUsage::mebibytes), 1.15);
    verdict.AtMost("Highest heap in use against the third minute's", getGrowth(&SmUsage::heapMebibytes), 1.05);
    verdict.AtMost("Most threads against the third minute's", getGrowth(&SmUsage::threads), 1.02);
    verdict.AtMost("Most descriptors of other kinds than files, likewise", getGrowth(&SmUsage::otherDescriptors), 1.02);
    // An absolute limit, because this number varies with the age of the tables: 64 cameras may
    // have 64 * 5 + 30 = 350 files open.
    verdict.AtMost("Most open files", getHighest(&SmUsage::files), cameras * FilesOfCamera + OtherFiles);
}

// All toolkits of the main trial.
struct SmInstallation {
    SmInstallation(const SmSetup& setup, const CmFootage& footage, const std::vector<int>& quirkyCameras = {},
                   const std::vector<std::string>& otherSources = {})
        : site(setup, SmMotionScope::AllPictures, quirkyCameras),
          wall(site, otherSources),
          readers(setup, footage, site) {}

    void ThrowIfFailed() {
        site.ThrowIfFailed();
        readers.ThrowIfFailed();
    }
    // However slow the machine is, a trial only ends when it has exercised everything.
    void WaitForAllParts(std::int64_t lastFault) {
        const auto wait = [&](const char* what, auto condition) {
            // A failure of the site or the readers is thrown at the next poll, instead of showing
            // up as a timeout after five minutes.
            WaitUntil(what, [&] { return ThrowIfFailed(), condition(); });
        };
        // Comes first because HaveAllStored includes the quirky cameras, which record to this
        // disk. Each wait has five minutes of its own.
        wait("the full disk has room again", [] { return GetDiskFault() == SmDiskFault::None; });
        wait("all cameras record again", [&] { return site.HaveAllStored(lastFault); });
        wait("all tiles show video again", [&] { return wall.HaveAllShown(lastFault); });
        wait("a seek and an export are done", [&] { return readers.CountSeeks() > 0 && readers.CountExports() > 0; });
        wait("retention deletes", [&] { return site.HasRetentionDeleted(); });
        for (const CmChannel& channel : site.GetChannels())
            wait("motion is found", [&] { return channel.CountGroupsWithMotion() > 0; });
    }

    // These are destroyed in reverse order, so the readers and the wall are gone before the site
    // they play from.
    CmSite site;
    const CmWall wall;
    CmReaders readers;
};

// Records the setup's cameras for its duration, in a folder of their own.
SmUsage MeasureRecording(SmSetup setup, int cameras, std::uint64_t& pictures) {
    setup.folder /= std::to_string(cameras);
    setup.cameras = cameras;
    // Far above the 73 MiB that a camera records in 600 seconds at 1000 kilobits, so that no table
    // reaches the size for a split during such a measurement.
    setup.archiveMebibytes = 1024;
    const CmFootage footage(setup);
    const CmCameraServer server(setup);
    // Gives back what earlier work has freed, so that it does not count as memory of this
    // measurement.
    malloc_trim(0);
    std::optional<CmSite> site(std::in_place, setup, SmMotionScope::KeyFrames);
    WaitUntil("all cameras record", [&] { return site->HaveAllStored(0); });

    // Counting starts once every camera has stored something, which keeps the start of the
    // toolkits out of both the pictures and the processor time.
    const std::uint64_t before = site->CountStoredPictures();
    CmMeter meter;
    const auto start = Clock::now();
    for (int second = 1; second <= setup.seconds; ++second) {
        std::this_thread::sleep_until(start + second * 1s);
        site->ThrowIfFailed();
        meter.Sample();
    }
    const SmUsage usage = meter.GetUsage();
    pictures = site->CountStoredPictures() - before;
    site->Finish();
    site.reset();
    Print(std::to_string(cameras) + " cameras", usage);
    Print(ReadBack(setup, footage, SmEnding::Orderly));
    return usage;
}

}  // namespace

bool RunEverything(SmSetup setup, SmTiming timing) {
    if (setup.seconds < ShortestRun) throw std::invalid_argument("The run is too short for an outage");
    // Aims at twelve splits: 600 seconds at 1000 kilobits make 73 MiB, so tables are split at 6
    // MiB. It must be set before the objects below are built from the setup.
    setup.archiveMebibytes = std::max(1, setup.GetRecordedMebibytes() / SplitsInRun);
    const CmFootage footage(setup);
    CmCameraServer server(setup);
    const CmAttackers attackers(setup);
    // Built before the installation and reset after it, because the wall plays this fork's live
    // source.
    std::optional<CmAttackedFork> attacked(std::in_place, setup, attackers.GetOthers().front());
    std::optional<SmInstallation> installation(std::in_place, setup, footage, GetQuirkyCameras(setup),
                                               std::vector{attacked->DescribeLiveSource()});
    WaitUntil("all cameras record", [&] { return installation->site.HaveAllStored(0); });

    // A run of 600 seconds has 5 outages with a period of 120. In each period the server is killed
    // at second 30 and restarted at 32, and the disk fills at 90.
    const int outages = std::max(1, setup.seconds / SecondsBetweenOutages), period = setup.seconds / outages;
    std::int64_t lastFault = 0;
    std::vector<SmUsage> minutes;
    CmMeter meter;
    const auto start = Clock::now();
    for (int second = 1; second <= setup.seconds; ++second) {
        std::this_thread::sleep_until(start + second * 1s);
        installation->ThrowIfFailed();
        if (second % period == period / 4) server.Kill();
        if (second % period == period / 4 + OutageSeconds) {
            server.Start();
            lastFault = GetWallTime();
        }
        if (second % period == period * 3 / 4) {
            SetDiskFault(setup.GetFaultyDisk(), SmDiskFault::Full);
            lastFault = GetWallTime();
        }
        if (second % SecondsBetweenTrims == 0) malloc_trim(0);  // As doc/host-guide.md advises.
        meter.Sample();
        if (second % SecondsInMinute != 0) continue;
        // Closes the minute and puts a fresh meter in place, whose processor time counts from
        // here. A remainder shorter than a minute is not kept.
        minutes.push_back(std::exchange(meter, {}).GetUsage());
        Print("Minute " + std::to_string(minutes.size()), minutes.back());
    }
    installation->WaitForAllParts(lastFault);
    // The pictures due from one camera: 600 seconds less 5 * 8 leave 560, or 14000 pictures. The
    // time spent in WaitForAllParts is included, since recording goes on during it.
    const double pictureCount = (GetSecondsSince(start) - outages * SecondsLostInOutage) * PicturesPerSecond;
    const auto shown = static_cast<double>(installation->wall.CountPicturesOfSlowestTile());
    std::printf("Restarts of the camera server %d, seeks %" PRIu64 ", exports %" PRIu64 "\n", outages,
                installation->readers.CountSeeks(), installation->readers.CountExports());

    const auto end = Clock::now();
    // The readers stop first because they use the site's database. The measured time runs until
    // the fork is deleted too, and so includes storing the groups that were still waiting.
    installation->readers.Stop();
    installation->site.Finish();
    installation.reset();
    attacked.reset();
    const double deletionSeconds = GetSecondsSince(end);
    server.Kill();

    const std::uint64_t sent = server.CountSentPictures();
    std::printf("Pictures sent %" PRIu64 "\n", sent);
    const SmReadBack pictures = ReadBack(setup, footage, SmEnding::Orderly);
    Print(pictures);
    ReadBackQuirkyCameras(setup);

    // With 5 outages a camera has 6 connections, so the first check lets 64 cameras lose 1.5 * 25
    // * 64 * 6 = 14400 pictures in total.
    CmVerdict verdict(timing);
    // A connection loses the pictures before its first key frame, and those that are under way when it ends.
    verdict.AtMost("Seconds sent but not stored, for each connection",
                   static_cast<double>(sent - pictures.stored) / PicturesPerSecond / setup.cameras / (outages + 1),
                   1.5);
    verdict.AtLeast("Share of the time between outages that was stored",
                    static_cast<double>(pictures.stored) / setup.cameras / pictureCount, 1);
    verdict.AtLeast("Share of it that the slowest tile has shown", shown / pictureCount, 0.9);
    JudgeLevels(minutes, setup.cameras + static_cast<int>(GetQuirkyCameras(setup).size()), verdict);
    verdict.AtMost("Seconds to delete all toolkits", deletionSeconds, 5);
    return verdict.HasPassed();
}

void RunKills(SmSetup setup, int kills) {
    const CmFootage footage(setup);
    const CmCameraServer server(setup);
    std::random_device random;
    for (int round = 1; round <= kills; ++round) {
        NmTesting::CmProgram recorder(setup.GetChildCommand("record"));
        std::string output = recorder.ReadUntil("Ready\n");
        const unsigned delay = random() % 3000;
        std::this_thread::sleep_for(delay * 1ms);
        recorder.Kill();
        output += recorder.ReadAll();
        // Compares the whole output, including what came after the first line, so that a message
        // from a child that failed before the kill ends the trial.
        if (output != "Ready\n") throw std::runtime_error("The recording process has failed: " + output);
        std::printf("Kill %d, after %u ms. ", round, delay);
        Print(ReadBack(setup, footage, SmEnding::Killed));
    }
}

void RecordUntilKilled(const SmSetup& setup) {
    const std::int64_t start = GetWallTime();
    const CmFootage footage(setup);
    SmInstallation installation(setup, footage);
    // The parent may kill this process at any moment after the next line, so every part has to be
    // at work before it.
    installation.WaitForAllParts(start);
    // The flush matters, because the parent waits until it has read this line.
    std::cout << "Ready" << std::endl;
    // A result of 0 means that 50 ms have passed without input, and failures are checked then.
    // Input, or the closing of its other end, leaves the loop, and the installation is deleted in
    // the usual order.
    for (pollfd input{STDIN_FILENO, POLLIN, 0}; poll(&input, 1, 50) == 0;) installation.ThrowIfFailed();
}

bool RunScaling(SmSetup setup) {
    // A first camera brings in the code and whatever is allocated only once. Those are no camera's memory.
    SmSetup warmUp = setup;
    warmUp.seconds = 5;
    std::uint64_t fewPictures = 0, manyPictures = 0;
    // This figure contains one camera, which is why printCost divides the remaining memory by one
    // camera fewer.
    const double base = MeasureRecording(warmUp, 1, fewPictures).mebibytes;
    const SmUsage few = MeasureRecording(setup, FewCameras, fewPictures);
    const SmUsage many = MeasureRecording(setup, setup.cameras, manyPictures);

    const auto printCost = [&](int cameras, const SmUsage& usage, std::uint64_t pictures) {
        // Pictures divided by 25 are seconds of recording, so this is the share of a core that one
        // camera takes: 384 processor seconds for 960000 pictures give 0.01, or 1 %. Dividing by
        // the stored pictures keeps lost ones from making a camera look cheap.
        const double time = usage.processorSeconds * PicturesPerSecond / static_cast<double>(pictures);
        const double memory = (usage.mebibytes - base) / (cameras - 1);
        std::printf("Each of %3d cameras: %.2f %% of a core, %.2f MiB\n", cameras, 100 * time, memory);
        return std::pair(time, memory);
    };
    const auto [fewTime, fewMemory] = printCost(FewCameras, few, fewPictures);
    const auto [manyTime, manyMemory] = printCost(setup.cameras, many, manyPictures);
    CmVerdict verdict(SmTiming::Judged);
    // With 64 cameras and 600 seconds, 960000 pictures are due, and at least 931200 must have been
    // stored.
    verdict.AtLeast("Share of the many cameras' pictures that was stored",
                    static_cast<double>(manyPictures) / setup.cameras / setup.seconds / PicturesPerSecond, 0.97);
    verdict.AtMost("Processor time for a camera, many against few", manyTime / fewTime, 1.25);
    verdict.AtMost("Memory for a camera, many against few", manyMemory / fewMemory, 1.25);
    return verdict.HasPassed();
}

}  // namespace NmLoad
