#include "Toolkits/Framework/Properties/Properties.h"

#include <Ostrakit/PropertyKeys.h>
#include <gmock/gmock.h>

#include <cstring>
#include <stdexcept>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Properties/PrivacyMaskProperty.h"

using namespace NmToolkit;
using NmMediaProcessing::CmPrivacyMaskGridDefinition;

namespace {

int aliveData = 0;

// A data object with the properties of a set. aliveData counts the existing ones.
class CmPropertyData : public ImData {
public:
    explicit CmPropertyData(CmPropertySet properties) : mProperties(std::move(properties)) { ++aliveData; }
    ~CmPropertyData() override { --aliveData; }
    std::int64_t GetBeginTimeStamp() const override { return 0; }
    std::int64_t GetEndTimeStamp() const override { return 0; }
    std::uint64_t GetDataSize() const override { return 3; }
    const std::uint8_t* GetDataPointer() const override { return reinterpret_cast<const std::uint8_t*>("abc"); }
    const ImProperty* GetProperty(const std::string& name) const override { return mProperties.GetProperty(name); }
    ImData* Clone() const override { return new CmPropertyData(mProperties); }

private:
    CmPropertySet mProperties;
};

CmPropertySet With(const std::string& name, ImProperty* property) {
    CmPropertySet set;
    set.SetProperty(name, property);
    return set;
}

std::int64_t NumberIn(const ImPropertySet& set, const std::string& name) {
    const auto* property = dynamic_cast<const ImInt64Property*>(set.GetProperty(name));
    return property != nullptr ? property->GetValue() : -1;
}

}  // namespace

TEST(Properties, ShowTheirRawBytes) {
    const CmInt32Property number(-2);
    EXPECT_EQ(number.GetSize(), 4u);
    EXPECT_EQ(std::memcmp(number.GetData(), "\xFE\xFF\xFF\xFF", 4), 0);
    const CmStringProperty text("abc");
    EXPECT_EQ(text.GetSize(), 3u);
    EXPECT_STREQ(reinterpret_cast<const char*>(text.GetData()), "abc");
    EXPECT_EQ(CmDataProperty(nullptr).GetData(), nullptr);
    EXPECT_EQ(CmPrivacyMaskProperty().GetSize(), 0u);
}

TEST(Properties, DataPropertyOwnsAndClonesItsData) {
    {
        std::unique_ptr<ImProperty> copy;
        {
            const CmDataProperty property(new CmPropertyData({}));
            copy.reset(property.Clone());
            EXPECT_EQ(aliveData, 2);
        }
        EXPECT_EQ(copy->GetSize(), 3u);
    }
    EXPECT_EQ(aliveData, 0);
}

TEST(PropertySets, AWrapperLooksInTheInnerOneFirst) {
    CmPropertySetWrapper wrapper(new CmPropertySet(With("a", new CmInt64Property(1))));
    wrapper.SetProperty("a", new CmInt64Property(2));
    wrapper.SetProperty("b", new CmInt64Property(3));
    EXPECT_EQ(NumberIn(wrapper, "a"), 1);
    EXPECT_EQ(NumberIn(wrapper, "b"), 3);
    EXPECT_FALSE(wrapper.HasProperty("A"));
    const std::unique_ptr<ImPropertySet> clone(wrapper.Clone());
    EXPECT_EQ(NumberIn(*clone, "a"), 1);
    EXPECT_FALSE(clone->HasProperty("b"));
}

TEST(PropertySets, HoldAnyNumber) {
    CmPropertySet set;
    for (const int round : {0, 10})
        for (int i = 0; i < 10; ++i) set.SetProperty(std::to_string(i), new CmInt64Property(round + i));
    CmPropertySet copy = With("before", new CmInt64Property(1));
    copy = set;
    set = CmPropertySet();
    EXPECT_FALSE(set.HasProperty("0") || set.HasProperty("9") || copy.HasProperty("before"));
    for (int i = 0; i < 10; ++i) EXPECT_EQ(NumberIn(copy, std::to_string(i)), 10 + i);
}

TEST(PropertySets, ReplaceHideAndKeepNull) {
    CmPropertySet set = With("a", new CmInt64Property(1));
    set.SetProperty("a", new CmInt64Property(2));
    set.SetProperty("null", nullptr);
    EXPECT_EQ(NumberIn(set, "a"), 2);
    EXPECT_TRUE(set.HasProperty("null"));

    CmPropertySetHidingProperties hiding(set.Clone());
    hiding.HideProperty("a");
    const std::unique_ptr<ImPropertySet> clone(hiding.Clone());
    EXPECT_FALSE(clone->HasProperty("a"));
    EXPECT_EQ(clone->GetProperty("a"), nullptr);
    EXPECT_TRUE(clone->HasProperty("null"));
    EXPECT_FALSE(CmPropertySetHidingProperties(nullptr).HasProperty("a"));
}

