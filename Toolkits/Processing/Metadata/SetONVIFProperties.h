// The stage "set_onvif_properties", which attaches the values in a metadata packet to it as typed properties. Any other
// item, and a packet that cannot be read, passes unchanged.
#pragma once

#include "Toolkits/Processing/Metadata/ONVIFParser.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

class CmSetONVIFProperties : public CmZKRSourceToolkit {
public:
    using CmZKRSourceToolkit::CmZKRSourceToolkit;

private:
    CmCommit ReadSettings() override {
        return [this, enabled = Settings().IsExactlyTrue("enable", true)] { mEnabled = enabled; };
    }
    CmDataPtr Process(CmDataPtr item) override;

    bool mEnabled = true;
    CmONVIFParser mParser;
};

}  // namespace NmToolkit
