// The two ends of the event system: producers post to a sink, and listeners receive what was posted.
// Implementations are called from any thread.
#pragma once

#include <string>

#include "Database/Events/DatabaseEvent.h"
#include "Database/Events/LastingProblems.h"
#include "Database/Events/Logger.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

class ImEventSink : public ILogger {
public:
    virtual void PostEvent(const CmDatabaseEvent& event) = 0;
    // What the events have said so far.
    virtual CmLastingProblems& GetProblems() = 0;
};

class ImEventListener {
public:
    virtual ~ImEventListener() = default;
    virtual void OnEvent(const CmDatabaseEvent& event) = 0;
    // The listener was removed from its queue and gets no more events.
    virtual void OnRemoved() = 0;
};

// Posts an event of severity Error whose message is the text, a blank line and the error's description.
void PostErrorEvent(ImEventSink& sink, SmEventId id, const std::string& text, const NmError::CmError& error);
// The same, with ". Table " and the table's name after the text.
void PostTableErrorEvent(ImEventSink& sink, const std::string& tableName, SmEventId id, const std::string& text,
                         const NmError::CmError& error);

}  // namespace NmDatabase