// A mask of a host's own class. A function computes the method of each cell.
class CmForeignMask : public ImPrivacyMaskProperty {
public:
    using Method = SmPrivacyMaskCellMethod (*)(int row, int column);
    explicit CmForeignMask(std::uint8_t size, Method method) : mSize(size), mMethod(method) {}
    ImProperty* Clone() const override { return new CmForeignMask(*this); }
    std::uint64_t GetSize() const override { return 0; }
    const std::uint8_t* GetData() const override { return nullptr; }
    std::uint64_t GetMaskId() const override { return 1; }
    std::uint8_t GetGridSize() const override { return mSize; }
    void GetCellMethod(std::uint8_t row, std::uint8_t column, SmPrivacyMaskCellMethod& method) const override {
        method = mMethod(row, column);
    }
    bool IsEmpty(bool) const override { return false; }

private:
    std::uint8_t mSize;
    Method mMethod;
};

TEST(PrivacyMaskProperty, AForeignMaskIsConvertedToAGrid) {
    const CmForeignMask mask(16, [](int row, int column) -> SmPrivacyMaskCellMethod {
        if (row == 0) return {0, 9, 9, 9, 9};
        if (column < 8)
            return {2, 1, 70, static_cast<std::uint8_t>(row), 0};  // Blurring uses only the first parameter.
        return {1, 0, 1, 2, 3};
    });
    const auto grid = GetPrivacyMaskGridDefinition(&mask);
    EXPECT_EQ(grid->GetCell(0, 0), 0);
    EXPECT_EQ(grid->GetCell(1, 0), 1);
    EXPECT_EQ(grid->GetCell(15, 7), 1);
    EXPECT_EQ(grid->GetCell(15, 15), 3);

    const CmPrivacyMaskProperty property(42, *grid);
    SmPrivacyMaskCellMethod method{};
    property.GetCellMethod(3, 3, method);
    EXPECT_EQ(std::make_tuple(method.kind, method.removable, method.param1), std::make_tuple(2, 1, 70));
    EXPECT_EQ(property.GetGridSize(), 16);
    EXPECT_EQ(CmPrivacyMaskProperty(1, CmPrivacyMaskGridDefinition(264, 264)).GetGridSize(), 0);
    EXPECT_TRUE(CmPrivacyMaskProperty().IsEmpty(false));
}

TEST(PrivacyMaskProperty, MasksEveryCellEvenIfSelectorsRunOut) {
    const auto colours = [](int row, int column) -> SmPrivacyMaskCellMethod {
        const int number = row * 16 + column;
        return {1, 0, static_cast<std::uint8_t>(number < 255 ? number : 0), 0, 0};
    };
    const auto grid = BuildPrivacyMaskGridDefinition(std::make_unique<CmForeignMask>(16, colours).get());
    for (int cell = 0; cell < 256; ++cell) {
        const auto method = grid->GetMethod(grid->GetCell(cell / 16, cell % 16));
        EXPECT_EQ(dynamic_cast<const CmPrivacyMaskGridDefinition::Solid&>(*method).GetRed(), cell % 255);
    }
    const CmForeignMask tooMany(16, [](int row, int column) -> SmPrivacyMaskCellMethod {
        return {1, 0, static_cast<std::uint8_t>(row), static_cast<std::uint8_t>(column), 0};
    });
    EXPECT_THROW(BuildPrivacyMaskGridDefinition(&tooMany), std::logic_error);
}

TEST(PrivacyMaskProperty, RefusesAPropertyOfAnotherType) {
    const CmPropertyData data(With(PropertyKeys::PrivacyMask, new CmStringProperty("old")));
    EXPECT_THROW(GetPrivacyMaskProperty(data), CmInvalidArgumentError<ImInvalidArgumentError::InvalidType>);
    EXPECT_EQ(GetPrivacyMaskProperty(CmPropertySet()), nullptr);
    EXPECT_EQ(GetPrivacyMaskGridDefinition(nullptr), nullptr);
    // A host that looks for the mask as a string must not take the picture for one without a mask.
    const CmPrivacyMaskProperty mask;
    const auto* const text = dynamic_cast<const ImStringProperty*>(static_cast<const ImProperty*>(&mask));
    ASSERT_NE(text, nullptr);
    EXPECT_THROW(text->GetValue(), std::logic_error);
}
