#include "Primitives/Xerces/LibraryInitializer.h"

#include <openssl/crypto.h>
#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <xalanc/XPath/XPathEvaluator.hpp>

#include <new>

namespace NmXerces {
namespace {

// Reports exhausted memory as std::bad_alloc. The XML libraries' own manager throws a type that is no std::exception.
class CmMemoryManager : public xercesc::MemoryManager {
public:
    void* allocate(XMLSize_t size) override { return ::operator new(size); }
    void deallocate(void* memory) override { ::operator delete(memory); }
    xercesc::MemoryManager* getExceptionMemoryManager() override { return this; }
};

bool Initialize() {
    // Xerces initializes libcurl, and that initializes OpenSSL, whose exit handler would free what the TLS connections
    // of running toolkits still use. Only the first call of the process decides whether there is such a handler.
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    static CmMemoryManager* const memory =
        new CmMemoryManager;  // Never freed, because the XML libraries are never terminated.
    xercesc::XMLPlatformUtils::Initialize(xercesc::XMLUni::fgXercescDefaultLocale, nullptr, nullptr, memory);
    xalanc::XPathEvaluator::initialize();
    return true;
}

[[maybe_unused]] const bool initializedWhileLoading = (CmLibraryInitializer::Request(), true);

}  // namespace

void CmLibraryInitializer::Request() { [[maybe_unused]] static const bool initialized = Initialize(); }

}  // namespace NmXerces
