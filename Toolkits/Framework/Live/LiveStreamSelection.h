// Which of a camera's live streams is wanted, as the request of a source tells it to its server, who then chooses.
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
    // Appends an "adaptivestreaming" element to the parent. False without a parent.
    virtual bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const = 0;
};

// A stream that suits a picture shown in this size.
class CmAdaptiveStreamingByResolution : public ImInternalLiveStreamSelection {
public:
    CmAdaptiveStreamingByResolution(std::uint32_t widthHint, std::uint32_t heightHint)
        : mWidthHint(widthHint), mHeightHint(heightHint) {}
    ImLiveStreamSelection* Clone() const override { return new CmAdaptiveStreamingByResolution(*this); }
    bool WriteToXml(const boost::shared_ptr<NmXerces::CmXmlNodeWrapper>& parent) const override;

private:
    std::uint32_t mWidthHint, mHeightHint;
};

// The one that the camera's owner chose.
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
