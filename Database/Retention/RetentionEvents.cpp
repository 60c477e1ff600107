/*
 * Turns one piece of retention work into the database event that reports its begin, success or
 * failure. The id in `work.begun` picks a row of BegunTexts, which supplies the text and severity
 * of the begin, the verb, and the ids of both outcomes. So the outcome needs the same `begun` as
 * the begin, although it is reported under an id of its own. Nothing is kept between the calls.
 */
#include "Database/Retention/RetentionEvents.h"

#include <algorithm>
#include <boost/format.hpp>

#include "Database/Errors/FatalError.h"

namespace NmDatabase {
namespace {

struct SmKindOfWork {
    const char* verb;
    SmEventId succeeded, failed;
};
constexpr SmKindOfWork Archiving{"Archiving", SmEventId::ArchivingTableSucceeded, SmEventId::ArchivingTableFailed};
constexpr SmKindOfWork Moving{"Moving", SmEventId::MovingTableSucceeded, SmEventId::MovingTableFailed};
constexpr SmKindOfWork Deleting{"Deleting", SmEventId::DeletingTableSucceeded, SmEventId::DeletingTableFailed};

// A message is the verb, the table's name and this rest, in which %1% is the bank, %2% its maximum age, %3% the limit
// in megabytes, %4% the name of the limit of free space and %5% a further reason.
struct SmBegunText {
    SmEventId id;
    SmSeverity severity;
    SmKindOfWork kind;
    const char* rest;
};
// FindText() takes the first row with an id, so each id may stand here only once. Work whose id
// has no row cannot be reported at all, not even its failure. %5% follows the sentence directly,
// so a reason has to bring its own leading space.
constexpr SmBegunText BegunTexts[] = {
    {SmEventId::ArchivingTableBegun, SmSeverity::Info, Archiving, "begun!"},
    {SmEventId::ArchivingForDiskSpace, SmSeverity::Warning, Archiving,
     "in bank '%1%' begun! Minimum disk space requirement (%4% limit: %3% MB) reached!"},
    {SmEventId::ArchivingForTimeAndSizeLimit, SmSeverity::Info, Archiving,
     "from bank '%1%' begun! Maximum time (%2%) and size limit (%3% MB) reached for bank."},
    {SmEventId::ArchivingForTimeLimit, SmSeverity::Info, Archiving,
     "from bank '%1%' begun! Maximum time limit (%2%) reached for bank!"},
    {SmEventId::ArchivingForSizeLimit, SmSeverity::Info, Archiving,
     "from bank '%1%' begun! Maximum size limit (%3% MB) reached for bank!"},
    {SmEventId::MovingTableBegun, SmSeverity::Info, Moving, "begun!"},
    {SmEventId::DeletingForDiskSpace, SmSeverity::Warning, Deleting,
     "in bank '%1%' begun. Minimum disk space requirement (%4% limit: %3% MB) reached!%5%"},
    {SmEventId::DeletingForDiskSpaceBeforeTimeLimit, SmSeverity::Warning, Deleting,
     "in bank '%1%' begun. Minimum disk space requirement (%4% limit: %3% MB) reached before bank time limit "
     "(%2%)!%5%"},
    {SmEventId::DeletingForTimeAndSizeLimit, SmSeverity::Info, Deleting,
     "in bank '%1%' begun! Maximum time (%2%) and size limit (%3% MB) reached for bank."},
    {SmEventId::DeletingForTimeLimit, SmSeverity::Info, Deleting,
     "in bank '%1%' begun! Maximum time limit (%2%) reached for bank."},
    {SmEventId::DeletingForSizeLimit, SmSeverity::Info, Deleting,
     "in bank '%1%' begun! Maximum size limit (%3% MB) reached for bank."},
};

constexpr std::uint64_t BytesPerMegabyte = 1 << 20;

const SmBegunText& FindText(const SmArchiveTableWork& work) {
    const auto* const text = std::ranges::find(BegunTexts, work.begun, &SmBegunText::id);
    // This has to leave the function, because the end of the table must not be dereferenced below.
    if (text == std::end(BegunTexts)) RaiseFatalError("The event does not begin any work of retention.");
    return *text;
}

// The name is joined to the finished text and is not parsed as a format, so a table called 'a%1%'
// keeps its name.
CmDatabaseEvent MakeEvent(const SmArchiveTableWork& work, SmEventId id, SmSeverity severity, const std::string& rest) {
    return {id,
            severity,
            FindText(work).kind.verb + (" table '" + work.name) + "' " + rest,
            work.bank,
            work.storageId,
            work.name,
            work.archiveSource};
}

}  // namespace

CmDatabaseEvent DescribeBegin(const SmArchiveTableWork& work) {
    const SmBegunText& text = FindText(work);
    boost::format rest(text.rest);
    // All five values are fed to each text, but "begun!" has no placeholder at all. Without this
    // mask, the surplus would throw. A malformed text still does.
    rest.exceptions(boost::io::all_error_bits ^ boost::io::too_many_args_bit);
    // std::to_string keeps a locale from grouping the digits. The division drops what is less than
    // a megabyte, so 1.5 MB is shown as 1.
    rest % work.bank.GetPath() % work.maxAge.GetAsString() % std::to_string(work.bytes / BytesPerMegabyte) %
        work.spaceLimitName % work.reason;
    return MakeEvent(work, work.begun, text.severity, rest.str());
}

CmDatabaseEvent DescribeSuccess(const SmArchiveTableWork& work) {
    return MakeEvent(work, FindText(work).kind.succeeded, SmSeverity::Info, "succeeded!");
}

CmDatabaseEvent DescribeFailure(const SmArchiveTableWork& work, const NmError::CmError& error) {
    return MakeEvent(work, FindText(work).kind.failed, SmSeverity::Error, "failed!\n\n" + error.GetDescription());
}

}  // namespace NmDatabase
