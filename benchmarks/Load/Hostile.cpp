/*
 * Measures whether healthy cameras are still recorded and shown while hostile ones compete for the
 * same process. The hostile cameras form two groups: those with wrong clocks record into the
 * site's own database, and the others run behind forks of their own. One wall shows the site and
 * the tiles of both groups while the loop polls for failures, memory and completion. Afterwards
 * the parts are taken down in a fixed order, which is timed, and the healthy recordings are read
 * back.
 */
#include "Hostile.h"

#include <algorithm>
#include <chrono>
#include <cinttypes>
#include <cstdio>
#include <deque>
#include <optional>
#include <stdexcept>
#include <thread>

#include "Attackers.h"
#include "Cameras.h"
#include "Readers.h"
#include "Site.h"
#include "benchmarks/Usage.h"

namespace NmLoad {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

std::int64_t GetWallTime() {
    return std::chrono::floor<std::chrono::milliseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

double GetSecondsSince(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

}  // namespace

bool RunBesideAttackers(SmSetup setup, SmTiming timing) {
    constexpr int splits = 12;
    // Integer division gives 0 for fewer than 12 MiB, hence the lower bound of 1; 100 MiB would
    // give archives of 8 MiB.
    setup.archiveMebibytes = std::max(1, setup.GetRecordedMebibytes() / splits);
    const CmFootage footage(setup);
    CmCameraServer server(setup);
    const CmAttackers attackers(setup);
    setup.others = static_cast<int>(attackers.GetWrongClocks().size());

    std::optional<CmSite> site(std::in_place, setup, SmMotionScope::AllPictures);
    // The channels are built in place in a deque, which does not move its elements as it grows.
    std::deque<CmChannel> wrongClocks;
    for (const int camera : attackers.GetWrongClocks())
        wrongClocks.emplace_back(setup, camera, site->GetDatabase(), SmMotionScope::AllPictures);
    std::deque<CmAttackedFork> forks;
    std::vector<std::string> tiles;
    for (const CmChannel& channel : wrongClocks) tiles.push_back(channel.DescribeLiveSource());
    for (const int camera : attackers.GetOthers())
        tiles.push_back(forks.emplace_back(setup, camera).DescribeLiveSource());
    std::optional<CmWall> wall(std::in_place, *site, tiles);

    // Healthy cameras take little of it. Without limits, each attacker would need more within seconds.
    constexpr double mostMemory = 6000;
    double highestMemory = 0;
    const auto start = Clock::now();
    // Half of the run in milliseconds: 60 seconds put this mark 30,000 ms ahead. The run ends only
    // when the site and the wall both report having reached it, so a stall prolongs the loop, by
    // 300 seconds at most.
    const std::int64_t halfTime = GetWallTime() + 500 * setup.seconds;
    const auto isOver = [&] {
        return GetSecondsSince(start) >= setup.seconds && site->HaveAllStored(halfTime) && wall->HaveAllShown(halfTime);
    };
    while (!isOver()) {
        if (GetSecondsSince(start) > setup.seconds + 300) throw std::runtime_error("The attackers stop the others");
        std::this_thread::sleep_for(200ms);
        site->ThrowIfFailed();
        highestMemory = std::max(highestMemory, NmMeasure::GetResidentKibibytes() / 1024);
        if (highestMemory > mostMemory) throw std::runtime_error("The attackers take too much memory");
    }
    // Counts what a camera sends in the time that really passed, so overtime raises the
    // expectation too.
    const double pictures = GetSecondsSince(start) * PicturesPerSecond;
    const auto stored = static_cast<double>(site->CountStoredPictures()) / setup.cameras;
    const auto shown = static_cast<double>(wall->CountPicturesOfSlowestTile());

    // Both durations count from here, so the second includes the first.
    const auto end = Clock::now();
    wall.reset();
    const double wallSeconds = GetSecondsSince(end);
    forks.clear();
    const double deletionSeconds = GetSecondsSince(end);
    // These channels record into the site's database, so they finish and go before the site does.
    for (CmChannel& channel : wrongClocks) channel.Finish();
    wrongClocks.clear();
    site->Finish();
    site.reset();
    server.Kill();

    const SmReadBack recorded = ReadBack(setup, footage, SmEnding::Orderly);
    std::printf("Pictures stored %" PRIu64 ", read back %" PRIu64 "\n", recorded.stored, recorded.read);
    CmVerdict verdict(timing);
    verdict.AtLeast("Share of the healthy cameras' pictures that was stored", stored / pictures, 0.97);
    verdict.AtLeast("Share of them that the slowest healthy tile has shown", shown / pictures, 0.9);
    verdict.AtMost("Seconds to delete the wall", wallSeconds, 5);
    verdict.AtMost("Seconds to delete the wall and the attackers' forks", deletionSeconds, 5);
    verdict.AtMost("Highest memory in MiB", highestMemory, mostMemory);
    return verdict.HasPassed();
}

}  // namespace NmLoad
