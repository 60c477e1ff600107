#include "Database/ColumnBank/ColumnNames.h"

#include "Database/Errors/DatabaseError.h"
#include "Primitives/Common/Strings.h"

namespace NmDatabase {

const SmStandardColumn* FindStandardColumn(std::string_view name) {
    // Loading a large bank looks up hundreds of thousands of names, nearly all in lower case.
    for (const SmStandardColumn& column : StandardColumns)
        if (column.name == name) return &column;
    for (const SmStandardColumn& column : StandardColumns)
        if (NmCommon::EqualsNoCase(column.name, name)) return &column;
    return nullptr;
}

const SmStandardColumn& GetStandardColumn(std::string_view name) {
    const SmStandardColumn* const column = FindStandardColumn(name);
    if (column == nullptr) NM_THROW(CmDatabaseError, "Unknown column name");
    return *column;
}

}  // namespace NmDatabase
