// Initializes the XML libraries once, when this library is loaded or on an earlier first request.
//
// They are never terminated, because a host may delete toolkits and their documents during process exit, after this
// library's static objects have been destroyed.
//
// Thread-safe.
#pragma once

namespace NmXerces {

class CmLibraryInitializer {
public:
    // Call this before using the XML libraries directly. CmXmlWrapper and ReadFileOrString call it themselves.
    static void Request();
};

}  // namespace NmXerces
