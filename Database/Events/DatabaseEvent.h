// Something noteworthy that happened in the database, with the names of the objects concerned. A plain value.
#pragma once

#include <string>

#include "Database/Events/EventId.h"
#include "Primitives/File/Directory.h"
#include "Primitives/TimeStamp/TimeStamp.h"

namespace NmDatabase {

// Returns "INFO", "WARNING", "ERROR", "FATAL ERROR" or "INTERNAL". An unknown severity is "INFO".
const char* GetSeverityName(SmSeverity severity);

class CmDatabaseEvent {
public:
    // Both constructors stamp the event with the current time. The default message is "Undefined event".
    CmDatabaseEvent();
    CmDatabaseEvent(SmEventId id, SmSeverity severity, std::string message, NmFile::CmDirectory bankDirectory = {},
                    std::string bankText = {}, std::string tableName = {}, std::string tableText = {},
                    std::string subjectText = {});

    SmEventId GetId() const { return mId; }
    SmSeverity GetSeverity() const { return mSeverity; }
    const char* GetSeverityName() const { return NmDatabase::GetSeverityName(mSeverity); }
    NmTimeStamp::CmTimeStamp GetTime() const { return mTime; }
    const std::string& GetMessage() const { return mMessage; }
    const NmFile::CmDirectory& GetBankDirectory() const { return mBankDirectory; }
    // The bank's storage id.
    const std::string& GetBankText() const { return mBankText; }
    const std::string& GetTableName() const { return mTableName; }
    // The name of a second table, such as the archive source or the name before a repair.
    const std::string& GetTableText() const { return mTableText; }
    // Chosen by the producer, for example a column name.
    const std::string& GetSubjectText() const { return mSubjectText; }

    void SetId(SmEventId id) { mId = id; }
    void SetSeverity(SmSeverity severity) { mSeverity = severity; }

private:
    SmEventId mId;
    SmSeverity mSeverity;
    NmTimeStamp::CmTimeStamp mTime;
    std::string mMessage;
    NmFile::CmDirectory mBankDirectory;
    std::string mBankText;
    std::string mTableName;
    std::string mTableText;
    std::string mSubjectText;
};

// These return the start of the message for a failed request, to which the caller appends the error's description.
// Each overload knows only the requests that have its arguments, and returns an empty string for any other id.
std::string DescribeRequestFailure(SmEventId id);
std::string DescribeRequestFailure(SmEventId id, const std::string& tableName);
std::string DescribeRequestFailure(SmEventId id, const std::string& tableName, const std::string& source);

}  // namespace NmDatabase
