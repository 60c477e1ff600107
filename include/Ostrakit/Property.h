// Properties: named, typed values that are attached to data objects.
//
// Get a property from a data object by name, and cast it with dynamic_cast to the interface that PropertyKeys.h lists
// for that name. The cast fails if the property has another type. A property owns its value, so the pointers and
// references that it returns are valid for as long as it exists. The caller of Clone owns the copy.
//
// Threads: a property does not change after it has been delivered, so any number of threads may read it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace NmToolkit {

class ImData;

class ImProperty {
public:
    virtual ~ImProperty() = default;
    virtual ImProperty* Clone() const = 0;
    // The raw bytes of the value in memory.
    virtual std::uint64_t GetSize() const = 0;
    virtual const std::uint8_t* GetData() const = 0;
};

class ImBooleanProperty : public virtual ImProperty {
public:
    virtual bool GetValue() const = 0;
};

class ImInt32Property : public virtual ImProperty {
public:
    virtual std::int32_t GetValue() const = 0;
};

class ImInt64Property : public virtual ImProperty {
public:
    virtual std::int64_t GetValue() const = 0;
};

class ImDoubleProperty : public virtual ImProperty {
public:
    virtual double GetValue() const = 0;
};

// The value is in milliseconds since 1970-01-01 00:00 UTC.
class ImUTCTimeProperty : public virtual ImProperty {
public:
    virtual std::int64_t GetValue() const = 0;
};

// The value is null if the property holds no data object.
class ImDataProperty : public virtual ImProperty {
public:
    virtual ImData* GetValue() const = 0;
};

class ImByteArrayProperty : public virtual ImProperty {
public:
    virtual std::vector<std::uint8_t>& GetValue() = 0;
    virtual const std::vector<std::uint8_t>& GetValue() const = 0;
};

class ImStringProperty : public virtual ImProperty {
public:
    virtual std::string GetValue() const = 0;
    virtual const std::string& GetValueReference() const = 0;
};

// How one cell of a privacy mask is hidden.
struct SmPrivacyMaskCellMethod {
    enum SmKind : std::uint8_t { Free = 0, Solid = 1, Blurry = 2 };

    std::uint8_t kind;       // One of SmKind.
    std::uint8_t removable;  // 1 if an operator with the necessary right may lift the mask.
    std::uint8_t param1;     // Solid: red. Blurry: the level, from 0 to 100.
    std::uint8_t param2;     // Solid: green.
    std::uint8_t param3;     // Solid: blue.
};

// A privacy mask: a square grid of cells that is laid over the picture.
class ImPrivacyMaskProperty : public virtual ImProperty {
public:
    // A caller may reuse what it prepared for a mask until the identifier changes. An identifier with all bits set
    // always counts as a change.
    virtual std::uint64_t GetMaskId() const = 0;
    // Returns the number of rows, which is also the number of columns: 1, 8, 16, 32 or 64. Returns 0 if the mask cannot
    // be represented as such a grid.
    virtual std::uint8_t GetGridSize() const = 0;
    virtual void GetCellMethod(std::uint8_t row, std::uint8_t column, SmPrivacyMaskCellMethod& method) const = 0;
    // Returns true if the mask hides nothing. If removableLifted is true, removable cells are ignored.
    virtual bool IsEmpty(bool removableLifted) const = 0;
};

}  // namespace NmToolkit
