/*
 * Writes each selection as nested elements below "adaptivestreaming". The elements are added from
 * the outside in. A null parent yields null at each further level, and the method then returns
 * false.
 */
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

#include "Primitives/Xerces/Xerces.h"

namespace NmToolkit {
namespace {

using CmNode = boost::shared_ptr<NmXerces::CmXmlNodeWrapper>;

// Returns null for a null parent, so that a failure ends the whole chain of calls.
CmNode AddChild(const CmNode& parent, const char* name) { return parent ? parent->AddChild(name) : nullptr; }

bool AddHint(const CmNode& parent, const char* name, std::uint32_t hint) {
    const CmNode child = AddChild(parent, name);
    // The hint is written as a signed number, so values above 2147483647 come out negative.
    return child && child->SetValue(static_cast<std::int32_t>(hint));
}

}  // namespace

bool CmAdaptiveStreamingByResolution::WriteToXml(const CmNode& parent) const {
    const CmNode resolution = AddChild(AddChild(parent, "adaptivestreaming"), "resolution");
    // The height is not written if the width fails, and elements added before a failure stay in
    // the parent.
    return AddHint(resolution, "widthhint", mWidthHint) && AddHint(resolution, "heighthint", mHeightHint);
}

bool CmDefaultStream::WriteToXml(const CmNode& parent) const {
    return AddChild(AddChild(parent, "adaptivestreaming"), "disabled") != nullptr;
}

bool CmMaxResolution::WriteToXml(const CmNode& parent) const {
    return AddChild(AddChild(parent, "adaptivestreaming"), "maxresolution") != nullptr;
}

}  // namespace NmToolkit
