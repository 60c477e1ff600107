// Prints the figures of a trial beside their goals.
#pragma once

#include <cstdio>

namespace NmLoad {

// Whether the figures that depend on the machine's speed have goals.
enum class SmTiming { Judged, Ignored };

class CmVerdict {
public:
    explicit CmVerdict(SmTiming timing) : mTiming(timing) {}

    void AtMost(const char* name, double value, double goal) { Report(name, value, "at most", goal, value <= goal); }
    void AtLeast(const char* name, double value, double goal) { Report(name, value, "at least", goal, value >= goal); }
    bool HasPassed() const { return mHasPassed; }

private:
    void Report(const char* name, double value, const char* relation, double goal, bool isMet) {
        const bool isJudged = mTiming == SmTiming::Judged;
        std::printf("%-52s %8.2f   %-8s %5.2f   %s\n", name, value, relation, goal,
                    !isJudged ? "not judged"
                    : isMet   ? "ok"
                              : "MISSED");
        mHasPassed = mHasPassed && (isMet || !isJudged);
    }

    const SmTiming mTiming;
    bool mHasPassed = true;
};

}  // namespace NmLoad
