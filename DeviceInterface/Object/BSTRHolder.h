// Owns the BSTR variable through which one call exchanges a string with a driver. The driver may replace its content.
//
// Not thread-safe. Only std::bad_alloc is thrown.
#pragma once

#include <new>
#include <string>

#include "DeviceInterface/Driver/DeviceDriver.h"
#include "Primitives/Common/TextEncoding.h"

namespace NmDeviceInterface {

class CmBSTRHolder {
public:
    CmBSTRHolder() = default;
    explicit CmBSTRHolder(const std::string& string) : mString(ToBSTR(string)) {}
    ~CmBSTRHolder() { SysFreeString(mString); }
    CmBSTRHolder(const CmBSTRHolder&) = delete;
    CmBSTRHolder& operator=(const CmBSTRHolder&) = delete;

    BSTR* GetAddress() { return &mString; }
    // Returns the current content up to its first NUL, as UTF-8.
    std::string GetString() const { return mString != nullptr ? NmCommon::Utf16ToUtf8(mString) : std::string(); }

private:
    static BSTR ToBSTR(const std::string& string) {
        const BSTR result = SysAllocString(NmCommon::Utf8ToUtf16(string).c_str());
        if (result == nullptr) throw std::bad_alloc();
        return result;
    }

    BSTR mString = nullptr;
};

}  // namespace NmDeviceInterface
