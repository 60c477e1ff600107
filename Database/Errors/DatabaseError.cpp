/*
 * Throws the errors of the table catalogue and composes the text that describes an error.
 */
#include "Database/Errors/DatabaseError.h"

namespace NmDatabase {

void ThrowTableDatabaseException(const std::string& location, const std::string& message) {
    throw TableDatabaseException(location, message);
}

void ThrowTableDatabaseExceptionWithCode(const std::string& location, const std::string& message, int code) {
    // The number survives only as text, because the exception has no member that returns it.
    throw TableDatabaseException(location, message + " with error code: " + std::to_string(code));
}

void ThrowTableDatabaseReadOnlyException(const std::string& location, const std::string& message) {
    throw TableDatabaseReadOnlyException(location, message);
}

std::string DescribeError(const NmError::CmError& error, std::string_view context) {
    std::string description = error.GetDescription();
    // The context follows the whole chain: "a: Outer!\nb: Inner!" with "Add" ends in "b: Inner! in
    // Add".
    if (!context.empty()) description.append(" in ").append(context);
    return description;
}

}  // namespace NmDatabase
