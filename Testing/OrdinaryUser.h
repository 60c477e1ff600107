// Drops root privileges for its lifetime, so that a test of missing permissions also works when run as root. It does
// nothing for other users.
#pragma once

#include <unistd.h>

#include <initializer_list>
#include <string>

namespace NmTesting {

class CmOrdinaryUser {
public:
    // The given files are handed over to the ordinary user.
    explicit CmOrdinaryUser(std::initializer_list<std::string> files) {
        constexpr uid_t nobody = 65534;
        if (!mWasRoot) return;
        for (const std::string& each : files) (void)!::chown(each.c_str(), nobody, nobody);
        (void)!::seteuid(nobody);
    }
    ~CmOrdinaryUser() {
        if (mWasRoot) (void)!::seteuid(0);
    }
    CmOrdinaryUser(const CmOrdinaryUser&) = delete;
    CmOrdinaryUser& operator=(const CmOrdinaryUser&) = delete;

private:
    const bool mWasRoot = ::geteuid() == 0;
};

}  // namespace NmTesting
