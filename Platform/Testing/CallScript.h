// Counts the calls of a simulated machine and makes chosen ones fail.
//
// A call is known by the name of its function, such as "CreateTexture". Statuses are plain numbers, so that every
// simulated driver can use its own. Thread-safe.
#pragma once

#include <cstdint>
#include <limits>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace NmPlatform {

class CmCallScript {
public:
    static constexpr std::uint64_t Always = std::numeric_limits<std::uint64_t>::max();

    // Lets `skip` calls pass and then fails `count` calls with the status. It replaces an earlier order for that call.
    template <class Status>
    void Fail(const std::string& call, Status status, std::uint64_t count = 1, std::uint64_t skip = 0) {
        const std::lock_guard lock(mMutex);
        mCalls[call].failure = {static_cast<std::int32_t>(status), count, skip};
    }
    std::uint64_t GetCount(const std::string& call) {
        const std::lock_guard lock(mMutex);
        return mCalls[call].count;
    }
    // The counts of all calls that have been made.
    std::map<std::string, std::uint64_t> GetCounts() {
        const std::lock_guard lock(mMutex);
        std::map<std::string, std::uint64_t> counts;
        for (const auto& [name, call] : mCalls)
            if (call.count != 0) counts[name] = call.count;
        return counts;
    }
    // Forgets all counts and orders.
    void Reset() {
        const std::lock_guard lock(mMutex);
        mCalls.clear();
    }

    // For the simulated drivers: counts a call and returns its status if it has to fail.
    template <class Status>
    std::optional<Status> Enter(const std::string& call) {
        const std::lock_guard lock(mMutex);
        SmCall& record = mCalls[call];
        ++record.count;
        if (record.failure.count == 0) return std::nullopt;
        if (record.failure.skip > 0) {
            --record.failure.skip;
            return std::nullopt;
        }
        --record.failure.count;
        return static_cast<Status>(record.failure.status);
    }

private:
    struct SmFailure {
        std::int32_t status = 0;
        std::uint64_t count = 0, skip = 0;
    };
    struct SmCall {
        std::uint64_t count = 0;
        SmFailure failure;
    };

    std::mutex mMutex;
    std::map<std::string, SmCall> mCalls;
};

}  // namespace NmPlatform
