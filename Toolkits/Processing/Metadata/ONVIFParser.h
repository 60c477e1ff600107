// Reads the typed properties of frames and objects from an ONVIF metadata document. doc/toolkits/processing-chain.md
// describes the documents that it understands.
//
// The documents come from cameras and are not trusted: they cannot make the parser open anything, and they cannot set
// the properties that protect a recording.
//
// Not thread-safe. Failures: only std::bad_alloc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "Primitives/Xerces/BytesReader.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

class CmONVIFParser : private NmXerces::ImBytesReaderCallback {
public:
    static constexpr std::size_t LargestDocument = std::size_t{1} << 20;

    // The elements that the parser follows. Everything else is skipped with its content.
    enum class SmPlace {
        Outside,
        Stream,
        Analytics,
        Frame,
        FrameExtension,
        FrameProperties,
        FrameProperty,
        Object,
        ObjectExtension,
        ObjectProperties,
        ObjectProperty,
    };

    // Adds the document's properties to the set. Returns false, and leaves the set half filled, if the document is
    // malformed or too large.
    [[nodiscard]] bool Parse(std::string_view document, CmPropertySet& properties);

private:
    void StartElement(std::u16string_view name, std::span<const NmXerces::SmXmlAttribute> attributes) override;
    void EndElement(std::u16string_view name) override;
    void Characters(std::u16string_view text) override;

    bool IsInProperty() const { return mPlace == SmPlace::FrameProperty || mPlace == SmPlace::ObjectProperty; }
    std::string GetObjectKey(std::string name) const;
    void FinishProperty();

    NmXerces::CmBytesReader mReader{*this};
    CmPropertySet* mProperties = nullptr;  // Valid during Parse.
    SmPlace mPlace = SmPlace::Outside;
    int mSkipDepth = 0;
    std::int32_t mObjectCount = 0;
    std::u16string mType, mName, mValue;  // The current property.
};

}  // namespace NmToolkit
