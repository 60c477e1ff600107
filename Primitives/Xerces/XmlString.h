// Converts between UTF-8, which this library uses, and UTF-16, which the XML library uses.
//
//     element->setAttribute(CmXmlString(name).GetXmlCh(), CmXmlString(value).GetXmlCh());
//
// A string that is not valid UTF-8 becomes "???". This is a value type, and can only fail with std::bad_alloc.
#pragma once

#include <xercesc/util/XercesDefs.hpp>

#include <string>
#include <string_view>

namespace NmXerces {

class CmXmlString {
public:
    CmXmlString(const std::string& utf8);
    CmXmlString(const char* utf8);
    // Borrows the string, which must outlive this object.
    CmXmlString(const XMLCh* text);

    std::string GetUtf8() const { return mUtf8; }
    // The result is valid for as long as this object exists.
    const XMLCh* GetXmlCh() const { return mBorrowed != nullptr ? mBorrowed : mOwned.c_str(); }

private:
    std::string mUtf8;
    std::u16string mOwned;
    const XMLCh* mBorrowed = nullptr;
};

// Equivalent to CmXmlString(text).GetUtf8(), but faster. Null gives an empty string.
std::string ToUtf8(const XMLCh* text);
std::string ToUtf8(std::u16string_view text);

}  // namespace NmXerces
