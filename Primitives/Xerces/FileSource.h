// Lets the XML parser read through our own file streams: it never sees a path as anything but a name for its errors.
#pragma once

#include <xercesc/sax/InputSource.hpp>
#include <xercesc/util/BinInputStream.hpp>

#include "Primitives/File/File.h"
#include "Primitives/Xerces/XmlString.h"

namespace NmXerces {

class CmFileSource : public xercesc::InputSource {
public:
    // Opens the file, or throws NmFile::CmFileError.
    explicit CmFileSource(const NmFile::CmFile& file) : mStream(file.OpenInputFileStream()) {
        setSystemId(CmXmlString(file.GetPath()).GetXmlCh());
    }
    // For one parse: a second stream would go on where the first stopped.
    xercesc::BinInputStream* makeStream() const override { return new CmStream(mStream); }

private:
    using CmFileStream = NmCountedPtr::CmCountedPtrTSFast<NmFile::ImInputFileStream>;

    class CmStream : public xercesc::BinInputStream {
    public:
        explicit CmStream(const CmFileStream& stream) : mStream(stream) {}
        XMLFilePos curPos() const override { return mStream->GetStreamOffset(); }
        XMLSize_t readBytes(XMLByte* bytes, XMLSize_t count) override { return mStream->Read(bytes, count); }
        const XMLCh* getContentType() const override { return nullptr; }

    private:
        CmFileStream mStream;
    };

    CmFileStream mStream;
};

}  // namespace NmXerces
