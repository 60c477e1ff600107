// Reads a stream of small XML documents from memory, as events with local names. Unlike ReadFileOrString, it
// reuses its parser. It never opens a file, and the limits of ParseLimits.h apply.
//
// Not thread-safe. Failures: NmError::CmError if the input is not well-formed, and std::bad_alloc. Errors of the
// callback propagate unchanged. The reader can be used again after any failure.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string_view>

namespace NmXerces {

struct SmXmlAttribute {
    std::u16string_view localName;
    std::u16string_view value;
};

// The strings are the parser's own and are valid only during the call. ToUtf8 in XmlString.h converts them.
class ImBytesReaderCallback {
public:
    virtual ~ImBytesReaderCallback() = default;
    virtual void StartElement(std::u16string_view localName, std::span<const SmXmlAttribute> attributes) = 0;
    virtual void EndElement(std::u16string_view localName) = 0;
    // The content of one text node may arrive in several calls.
    virtual void Characters(std::u16string_view text) = 0;
};

class CmBytesReader {
public:
    explicit CmBytesReader(ImBytesReaderCallback& callback);
    ~CmBytesReader();

    // The name identifies the document in error messages.
    void Read(std::string_view bytes, const char* name);

private:
    class CmParser;

    ImBytesReaderCallback& mCallback;
    std::unique_ptr<CmParser> mParser;
    std::size_t mBytesRead = 0;  // By this parser.
};

}  // namespace NmXerces
