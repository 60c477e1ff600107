#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

#include <Ostrakit/PropertyKeys.h>

#include <map>
#include <stdexcept>
#include <tuple>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using NmMediaProcessing::CmPrivacyMaskGridDefinition;

namespace NmToolkit {
namespace {

using enum SmPrivacyMaskCellMethod::SmKind;

// Assigns selectors to the methods of a new grid. A blurring method takes the next number, and a solid one skips a
// number first. Beyond 255, the lowest free selector is used.
class CmSelectors {
public:
    std::uint8_t Next(std::uint8_t kind, const CmPrivacyMaskGridDefinition& grid) {
        const std::uint32_t selector = kind == Solid ? mCounter + 1 : mCounter;
        mCounter = selector + 1;
        if (selector <= 255) return static_cast<std::uint8_t>(selector);
        for (std::uint32_t left = 1; left <= 255; ++left)
            if (!grid.HasMethod(static_cast<std::uint8_t>(left))) return static_cast<std::uint8_t>(left);
        throw std::logic_error("Privacy mask has too many methods.");
    }

private:
    std::uint32_t mCounter = 1;
};

}  // namespace

std::uint8_t NormalizePrivacyMaskGridSize(std::uint64_t rows) {
    return rows == 1 || rows == 8 || rows == 16 || rows == 32 || rows == 64 ? static_cast<std::uint8_t>(rows) : 0;
}

std::string CmPrivacyMaskProperty::GetValue() const { return GetValueReference(); }

const std::string& CmPrivacyMaskProperty::GetValueReference() const {
    throw std::logic_error(
        "The usage of Privacy_Mask property as ImStringProperty has been obsoleted. Use ImPrivacyMaskProperty instead.");
}

std::uint8_t CmPrivacyMaskProperty::GetGridSize() const {
    return NormalizePrivacyMaskGridSize(mGrid->GetSize().second);
}

void CmPrivacyMaskProperty::GetCellMethod(std::uint8_t row, std::uint8_t column,
                                          SmPrivacyMaskCellMethod& method) const {
    const std::uint8_t selector = mGrid->GetCell(row, column);
    if (selector == 0) {
        method.kind = Free;
        return;
    }
    const auto found = mGrid->GetMethod(selector);
    method.removable = found->IsRemovable();
    if (const auto* solid = dynamic_cast<const CmPrivacyMaskGridDefinition::Solid*>(found.get())) {
        method.kind = Solid;
        method.param1 = solid->GetRed();
        method.param2 = solid->GetGreen();
        method.param3 = solid->GetBlue();
    } else if (const auto* blurry = dynamic_cast<const CmPrivacyMaskGridDefinition::Blurry*>(found.get())) {
        method.kind = Blurry;
        method.param1 = static_cast<std::uint8_t>(blurry->GetLevel());
    }
}

const ImPrivacyMaskProperty* AsPrivacyMaskProperty(const ImProperty* property) {
    if (property == nullptr) return nullptr;
    const auto* mask = dynamic_cast<const ImPrivacyMaskProperty*>(property);
    if (mask == nullptr)
        throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>(
            "Privacy mask must be of type ImPrivacyMaskProperty");
    return mask;
}

const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImData& data) {
    return AsPrivacyMaskProperty(data.GetProperty(PropertyKeys::PrivacyMask));
}

const ImPrivacyMaskProperty* GetPrivacyMaskProperty(const ImPropertySet& properties) {
    return AsPrivacyMaskProperty(properties.GetProperty(PropertyKeys::PrivacyMask));
}

std::shared_ptr<CmPrivacyMaskGridDefinition> GetPrivacyMaskGridDefinition(const ImProperty* property) {
    const ImPrivacyMaskProperty* mask = AsPrivacyMaskProperty(property);
    if (const auto* own = dynamic_cast<const CmPrivacyMaskProperty*>(mask))
        return std::make_shared<CmPrivacyMaskGridDefinition>(own->GetGridDefinition());
    return BuildPrivacyMaskGridDefinition(mask);
}

CmSharedMaskGrid SharePrivacyMaskGrid(const ImPrivacyMaskProperty* property) {
    if (const auto* own = dynamic_cast<const CmPrivacyMaskProperty*>(property)) return own->GetSharedGrid();
    return BuildPrivacyMaskGridDefinition(property);
}

CmSharedMaskGrid GetDrawableMask(const ImPrivacyMaskProperty* property) {
    CmSharedMaskGrid grid = SharePrivacyMaskGrid(property);
    const bool isUnknown = grid && grid->IsEmpty(/*excludeRemovable=*/false) && !property->IsEmpty(false);
    return isUnknown ? NmMediaProcessing::GetMaskOfWholePicture() : grid;
}

bool ComparePrivacyMaskCellMethods(const SmPrivacyMaskCellMethod& a, const SmPrivacyMaskCellMethod& b) {
    if (a.kind != b.kind) return a.kind < b.kind;
    if (a.kind == Free) return false;
    if (a.removable != b.removable) return a.removable < b.removable;
    if (a.kind == Solid) return std::tie(a.param1, a.param2, a.param3) < std::tie(b.param1, b.param2, b.param3);
    if (a.kind == Blurry) return a.param1 < b.param1;
    throw std::logic_error("Unsupported transform type.");
}

std::unique_ptr<CmPrivacyMaskGridDefinition> BuildPrivacyMaskGridDefinition(const ImPrivacyMaskProperty* property) {
    if (property == nullptr) return nullptr;
    const std::uint8_t size = NormalizePrivacyMaskGridSize(property->GetGridSize());
    auto grid = std::make_unique<CmPrivacyMaskGridDefinition>(size, size);
    std::map<SmPrivacyMaskCellMethod, std::uint8_t, decltype(&ComparePrivacyMaskCellMethods)> known(
        ComparePrivacyMaskCellMethods);
    CmSelectors selectors;
    for (std::uint8_t row = 0; row < size; ++row) {
        for (std::uint8_t column = 0; column < size; ++column) {
            SmPrivacyMaskCellMethod method{};
            property->GetCellMethod(row, column, method);
            if (method.kind == Free) continue;
            if (method.kind > Blurry) throw std::logic_error("Unsupported privacy mask type.");
            auto found = known.find(method);
            if (found == known.end()) {
                const std::uint8_t selector = selectors.Next(method.kind, *grid);
                if (method.kind == Solid)
                    grid->AddSolidMethod(selector, method.removable != 0, method.param1, method.param2, method.param3);
                else
                    grid->AddBlurryMethod(selector, method.removable != 0, method.param1);
                found = known.emplace(method, selector).first;
            }
            grid->SetCell(row, column, found->second);
        }
    }
    return grid;
}

}  // namespace NmToolkit
