// Builds the reports that this module writes to the debug output. Private to the module.
#pragma once

#include <locale>
#include <sstream>
#include <string>

namespace NmHardwareInformation {

class CmReport {
public:
    CmReport() { mText.imbue(std::locale::classic()); }

    template <class... Parts>
    void AddLine(const Parts&... parts) {
        (mText << ... << parts) << "\r\n";
    }
    // Adds the closing line and returns the report.
    std::string Finish() {
        AddLine("-----------------------------");
        return mText.str();
    }

private:
    std::ostringstream mText;
};

}  // namespace NmHardwareInformation
