// Posts progress events while the engine checks the tables of a bank that was loaded by listing. Not thread-safe.
#pragma once

#include <cstdint>

#include "Database/Bank/ImStorageBank.h"
#include "Database/BankLoader/ProgressCounter.h"
#include "Database/Events/EventSink.h"

namespace NmDatabase {

class TableIntegrityProgress {
public:
    // Nothing is posted for another source, or for fewer than `minimumTotal` tables.
    TableIntegrityProgress(const ImStorageBank& bank, std::uint64_t total, ImEventSink& events,
                           std::uint64_t minimumTotal, SmLoadSource source)
        : mBank(bank),
          mEvents(events),
          mCounter(source == SmLoadSource::Listing && total >= minimumTotal ? total : 0) {}

    // Call it once for each table.
    void Step() {
        if (const std::optional<std::string> text = mCounter.Step())
            mEvents.PostEvent(mBank.CreateEvent(SmEventId::BankLoadingProgress, SmSeverity::Info,
                                                "Analyzing table integrity " + *text));
    }

private:
    const ImStorageBank& mBank;
    ImEventSink& mEvents;
    CmProgressCounter mCounter;
};

}  // namespace NmDatabase
