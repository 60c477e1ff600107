// What protects a log-in: the Diffie-Hellman agreement whose key encrypts the user name and the password, and the
// one-time token that replaces the password after a redirection. See doc/mobile-server-protocol.md.
//
// The agreement does not authenticate the server; only TLS does. Key material is wiped when it is released.
//
// Not thread-safe. Failures: NmError::CmError, whose messages never contain key material.
#pragma once

#include <memory>
#include <string>

namespace NmMobileServerCommunication {

class CmKeyAgreement {
public:
    CmKeyAgreement();
    ~CmKeyAgreement();

    // Only the first call of either form has an effect.
    void GenerateKeys();
    // For known-answer tests. The private key is a hexadecimal number.
    void GenerateKeys(const std::string& privateKey);
    // Returns our public value in the form that the server expects.
    std::string GetPublicKey() const;
    // Derives the key. Returns false if the server's value is not in the subgroup, and throws if it is not Base64.
    [[nodiscard]] bool Agree(const std::string& serverPublicKey);
    // Returns the cipher text in Base64. Agree must have succeeded.
    std::string Encrypt(const std::string& text) const;

private:
    struct SmKeys;
    std::unique_ptr<SmKeys> mKeys;
};

// Returns "GUID,time,digest" with a new GUID and the current time.
std::string CreateLoginToken(const std::string& sharedKey);

}  // namespace NmMobileServerCommunication
