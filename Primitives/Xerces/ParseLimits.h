// What a text may ask of the parser. Without these limits a short one could fill the memory, hold the parser for hours
// or overflow the stack of whoever walks its tree:
//  - elements nest up to 1,000 deep, and those open at one time have up to 1,000 attributes together;
//  - a document uses up to 10,000 different names and namespaces;
//  - references expand up to 10,000 entities; 1,000 may be declared, notations among them, of up to 1,000 characters
//    each;
//  - nothing declares parameter entities, whose references are not counted, or default attribute values, which multiply
//    with every element; 100 attributes may be declared without.
// External entities and DTDs are never read.
#pragma once

#include <xercesc/util/SecurityManager.hpp>
#include <xercesc/util/XercesDefs.hpp>

#include <bitset>
#include <cstddef>
#include <functional>
#include <string_view>
#include <vector>

namespace NmXerces {

// The part that the parser itself watches, by its property fgXercesSecurityManager.
class CmExpansionLimit : public xercesc::SecurityManager {
public:
    CmExpansionLimit() { fEntityExpansionLimit = 10000; }
};

class CmParseLimits {
public:
    // These answer the message of the fatal error to report, or null when all is well.
    const XMLCh* OpenElement(std::size_t attributes) {
        mOpenAttributes.push_back(attributes + (mOpenAttributes.empty() ? 0 : mOpenAttributes.back()));
        if (mOpenAttributes.size() > 1000) return u"elements nest deeper than 1000 levels";
        return mOpenAttributes.back() > 1000 ? u"open elements have more than 1000 attributes" : nullptr;
    }
    void CloseElement() {
        if (!mOpenAttributes.empty()) mOpenAttributes.pop_back();
    }
    const XMLCh* DeclareEntity(bool parameter, std::size_t length) {
        if (parameter) return u"parameter entities are not supported";
        if (length > 1000) return u"an entity is longer than 1000 characters";
        return ++mDeclaredEntities > 1000 ? u"more than 1000 entities and notations are declared" : nullptr;
    }
    const XMLCh* DeclareAttribute(bool hasDefault) {
        if (hasDefault) return u"default attribute values are not supported";
        return ++mDeclaredAttributes > 100 ? u"more than 100 attributes are declared" : nullptr;
    }
    // For names that the parser has numbered, and for those that it has not.
    const XMLCh* UseName(unsigned int number) const { return number > 10000 ? tooManyNames : nullptr; }
    const XMLCh* UseName(std::u16string_view name) {
        auto seen =
            mNames[std::hash<std::u16string_view>()(name) % mNames.size()];  // one place may stand for two names
        if (!seen) {
            seen = true;
            ++mNameCount;
        }
        return UseName(mNameCount);
    }

private:
    static constexpr const XMLCh* tooManyNames = u"more than 10000 different names are used";

    std::vector<std::size_t> mOpenAttributes;  // of each open element and those around it
    std::size_t mDeclaredEntities = 0;
    std::size_t mDeclaredAttributes = 0;
    std::bitset<0x10000> mNames;
    unsigned int mNameCount = 0;
};

}  // namespace NmXerces
