// Selections of a camera's live stream. A source writes the selection into its request, and the server chooses the
// stream.
#pragma once

#include <Ostrakit/Toolkit.h>

#include <boost/smart_ptr/shared_ptr.hpp>
#include <cstdint>

namespace NmXerces {
class CmXmlNodeWrapper;
}

namespace NmToolkit {

class ImInternalLiveStreamSelection : public ImLiveStreamSelection {
public:
    // Appends an "adaptivestreaming" element to the parent. Returns false if the parent is null.
    virtual bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const = 0;
};

// Selects a stream that is suitable for display at this size.
class CmAdaptiveStreamingByResolution : public ImInternalLiveStreamSelection {
public:
    CmAdaptiveStreamingByResolution(std::uint32_t widthHint, std::uint32_t heightHint)
        : mWidthHint(widthHint), mHeightHint(heightHint) {}
    ImLiveStreamSelection* Clone() const override { return new CmAdaptiveStreamingByResolution(*this); }
    bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const override;

private:
    std::uint32_t mWidthHint, mHeightHint;
};

// Selects the stream that is configured as the camera's default.
class CmDefaultStream : public ImInternalLiveStreamSelection {
public:
    ImLiveStreamSelection* Clone() const override { return new CmDefaultStream(*this); }
    bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const override;
};

class CmMaxResolution : public ImInternalLiveStreamSelection {
public:
    ImLiveStreamSelection* Clone() const override { return new CmMaxResolution(*this); }
    bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const override;
};

}  // namespace NmToolkit
