// Reads the "archive" element, which a bank's config.xml and the database configuration document have in common.
// Failures throw NmError::CmError.
#pragma once

#include <optional>
#include <string>

#include "Database/Configuration/DatabaseConfiguration.h"
#include "Database/Formats/Xml/DomElement.h"

namespace NmDatabase {

struct SmArchiveElement {
    std::string source;
    std::optional<NmTimeStamp::CmTimeSpan> skipTime;
    NmTimeStamp::CmTimeStamp lastSuccessfulRun{NmTimeStamp::SmStampKind::Minimum};
    // These two are null if absent. The caller reads them with XMLReadArchiveLink and CmSchedule::ReadXML.
    NmXml::CmDomElement link;
    NmXml::CmDomElement schedule;
};

SmArchiveElement XMLReadArchive(const NmXml::CmDomElement& element);
// The source of the returned link is empty.
SmArchiveLink XMLReadArchiveLink(const NmXml::CmDomElement& element);

}  // namespace NmDatabase
