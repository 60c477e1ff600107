// A table folder in a temporary folder, which records what its column banks report.
#pragma once

#include <string>
#include <vector>

#include "Database/Bank/ImColumnBankParent.h"
#include "Testing/TemporaryFolder.h"

namespace NmTesting {

struct SmColumnParent : NmDatabase::ImColumnBankParent {
    NmFile::CmDirectory GetDirectory() const override { return folder.GetPath(); }
    // Resets the whole request to its defaults, so nothing the caller put there remains.
    void GetTableEncryption(NmDatabase::SmTableEncryptionRequest& request) const override { request = {}; }
    void BeginChange() override { ++changes; }
    void OnSpaceAllocated(std::uint64_t bytes) override { used += bytes; }
    // The balance is unsigned: releasing 20 bytes after allocating 10 would wrap to a huge number,
    // not give -10.
    void OnSpaceReleased(std::uint64_t bytes) override { used -= bytes; }
    void OnTimeSliceExtended(const NmTimeStamp::CmTimeSlice&) override {}
    void OnTimeSliceChanged() override {}
    void ReportColumnEvent(const std::string&, NmDatabase::SmEventId id, NmDatabase::SmSeverity,
                           const std::string&) override {
        // Keeps the ids in the order of the reports, repeated ones included, and drops the
        // severity and both texts.
        events.push_back(id);
    }

    const CmTemporaryFolder folder;
    std::uint64_t used = 0;
    int changes = 0;
    std::vector<NmDatabase::SmEventId> events;
};

}  // namespace NmTesting
