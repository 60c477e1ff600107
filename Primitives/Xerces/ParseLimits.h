// Limits on the documents that the parsers accept. Without them, a short document could exhaust memory, occupy the
// parser for hours, or overflow the stack of code that walks its tree.
//  - Elements nest up to 1,000 deep. The elements that are open at one time have up to 1,000 attributes in total.
//    StartTagLimit.h checks single tags before the parser sees them.
//  - A document uses up to about 10,000 different names, prefixes and namespaces, of up to 1,000 characters each.
//  - A document declares no entities (see DeclarationLimits.h), and an external DTD is never read.
//
// Megabytes of input can still be crafted to take quadratic time, with values that share a hash or by evading
// StartTagLimit.h. Code that accepts XML from untrusted peers should also limit its length.
#pragma once

#include <xercesc/util/XMLString.hpp>

#include <algorithm>
#include <array>
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace NmXerces {

class CmParseLimits {
public:
    // Call this before each further document. A few names are kept, because a stream of documents repeats them.
    void StartDocument() {
        mOpenAttributes.clear();
        if (mNameCount > 64) *this = {};
    }
    // These return the message of the fatal error to report, or null if the limits are respected.
    const XMLCh* OpenElement(std::size_t attributes) {
        mOpenAttributes.push_back(attributes + (mOpenAttributes.empty() ? 0 : mOpenAttributes.back()));
        if (mOpenAttributes.size() > 1000) return u"elements nest deeper than 1000 levels";
        return mOpenAttributes.back() > 1000 ? u"open elements have more than 1000 attributes" : nullptr;
    }
    void CloseElement() {
        if (!mOpenAttributes.empty()) mOpenAttributes.pop_back();
    }
    // The parser and the DOM keep names in buckets that are chosen by this hash and searched linearly. Very many names,
    // or names crafted to share a bucket, would take quadratic time.
    const XMLCh* UseName(const XMLCh* name) {
        if (*name == 0) return nullptr;  // True for most prefixes and namespaces.
        std::vector<std::u16string>& list = mNames[xercesc::XMLString::hash(name, mNames.size())];
        if (std::find(list.begin(), list.end(), std::u16string_view(name)) != list.end()) return nullptr;
        ++mNameCount;
        // A namespace is declared once but scanned again for each of its elements, so its length is limited.
        if (list.emplace_back(name).size() > 1000) return u"a name is longer than 1000 characters";
        return list.size() > 100 ? u"too many different names are used" : nullptr;
    }

private:
    std::vector<std::size_t> mOpenAttributes;             // For each open element, including those of its ancestors.
    std::array<std::vector<std::u16string>, 257> mNames;  // The same number of buckets as the DOM has.
    std::size_t mNameCount = 0;
};

}  // namespace NmXerces
