// Regions and a motion check for the tests of motion detection.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "MediaProcessing/MotionDetection/RegionMotionDetection.h"

namespace NmMediaProcessing {

// Times are in milliseconds.
struct SmMotionLog {
    // levels and times grow together, one entry for each checked picture.
    std::vector<double> levels;
    std::vector<std::int64_t> times, starts, ends;
    int resets = 0;
};

// Clones write to the same log.
class CmLoggingCheck : public CmBaseMotionCheck {
public:
    // Leaves the levels unset, so the base class refuses a check until SetOnAndOffLevel has been
    // called.
    explicit CmLoggingCheck(SmMotionLog& log) : mLog(log) {}
    CmLoggingCheck(SmMotionLog& log, double on, double off) : mLog(log) { SetOnAndOffLevel(on, off); }

    void CheckMotionLevel(double level, const ImMotionSourceInformation& source) override {
        // Logged before the base class runs, for two reasons: a refused level still appears in the
        // log, and the event handlers below find the time of the current picture at the end of
        // times.
        mLog.levels.push_back(level);
        mLog.times.push_back(source.GetTimeStamp().GetAsMilliseconds());
        CmBaseMotionCheck::CheckMotionLevel(level, source);
    }
    void Reset() override {
        ++mLog.resets;
        CmBaseMotionCheck::Reset();
    }
    std::unique_ptr<ImMotionCheck> Clone() const override { return std::make_unique<CmLoggingCheck>(*this); }

private:
    void OnMotionStarted(double, const ImMotionSourceInformation&) override {
        mLog.starts.push_back(mLog.times.back());
    }
    void OnMotionEnded(double, const ImMotionSourceInformation&) override { mLog.ends.push_back(mLog.times.back()); }

    // A reference, so the log must outlive this check and its clones.
    SmMotionLog& mLog;
};

// Neighbouring cells share an edge exactly: column 1 of 4 runs from {1, 4} to {2, 4}, and column 2
// starts at {2, 4}.
inline CmSimpleImageRegion MakeCellRegion(std::uint64_t column, std::uint64_t row, std::uint64_t columns,
                                          std::uint64_t rows) {
    CmSimpleImageRegion region;
    region.SetLeft({column, columns});
    region.SetRight({column + 1, columns});
    region.SetTop({row, rows});
    region.SetBottom({row + 1, rows});
    return region;
}

}  // namespace NmMediaProcessing
