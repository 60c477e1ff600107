#include "Database/Formats/Xml/ElementReader.h"

namespace NmDatabase::NmXml {

void ThrowNotAllowed(std::string_view name, std::string_view ending) {
    NM_THROW(NmError::CmError, std::string("Node '").append(name).append("' is not allowed").append(ending));
}

}  // namespace NmDatabase::NmXml
