/*
 * Keeps passwords in a map from selector to plain text and translates it to and from the encrypted
 * form in the configuration. Load replaces the map and takes the bank password from selector 0,
 * GetStoredPasswords encrypts everything again under the current master password. In between,
 * AddPassword and AddMissing extend the map without changing an entry that tables may refer to.
 */
#include "Database/StorageBank/PasswordManager.h"

#include <cstdlib>
#include <limits>

#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Errors/DatabaseError.h"

namespace NmDatabase {
namespace {

constexpr std::uint32_t BankPasswordSelector = 0;

}  // namespace

const std::string& CmPasswordManager::GetPassword(std::uint32_t selector) const {
    const auto found = mPasswords.find(selector);
    if (found == mPasswords.end()) NM_THROW(NmError::CmError, "Password selector not found" + std::to_string(selector));
    return found->second;
}

CmPasswordManager::SmAdded CmPasswordManager::AddPassword(const std::string& password) {
    for (const auto& [selector, known] : mPasswords)
        if (selector != BankPasswordSelector && known == password) return {selector, false};
    // Counts on from the largest selector in use or reserved and leaves gaps alone, since a gap
    // may belong to a table whose password is missing. With selectors 0, 1 and 5 and a reservation
    // of 7, the new one is 8.
    const std::uint32_t largest = std::max(mLargestReserved, mPasswords.empty() ? 0 : mPasswords.rbegin()->first);
    if (largest == std::numeric_limits<std::uint32_t>::max()) NM_THROW(CmDatabaseError, "No password selector is left");
    mPasswords.emplace(largest + 1, password);
    return {largest + 1, true};
}

std::size_t CmPasswordManager::AddMissing(const CmPasswordManager& other) {
    const std::size_t before = mPasswords.size();
    mPasswords.insert(other.mPasswords.begin(), other.mPasswords.end());
    return mPasswords.size() - before;
}

void CmPasswordManager::Load(encryption_algorithm_t algorithm, const CmStoredPasswords& stored) {
    mPasswords.clear();
    for (const auto& [key, cipherText] : stored) {
        // A key that does not begin with a number counts as 0.
        const auto selector = static_cast<std::uint32_t>(std::strtoll(key.c_str(), nullptr, 10));
        mPasswords[selector] = CmEncryptionHelper::DecryptText(algorithm, mMasterPassword, cipherText);
        if (selector == BankPasswordSelector) mBankPassword = mPasswords[selector];
    }
}

CmPasswordManager::CmStoredPasswords CmPasswordManager::GetStoredPasswords() const {
    std::map<std::uint32_t, std::string> all = mPasswords;
    // Does nothing if Load has already filled selector 0. Otherwise the bank password would be
    // absent from the stored set.
    all.emplace(BankPasswordSelector, GetBankPassword());
    CmStoredPasswords stored;
    for (const auto& [selector, password] : all)
        stored[std::to_string(selector)] =
            CmEncryptionHelper::EncryptText(encryption_algorithm_t::Aes, mMasterPassword, password);
    return stored;
}

}  // namespace NmDatabase
