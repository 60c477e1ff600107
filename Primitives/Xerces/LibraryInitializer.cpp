#include "Primitives/Xerces/LibraryInitializer.h"

#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/util/PlatformUtils.hpp>
#include <xercesc/util/XMLUni.hpp>

#include <xalanc/XPath/XPathEvaluator.hpp>

#include <new>

namespace NmXerces {
namespace {

// The libraries' own would throw something that is no std::exception when the memory is exhausted.
class CmMemoryManager : public xercesc::MemoryManager {
public:
    void* allocate(XMLSize_t size) override { return ::operator new(size); }
    void deallocate(void* memory) override { ::operator delete(memory); }
    xercesc::MemoryManager* getExceptionMemoryManager() override { return this; }
};

}  // namespace

CmLibraryInitializer::CmLibraryInitializer() {
    static CmMemoryManager* const memory = new CmMemoryManager;  // never freed, as the libraries are never ended
    xercesc::XMLPlatformUtils::Initialize(xercesc::XMLUni::fgXercescDefaultLocale, nullptr, nullptr, memory);
    xalanc::XPathEvaluator::initialize();
}

}  // namespace NmXerces
