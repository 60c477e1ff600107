// The property that carries a privacy mask, and the way back from any such property to a mask grid.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/Property.h>

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

// Old consumers look for a text under the mask's name; its text operations exist only to tell them so.
class CmPrivacyMaskProperty : public ImPrivacyMaskProperty, public ImStringProperty {
public:
    // An empty mask that nobody may take for one prepared earlier.
    CmPrivacyMaskProperty() = default;
    CmPrivacyMaskProperty(std::uint64_t id, NmMediaProcessing::CmPrivacyMaskGridDefinition grid)
        : mId(id), mGrid(std::move(grid)) {}

    ImProperty* Clone() const override { return new CmPrivacyMaskProperty(*this); }
    std::uint64_t GetSize() const override { return 0; }
    const std::uint8_t* GetData() const override { return nullptr; }

    std::uint64_t GetMaskId() const override { return mId; }
    std::uint8_t GetGridSize() const override;
    void GetCellMethod(std::uint8_t row, std::uint8_t column, SmPrivacyMaskCellMethod& method) const override;
    bool IsEmpty(bool removableLifted) const override { return mGrid.IsEmpty(removableLifted); }
    const NmMediaProcessing::CmPrivacyMaskGridDefinition& GetGridDefinition() const { return mGrid; }

    // Both throw std::logic_error.
    std::string GetValue() const override;
    const std::string& GetValueReference() const override;

private:
    std::uint64_t mId = ~std::uint64_t{0};
    NmMediaProcessing::CmPrivacyMaskGridDefinition mGrid;
};

// 1, 8, 16, 32 and 64 stay, anything else is 0.
std::uint8_t NormalizePrivacyMaskGridSize(std::uint64_t rows);

// Null for null; a property of another type throws CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>.
const ImPrivacyMaskProperty* AsPrivacyMaskProperty(const ImProperty* property);
// The mask of a data object or set; null when there is none.
const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImData& data);
const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImPropertySet& properties);

// Null for null. Otherwise the grid that the property describes, cell by cell if it is not one of ours.
std::shared_ptr<NmMediaProcessing::CmPrivacyMaskGridDefinition> GetPrivacyMaskGridDefinition(
    const ImProperty* property);
std::unique_ptr<NmMediaProcessing::CmPrivacyMaskGridDefinition> BuildPrivacyMaskGridDefinition(
    const ImPrivacyMaskProperty* property);

// Whether a comes before b; bytes that their kind does not use are not compared.
bool ComparePrivacyMaskCellMethods(const SmPrivacyMaskCellMethod& a, const SmPrivacyMaskCellMethod& b);

}  // namespace NmToolkit
