// Measures our code beside a peer in one run: both take turns, round after round, so that a noisy moment of the
// machine falls on both, and the medians are compared.
//
//     NmMeasure::Compare("name", units, [] { ours(); }, "std::thing", [] { peers(); });
//
// prints the time for one unit of each side and their ratio; below 1 is faster than the peer. A call of either side
// does `units` units of work.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace NmMeasure {

// Makes the compiler believe that the value is used and may have changed.
template <class T>
inline void Keep(T&& value) {
    asm volatile("" : : "r,m"(value) : "memory");
}

template <class Work>
double NanosecondsPerCall(Work&& work, std::chrono::nanoseconds slice) {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point start = Clock::now();
    long calls = 0;
    Clock::duration elapsed;
    do {
        work();
        ++calls;
        elapsed = Clock::now() - start;
    } while (elapsed < slice);
    return std::chrono::duration<double, std::nano>(elapsed).count() / static_cast<double>(calls);
}

inline double Median(std::vector<double> values) {
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// For work that is too short to be timed alone; the units of a call are Times then.
constexpr int Times = 1000;
template <class Work>
auto Repeat(Work work) {
    return [work] {
        for (int i = 0; i < Times; ++i) work();
    };
}

// Work that takes seconds asks for fewer rounds.
template <class Ours, class Peer>
double Compare(const char* name, double units, Ours&& ours, const char* peerName, Peer&& peer, int rounds = 15) {
    constexpr std::chrono::milliseconds slice(10);
    std::vector<double> oursTimes, peerTimes;
    ours();
    peer();
    for (int i = 0; i < rounds; ++i) {
        oursTimes.push_back(NanosecondsPerCall(ours, slice) / units);
        peerTimes.push_back(NanosecondsPerCall(peer, slice) / units);
    }
    const double own = Median(oursTimes), other = Median(peerTimes);
    std::printf("%-44s %12.1f ns   %-32s %12.1f ns   ratio %5.2f\n", name, own, peerName, other, own / other);
    std::fflush(stdout);
    return own / other;
}

}  // namespace NmMeasure
