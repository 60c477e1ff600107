// Root may do nearly everything. While this object lives, a test of missing rights goes on as an ordinary user; whoever
// is one already stays it.
#pragma once

#include <unistd.h>

#include <initializer_list>
#include <string>

namespace NmTesting {

class CmOrdinaryUser {
public:
    // The files that shall be the user's own.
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
