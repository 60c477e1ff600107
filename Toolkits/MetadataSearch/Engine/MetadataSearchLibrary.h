// The services that a search engine borrows from its host: XML, Base64 and time stamps. The engine and each of its
// objects have their own library, which owns the strings that the services return.
//
// Thread-safe. Nothing throws; a service that fails returns false.
#pragma once

#include <Ostrakit/SearchEngine.h>

#include <list>
#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"
#include "Toolkits/MetadataSearch/Engine/Boundary.h"

namespace NmToolkit {

// Keeps strings at fixed addresses until no call into the plug-in is running. Calls can overlap, because Stop may come
// while GetData runs.
class CmBucketAllocator {
public:
    void BeginCall();
    void EndCall();

    taviString_t AllocateString(std::string text);
    taviStringArray_t AllocateStringArray(std::vector<std::string> texts);

private:
    NmThread::CmCriticalSection mSection{"CmBucketAllocator"};
    int mRunningCalls NM_GUARDED_BY(mSection) = 0;
    std::list<std::string> mStrings NM_GUARDED_BY(mSection);
    std::list<std::vector<taviString_t>> mStringArrays NM_GUARDED_BY(mSection);
};

class CmMetadataSearchLibrary {
public:
    CmMetadataSearchLibrary();

    const taviLibrary_t* GetInterface() const { return &mTable; }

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
