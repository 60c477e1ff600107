// Makes the XML parser read through the library's file streams. The parser uses the path only in error messages.
#pragma once

#include <xercesc/sax/InputSource.hpp>
#include <xercesc/util/BinInputStream.hpp>

#include <algorithm>
#include <exception>

#include "Primitives/File/File.h"
#include "Primitives/Xerces/StartTagLimit.h"
#include "Primitives/Xerces/XmlString.h"

namespace NmXerces {

class CmFileSource : public xercesc::InputSource {
public:
    // Opens the file, or throws NmFile::CmFileError.
    explicit CmFileSource(const NmFile::CmFile& file) : mStream(file.OpenInputFileStream()) {
        setSystemId(CmXmlString(file.GetPath()).GetXmlCh());
    }

    // Runs one parse of this source. If reading fails, this throws the read error instead of the resulting parse error.
    template <class Parse>
    auto Read(Parse&& parse) {
        try {
            return parse(*this);
        } catch (...) {
            if (mReadError) std::rethrow_exception(mReadError);
            throw;
        }
    }

    xercesc::BinInputStream* makeStream() const override { return new CmStream(*this); }

private:
    class CmStream : public xercesc::BinInputStream {
    public:
        explicit CmStream(const CmFileSource& source)
            : mSource(source), mLimit(ToUtf8(source.getSystemId()), CmXmlError::LoadFile) {}
        XMLFilePos curPos() const override { return mPosition; }
        XMLSize_t readBytes(XMLByte* bytes, XMLSize_t count) override {
            try {
                const std::size_t length = mSource.mStream->Read(bytes, count);
                mPosition += length;
                mLimit.Read(reinterpret_cast<const char*>(bytes), length);
                return length;
            } catch (const NmError::CmError&) {
                // The parser would leak if the exception passed through it. Zero bytes end the parse in every encoding.
                mSource.mReadError = std::current_exception();
                return static_cast<XMLSize_t>(std::fill_n(bytes, std::min<XMLSize_t>(count, 4), XMLByte{0}) - bytes);
            }
        }
        const XMLCh* getContentType() const override { return nullptr; }

    private:
        const CmFileSource& mSource;
        XMLFilePos mPosition = 0;
        CmStartTagLimit mLimit;
    };

    NmCountedPtr::CmCountedPtrTSFast<NmFile::ImInputFileStream> mStream;
    mutable std::exception_ptr mReadError;
};

}  // namespace NmXerces
