// Makes the table object for a table bank. Implementations are thread-safe.
#pragma once

#include <memory>

namespace NmDatabase {

class CmTable;
class CmTableBank;

class ImTableFactory {
public:
    virtual ~ImTableFactory() = default;
    // The table is closed and not registered anywhere.
    virtual std::unique_ptr<CmTable> CreateTable(std::shared_ptr<CmTableBank> tableBank) = 0;
};

}  // namespace NmDatabase
