// The settings of a storage source, which are those of its <table> element. See doc/toolkits/storage.md.
//
// Failures: ImInvalidArgumentError, and NmXerces::CmXmlError from the document.
#pragma once

#include <list>
#include <string>
#include <vector>

#include "Database/ArchiveMap/ArchiveTable.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmToolkit {

enum class SmStorageColumn { Media, Sequence, Motion, RecordedSignatures, ExportedSignatures, MotionLevelGrid };

struct SmStorageBankEntry {
    std::string path, password;
};

struct SmStorageSourceSettings {
    std::list<std::string> tableNames;
    bool includeArchives = true;
    SmStorageColumn primaryColumn = SmStorageColumn::Media;  // The column that the moves follow.
    std::vector<SmStorageBankEntry> banks;
    NmDatabase::SmRecordedSpan recorded;
};

// Returns the path to the <table> element from a source's <toolkit>. Sources with a shared server have it elsewhere.
std::string GetStorageTablePath(const NmXerces::CmXmlNodeWrapper& toolkit);
SmStorageSourceSettings ReadStorageSourceSettings(NmXerces::CmXmlDocumentWrapper& description);

}  // namespace NmToolkit
