// The description of a bank that is to be added, and the status of a bank that the server reports. Plain values.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "Primitives/File/Directory.h"

namespace NmDatabase {

// What the availability monitor does with a bank that cannot be opened. Clients may send other numbers, which count as
// KeepTrying.
enum class SmBankValue : std::uint32_t { GiveUp = 0, KeepTrying = 1 };

struct SmBankInfo {
    std::string path;
    std::string alternateId;  // The bank's name and its storage id in the catalogue.
    std::string password;     // The master password.
    SmBankValue value = SmBankValue::GiveUp;
    bool openInBackground = false;
    bool readOnly = false;
    // Whether a read-only bank is brought up to date whenever a client opens a table.
    bool isFollowed = true;
    // The server's document names the bank, but neither its id nor its password. The engine finds out both.
    bool fromDocument = false;
};

// The five status fields are sent to clients as bits 0 to 4, in this order.
struct SmBankStatus {
    NmFile::CmDirectory directory;
    std::string alternateId;
    bool opening = false;
    bool reserved = false;  // The server never sets it.
    bool available = false;
    bool hasError = false;
    bool attemptEnded = false;
    std::vector<std::string> problems = {};  // What is wrong with it now, for people to read.
    // Some of their recordings in this bank cannot be played: the camera is recorded in another one, or an archive
    // cannot be opened. Not sent.
    std::vector<std::string> hiddenTables = {};
    std::uint64_t absences = 0;  // How often it has gone out of use since the start. Not sent.
};

}  // namespace NmDatabase
