// The results of opening a table folder and of loading a bank. Plain values.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "Database/Catalogue/ITableDatabase.h"

namespace NmDatabase {

class CmTableBank;

enum class SmOpenStatus : std::uint32_t {
    NotOpened = 0,  // The folder was not looked at.
    Opened = 1,
    Stopped = 2,  // The repair information asked to stop; the table bank is closed.
};

struct OpenResult {
    bool operator==(const OpenResult&) const = default;

    SmOpenStatus status = SmOpenStatus::NotOpened;
    // The folder is damaged, and the table bank is read-only and has no columns. Never set for a temporary table.
    bool configurationUnreadable = false;
    // The folder may be deleted: "temporary.txt" says so, or its creation was interrupted before it had any content.
    bool temporaryMarkerFound = false;
    bool repairMarkerFound = false;
    // The configuration described exactly the columns that were found, so their time ranges are known.
    bool cacheConsistent = false;
};

struct LoadedTableEntry {
    std::string name;
    std::shared_ptr<CmTableBank> tableBank;  // Null for a catalogue row that asks for a recovery action.
    OpenResult openResult;
    ITableDatabase::RecoveryAction state = ITableDatabase::RecoveryAction::None;
    std::string data;  // The data of a catalogue row that asks for a recovery action.
};

enum class SmLoadSource : std::uint32_t { Listing = 0, CacheFile = 1, Catalogue = 2, NewBank = 3, Stopped = 4 };

struct LoadResult {
    SmLoadSource source = SmLoadSource::Listing;
    std::vector<LoadedTableEntry> tables;
    // The folders that the listing could not open now, for example for lack of descriptors. They hold tables all the
    // same.
    std::vector<std::string> skipped;
};

}  // namespace NmDatabase
