// Access to the XML library's factory for documents, parsers and serializers.
#pragma once

#include <xercesc/dom/DOMImplementation.hpp>
#include <xercesc/dom/DOMImplementationRegistry.hpp>

#include "Primitives/Xerces/LibraryInitializer.h"
#include "Primitives/Xerces/Xerces.h"

namespace NmXerces {

inline xercesc::DOMImplementation& GetDomImplementation() {
    CmLibraryInitializer::Request();
    xercesc::DOMImplementation* const found = xercesc::DOMImplementationRegistry::getDOMImplementation(u"Core LS");
    if (found == nullptr)
        NM_THROW(CmXmlError, "Failed to get DOM implementation with feature(s) 'Core LS'!",
                 CmXmlError::NoImplementation);
    return *found;
}

}  // namespace NmXerces
