// The order of table and column names: byte by byte, ignoring the case of ASCII letters only.
#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace NmDatabase {

struct CmNameLess {
    using is_transparent = void;

    bool operator()(std::string_view a, std::string_view b) const {
        return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                            [](char x, char y) { return Fold(x) < Fold(y); });
    }

private:
    static unsigned char Fold(char c) { return static_cast<unsigned char>(c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c); }
};

template <class T>
using CmNameMap = std::map<std::string, T, CmNameLess>;
using CmNameSet = std::set<std::string, CmNameLess>;

}  // namespace NmDatabase
