// Creates source renderers, so that the toolkit knows them only by their interface. Failures: those of
// CmSourceRenderer's constructor.
#pragma once

#include <memory>
#include <string>

#include "Toolkits/Renderer/Common/SourceRendererInterfaces.h"

namespace NmToolkit {

class ImSourceRendererFactory {
public:
    virtual ~ImSourceRendererFactory() = default;
    virtual std::shared_ptr<ImSourceRenderer> CreateSourceRenderer(
        int sourceId, const std::string& description, const ImRendererToolkit::ImRenderingParameters* parameters) = 0;
};

class CmSourceRendererFactory : public ImSourceRendererFactory {
public:
    std::shared_ptr<ImSourceRenderer> CreateSourceRenderer(
        int sourceId, const std::string& description,
        const ImRendererToolkit::ImRenderingParameters* parameters) override;
};

}  // namespace NmToolkit
