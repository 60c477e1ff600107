// Makes the host's global C++ locale one like the French one while the object lives: a blank separates the thousands.
#pragma once

#include <locale>
#include <string>

namespace NmTesting {

class CmHostLocale {
public:
    CmHostLocale() : mPrevious(std::locale::global(std::locale(std::locale::classic(), new SmNumbers))) {}
    ~CmHostLocale() { std::locale::global(mPrevious); }
    CmHostLocale(const CmHostLocale&) = delete;
    CmHostLocale& operator=(const CmHostLocale&) = delete;

private:
    struct SmNumbers : std::numpunct<char> {
        char do_decimal_point() const override { return ','; }
        char do_thousands_sep() const override { return ' '; }
        std::string do_grouping() const override { return "\3"; }
    };
    const std::locale mPrevious;
};

}  // namespace NmTesting
