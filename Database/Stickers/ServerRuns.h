// Tells which of the lists that the banks store come from this server, and which from another one.
//
// A run of a server begins at each start and whenever a bank leaves, and has a unique id. Each list names the run that
// has stored it, and all earlier runs of that server. So a list is ours if we know its last run. If two servers have
// used the banks apart from each other, each of their lists has runs that the other one lacks.
//
// Not thread-safe.
#pragma once

#include <string>
#include <vector>

namespace NmDatabase {

class CmServerRuns {
public:
    // Returns the id of the current run, which is made up when it is needed first.
    const std::string& GetCurrent() const;
    // Returns the earlier runs, oldest first, and the current one. Only the last thousand are kept.
    std::vector<std::string> GetAll() const;
    bool IsOurs(const std::string& run) const;
    // Returns true if this was the last run before the current one.
    bool IsPrevious(const std::string& run) const { return !mEarlier.empty() && run == mEarlier.back(); }
    void BeginNext();

    // For a start: finds out which runs were those of this server, with the runs that one more bank has stored.
    enum class SmFollowed {
        Nothing,   // These runs are known.
        Later,     // The earlier banks had been away, and these runs have followed.
        Separate,  // Two servers have used the banks, and nothing tells which of them this one is. Another run begins.
    };
    SmFollowed Follow(const std::vector<std::string>& runs);

private:
    mutable std::string mCurrent;
    std::vector<std::string> mEarlier;
};

}  // namespace NmDatabase
