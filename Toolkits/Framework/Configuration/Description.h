// Loads a toolkit's description, and names the settings in it that the toolkit has not read. Otherwise a misspelt
// setting would have no effect, and nobody would learn why.
//
//     const auto document = LoadDescription(description);
//     mPort = ReadSetting<std::uint16_t>(*document, "port");
//     ReportUnreadSettings(*document);
//
// The reports go to the file that OSTRAKIT_DEBUG names, each of them once in a process. Without that variable, nothing
// is tracked and nothing is reported. No value is reported that may be a password.
//
// Threads: one at a time for each document. Failures: those of CmXmlWrapper::LoadXml.
#pragma once

#include <boost/smart_ptr/shared_ptr.hpp>
#include <string>

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> LoadDescription(const std::string& text);
void ReportUnreadSettings(NmXerces::CmXmlDocumentWrapper& description);
// Reports a value that is none of those that the setting accepts. It then counts as the default, or as "off". The path
// is for example "/toolkit/config/table/@column".
void ReportUnknownValue(const std::string& path, const std::string& value);
// Reports another mistake of the host that raises no error, in a whole sentence.
void ReportMistake(const std::string& sentence);

}  // namespace NmToolkit
