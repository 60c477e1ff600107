// Describes delivered data through the public interfaces alone.
#pragma once

#include <Ostrakit/Ostrakit.h>

#include <string>
#include <vector>

namespace NmToolkit {

// The bytes are copied, so the result stays valid after the data is gone.
inline std::vector<std::uint8_t> GetBytes(const ImData& data) {
    return {data.GetDataPointer(), data.GetDataPointer() + data.GetDataSize()};
}

// The cast gives null for a property of another type just as for a null pointer, so the callers
// need a single test.
template <class Property>
const Property* Find(const ImData& data, const char* key) {
    return dynamic_cast<const Property*>(data.GetProperty(key));
}

// Each part starts with a blank and the order is fixed, so a test can compare the whole text. A
// sequence number 3 without motion gives " sequence 3 still".
inline std::string DescribeProperties(const ImData& data) {
    std::string text;
    if (const auto* time = Find<ImUTCTimeProperty>(data, PropertyKeys::PreviousBeginTime))
        text += " previous " + std::to_string(time->GetValue());
    if (const auto* time = Find<ImUTCTimeProperty>(data, PropertyKeys::NextBeginTime))
        text += " next " + std::to_string(time->GetValue());
    if (const auto* number = Find<ImInt64Property>(data, PropertyKeys::SequenceNumber))
        text += " sequence " + std::to_string(number->GetValue());
    if (const auto* motion = Find<ImBooleanProperty>(data, PropertyKeys::HasMotion))
        text += motion->GetValue() ? " moving" : " still";
    if (const auto* bytes = Find<ImByteArrayProperty>(data, PropertyKeys::RecordedSignatures))
        text += " signed " + std::string(bytes->GetValue().begin(), bytes->GetValue().end());
    if (const auto* mask = Find<ImPrivacyMaskProperty>(data, PropertyKeys::PrivacyMask)) {
        // Only column 0 is looked at. The cell is zeroed for each row, so no kind carries over
        // from the row before.
        for (std::uint8_t row = 0; row < mask->GetGridSize(); ++row) {
            SmPrivacyMaskCellMethod cell{};
            mask->GetCellMethod(row, 0, cell);
            if (cell.kind != 0) text += " masked row " + std::to_string(row);
        }
    }
    return text;
}

}  // namespace NmToolkit
