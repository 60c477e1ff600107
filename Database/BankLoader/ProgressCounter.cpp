#include "Database/BankLoader/ProgressCounter.h"

#include <chrono>
#include <cmath>

#include "Primitives/Clock/Clock.h"

using NmThread::CmClock;

namespace NmDatabase {
namespace {

constexpr std::uint64_t MarkDistance = 10;
constexpr std::chrono::seconds LongestSilence(61);

}  // namespace

CmProgressCounter::CmProgressCounter(std::uint64_t total) : mTotal(total), mLastReport(CmClock::GetMonotonicTime()) {}

std::optional<std::string> CmProgressCounter::Step() {
    if (mTotal == 0) return std::nullopt;
    const std::uint64_t wholePercent = ++mDone * 100 / mTotal;
    const std::int64_t now = CmClock::GetMonotonicTime();
    const bool reachedMark = mNextMark <= 100 && mNextMark <= wholePercent;
    if (!reachedMark && std::chrono::nanoseconds(now - mLastReport) < LongestSilence) return std::nullopt;

    mNextMark = (wholePercent / MarkDistance + 1) * MarkDistance;
    mLastReport = now;
    const long percent = std::lrint(static_cast<double>(mDone) * 100 / static_cast<double>(mTotal));
    return std::to_string(percent) + "% complete (" + std::to_string(mDone) + "/" + std::to_string(mTotal) + ").";
}

}  // namespace NmDatabase
