// The services that a search engine borrows from its host: XML, Base64 and time stamps. The engine and each of its
// objects have their own library, which owns the strings that the services return.
//
// Thread-safe. Nothing throws; a service that fails returns false.
#pragma once

#include <Ostrakit/SearchEngine.h>

#include <boost/shared_ptr.hpp>
#include <list>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Engine/Boundary.h"

namespace NmXerces {
class CmXmlDocumentWrapper;
}

namespace NmToolkit {

// A document together with the text that it was parsed from. Null if there is none.
struct SmParsedXml {
    std::string text;
    boost::shared_ptr<NmXerces::CmXmlDocumentWrapper> document;
};

// Keeps strings at fixed addresses until no call into the plug-in is running. Calls can overlap, because Stop may come
// while GetData runs. It also keeps the last document, since an engine that reads several values of one document passes
// the same text each time.
class CmBucketAllocator {
public:
    void BeginCall();
    void EndCall();

    taviString_t AllocateString(std::string text);
    taviStringArray_t AllocateStringArray(std::vector<std::string> texts);

    // A service takes the document out while it reads it, because one document must not be read by two threads.
    SmParsedXml TakeParsedXml();
    void KeepParsedXml(SmParsedXml parsed);

private:
    NmThread::CmCriticalSection mSection{"CmBucketAllocator"};
    int mRunningCalls NM_GUARDED_BY(mSection) = 0;
    std::list<std::string> mStrings NM_GUARDED_BY(mSection);
    std::list<std::vector<taviString_t>> mStringArrays NM_GUARDED_BY(mSection);
    SmParsedXml mParsedXml NM_GUARDED_BY(mSection);
};

class CmMetadataSearchLibrary {
public:
    CmMetadataSearchLibrary();

    const taviLibrary_t* GetInterface() const { return &mTable; }

    // Parses a document that the next call into the plug-in is going to read. Does nothing if it is invalid.
    void ParseAhead(const std::string& xml);

    // Every call into the library's owner goes through here. Returns false if the plug-in fails or throws.
    template <class PlugInCall>
    bool Call(PlugInCall&& call) {
        mAllocator.BeginCall();
        const bool succeeded = FalseIfThrows(call);
        mAllocator.EndCall();
        return succeeded;
    }

private:
    CmBucketAllocator mAllocator;
    const taviLibrary_t mTable;
};

}  // namespace NmToolkit
