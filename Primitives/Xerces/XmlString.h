// A text both as UTF-8, which the library uses, and as UTF-16, which the XML parser uses: the bridge of every call into
// the parser.
//
//     element->setAttribute(CmXmlString(name).GetXmlCh(), CmXmlString(value).GetXmlCh());
//
// Text that is no UTF-8 reaches the parser as "???". Threads: a plain value. Failures: only memory exhaustion.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <string>
#include <string_view>

namespace NmXerces {

class CmXmlString {
public:
    CmXmlString(const std::string& utf8);
    CmXmlString(const char* utf8);
    // Borrows the text, which must outlive this object.
    CmXmlString(const XMLCh* text);

    std::string GetUtf8() const { return mUtf8; }
    // Valid while this object lives.
    const XMLCh* GetXmlCh() const { return mBorrowed != nullptr ? mBorrowed : mOwned.c_str(); }

private:
    std::string mUtf8;
    std::u16string mOwned;
    const XMLCh* mBorrowed = nullptr;
};

// What CmXmlString(text).GetUtf8() answers, without the detour. Null gives "".
std::string ToUtf8(const XMLCh* text);
std::string ToUtf8(std::u16string_view text);

}  // namespace NmXerces
