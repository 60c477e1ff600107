#include "Primitives/Xerces/LibraryInitializer.h"

#include <xercesc/util/PlatformUtils.hpp>

#include <xalanc/XPath/XPathEvaluator.hpp>

namespace NmXerces {

CmLibraryInitializer::CmLibraryInitializer() {
    xercesc::XMLPlatformUtils::Initialize();
    xalanc::XPathEvaluator::initialize();
}

}  // namespace NmXerces
