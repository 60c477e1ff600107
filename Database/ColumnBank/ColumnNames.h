// The six names that a column can have. The name is also the column's folder, and it decides the column's kind.
#pragma once

#include <cstdint>
#include <string_view>

namespace NmDatabase {

// The numbers are sent to clients.
enum class SmColumnKind : std::uint32_t {
    Ordinary = 0,
    Master = 1,          // Defines the table's time line.
    State = 2,           // Its last record may stay open.
    CommitSequence = 3,  // Holds the periods that were recorded.
    Signature = 4,
};

inline constexpr char MediaColumnName[] = "7ea9b53b-749e-420b-891b-43b238f6144e";
inline constexpr char CommitSequenceColumnName[] = "8b742df9-5ba1-49df-ace1-66e54f5dc295";
inline constexpr char MotionColumnName[] = "908d3e34-3510-4372-9e3f-20c53b92490a";
inline constexpr char SignatureColumnName[] = "f3f39289-0372-410d-8936-802b1e627567";
inline constexpr char ExportedSignatureColumnName[] = "2df16e48-06be-11e1-a0ff-e1314924019b";
inline constexpr char MotionLevelGridColumnName[] = "a127be95-b3ed-4f0b-999b-07efe8d16f9f";

struct SmStandardColumn {
    std::string_view name;
    SmColumnKind kind;
};

inline constexpr SmStandardColumn StandardColumns[] = {
    {MediaColumnName, SmColumnKind::Master},
    {CommitSequenceColumnName, SmColumnKind::CommitSequence},
    {MotionColumnName, SmColumnKind::State},
    {SignatureColumnName, SmColumnKind::Signature},
    {ExportedSignatureColumnName, SmColumnKind::Ordinary},
    {MotionLevelGridColumnName, SmColumnKind::Ordinary},
};

// Both ignore case and return an element of StandardColumns. For any other name, FindStandardColumn returns null and
// GetStandardColumn throws CmDatabaseError.
const SmStandardColumn* FindStandardColumn(std::string_view name);
const SmStandardColumn& GetStandardColumn(std::string_view name);

}  // namespace NmDatabase
