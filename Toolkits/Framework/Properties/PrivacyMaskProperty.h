// The property that carries a privacy mask, and functions that convert any mask property to a mask grid.
#pragma once

#include <Ostrakit/Data.h>
#include <Ostrakit/Property.h>

#include <cstdint>
#include <memory>
#include <string>

#include "MediaProcessing/Masking/PrivacyMaskGridDefinition.h"
#include "Toolkits/Framework/Properties/PropertySets.h"

namespace NmToolkit {

using NmMediaProcessing::CmSharedMaskGrid;

// Clones share one constant grid. A host that reads the mask as a string, as early versions allowed, gets a
// std::logic_error. It would otherwise take the picture for one without a mask.
class CmPrivacyMaskProperty : public ImPrivacyMaskProperty, public ImStringProperty {
public:
    static constexpr std::uint64_t AlwaysDifferent = ~std::uint64_t{0};  // An identifier that never matches another.

    // Creates an empty mask whose identifier never matches that of an earlier mask.
    CmPrivacyMaskProperty()
        : CmPrivacyMaskProperty(AlwaysDifferent, NmMediaProcessing::CmPrivacyMaskGridDefinition()) {}
    CmPrivacyMaskProperty(std::uint64_t id, NmMediaProcessing::CmPrivacyMaskGridDefinition grid)
        : CmPrivacyMaskProperty(
              id, std::make_shared<const NmMediaProcessing::CmPrivacyMaskGridDefinition>(std::move(grid))) {}
    // The grid must not be null.
    CmPrivacyMaskProperty(std::uint64_t id, CmSharedMaskGrid grid) : mId(id), mGrid(std::move(grid)) {}

    ImProperty* Clone() const override { return new CmPrivacyMaskProperty(*this); }
    std::uint64_t GetSize() const override { return 0; }
    const std::uint8_t* GetData() const override { return nullptr; }

    std::string GetValue() const override;
    const std::string& GetValueReference() const override;

    std::uint64_t GetMaskId() const override { return mId; }
    std::uint8_t GetGridSize() const override;
    void GetCellMethod(std::uint8_t row, std::uint8_t column, SmPrivacyMaskCellMethod& method) const override;
    bool IsEmpty(bool removableLifted) const override { return mGrid->IsEmpty(removableLifted); }
    const NmMediaProcessing::CmPrivacyMaskGridDefinition& GetGridDefinition() const { return *mGrid; }
    const CmSharedMaskGrid& GetSharedGrid() const { return mGrid; }

private:
    std::uint64_t mId;
    CmSharedMaskGrid mGrid;
};

// Returns the value if it is 1, 8, 16, 32 or 64, and 0 otherwise.
std::uint8_t NormalizePrivacyMaskGridSize(std::uint64_t rows);

// Returns null for null. Throws ImInvalidArgumentError for a property of another type.
const ImPrivacyMaskProperty* AsPrivacyMaskProperty(const ImProperty* property);
// These return the mask of a data object or property set, or null if it has none.
const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImData& data);
const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImPropertySet& properties);

// These return the grid that the property describes, or null for null. A property of a foreign class is read cell by
// cell.
std::shared_ptr<NmMediaProcessing::CmPrivacyMaskGridDefinition> GetPrivacyMaskGridDefinition(
    const ImProperty* property);
std::unique_ptr<NmMediaProcessing::CmPrivacyMaskGridDefinition> BuildPrivacyMaskGridDefinition(
    const ImPrivacyMaskProperty* property);

// Like GetPrivacyMaskGridDefinition, but the grid of a CmPrivacyMaskProperty is not copied.
CmSharedMaskGrid SharePrivacyMaskGrid(const ImPrivacyMaskProperty* property);
// The same for drawing. A mask that hides something, but does not tell its cells, hides the whole picture.
CmSharedMaskGrid GetDrawableMask(const ImPrivacyMaskProperty* property);

// Returns whether a is ordered before b. Parameters that their kind does not use are ignored.
bool ComparePrivacyMaskCellMethods(const SmPrivacyMaskCellMethod& a, const SmPrivacyMaskCellMethod& b);

}  // namespace NmToolkit
