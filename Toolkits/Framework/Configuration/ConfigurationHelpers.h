// Reads the settings that several toolkits share. See doc/shared-settings.md.
//
// Thread-safe. Failures: ImInvalidArgumentError, which names the element or attribute.
#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <cstdint>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

enum class SmAuthorizationMethod : std::uint32_t { None = 0, Anonymous = 1, BasicHTTP = 3, BasicSOAP = 4, Token = 5 };

struct SmAuthorizationSettings {
    SmAuthorizationMethod method = SmAuthorizationMethod::None;
    bool isWindows = false;  // Used with BasicSOAP.
    std::string token, updateKey;
    std::string userName, password;
    std::string extra;  // Reserved for the toolkit that holds the settings; it is not read here.
};

// The description is an XML string with the root element "authorization".
SmAuthorizationSettings ReadAuthorizationConfiguration(const std::string& description);

using CmToolkitDescription = boost::shared_ptr<NmXerces::CmXmlDocumentWrapper>;
// Reads "/toolkit/config/span". An end before the start is not rejected.
NmTimeStamp::CmTimeSlice ReadExportSpan(const CmToolkitDescription& description);
// Reads "/toolkit/config/removable_masks_lifted". Returns true only for "true", in any case.
bool ReadRemovableMasksLifted(const CmToolkitDescription& description);

// For example, "3x2;010;000;" is a mask of 3 columns and 2 rows with one black cell. Throws std::invalid_argument if
// the string is invalid.
NmMediaProcessing::CmPrivacyMaskGridDefinition PrivacyMaskFromString(const std::string& text);

}  // namespace NmToolkit
