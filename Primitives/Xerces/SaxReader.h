// Reads XML as a stream of events, for files too large to hold as a document.
//
// Threads: any; the callback runs in the caller's thread. Failures: NmError::CmError with line and column for text that
// is no XML; errors of the callback pass unchanged. What came before the error has been reported.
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
    // One text may come in several pieces.
    virtual void Characters(const std::string& text) = 0;
};

// Reads the text, or the file when the text is empty.
void ReadFileOrString(const NmFile::CmFile& file, const std::string& text, CmSaxReaderCallback& callback);
void ReadFileOrString(const NmFile::CmFile& file, CmSaxReaderCallback& callback);

}  // namespace NmXerces
