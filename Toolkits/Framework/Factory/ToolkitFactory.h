// Makes the toolkits inside other toolkits, from a description, exactly as a host would make them.
//
// A toolkit made by a factory is deleted by the same factory: through DeleteToolkit, or with the factory itself.
//
// Threads: any. Toolkits are constructed and destroyed outside the factory's lock, so a slow one holds up nobody.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"

namespace NmToolkit {

class ImToolkitFactory {
public:
    virtual ~ImToolkitFactory() = default;
    // Never null: a description that makes no toolkit throws CmFileError<ImFileError::OpenFile>.
    virtual ImToolkit* CreateToolkit(const std::string& description) = 0;
    // False, and nothing happens, for a toolkit that is not one of this factory's.
    virtual bool DeleteToolkit(ImToolkit* toolkit) = 0;
};

class CmToolkitFactory : public ImToolkitFactory {
public:
    CmToolkitFactory() = default;
    CmToolkitFactory(const CmToolkitFactory&) = delete;
    CmToolkitFactory& operator=(const CmToolkitFactory&) = delete;
    ~CmToolkitFactory() override;

    ImToolkit* CreateToolkit(const std::string& description) override;
    bool DeleteToolkit(ImToolkit* toolkit) override;

private:
    NmThread::CmCriticalSection mSection{"CmToolkitFactory"};
    std::vector<ImToolkit*> mToolkits NM_GUARDED_BY(mSection);
};

}  // namespace NmToolkit
