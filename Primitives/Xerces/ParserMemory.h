// The memory of one parser and of its documents. The library loses memory when it fails in the middle of a content
// model, so a peer could fill the heap with broken texts: this frees at its end whatever was not given back.
//
// It has to outlive its parser, which therefore has it as its first base.
// Threads: that of the parser. Failures: xercesc::OutOfMemoryException.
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
    // Stands in front of the memory that is handed out.
    struct alignas(std::max_align_t) SmBlock : boost::intrusive::list_base_hook<> {};
    static MemoryManager* GetHeap() { return xercesc::XMLPlatformUtils::fgMemoryManager; }

    boost::intrusive::list<SmBlock> mBlocks;
};

}  // namespace NmXerces
