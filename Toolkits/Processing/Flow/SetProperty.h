// The stage "set_property", which attaches one fixed property to every item.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSetProperty : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    void Configure() override;
    CmDataPtr Process(CmDataPtr item) override;

    // Throws std::invalid_argument for a value that is not a valid mask.
    std::unique_ptr<ImProperty> MakeProperty();

    bool mEnabled = true;
    std::string mName, mType, mValue;
    std::optional<CmPrivacyMaskProperty> mMask;
    std::string mMaskText;  // What mMask was made from.
};

}  // namespace NmToolkit
