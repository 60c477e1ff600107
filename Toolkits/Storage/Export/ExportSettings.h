// The settings of a storage export (doc/toolkits/storage-export.md), and the descriptions that are built from them.
//
// Thread-safe. Failures: ImInvalidArgumentError, and NmError::CmError for a bad certificate or for DES in FIPS mode.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "Database/Signing/Certificate.h"
#include "Primitives/TimeStamp/TimeSlice.h"

namespace NmToolkit {

struct SmEncryptionSettings {
    std::string algorithm;  // "AES" or "DES".
    std::uint16_t strength = 0;
    std::string password;
};

enum class SmSignatureMode { None, Include, Generate };

struct SmSigningSettings {
    SmSignatureMode recorded = SmSignatureMode::None;  // Never Generate.
    SmSignatureMode exported = SmSignatureMode::None;
    NmDatabase::CmCertificate certificate;
};

struct SmStorageExportSettings {
    NmTimeStamp::CmTimeSlice span;
    std::string source;  // The description of the inner source.
    bool removableMasksLifted = false;
    std::string bankPath, bankPassword;
    std::string tableName, tableDescription;
    std::map<std::string, std::string> metaData;
    bool reexportEnabled = true;
    std::optional<SmEncryptionSettings> encryption;
    SmSigningSettings signing;
};

SmStorageExportSettings ReadStorageExportSettings(const std::string& description);

// Returns the description of a chain around a source that turns masked video into masked JPEG pictures and
// passes everything else. Throws ImConfigurationError.
std::string BuildConditionalDecoderConfigXml(const std::string& source, const SmStorageExportSettings& settings);
// Returns the description of a source that plays the exported table, without an XML declaration, so that a host can
// nest it in another description. It contains the encryption password.
std::string BuildStorageSourceConfigXml(const SmStorageExportSettings& settings);

}  // namespace NmToolkit
