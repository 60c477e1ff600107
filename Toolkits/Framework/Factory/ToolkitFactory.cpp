#include "Toolkits/Framework/Factory/ToolkitFactory.h"

#include <Ostrakit/Ostrakit.h>

#include <memory>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/CreationFailure.h"

namespace NmToolkit {

CmToolkitFactory::~CmToolkitFactory() {
    // The newest first: a toolkit is recorded after those that its constructor made, and deletes them itself.
    for (;;) {
        ImToolkit* newest;
        {
            const NmThread::CmScopedCriticalSectionLock lock(mSection);
            if (mToolkits.empty()) return;
            newest = mToolkits.back();
            mToolkits.pop_back();
        }
        DeleteInstance(newest);
    }
}

ImToolkit* CmToolkitFactory::CreateToolkit(const std::string& description) {
    TakeCreationFailure();  // Drops that of an earlier call by the host.
    std::unique_ptr<ImToolkit, decltype(&DeleteInstance)> toolkit(CreateInstance(description.c_str()), DeleteInstance);
    // Callers compare this name, whatever the library's file is called on the system at hand.
    if (!toolkit) throw CmFileError<ImFileError::OpenFile>("Ostrakit.dll", "", TakeCreationFailure());
    const NmThread::CmScopedCriticalSectionLock lock(mSection);
    mToolkits.push_back(toolkit.get());
    return toolkit.release();
}

bool CmToolkitFactory::DeleteToolkit(ImToolkit* toolkit) {
    {
        const NmThread::CmScopedCriticalSectionLock lock(mSection);
        if (std::erase(mToolkits, toolkit) == 0) return false;
    }
    DeleteInstance(toolkit);
    return true;
}

}  // namespace NmToolkit
