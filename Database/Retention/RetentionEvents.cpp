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

}  // namespace

SmArchiveTableWork DescribeWork(SmEventId begun, const SmRetentionSubject& subject) {
    const auto* const text = std::find_if(std::begin(BegunTexts), std::end(BegunTexts),
                                          [begun](const SmBegunText& each) { return each.id == begun; });
    if (text == std::end(BegunTexts)) RaiseFatalError("The event does not begin any work of retention.");
    boost::format rest(text->rest);
    rest.exceptions(boost::io::all_error_bits ^ boost::io::too_many_args_bit);
    rest % subject.bank.GetPath() % subject.maxAge.GetAsString() % std::to_string(subject.bytes / BytesPerMegabyte) %
        subject.spaceLimitName % subject.reason;

    const std::string start = std::string(text->kind.verb) + " table '" + subject.name + "' ";
    const auto event = [&](SmEventId id, SmSeverity severity, const std::string& end) {
        return CmDatabaseEvent(id, severity, start + end, subject.bank, subject.storageId, subject.name,
                               subject.archiveSource);
    };
    return {event(begun, text->severity, rest.str()), event(text->kind.succeeded, SmSeverity::Info, "succeeded!"),
            event(text->kind.failed, SmSeverity::Error, "failed!"), subject.name, subject.archiveSource};
}

}  // namespace NmDatabase
