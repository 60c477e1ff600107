// Creates nested toolkits from their descriptions, in the same way as a host does.
//
// A toolkit must be deleted by the factory that created it, either through DeleteToolkit or by the factory's
// destructor.
//
// Thread-safe. Toolkits are constructed and destroyed outside the factory's lock, so a slow one blocks no other thread.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <string>
#include <vector>

#include "Primitives/Lock/CriticalSection.h"

namespace NmToolkit {

class ImToolkitFactory {
public:
    virtual ~ImToolkitFactory() = default;
    // Never null: a description that makes no toolkit throws CmFileError<ImFileError::OpenFile>, whose inner error is
    // the reason.
    virtual ImToolkit* CreateToolkit(const std::string& description) = 0;
    // Returns false and does nothing if the toolkit does not belong to this factory.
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
