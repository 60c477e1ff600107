// What a text may ask of the parser. Without these limits a short one could fill the memory, hold the parser for hours
// or overflow the stack of whoever walks its tree:
//  - elements nest up to 1,000 deep, and those open at one time have up to 1,000 attributes together, since finding a
//    namespace and adding an attribute take time in proportion;
//  - references expand up to 10,000 entities of up to 1,000 characters each;
//  - nothing declares parameter entities, whose references are not counted, or default attribute values, which
//    multiply with every element.
// External entities and DTDs are never read.
#pragma once

#include <xercesc/util/SecurityManager.hpp>
#include <xercesc/util/XercesDefs.hpp>

#include <cstddef>
#include <vector>

namespace NmXerces {

class CmParseLimits {
public:
    CmParseLimits() { mEntities.setEntityExpansionLimit(10000); }

    // For the parser's own setting; valid while this object lives.
    xercesc::SecurityManager* GetSecurityManager() { return &mEntities; }

    void Restart() { mOpenAttributes.clear(); }
    // These answer the message of the fatal error to report, or null when all is well.
    const XMLCh* OpenElement(std::size_t attributes) {
        mOpenAttributes.push_back(attributes + (mOpenAttributes.empty() ? 0 : mOpenAttributes.back()));
        if (mOpenAttributes.size() > 1000) return u"elements nest deeper than 1000 levels";
        return mOpenAttributes.back() > 1000 ? u"open elements have more than 1000 attributes" : nullptr;
    }
    void CloseElement() {
        if (!mOpenAttributes.empty()) mOpenAttributes.pop_back();
    }
    static const XMLCh* DeclareEntity(bool parameter, std::size_t length) {
        if (parameter) return u"parameter entities are not supported";
        return length > 1000 ? u"an entity is longer than 1000 characters" : nullptr;
    }
    static const XMLCh* DeclareAttribute(bool hasDefault) {
        return hasDefault ? u"default attribute values are not supported" : nullptr;
    }

private:
    xercesc::SecurityManager mEntities;
    std::vector<std::size_t> mOpenAttributes;  // of each open element and those around it
};

}  // namespace NmXerces
