// The allocator for one parser and its documents. The XML library leaks memory if parsing fails inside a content model,
// which a peer could use to exhaust the heap. The destructor frees whatever is still allocated.
//
// It must outlive its parser, so the parser has it as its first base class.
//
// Threads: not thread-safe. Failures: xercesc::OutOfMemoryException.
#pragma once

#include <xercesc/framework/MemoryManager.hpp>
#include <xercesc/util/PlatformUtils.hpp>

#include <boost/intrusive/list.hpp>
#include <cstddef>
#include <new>

namespace NmXerces {

class CmParserMemory : public xercesc::MemoryManager {
public:
    ~CmParserMemory() override {
        mBlocks.clear_and_dispose([](SmBlock* block) { GetHeap()->deallocate(block); });
    }
    // Exceptions may outlive the parser.
    MemoryManager* getExceptionMemoryManager() override { return GetHeap(); }
    void* allocate(XMLSize_t size) override {
        auto* const block = new (GetHeap()->allocate(sizeof(SmBlock) + size)) SmBlock;
        mBlocks.push_back(*block);
        return block + 1;
    }
    void deallocate(void* memory) override {
        if (memory == nullptr) return;
        SmBlock* const block = static_cast<SmBlock*>(memory) - 1;
        mBlocks.erase(mBlocks.iterator_to(*block));
        GetHeap()->deallocate(block);
    }

private:
    // The header in front of each allocation.
    struct alignas(std::max_align_t) SmBlock : boost::intrusive::list_base_hook<> {};
    static MemoryManager* GetHeap() { return xercesc::XMLPlatformUtils::fgMemoryManager; }

    boost::intrusive::list<SmBlock> mBlocks;
};

}  // namespace NmXerces
