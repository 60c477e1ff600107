#include "Database/Formats/ArchiveElement.h"

#include "Database/Formats/Units.h"
#include "Database/Formats/Xml/ElementReader.h"

namespace NmDatabase {

using namespace NmXml;

SmArchiveElement XMLReadArchive(const CmDomElement& element) {
    SmArchiveElement archive;
    const auto onSkipTime = [&](const char* name, std::int64_t minutesPerUnit) {
        return On(name, [&archive, minutesPerUnit](const CmDomElement& child) {
            archive.skipTime = SpanFromMinutes(MultiplySaturated(child.NonNegative(), minutesPerUnit));
        });
    };
    const auto readLastRun = [&](const CmDomElement& child) {
        archive.lastSuccessfulRun.SetFromRFC3339String(child.Text());
    };
    ReadInContext("archive", [&] {
        ReadChildren(element,
                     RefuseOthers(". Allowed nodes are 'link', 'skip_hours', 'skip_minutes', "
                                  "'last_successful_archive_run' and 'schedule'!"),
                     OnText("source", archive.source),                //
                     OnElement("link", archive.link),                 //
                     onSkipTime("skip_hours", 60),                    //
                     onSkipTime("skip_minutes", 1),                   //
                     On("last_successful_archive_run", readLastRun),  //
                     OnElement("schedule", archive.schedule));
    });
    return archive;
}

SmArchiveLink XMLReadArchiveLink(const CmDomElement& element) {
    SmArchiveLink link;
    const auto readMinimumTime = [&](const CmDomElement& child) {
        link.minimumTimeBetweenRecords = SpanFromMilliseconds(child.Number());
    };
    ReadInContext("link", [&] {
        ReadChildren(element,
                     RefuseOthers(". Allowed nodes are 'source_bank', 'destintation_bank', 'only_first_subrecord' and "
                                  "'minimum_millisecs_between_records'!"),
                     Skip("source_bank"),                                      //
                     OnText("destination_bank", link.destination),             //
                     OnBool("only_first_subrecord", link.onlyFirstSubRecord),  //
                     On("minimum_millisecs_between_records", readMinimumTime));
    });
    return link;
}

}  // namespace NmDatabase
