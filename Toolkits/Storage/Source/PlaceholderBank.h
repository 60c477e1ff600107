// A bank of empty tables in a private temporary folder, which the destructor deletes.
//
// Archives can only be read through their live table. If no bank holds that table, an empty one stands in for it. It is
// for a source's private server only, because a recorder may need the name.
//
// Failures: NmError::CmError or std::filesystem::filesystem_error. No folder is left behind.
#pragma once

#include <string>
#include <vector>

#include "Toolkits/Storage/Source/SourceSettings.h"

namespace NmToolkit {

class CmPlaceholderBank {
public:
    CmPlaceholderBank(const std::vector<std::string>& tableNames, SmStorageColumn primaryColumn);
    ~CmPlaceholderBank() { Delete(); }
    CmPlaceholderBank(const CmPlaceholderBank&) = delete;
    CmPlaceholderBank& operator=(const CmPlaceholderBank&) = delete;

    const std::string& GetPath() const { return mPath; }

private:
    void CreateTables(const std::vector<std::string>& tableNames, SmStorageColumn primaryColumn) const;
    void Delete() const;

    std::string mPath;
};

}  // namespace NmToolkit
