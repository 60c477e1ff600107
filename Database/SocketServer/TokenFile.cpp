/*
 * Checks a client's token against a file that holds a digest on each line, so the file need not
 * contain the tokens themselves. Accepts first asks GetProblem whether the file may be used, then
 * hashes the token and compares it with the lines. Both look at the file anew on each call.
 */
#include "Database/SocketServer/TokenFile.h"

#include <cryptopp/misc.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "Database/Encryption/Hashing.h"

namespace NmDatabase {
namespace {

namespace fs = std::filesystem;

// The time does not depend on where the two differ.
bool HasDigest(std::string line, const std::string& digest) {
    // Only the start of a line counts: with a digest of 64 characters, a line of 70 loses its last
    // 6, so a note may follow the digest. A shorter line is filled with null characters.
    line.resize(digest.size());
    // Not toupper, which follows the locale.
    std::transform(line.begin(), line.end(), line.begin(),
                   [](char c) { return 'a' <= c && c <= 'f' ? static_cast<char>(c - 'a' + 'A') : c; });
    return CryptoPP::VerifyBufsEqual(reinterpret_cast<const CryptoPP::byte*>(line.data()),
                                     reinterpret_cast<const CryptoPP::byte*>(digest.data()), digest.size());
}

}  // namespace

std::string CmTokenFile::GetProblem() const {
    if (mPath.empty()) return "The environment variable OSTRAKIT_DATABASE_TOKENS names no file with tokens.";
    const std::string file = "The file with tokens '" + mPath + "' ";
    std::error_code error;
    // With an error code, a missing file does not throw but gives a status that is no regular
    // file.
    const fs::file_status status = fs::status(mPath, error);
    if (!fs::is_regular_file(status)) return file + "is no file that can be read.";
    // Mode 0640 passes, while 0644 is refused because others may read.
    if ((status.permissions() & (fs::perms::others_read | fs::perms::others_write)) != fs::perms::none)
        return file + "is ignored, because others than its owner and its group can read or change it.";
    if (!std::ifstream(mPath)) return file + "cannot be read.";
    return {};
}

bool CmTokenFile::Accepts(const std::string& token) const {
    if (token.empty() || !GetProblem().empty()) return false;
    const std::string digest = CalculateHash(token.data(), token.size(), signing_algorithm_t::Sha2);
    bool found = false;
    std::ifstream file(mPath);
    // The loop goes on after a match, so the time does not tell which line matched.
    for (std::string line; std::getline(file, line);) found |= HasDigest(line, digest);
    return found;
}

}  // namespace NmDatabase
