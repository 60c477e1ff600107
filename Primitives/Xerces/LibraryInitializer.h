// Starts the XML libraries once for the process and ends them when it exits.
//
// The one instance is boost::serialization::singleton<CmLibraryInitializer>::get_const_instance(). It is made when the
// library is loaded or on the first request, whichever comes first. Code that calls the XML libraries directly asks for
// it before; CmXmlWrapper and ReadFileOrString do so by themselves.
//
// Threads: any.
#pragma once

#include <boost/serialization/singleton.hpp>

#include "Primitives/Thread/CriticalSection.h"

namespace NmXerces {

class CmLibraryInitializer {
public:
    CmLibraryInitializer();
    ~CmLibraryInitializer();

private:
    NmThread::CmCriticalSection mSection{"NmXerces::CmLibraryInitializer"};
};

}  // namespace NmXerces
