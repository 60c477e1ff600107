// Pieces of configuration that several toolkits read: doc/shared-settings.md.
//
// Threads: any; nothing keeps state. Failures: an ImInvalidArgumentError that names the element or attribute.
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
    bool isWindows = false;  // with BasicSOAP
    std::string token, updateKey;
    std::string userName, password;
    std::string extra;  // for the toolkit that holds the settings; not read here
};

// An XML text whose root is "authorization".
SmAuthorizationSettings ReadAuthorizationConfiguration(const std::string& description);

using CmToolkitDescription = boost::shared_ptr<NmXerces::CmXmlDocumentWrapper>;
// "/toolkit/config/span"; an end before the begin is taken as it is.
NmTimeStamp::CmTimeSlice ReadExportSpan(const CmToolkitDescription& description);
// "/toolkit/config/removable_masks_lifted"; false when it is missing.
bool ReadRemovableMasksLifted(const CmToolkitDescription& description);

// "3x2;010;000;" is a mask of 3 columns and 2 rows with one black cell. A bad text throws std::invalid_argument.
NmMediaProcessing::CmPrivacyMaskGridDefinition PrivacyMaskFromString(const std::string& text);

}  // namespace NmToolkit
