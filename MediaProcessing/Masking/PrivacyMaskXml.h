// Reads the XML document in which an image server describes a camera's privacy mask (doc/privacy-mask-xml.md).
//
// Thread-safe. Every text that is not a valid mask throws std::invalid_argument.
#pragma once

#include <cstddef>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"

namespace NmMediaProcessing {

// Longer texts count as malformed, because megabytes of crafted XML can occupy the parser for seconds.
constexpr std::size_t MaxPrivacyMaskXmlSize = std::size_t{1} << 20;

CmPrivacyMaskGridDefinition ReadPrivacyMaskXml(const std::string& text);

}  // namespace NmMediaProcessing
