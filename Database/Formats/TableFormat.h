// The constants of the table texts, shared by their readers and writers. See doc/database-files.md.
#pragma once

#include <cstdint>
#include <string_view>

#include "Database/Configuration/DatabaseConfiguration.h"

namespace NmDatabase::XMLSerializers {

inline constexpr std::string_view Declaration = R"(<?xml version="1.0" encoding="UTF-8" standalone="no" ?>)";

namespace V12 {
inline constexpr std::string_view Version = "1.2";
inline constexpr std::string_view RootStartTag = R"(<bank version="1.2">)";
}  // namespace V12

// The compact format has short names because the catalogue stores one text for each table.
namespace V13 {
inline constexpr std::string_view RootStartTag = R"(<bank version="1.3">)";

inline constexpr std::string_view Table = "t";
inline constexpr std::string_view Name = "t1";
inline constexpr std::string_view Group = "t2";
inline constexpr std::string_view Description = "t3";
inline constexpr std::string_view Size = "t4";
inline constexpr std::string_view PreBufferMode = "t5";
inline constexpr std::string_view BufferedMilliseconds = "t6";
inline constexpr std::string_view ArchiveSource = "t7";
inline constexpr std::string_view SigningAlgorithm = "t8";
inline constexpr std::string_view EncryptionAlgorithm = "e1";
inline constexpr std::string_view SizeToEncrypt = "e2";
inline constexpr std::string_view PasswordSelection = "e3";
inline constexpr std::string_view EncryptedPassword = "e4";

inline constexpr std::string_view Column = "c";
inline constexpr std::string_view ColumnName = "c1";
inline constexpr std::string_view ColumnSize = "c8";

inline constexpr std::string_view MetaData = "m";
inline constexpr std::string_view Key = "k";
inline constexpr std::string_view Value = "v";
}  // namespace V13

// The fields of a column that are written only if its times are valid, in the order in which they are written.
struct SmColumnField {
    std::string_view element;    // formats 1.1 and 1.2
    std::string_view attribute;  // format 1.3
    std::uint64_t SmColumnInformation::*member;
};
inline constexpr SmColumnField ColumnFields[] = {
    {"begin_time", "c2", &SmColumnInformation::beginTime},
    {"end_time", "c3", &SmColumnInformation::endTime},
    {"meta_data_first_record", "c4", &SmColumnInformation::metaDataFirstRecord},
    {"meta_data_last_record", "c5", &SmColumnInformation::metaDataLastRecord},
    {"begin_time_last_record", "c6", &SmColumnInformation::beginTimeLastRecord},
    {"end_time_first_record", "c7", &SmColumnInformation::endTimeFirstRecord},
};

}  // namespace NmDatabase::XMLSerializers
