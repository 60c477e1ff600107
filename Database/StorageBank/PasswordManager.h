// A bank's passwords in plain text. The master password protects the others in "config.xml". The bank password has
// selector 0 and protects the table passwords of format 1.1. The table passwords have the selectors from 1 up.
//
// A plain value, so that the bank can go back to a copy when a save fails. Failures throw NmError::CmError.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <map>
#include <string>

#include "Database/Configuration/Enumerations.h"

namespace NmDatabase {

class CmPasswordManager {
public:
    using CmStoredPasswords = std::map<std::string, std::string>;

    // The bank password starts out equal to the master password, and never follows it afterwards.
    explicit CmPasswordManager(const std::string& masterPassword)
        : mMasterPassword(masterPassword), mBankPassword(masterPassword) {}

    const std::string& GetMasterPassword() const { return mMasterPassword; }
    void SetMasterPassword(const std::string& password) { mMasterPassword = password; }
    const std::string& GetBankPassword() const { return mBankPassword.empty() ? mMasterPassword : mBankPassword; }
    const std::string& GetPassword(std::uint32_t selector) const;
    bool HasPassword(std::uint32_t selector) const { return mPasswords.contains(selector); }

    struct SmAdded {
        std::uint32_t selector;
        bool isNew;
    };
    // Never returns selector 0.
    SmAdded AddPassword(const std::string& password);

    // Keeps AddPassword from giving out the selector of a table whose password is missing here. The table would be read
    // with the wrong one.
    void ReserveSelector(std::uint32_t selector) { mLargestReserved = std::max(mLargestReserved, selector); }
    // Adds the passwords whose selectors are missing here, and returns their number.
    std::size_t AddMissing(const CmPasswordManager& other);

    void Load(encryption_algorithm_t algorithm, const CmStoredPasswords& stored);
    // Encrypts with AES and a new IV, so the result differs at every call.
    CmStoredPasswords GetStoredPasswords() const;

private:
    std::string mMasterPassword;
    std::string mBankPassword;
    std::uint32_t mLargestReserved = 0;
    std::map<std::uint32_t, std::string> mPasswords;  // After Load it also holds selector 0.
};

}  // namespace NmDatabase
