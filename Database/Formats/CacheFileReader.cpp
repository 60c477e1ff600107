// Reads cache.xml, which can reach a hundred megabytes and is read before a bank can record again.
//
// Nearly every such file was written by WriteStorageBankCacheFile, and uses a small subset of XML: the plain form. A
// table in the plain form is well-formed, and its bytes are exactly what CmXmlCacheFileSaxParser would rebuild, so it
// can simply be cut out of the file. At the first thing that is not plain, whether legal or damaged, the SAX parser
// reads the file from its start and skips the tables that have been delivered. Every error therefore comes from there.
#include <array>
#include <cstring>
#include <memory>
#include <string_view>

#include "Database/Formats/CacheFileChecksum.h"
#include "Database/Formats/TableFormat.h"
#include "Database/Formats/Xml/XmlText.h"
#include "Database/Formats/XmlCacheConfigHandler.h"
#include "Database/Formats/XmlCacheFileSaxParser.h"

namespace NmDatabase {
namespace {

// The classes of bytes that need no further check.
enum SmByteClass : std::uint8_t { InName = 1, InAttribute = 2, InText = 4 };

constexpr std::array<std::uint8_t, 256> ByteClasses = [] {
    std::array<std::uint8_t, 256> classes{};
    for (std::size_t byte = ' '; byte < 0x80; ++byte) {
        if (NmXml::GetEntity(static_cast<char>(byte)).empty()) classes[byte] = InAttribute | InText;
        if ((byte >= 'a' && byte <= 'z') || byte == '_') classes[byte] |= InName;
    }
    // A parser changes these two in attribute values, and a carriage return anywhere, so there they are not plain.
    classes['\t'] = classes['\n'] = InText;
    return classes;
}();

// Matches the plain form in a buffer that is followed by a zero byte.
class CmPlainScanner {
public:
    explicit CmPlainScanner(std::string_view text) : mAt(text.data()), mEnd(text.data() + text.size()) {}

    std::string_view Rest() const { return {mAt, static_cast<std::size_t>(mEnd - mAt)}; }

    bool Accept(std::string_view literal) {
        if (!Rest().starts_with(literal)) return false;
        mAt += literal.size();
        return true;
    }

    void SkipIndentation() {
        while (*mAt == '\t' || *mAt == '\n') ++mAt;
    }

    bool AcceptTable() {
        // The deepest path that the writer produces is table/meta_data/entry.
        std::array<std::string_view, 3> open{"table"};
        if (!Accept("<table>")) return false;
        for (std::size_t depth = 1; depth > 0;) {
            SkipCharacters(InText);
            if (Accept("</")) {
                if (!Accept(open[--depth])) return false;
            } else {
                if (depth == open.size() || !Accept("<")) return false;
                const std::string_view name = open[depth++] = SkipRun(InName);
                if (name.empty() || name.size() > MaxNameLength || name == "table" || name == "bank") return false;
                if (Accept(" key=\"")) {
                    SkipCharacters(InAttribute);
                    if (!Accept("\"")) return false;
                }
            }
            if (!Accept(">")) return false;
        }
        return true;
    }

private:
    static constexpr std::size_t MaxNameLength = 32;

    std::string_view SkipRun(SmByteClass byteClass) {
        const char* const start = mAt;
        const char* at = start;
        while (ByteClasses[static_cast<unsigned char>(*at)] & byteClass) ++at;
        mAt = at;
        return {start, static_cast<std::size_t>(at - start)};
    }

    void SkipCharacters(SmByteClass byteClass) {
        do {
            SkipRun(byteClass);
        } while (*mAt != '<' && AcceptEntityOrMultiByteCharacter());
    }

    bool AcceptEntityOrMultiByteCharacter() {
        if (static_cast<unsigned char>(*mAt) < 0x80)
            return Accept("&quot;") || Accept("&amp;") || Accept("&apos;") || Accept("&lt;") || Accept("&gt;");
        const std::size_t length = NmXml::GetCharacterLength(Rest());
        mAt += length;
        return length > 0;
    }

    const char* mAt;
    const char* const mEnd;
};

// Cuts the tables out of a file for as long as it has the plain form.
class CmPlainCacheFile {
public:
    explicit CmPlainCacheFile(const NmFile::CmFile& file) : mStream(file.OpenInputFileStream()) {}

    bool ReadHeader() {
        using namespace XMLSerializers;
        Refill();
        CmPlainScanner scanner(mUnread);
        if (!scanner.Accept(Declaration) || !scanner.Accept("\n") || !scanner.Accept(V12::RootStartTag)) return false;
        mUnread = scanner.Rest();
        return true;
    }

    // Returns false if a plain table does not come next. A table that is larger than the buffer is not plain.
    bool ReadTable(std::string& text) {
        do {
            CmPlainScanner scanner(mUnread);
            scanner.SkipIndentation();
            mUnread = scanner.Rest();
            if (scanner.AcceptTable()) {
                text = mUnread.substr(0, mUnread.size() - scanner.Rest().size());
                mUnread = scanner.Rest();
                return true;
            }
        } while (Refill());
        return false;
    }

    // Call this after ReadTable has returned false.
    bool IsAtEnd() const {
        constexpr std::string_view end = "</bank>";
        return mUnread == end || (mUnread.starts_with(end) && IsChecksum(mUnread.substr(end.size())));
    }

private:
    static constexpr std::size_t BufferSize = 256 * 1024;

    // Returns false at the end of the file, and if the buffer is full.
    bool Refill() {
        const std::size_t kept = mUnread.size();
        if (kept == BufferSize) return false;
        std::memmove(mBuffer.get(), mUnread.data(), kept);
        const std::size_t added = mStream->Read(mBuffer.get() + kept, BufferSize - kept);
        mBuffer[kept + added] = '\0';
        mUnread = {mBuffer.get(), kept + added};
        return added > 0;
    }

    const NmCountedPtr::CmCountedPtrTSFast<NmFile::ImInputFileStream> mStream;
    const std::unique_ptr<char[]> mBuffer = std::make_unique_for_overwrite<char[]>(BufferSize + 1);
    std::string_view mUnread{mBuffer.get(), 0};
};

}  // namespace

void CmXmlCacheConfigHandler::ReadStorageBankCacheFile(const NmFile::CmFile& file, TableTextCallback callback) {
    std::uint64_t delivered = 0;
    if (CmPlainCacheFile plain(file); plain.ReadHeader()) {
        for (std::string text; plain.ReadTable(text); ++delivered) callback(BankConfigurationVersion::V12, text);
        if (plain.IsAtEnd()) return;
    }
    std::uint64_t seen = 0;
    CmXmlCacheFileSaxParser([&](BankConfigurationVersion version, std::string& text) {
        if (++seen > delivered) callback(version, text);
    }).Parse(file);
}

}  // namespace NmDatabase
