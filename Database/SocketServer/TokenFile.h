// The tokens with which clients may log in, in the file that the environment variable OSTRAKIT_DATABASE_TOKENS names.
//
// Each line begins with the SHA-256 of a token, as 64 hexadecimal digits. The rest of the line is a comment. The file
// is read at each login, so a token can be withdrawn while the server runs. A file that everybody on the machine can
// read is ignored, because it may have been put there by mistake together with the tokens. One that everybody can
// change is ignored too.
//
// Thread-safe. Nothing throws NmError::CmError.
#pragma once

#include <string>
#include <utility>

namespace NmDatabase {

class CmTokenFile {
public:
    explicit CmTokenFile(std::string path = {}) : mPath(std::move(path)) {}
    // Returns an empty string if the variable is not set.
    static std::string GetPathFromEnvironment();

    // Returns why nobody can log in with a token, or an empty string if the file can be used.
    std::string GetProblem() const;
    // An empty token is never accepted.
    bool Accepts(const std::string& token) const;

private:
    const std::string mPath;
};

}  // namespace NmDatabase
