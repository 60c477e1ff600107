// A privacy mask. The picture is divided into cells, and each cell is either free or hidden by one of the grid's
// methods.
//
// A cell holds the selector of its method, or 0 if it is free. Methods must be added before they are used and are
// immutable, so copies of a grid share them. Row 0 is at the top and column 0 is at the left.
//
// Threads: not thread-safe while it is being filled. Failures: std::invalid_argument, which means an invalid mask.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "MediaProcessing/GenericByteData/PacketNotes.h"

namespace NmMediaProcessing {

// A part of a picture. All values are fractions of the picture's width or height, and may lie outside of it.
struct SmPicturePart {
    double left, top, right, bottom;
};

class CmPrivacyMaskGridDefinition {
public:
    // Use GetType to distinguish the derived classes.
    class Method {
    public:
        virtual ~Method() = default;
        std::uint32_t GetType() const { return mType; }
        std::uint8_t GetSelector() const { return mSelector; }
        // A removable method is skipped when removable masks are lifted.
        bool IsRemovable() const { return mRemovable; }

    protected:
        Method(std::uint32_t type, std::uint8_t selector, bool removable)
            : mType(type), mSelector(selector), mRemovable(removable) {}

    private:
        std::uint32_t mType;
        std::uint8_t mSelector;
        bool mRemovable;
    };

    class Solid : public Method {
    public:
        static constexpr std::uint32_t Type = 0;
        Solid(std::uint8_t selector, bool removable, std::uint8_t red, std::uint8_t green, std::uint8_t blue)
            : Method(Type, selector, removable), mRed(red), mGreen(green), mBlue(blue) {}
        std::uint8_t GetRed() const { return mRed; }
        std::uint8_t GetGreen() const { return mGreen; }
        std::uint8_t GetBlue() const { return mBlue; }

    private:
        std::uint8_t mRed, mGreen, mBlue;
    };

    class Blurry : public Method {
    public:
        static constexpr std::uint32_t Type = 1;
        // The level is in percent and is limited to 100. A negative number that was read as unsigned also becomes 100.
        Blurry(std::uint8_t selector, bool removable, std::uint32_t level)
            : Method(Type, selector, removable), mLevel(level > 100 ? 100 : level) {}
        std::uint32_t GetLevel() const { return mLevel; }

    private:
        std::uint32_t mLevel;
    };

    CmPrivacyMaskGridDefinition() = default;
    CmPrivacyMaskGridDefinition(std::uint64_t rows, std::uint64_t columns) { Resize(rows, columns); }

    // Frees all cells and changes the size. The methods are kept.
    void Reset(std::uint64_t rows, std::uint64_t columns);

    // Throws unless the selector is from 1 to 255 and not yet in use.
    void CheckSelector(std::uint8_t selector) const;
    void AddBlurryMethod(std::uint8_t selector, bool removable, std::uint32_t level);
    void AddSolidMethod(std::uint8_t selector, bool removable, std::uint8_t red, std::uint8_t green, std::uint8_t blue);
    std::shared_ptr<const Method> GetMethod(std::uint8_t selector) const;
    bool HasMethod(std::uint8_t selector) const { return mMethods.count(selector) != 0; }

    // A failed call changes nothing.
    void SetCell(std::uint64_t row, std::uint64_t column, std::uint8_t selector);
    std::uint8_t GetCell(std::uint64_t row, std::uint64_t column) const;
    bool IsCellMasked(std::uint64_t row, std::uint64_t column) const { return HasMethod(GetCell(row, column)); }

    // Returns true if no cell is masked. If excludeRemovable is true, removable methods are ignored.
    bool IsEmpty(bool excludeRemovable) const { return (excludeRemovable ? mFixedCells : mMaskedCells) == 0; }
    // Returns true if every part of the picture that the other mask hides is hidden by this one too.
    bool Covers(const CmPrivacyMaskGridDefinition& other) const;
    bool HidesAnyOf(const SmPicturePart& part) const;
    // Returns the columns and then the rows.
    std::pair<std::uint64_t, std::uint64_t> GetSize() const { return {mColumns, mCells.size()}; }

private:
    void Resize(std::uint64_t rows, std::uint64_t columns);
    void CheckRange(std::uint64_t row, std::uint64_t column) const;

    std::uint32_t mMaskedCells = 0;
    std::uint32_t mFixedCells = 0;  // The cells whose method is not removable.
    std::map<std::uint8_t, std::shared_ptr<const Method>> mMethods;
    std::uint64_t mColumns = 0;
    std::vector<std::vector<std::uint8_t>> mCells;
};

// Returns whether two masks have the same cells and methods. Null equals only null.
bool IsSamePrivacyMaskGrid(const CmSharedMaskGrid& a, const CmSharedMaskGrid& b);
// Returns a mask that hides the whole picture.
const CmSharedMaskGrid& GetMaskOfWholePicture();
// Divides the picture into 64 x 64 parts, and returns a mask that hides those for which the function returns true.
CmSharedMaskGrid MakeMaskOfParts(const std::function<bool(const SmPicturePart&)>& isHidden);
// Returns a mask that hides what either of them hides. Unless one covers the other, their borders are moved outwards to
// those of the parts of MakeMaskOfParts. Null hides nothing.
CmSharedMaskGrid JoinMasks(const CmSharedMaskGrid& a, const CmSharedMaskGrid& b);

}  // namespace NmMediaProcessing
