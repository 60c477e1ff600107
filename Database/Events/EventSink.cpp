/*
 * Turns an error object into an event of severity Error and posts it to the given sink.
 */
#include "Database/Events/EventSink.h"

namespace NmDatabase {

void PostErrorEvent(ImEventSink& sink, SmEventId id, const std::string& text, const NmError::CmError& error) {
    sink.PostEvent(CmDatabaseEvent(id, SmSeverity::Error, text + "\n\n" + error.GetDescription()));
}

void PostTableErrorEvent(ImEventSink& sink, const std::string& tableName, SmEventId id, const std::string& text,
                         const NmError::CmError& error) {
    // "Failed" for table T becomes "Failed. Table T", and the name also travels as a separate
    // argument.
    const std::string message = text + ". Table " + tableName + "\n\n" + error.GetDescription();
    sink.PostEvent(CmDatabaseEvent(id, SmSeverity::Error, message, {}, {}, tableName));
}

}  // namespace NmDatabase
