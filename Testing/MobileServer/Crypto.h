// The server's half of the key agreement and of the log-in token, done with OpenSSL and so independently of the client.
#pragma once

#include <optional>
#include <string>

namespace NmTesting {

// Which number must begin with a zero byte. That happens by chance in one agreement out of 256.
enum class SmLeadingZero { Whatever, InPublicValue, InSecret };

struct SmAgreement {
    std::string publicKey;  // Ours, as it is sent.
    std::string iv, key;
};

SmAgreement AgreeAsServer(const std::string& clientPublicKey, SmLeadingZero wish = SmLeadingZero::Whatever);
// Returns nothing if the text was not encrypted with that key.
std::optional<std::string> DecryptCredential(const SmAgreement& agreement, const std::string& base64);
// Checks the form and the digest, and that the time is within an hour of ours.
bool IsValidLoginToken(const std::string& token, const std::string& sharedKey);
// Encodes the group's prime minus `less` like a public value.
std::string EncodePrimeMinus(unsigned less);

}  // namespace NmTesting
