// The stage "set_property", which attaches one fixed property to every item. The item keeps its other properties.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSetProperty : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    CmCommit ReadSettings() override;
    std::optional<std::string> FindMaskingValue(const std::string& setting, const std::string& value) override;
    std::string GetAddedProperty() const override { return mName; }
    const ImProperty* GetImposedMask() const override;
    void SetMaskDrawnLater(const NmMediaProcessing::CmSharedMaskGrid& mask) override;
    CmDataPtr Process(CmDataPtr item) override;

    // A mask that differs from the current one gets a new identifier. Throws std::invalid_argument for an invalid text.
    std::shared_ptr<const ImProperty> MakeMask(const std::string& text) const;

    bool mEnabled = true;
    std::string mName;
    std::shared_ptr<const ImProperty> mProperty;
};

}  // namespace NmToolkit
