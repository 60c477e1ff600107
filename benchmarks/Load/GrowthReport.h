// Prints a cost for several sizes of the work, and judges how it grows.
#pragma once

#include <algorithm>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

namespace NmLoad {

class CmGrowthReport {
public:
    // What may happen if the work is ten times as much. A cost below `negligible` may grow as it likes.
    enum class SmLimit { TwelveTimes, SameCost };

    struct SmCost {
        double size, value;
    };

    void Add(const std::string& name, const char* unit, const std::vector<SmCost>& costs, SmLimit limit,
             double negligible = 0) {
        std::printf("%-46s", name.c_str());
        for (const SmCost& each : costs) std::printf("  %7.0f: %9.4g %-3s", each.size, each.value, unit);
        double worst = 0;
        for (std::size_t i = 1; i < costs.size(); ++i) {
            if (costs[i].value <= negligible) continue;
            const double growth = costs[i].value / std::max(costs[i - 1].value, negligible);
            worst =
                std::max(worst, limit == SmLimit::SameCost ? growth : growth * 10 * costs[i - 1].size / costs[i].size);
        }
        const double most = limit == SmLimit::SameCost ? 1.3 : 12;
        std::printf("   x %5.2f, at most %4.1f  %s\n", worst, most, worst <= most ? "ok" : "MISSED");
        std::fflush(stdout);
        mHasPassed = mHasPassed && worst <= most;
    }
    bool HasPassed() const { return mHasPassed; }

private:
    bool mHasPassed = true;
};

}  // namespace NmLoad
