/*
 * Walks an XML document through callbacks from the reader and turns the properties of frames and
 * objects into typed entries of a property set. StartElement moves mPlace down the Nestings table
 * or counts an unknown element in mSkipDepth, Characters collects text while a property is open,
 * and EndElement undoes the step and has FinishProperty store the value. Parse resets this shared
 * state first, so one parser can read documents one after the other.
 */
#include "Toolkits/Processing/Metadata/ONVIFParser.h"

#include <Ostrakit/PropertyKeys.h>
#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <vector>

#include "Primitives/Common/Base64.h"
#include "Primitives/Common/ValueText.h"
#include "Primitives/Error/Error.h"
#include "Primitives/Xerces/XmlString.h"
#include "Toolkits/Framework/Properties/Properties.h"

namespace NmToolkit {
namespace {

using NmXerces::ToUtf8;
using SmPlace = CmONVIFParser::SmPlace;

struct SmNesting {
    SmPlace parent;
    std::u16string_view element;  // In lower case.
    SmPlace child;
};
// Read in both directions: StartElement looks up a child by parent and name, and EndElement goes
// from the child back to its parent, so each child may stand in only one row.
constexpr SmNesting Nestings[] = {
    {SmPlace::Outside, u"metadatastream", SmPlace::Stream},
    {SmPlace::Stream, u"videoanalytics", SmPlace::Analytics},
    {SmPlace::Analytics, u"frame", SmPlace::Frame},
    {SmPlace::Frame, u"extension", SmPlace::FrameExtension},
    {SmPlace::FrameExtension, u"properties", SmPlace::FrameProperties},
    {SmPlace::FrameProperties, u"property", SmPlace::FrameProperty},
    {SmPlace::Frame, u"object", SmPlace::Object},
    {SmPlace::Object, u"extension", SmPlace::ObjectExtension},
    {SmPlace::ObjectExtension, u"properties", SmPlace::ObjectProperties},
    {SmPlace::ObjectProperties, u"property", SmPlace::ObjectProperty},
};

// Ignores case for A to Z only. The second name must already be in lower case.
bool IsNamed(std::u16string_view name, std::u16string_view lowerCase) {
    return std::equal(name.begin(), name.end(), lowerCase.begin(), lowerCase.end(),
                      [](char16_t a, char16_t b) { return (a >= u'A' && a <= u'Z' ? a - u'A' + u'a' : a) == b; });
}

// Converts as std::stod does, so blanks before the number and a unit after it are accepted, but in the "C" locale.
std::unique_ptr<ImProperty> MakeDouble(const std::string& text) {
    static const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    char* end = nullptr;
    // strtod_l sets errno on a range error but does not clear it on success, so an old ERANGE
    // would reject a good number.
    errno = 0;
    const double value = strtod_l(text.c_str(), &end, plainLocale);
    // Without a number, as in "fast", end stays at the start of the text, and 1e999 sets ERANGE;
    // both give null. " 1.5 km" gives 1.5.
    return end != text.c_str() && errno != ERANGE ? std::make_unique<CmDoubleProperty>(value) : nullptr;
}

// Returns null for an unknown type and for a number that cannot be read. Throws NmError::CmError for invalid Base64.
std::unique_ptr<ImProperty> MakeProperty(std::u16string_view type, std::string text) {
    if (type.empty() || type == u"String") return std::make_unique<CmStringProperty>(std::move(text));
    if (type == u"Bool") return std::make_unique<CmBooleanProperty>(text == "True");
    if (type == u"Double") return MakeDouble(text);
    if (type == u"ByteArray") {
        const std::string bytes = NmCommon::CmBase64::Decode(text);
        return std::make_unique<CmByteArrayProperty>(std::vector<std::uint8_t>(bytes.begin(), bytes.end()));
    }
    std::int64_t number = 0;
    if (!NmCommon::FromString(number, text)) return nullptr;
    // The text was read as 64 bits, so 4294967297 is accepted and cut to 1 here.
    if (type == u"Int32") return std::make_unique<CmInt32Property>(static_cast<std::int32_t>(number));
    if (type == u"Int64") return std::make_unique<CmInt64Property>(number);
    if (type == u"UTCTime") return std::make_unique<CmUTCTimeProperty>(number);
    return nullptr;
}

}  // namespace

bool CmONVIFParser::Parse(std::string_view document, CmPropertySet& properties) {
    if (document.empty() || document.size() > LargestDocument) return false;
    mProperties = &properties;
    mPlace = SmPlace::Outside;
    // A document that failed may have stopped at any depth, so what it left behind must go before
    // the next one.
    mSkipDepth = mObjectCount = 0;
    for (std::u16string* text : {&mType, &mName, &mValue}) text->clear();
    try {
        mReader.Read(document, "ONVIF XML");
    } catch (const NmError::CmError&) {
        return false;
    }
    properties.SetProperty("NumberOfObjects", new CmInt32Property(mObjectCount));
    return true;
}

void CmONVIFParser::StartElement(std::u16string_view name, std::span<const NmXerces::SmXmlAttribute> attributes) {
    // Elements inside a property are not counted in mSkipDepth, so their text still reaches
    // mValue.
    if (IsInProperty()) return;
    const SmNesting* nesting = std::end(Nestings);
    if (mSkipDepth == 0)
        nesting = std::find_if(std::begin(Nestings), nesting, [&](const SmNesting& each) {
            return each.parent == mPlace && IsNamed(name, each.element);
        });
    if (nesting == std::end(Nestings)) {
        ++mSkipDepth;
        return;
    }
    mPlace = nesting->child;
    for (const NmXerces::SmXmlAttribute& attribute : attributes) {
        if (mPlace == SmPlace::Object && IsNamed(attribute.localName, u"objectid")) {
            // Counts before the key is built, so the first object gets ObjectId[0]. The count runs
            // on through all frames of a document.
            ++mObjectCount;
            mProperties->SetProperty(GetObjectKey("ObjectId"), new CmStringProperty(ToUtf8(attribute.value)));
        }
        if (IsInProperty() && IsNamed(attribute.localName, u"type")) mType = attribute.value;
        if (IsInProperty() && IsNamed(attribute.localName, u"name")) mName = attribute.value;
    }
}

void CmONVIFParser::Characters(std::u16string_view text) {
    if (IsInProperty()) mValue += text;
}

void CmONVIFParser::EndElement(std::u16string_view name) {
    if (mSkipDepth > 0) {
        --mSkipDepth;
        return;
    }
    // An element that is nested in a property ends the property's value too.
    if (IsInProperty()) FinishProperty();
    for (const SmNesting& nesting : Nestings) {
        // The end of an element nested in a property does not match here, so mPlace stays in the
        // property until the property's own end.
        if (nesting.child != mPlace || !IsNamed(name, nesting.element)) continue;
        mPlace = nesting.parent;
        return;
    }
}

std::string CmONVIFParser::GetObjectKey(std::string name) const {
    return std::move(name.append("[").append(std::to_string(mObjectCount - 1)).append("]"));
}

void CmONVIFParser::FinishProperty() {
    // Without a name nothing is converted, so invalid Base64 in an unnamed property does not fail
    // the document.
    if (!mName.empty()) {
        const std::string key = mPlace == SmPlace::ObjectProperty ? GetObjectKey(ToUtf8(mName)) : ToUtf8(mName);
        std::unique_ptr<ImProperty> property = MakeProperty(mType, ToUtf8(mValue));
        // Compares the finished key: in an object it carries an index, such as "[0]", and so
        // differs from the protected names.
        if (property && key != PropertyKeys::ExportDisallowed && key != PropertyKeys::PrivacyMask)
            mProperties->SetProperty(key, property.release());
    }
    mType.clear();
    mName.clear();
    mValue.clear();
}

}  // namespace NmToolkit
