// Measures this library against a peer in the same run. The two alternate round by round, so that noise on the machine
// affects both, and their medians are compared.
//
//     NmMeasure::Compare("name", units, [] { ours(); }, "std::thing", [] { peers(); });
//
// This prints each side's time for one unit and their ratio, which is below 1 if this library is faster. Each call of
// either side must do `units` units of work.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <vector>

namespace NmMeasure {

// Prevents the compiler from optimizing the value away or assuming that it is unchanged.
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

// Work that is too short to time alone is repeated this often, which is then the number of units in a call.
constexpr int Times = 1000;
template <class Work>
auto Repeat(Work work) {
    return [work] {
        for (int i = 0; i < Times; ++i) work();
    };
}

// Pass fewer rounds for work that takes seconds.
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
