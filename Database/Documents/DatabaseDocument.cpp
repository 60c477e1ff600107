// The "bank" and "table" elements accept the whole vocabulary of the stored settings. Each is read in two steps: first
// all children are read and checked, and then what cannot be changed is refused and the rest goes into the update.
#include "Database/Documents/DatabaseDocument.h"

#include <optional>

#include "Database/Configuration/SerializationHelper.h"
#include "Database/Formats/ArchiveElement.h"
#include "Database/Formats/Units.h"
#include "Database/Formats/Xml/DomElement.h"
#include "Database/Formats/Xml/ElementReader.h"

using NmError::CmError;

namespace NmDatabase {
namespace {

using namespace NmXml;
using OptionalText = std::optional<std::string>;
using OptionalNumber = std::optional<std::int64_t>;

// Clients may send this text for a setting that they want to leave alone.
constexpr char NotSetMarker[] = "<--not-set-->";

// The children that banks and tables have in common.
struct SmCommonChildren {
    // Unset if the child is missing or holds NotSetMarker. An empty element gives an empty string,
    // which is a value and goes into the update.
    OptionalText description;
    OptionalText group;
    // Written by 'enable_buffering' and by 'prebuffer_mode', so whichever is read last decides,
    // and the marker in 'prebuffer_mode' clears the value again.
    OptionalText buffering;
    OptionalNumber maxMebibytes;
    OptionalNumber maxMinutes;
    OptionalNumber bufferedMilliseconds;
    // An element tests as false until its child has been read. Presence alone makes it true, so an
    // empty <encryption/> is noticed as well.
    CmDomElement archive;
    CmDomElement encryption;
};

struct SmBankChildren : SmCommonChildren {
    OptionalText path;
    OptionalText type;
    std::string stickersSynchronized;
    std::optional<bool> prune;
    CmDomElement metaData;
    CmDomElement signing;
    CmDomElement stickers;
    // Either a 'table' or a 'column'; only its presence matters.
    CmDomElement subBank;
};

struct SmTableChildren : SmCommonChildren {
    std::string name;
    // Text and not a boolean, so that NotSetMarker can be told apart from a value.
    OptionalText monitor;
    OptionalText prune;
};

// The empty string is not the marker and comes back as a set, empty value.
OptionalText UnlessNotSet(const std::string& text) { return text == NotSetMarker ? OptionalText() : text; }

// The rule holds a reference to `target`, which must outlive the call of ReadChildren. Each run
// assigns anew, so the marker also clears a value from an earlier run.
auto OnOptionalText(const char* name, OptionalText& target) {
    return On(name, [&target](const CmDomElement& child) { target = UnlessNotSet(child.Text()); });
}

// Counts know no marker: a client leaves them alone by omitting the child. A negative number
// throws.
auto OnCount(const char* name, OptionalNumber& target) {
    return On(name, [&target](const CmDomElement& child) { target = child.NonNegative(); });
}

// Reads the shared children into `children` and the caller's own ones through `ownRules`, all in
// one call of ReadChildren; `others` settles what happens to a child that no rule names.
// ReadInContext adds the element's name to an error, as in "Error reading 'bank' node! / 'path'
// must not be the empty string!".
template <class... Rules>
void ReadBankOrTable(const CmDomElement& element, const SmOtherChildren& others, SmCommonChildren& children,
                     const Rules&... ownRules) {
    const auto readBufferedTime = [&](const CmDomElement& child) {
        children.bufferedMilliseconds = child.Number();
        // Zero passes; only a time below it is refused.
        if (*children.bufferedMilliseconds < 0)
            NM_THROW(CmError, "'buffered_millisecs_to_keep' must be greater than zero!");
    };
    // Turns the boolean into the words that GetPreBufferModeFromString takes, so "true" ends as
    // Disk and "false" as Disabled.
    const auto readEnableBuffering = [&](const CmDomElement& child) {
        children.buffering = child.Bool() ? "true" : "false";
    };
    ReadInContext(element.Name(), [&] {
        // 'permanent_delete' is checked and then dropped: -1 throws, while 1 leaves no trace in
        // the update.
        ReadChildren(element, others,                                       //
                     OnOptionalText("description", children.description),   //
                     OnOptionalText("group", children.group),               //
                     OnCount("max_size_in_mb", children.maxMebibytes),      //
                     OnCount("max_minutes", children.maxMinutes),           //
                     On("enable_buffering", readEnableBuffering),           //
                     OnOptionalText("prebuffer_mode", children.buffering),  //
                     On("buffered_millisecs_to_keep", readBufferedTime),
                     On("permanent_delete", [](const CmDomElement& child) { child.NonNegative(); }),
                     OnElement("archive", children.archive),        //
                     OnElement("encryption", children.encryption),  //
                     ownRules...);
    });
}

// Accepts more children than a bank's update can hold, and leaves it to XMLReadBankConfiguration
// to refuse them. 'table' and 'column' share one member, because either is enough for the refusal.
// 'version' is read and dropped.
SmBankChildren XMLReadBank(const CmDomElement& element) {
    SmBankChildren bank;
    ReadBankOrTable(element,
                    RefuseOthers(". Allowed nodes are 'path', 'type', 'description', 'group', 'max_size_in_mb', "
                                 "'max_minutes', 'enable_buffering', 'buffered_millisecs_to_keep', 'permanent_delete', "
                                 "'archive', 'encryption', 'meta_data', 'signing', 'table' and 'column'!"),
                    bank,
                    On("path", [&](const CmDomElement& child) { bank.path = UnlessNotSet(child.NonEmptyText()); }),
                    OnOptionalText("type", bank.type),                           //
                    OnElement("meta_data", bank.metaData),                       //
                    OnElement("signing", bank.signing),                          //
                    OnElement("stickers", bank.stickers),                        //
                    OnElement("table", bank.subBank),                            //
                    OnElement("column", bank.subBank),                           //
                    OnText("stickers_synchronized", bank.stickersSynchronized),  //
                    OnBool("prune_data_during_archiving", bank.prune),           //
                    On("version", [](const CmDomElement& child) { child.Text(); }));
    return bank;
}

// A 'column' is accepted and ignored here, whereas in a bank it leads to a refusal. The name must
// not be empty and knows no marker.
SmTableChildren XMLReadTable(const CmDomElement& element) {
    SmTableChildren table;
    ReadBankOrTable(element,
                    RefuseOthers(". Allowed nodes are 'name', 'description', 'group', 'max_size_in_mb', 'max_minutes', "
                                 "'enable_buffering', 'buffered_millisecs_to_keep', 'permanent_delete', 'archive', "
                                 "'encryption' and 'column'!"),
                    table, On("name", [&](const CmDomElement& child) { table.name = child.NonEmptyText(); }),
                    OnOptionalText("monitor_live_table_for_old_data", table.monitor),
                    OnOptionalText("prune_data_during_archiving", table.prune),  //
                    Skip("column"), Skip("version"));
    return table;
}

// Moves the skip time and the schedule into the update. The link is left to the caller, which also
// has to fill in the bank's path.
void ReadArchiveUpdate(const SmArchiveElement& archive, SmBankConfigurationUpdate& update) {
    if (!archive.source.empty()) NM_THROW(CmError, "You are not allowed to specify archive source of a bank!");
    // A default element supplies the value of a run that was not mentioned, so a document that
    // spells out exactly this value passes.
    if (archive.lastSuccessfulRun != SmArchiveElement().lastSuccessfulRun)
        NM_THROW(CmError, "You are not allowed to specify the last successful archive run!");
    if (archive.skipTime) update.archiveSkipTime = *archive.skipTime;
    if (archive.schedule) {
        // `optional` gives no writable access to its value, so the schedule is read into a local
        // object and then assigned as a whole.
        NmSchedule::CmSchedule schedule;
        schedule.ReadXML(archive.schedule.GetNode());
        update.archiveSchedule = schedule;
    }
}

// Builds the update for the bank at the given path. If a document breaks several rules, the order
// of the checks decides which message the client gets: path and type come first, then the archive,
// then the other settings.
SmBankConfigurationUpdate XMLReadBankConfiguration(const CmDomElement& element) {
    const SmBankChildren bank = XMLReadBank(element);
    // Also reached if the path is the marker; an empty <path/> has already thrown in XMLReadBank.
    if (!bank.path) NM_THROW(CmError, "You did not specify the path of the bank to apply the configuration to!");
    // An empty <type/> is refused as well; only the marker passes.
    if (bank.type) NM_THROW(CmError, "You cannot change the type of a bank!");

    SmBankConfigurationUpdate update;
    // A default element stands in for a missing 'archive', so the code below needs no second case:
    // it has no link, skip time or schedule to copy.
    const SmArchiveElement archive = bank.archive ? XMLReadArchive(bank.archive) : SmArchiveElement();
    ReadArchiveUpdate(archive, update);

    if (bank.encryption) NM_THROW(CmError, "You cannot change the encryption parameters!");
    if (bank.metaData) NM_THROW(CmError, "You cannot change the meta data!");
    if (bank.signing) NM_THROW(CmError, "You cannot change signing parameters!");
    // An empty <stickers_synchronized/> passes as if it were absent.
    if (!bank.stickersSynchronized.empty()) NM_THROW(CmError, "You cannot set stickers synchronized!");
    // Asks whether the child was there, not what it says, so "false" is refused too.
    if (bank.prune.has_value()) NM_THROW(CmError, "You cannot set prune data during archiving!");
    if (bank.stickers) NM_THROW(CmError, "You cannot add stickers!");
    if (bank.subBank) NM_THROW(CmError, "You are not allowed to specify any sub banks (tables and columns) of a bank!");

    update.path = *bank.path;
    if (bank.description) update.description = *bank.description;
    // For example, 500000 mebibytes become 524288000000 bytes. Zero goes into the update as well
    // and means "not set" in the bank's settings.
    if (bank.maxMebibytes) update.maxSize = BytesFromMebibytes(*bank.maxMebibytes);
    if (bank.maxMinutes) update.maxTime = SpanFromMinutes(*bank.maxMinutes);
    if (archive.link) {
        SmArchiveLink link = XMLReadArchiveLink(archive.link);
        // The source is this bank's own path. It is lost again if the link has no destination,
        // since a default link then takes the place of the whole one, including its
        // 'only_first_subrecord'.
        link.source = update.path;
        // A link without a destination removes the bank's link.
        update.archiveLink = link.HasDestination() ? link : SmArchiveLink();
    }
    return update;
}

// Builds the update in layers: first the settings kept for the table, then those of the document,
// which win where both have one.
SmTableConfigurationUpdate XMLReadTableConfiguration(const CmDomElement& element,
                                                     ImOfflineConfigurationHelper& offlineHelper) {
    const SmTableChildren table = XMLReadTable(element);
    if (table.encryption) NM_THROW(CmError, "You cannot change the encryption parameters!");
    if (table.archive) NM_THROW(CmError, "Specifying archive parameters is not allowed for a table!");

    SmTableConfigurationUpdate update;
    update.name = table.name;
    // Must run before the assignments below, or kept settings would overwrite the client's new
    // ones. It does not touch the name, which stays as the document spells it. The result is
    // ignored, because having nothing kept is normal.
    offlineHelper.GetTableConfiguration(table.name, update);
    if (table.description) update.description = *table.description;
    if (table.group) update.group = *table.group;
    if (table.buffering) update.preBufferMode = CmSerializationHelper::GetPreBufferModeFromString(*table.buffering);
    if (table.bufferedMilliseconds) update.bufferedTimeToKeep = SpanFromMilliseconds(*table.bufferedMilliseconds);
    // Only the exact text "true" turns the setting on; "TRUE" sets it to false and does not throw.
    // The same holds for the next line.
    if (table.monitor) update.monitorLiveTableForOldData = *table.monitor == "true";
    if (table.prune) update.pruneDataDuringArchiving = *table.prune == "true";
    return update;
}

SmDatabaseConfigurationUpdate ReadDatabase(const CmDomElement& root, ImOfflineConfigurationHelper& offlineHelper) {
    if (root.Name() != "database")
        NM_THROW(NmError::CmIntegrityError, "Document element of xml configuration must be 'database'!",
                 NmError::CmIntegrityErrorCode::InvalidState);
    SmDatabaseConfigurationUpdate update;
    const auto readCertificate = [&](const CmDomElement& child) {
        // Reads into the new last entry. If that throws, the entry goes away together with the
        // local update.
        update.certificates.emplace_back().ReadXML(child.GetNode());
    };
    const auto readBank = [&](const CmDomElement& child) { update.banks.push_back(XMLReadBankConfiguration(child)); };
    // Two 'table' elements with the same name give two updates. The second starts from the kept
    // settings again, not from the first update.
    const auto readTable = [&](const CmDomElement& child) {
        update.tables.push_back(XMLReadTableConfiguration(child, offlineHelper));
    };
    ReadChildren(root, RefuseOthers(". Allowed nodes are: 'certificate', 'bank' and 'table'!"),
                 On("certificate", readCertificate), On("bank", readBank), On("table", readTable));
    return update;
}

}  // namespace

SmDatabaseConfigurationUpdate CmXmlReaders::XMLReadDatabaseConfiguration(const std::string& text,
                                                                         ImOfflineConfigurationHelper& offlineHelper) {
    constexpr char Context[] = "Error reading configuration of database!";
    try {
        SmDatabaseConfigurationUpdate update;
        // The assignment happens only after ReadDatabase has returned, so an error in a late child
        // leaves nothing of the earlier ones behind.
        ReadSecretDocument(text, "Error parsing xml configuration!",
                           [&](const CmDomElement& root) { update = ReadDatabase(root, offlineHelper); });
        return update;
    } catch (const CmError& error) {
        // The new error is a plain CmError even if the cause is an integrity error; the cause's
        // message follows Context.
        NM_THROW(CmError, Context, error);
    } catch (...) {
        // Exceptions of other types, such as std::bad_alloc, become a CmError too, but without a
        // cause.
        NM_THROW(CmError, Context);
    }
}

}  // namespace NmDatabase
