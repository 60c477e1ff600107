#include "Database/Simulation/ExpectedRecording.h"

namespace NmSimulation {

std::string CmExpectedRecording::Compare(const std::vector<int>& played, const SmRetention& retention) {
    std::vector<int> counts(records.size());
    for (const int number : played) ++counts[static_cast<std::size_t>(number)];

    for (std::size_t i = 0; i < records.size(); ++i) {
        SmExpectedRecord& record = records[i];
        const bool isPlayed = counts[i] != 0;
        const char* fault = nullptr;
        if (counts[i] > 1) fault = " is played twice";
        if (record.fate == SmFate::Deleted && isPlayed) fault = " was deleted and is back";
        if (record.fate == SmFate::Kept && !isPlayed && record.arrival >= retention.mayDeleteBefore)
            fault = " is missing";
        if (isPlayed && record.arrival < retention.mustDeleteBefore) fault = " is kept beyond its limit";
        if (fault != nullptr) return "record " + std::to_string(i) + fault;
        record.fate = isPlayed ? SmFate::Kept : SmFate::Deleted;
    }
    return {};
}

}  // namespace NmSimulation
