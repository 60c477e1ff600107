// The problems that last, such as a missing disk. An event says that one begins, and another that it has ended. The
// list is kept here alone, for whoever begins to listen or asks for a bank's status in between.
//
// A problem is known by the id of its first event and by its bank. It ends with an event of the same id and the
// severity Info, except that BankAvailableAgain ends BankUnavailable.
//
// Thread-safe. No other lock is taken inside.
#pragma once

#include <vector>

#include "Database/Events/DatabaseEvent.h"
#include "Primitives/Lock/PlainLock.h"

namespace NmDatabase {

class CmLastingProblems {
public:
    // Returns true if events with this id say that a problem begins or ends.
    static bool IsAbout(SmEventId id);

    // Every event sink calls this for each event that it gets.
    void Note(const CmDatabaseEvent& event);
    // For a bank that is no longer in use.
    void ForgetBank(const NmFile::CmDirectory& bank);
    void Clear();

    // An empty directory stands for the problems that have no bank.
    bool Has(SmEventId id, const NmFile::CmDirectory& bank = {}) const;
    // Returns the latest event of each problem that exists, the oldest problem first.
    std::vector<CmDatabaseEvent> GetAll() const;

private:
    mutable NmThread::CmPlainLock mLock;
    std::vector<CmDatabaseEvent> mProblems NM_GUARDED_BY(mLock);
};

}  // namespace NmDatabase
