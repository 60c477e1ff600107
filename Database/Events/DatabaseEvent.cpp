/*
 * Builds events, which take their time at construction, and supplies fixed texts for severities
 * and failed requests. The texts for requests end in a blank line, so that the error's
 * description, which the caller appends, starts a paragraph of its own.
 */
#include "Database/Events/DatabaseEvent.h"

#include <utility>

namespace NmDatabase {

// The result points to a string literal, so it stays valid and must not be freed. Info itself is
// handled by the default case.
const char* GetSeverityName(SmSeverity severity) {
    switch (severity) {
        case SmSeverity::Warning:
            return "WARNING";
        case SmSeverity::Error:
            return "ERROR";
        case SmSeverity::FatalError:
            return "FATAL ERROR";
        case SmSeverity::Internal:
            return "INTERNAL";
        default:
            return "INFO";
    }
}

// Delegates, so that an undefined event also gets its time and has all its texts empty.
CmDatabaseEvent::CmDatabaseEvent() : CmDatabaseEvent(SmEventId{}, SmSeverity::Info, "Undefined event") {}

// The texts are taken by value and moved into place, so a temporary is not copied. The time is
// that of construction; SetId and SetSeverity leave it alone.
CmDatabaseEvent::CmDatabaseEvent(SmEventId id, SmSeverity severity, std::string message,
                                 NmFile::CmDirectory bankDirectory, std::string bankText, std::string tableName,
                                 std::string tableText, std::string subjectText)
    : mId(id),
      mSeverity(severity),
      mTime(NmTimeStamp::SmStampKind::Now),
      mMessage(std::move(message)),
      mBankDirectory(std::move(bankDirectory)),
      mBankText(std::move(bankText)),
      mTableName(std::move(tableName)),
      mTableText(std::move(tableText)),
      mSubjectText(std::move(subjectText)) {}

std::string DescribeRequestFailure(SmEventId id) {
    if (id == SmEventId::ListBanksFailed) return "Listing banks currently added to database failed!\n\n";
    if (id == SmEventId::BankHasTablesFailed) return "Checking whether bank has at least one table failed!\n\n";
    return {};
}

std::string DescribeRequestFailure(SmEventId id, const std::string& tableName) {
    const auto describe = [&](const std::string& operation) {
        // For the table "Cam" the first case gives "Getting disk usage of table 'Cam' failed!",
        // and for an empty name "Getting disk usage of table failed!".
        return operation + " of table" + (tableName.empty() ? "" : " '" + tableName + "'") + " failed!\n\n";
    };
    switch (id) {
        case SmEventId::GetTableDiskUsageFailed:
            return describe("Getting disk usage");
        case SmEventId::BeginBufferingFailed:
            return describe("Beginning buffering records");
        case SmEventId::GetTableMetaDataFailed:
            return describe("Getting meta data");
        case SmEventId::SetTableMetaDataFailed:
            return describe("Setting meta data");
        case SmEventId::ClearBufferFailed:
            return describe("Clearing buffer");
        default:
            // An empty result means that the id belongs to another overload or has no text.
            return {};
    }
}

std::string DescribeRequestFailure(SmEventId id, const std::string& tableName, const std::string& source) {
    // The quotes do not pair up when the name is empty. The wording is fixed, because clients receive it.
    const auto describe = [&](const std::string& operation) {
        // Table "Cam" and source "A" give "Committing records of table 'Cam from A' failed!": one
        // pair of quotes encloses both names. Without a table name it reads "Committing records of
        // table from A' failed!".
        return operation + " of table" + (tableName.empty() ? "" : " '" + tableName) + " from " + source +
               "' failed!\n\n";
    };
    if (id == SmEventId::CommitRecordsFailed) return describe("Committing records");
    if (id == SmEventId::BreakSequenceFailed) return describe("Breaking sequence");
    return {};
}

}  // namespace NmDatabase
