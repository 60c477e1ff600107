// Starts the XML libraries, once for the process: when this library is loaded, or on the first request before.
//
// They are never ended. Hosts delete toolkits, and with them documents, while the process exits, after this library's
// own static objects are gone.
//
// Threads: any.
#pragma once

#include <boost/serialization/singleton.hpp>

namespace NmXerces {

class CmLibraryInitializer {
public:
    CmLibraryInitializer();

    // Call it before the XML libraries are used directly; CmXmlWrapper and ReadFileOrString do so themselves.
    static void Request() {
        using CmSingleton = boost::serialization::singleton<CmLibraryInitializer>;
        if (!CmSingleton::is_destroyed()) CmSingleton::get_const_instance();
    }
};

}  // namespace NmXerces
