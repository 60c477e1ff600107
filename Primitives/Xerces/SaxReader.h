// Reads XML as a stream of events, for files that are too large to load as a document.
//
// Thread-safe; the callback runs on the caller's thread. Failures: NmError::CmError with the line and column if the
// input is not well-formed. Errors of the callback propagate unchanged. Everything before the error has already been
// reported.
#pragma once

#include <map>
#include <string>

namespace NmFile {
class CmFile;
}

namespace NmXerces {

class CmSaxReaderCallback {
public:
    virtual ~CmSaxReaderCallback() = default;
    virtual void StartElement(const std::string& name, const std::map<std::string, std::string>& attributes) = 0;
    virtual void EndElement(const std::string& name) = 0;
    // The content of one text node may arrive in several calls.
    virtual void Characters(const std::string& text) = 0;
};

// Parses the string, or the file if the string is empty.
void ReadFileOrString(const NmFile::CmFile& file, const std::string& text, CmSaxReaderCallback& callback);
void ReadFileOrString(const NmFile::CmFile& file, CmSaxReaderCallback& callback);

}  // namespace NmXerces
