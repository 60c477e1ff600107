#include "Toolkits/DeviceDriver/DeviceDriverConfiguration.h"

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Configuration/ReadSetting.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

using NmDeviceInterface::SmMediaType;
using NmXerces::CmXmlDocumentWrapper;
using CmInvalidConfiguration = CmConfigurationError<ImConfigurationError::Invalid>;
using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

// Unlike ReadSetting, this keeps the default for an element without text. Returns whether the element exists.
template <class Value>
bool ReadOptional(CmXmlDocumentWrapper& document, const std::string& name, Value& value,
                  std::string* updateKey = nullptr) {
    const auto node = document.SelectSingleNode(GetSettingPath(name));
    if (!node) return false;
    try {
        if (Value read{}; node->GetValue(read)) value = read;
    } catch (const NmXerces::CmXmlError&) {
        throw CmInvalidConfiguration("The value of <" + name + "> is not a number in its range.");
    }
    if (updateKey != nullptr) node->GetAttributeValue("update_key", *updateKey);
    return true;
}

std::string ReadRequired(CmXmlDocumentWrapper& document, const std::string& name) {
    const auto node = document.SelectSingleNode(GetSettingPath(name));
    std::string value;
    if (!node || !node->GetValue(value)) throw CmMissingValue(GetSettingPath(name));
    return value;
}

SmMediaType ReadMediaType(CmXmlDocumentWrapper& document) {
    const std::string name = ReadRequired(document, "media_type");
    if (NmCommon::CompareStringsNoCase(name, "VIDEO") == 0) return SmMediaType::Video;
    if (NmCommon::CompareStringsNoCase(name, "AUDIO") == 0) return SmMediaType::Audio;
    throw CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>(GetSettingPath("media_type"), name);
}

}  // namespace

SmDeviceDriverConfiguration SmDeviceDriverConfiguration::Read(const std::string& description) {
    try {
        const auto document = LoadDescription(description);
        SmDeviceDriverConfiguration read;
        read.driverFile = ReadRequired(*document, "driver_file_name");
        read.deviceAddress = ReadRequired(*document, "device_address");
        ReadOptional(*document, "device_http_port", read.httpPort);
        ReadOptional(*document, "device_ftp_port", read.ftpPort);
        ReadOptional(*document, "device_user_name", read.userName);
        if (!ReadOptional(*document, "device_password", read.password))
            throw CmMissingValue(GetSettingPath("device_password"));
        read.stream.mediaType = ReadMediaType(*document);
        ReadOptional(*document, "device_index", read.stream.deviceIndex);
        ReadOptional(*document, "stream_index", read.stream.streamIndex, &read.streamIndexUpdateKey);
        ReadOptional(*document, "feature_set", read.featureSet);
        ReadOptional(*document, "invalidate_configuration", read.invalidationValue, &read.invalidationUpdateKey);
        ReportUnreadSettings(*document);
        return read;
    } catch (const NmError::CmError&) {
        throw CmInvalidConfiguration();
    }
}

}  // namespace NmToolkit
