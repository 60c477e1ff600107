// Properties: the named, typed values that travel with data objects.
//
// Ask a data object for a property by name and cast the answer to the typed interface that the name stands for
// (PropertyKeys.h); a failed cast means another type. A property owns its value: pointers and references handed out
// stay valid as long as the property does. A clone belongs to whoever asked for it.
//
// Threads: a property is filled before it is handed on and only read afterwards, by any number of threads.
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
    // The raw value in memory.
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

// Milliseconds since 1970-01-01 00:00 UTC.
class ImUTCTimeProperty : public virtual ImProperty {
public:
    virtual std::int64_t GetValue() const = 0;
};

// The value is null when it holds no data object.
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
    std::uint8_t kind;       // 0 not at all, 1 solid colour, 2 blurring
    std::uint8_t removable;  // 1: an operator with the right to do so may lift it
    std::uint8_t param1;     // solid: red; blurring: level from 0 to 100
    std::uint8_t param2;     // solid: green
    std::uint8_t param3;     // solid: blue
};

// A square grid of cells over the picture.
class ImPrivacyMaskProperty : public virtual ImProperty {
public:
    // Whoever prepared a mask may keep it until another identifier comes; all bits set always means another.
    virtual std::uint64_t GetMaskId() const = 0;
    // 1, 8, 16, 32 or 64 rows and as many columns; 0 for a mask that cannot be shown so.
    virtual std::uint8_t GetGridSize() const = 0;
    virtual void GetCellMethod(std::uint8_t row, std::uint8_t column, SmPrivacyMaskCellMethod& method) const = 0;
    // With removableLifted: whether nothing is left once the removable masks are lifted.
    virtual bool IsEmpty(bool removableLifted) const = 0;
};

}  // namespace NmToolkit
