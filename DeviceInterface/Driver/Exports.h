// The functions that a driver can export, with their ids. The ids, the names that are looked up and the operations of
// ImDeviceDriver all follow from this list; the types come from <Ostrakit/DeviceDriver.h>. Ids 2 and 86 are unused.
#pragma once

#include <cstdint>

#define NM_DRIVER_EXPORTS(X)               \
    X(0, BeginDefineEvent)                 \
    X(1, ChangePassword)                   \
    X(3, CloseConnection2)                 \
    X(4, ConfigDevice2)                    \
    X(5, DefineBootEvent)                  \
    X(6, DefineEvent)                      \
    X(7, EndDefineEvent)                   \
    X(8, GetImage2)                        \
    X(9, MoveCamera2)                      \
    X(10, OpenConnection)                  \
    X(11, OpenStreamConnection)            \
    X(12, PanTiltCamera2)                  \
    X(13, QueryChangePorts)                \
    X(14, QueryDeviceTypeStr)              \
    X(15, QueryIsAbsolute)                 \
    X(16, QueryNoInput)                    \
    X(17, MoveToPresetPosition)            \
    X(18, SetPollingRate)                  \
    X(19, QueryEvents)                     \
    X(20, QueryEvents2)                    \
    X(21, SetEvents)                       \
    X(22, QueryNoOutput)                   \
    X(23, GetVideoDataBlock)               \
    X(24, QueryDeviceControlledFramerates) \
    X(25, GetDeviceControlledFramerate)    \
    X(26, SetDeviceControlledFramerate)    \
    X(27, QueryDeviceControlsFramerate)    \
    X(28, PTZAreaZoom)                     \
    X(29, PTZCommand)                      \
    X(30, PTZCommandSupported)             \
    X(31, PTZGetAbsolute)                  \
    X(32, PTZSetAbsolute)                  \
    X(33, PTZGetAbsoluteDoubles)           \
    X(34, PTZSetAbsoluteDoublesSpeed)      \
    X(35, PTZSetAbsoluteDoubles)           \
    X(36, QueryAudioInputs)                \
    X(37, QueryAudioOutputs)               \
    X(38, QueryNumberOfAudioInputs)        \
    X(39, QueryNumberOfAudioOutputs)       \
    X(40, QueryNumberOfVideoInputs)        \
    X(41, StartAudio)                      \
    X(42, StopAudio)                       \
    X(43, QuerySendFtp)                    \
    X(44, SetFeatureSet)                   \
    X(45, SetMediaStreamPollingRate)       \
    X(46, SetMediaStreamQueueSizeAndMode)  \
    X(47, DoPoll)                          \
    X(48, IsDebugBuild)                    \
    X(49, QueryIsBrowsable)                \
    X(50, Play)                            \
    X(51, Pause)                           \
    X(52, ExecuteCustomCommand)            \
    X(53, GetTimeLine)                     \
    X(54, QueryIsIpix)                     \
    X(55, QueryIsCeilingMode)              \
    X(56, PreUnload)                       \
    X(57, RefreshConfiguration)            \
    X(58, DefineBootEventDyn)              \
    X(59, DefineEventDyn)                  \
    X(60, QueryEventsDyn)                  \
    X(61, SetEventsDyn)                    \
    X(62, QueryIsAbsoluteDyn)              \
    X(63, QueryIsPTZDeviceDyn)             \
    X(64, QueryPtzCenterClickDyn)          \
    X(65, QueryPtzMoveAdvancedDyn)         \
    X(66, QueryPtzPortsDyn)                \
    X(67, QueryPtzSupportedDyn)            \
    X(68, QueryPtzZoomRelDyn)              \
    X(69, QueryPTZPosDyn)                  \
    X(70, QueryChangePortsDyn)             \
    X(71, QueryDeviceIdDyn)                \
    X(72, QueryDeviceTypeStrDyn)           \
    X(73, QueryNumberOfCamDyn)             \
    X(74, QueryAudioInputsDyn)             \
    X(75, QueryAudioOutputsDyn)            \
    X(76, QueryNoInputDyn)                 \
    X(77, QueryNoOutputDyn)                \
    X(78, QuerySendFtpDyn)                 \
    X(79, OpenXmlEventParserDyn)           \
    X(80, ParseXmlEventDataDyn)            \
    X(81, CloseXmlEventParserDyn)          \
    X(82, GenerateCredentialsDyn)          \
    X(83, GetRuntimeVersionDyn)            \
    X(84, IsDebugBuildDyn)                 \
    X(85, QueryIsBrowsableDyn)             \
    X(87, AddDeviceInstance)               \
    X(88, RemoveDeviceInstance)            \
    X(89, GetStreamInfo)                   \
    X(90, OpenMediaStreamWithSettings)     \
    X(91, GenerateCredentials)             \
    X(92, QueryDeviceId)                   \
    X(93, QueryNumberOfCam)                \
    X(94, FunctionSupported)               \
    X(95, GetRuntimeVersion)               \
    X(96, DeleteBuffer)                    \
    X(97, PreventAutoDetect)               \
    X(98, GetInfo)                         \
    X(99, GetXml)                          \
    X(100, SetXmlParams)                   \
    X(101, OpenMediaStream)                \
    X(102, CloseMediaStream)               \
    X(103, GetMediaDataBlock)              \
    X(104, GetMediaDataBlock2)             \
    X(105, CancelMediaStream)              \
    X(106, PutMediaDataBlock)              \
    X(107, Retrieve)                       \
    X(108, RetrieveStatus)                 \
    X(109, SetXmlEvents)                   \
    X(110, OpenXmlEventParser)             \
    X(111, ParseXmlEventData)              \
    X(112, CloseXmlEventParser)            \
    X(113, TriggerOutput)                  \
    X(114, SetOutput)                      \
    X(115, QueryIsPTZDevice)               \
    X(116, QueryPtzCenterClick)            \
    X(117, QueryPtzMoveAdvanced)           \
    X(118, QueryPtzPorts)                  \
    X(119, QueryPtzSupported)              \
    X(120, QueryPtzZoomRel)                \
    X(121, SetPanTiltDriver)               \
    X(122, ZoomCamera2)                    \
    X(123, PTZCamera)                      \
    X(124, QueryPTZMoveXY)                 \
    X(125, PTZMoveXY)                      \
    X(126, QueryPTZMoveXYZ)                \
    X(127, PTZMoveXYZ)                     \
    X(128, QueryPTZPos)                    \
    X(129, GetPTZPos)                      \
    X(130, QueryPresetPositions)           \
    X(131, SetXmlCache)                    \
    X(132, Initialize)                     \
    X(133, Terminate)                      \
    X(134, PTZAreaZoomEx)                  \
    X(135, PTZCenterClick)                 \
    X(136, QueryDriverVersion)

namespace NmDeviceInterface {

enum class SmExport : std::uint32_t {
#define NM_EXPORT_ID(id, Name) Name = id,
    NM_DRIVER_EXPORTS(NM_EXPORT_ID)
#undef NM_EXPORT_ID
};

constexpr std::uint32_t ExportIdCount = static_cast<std::uint32_t>(SmExport::QueryDriverVersion) + 1;

}  // namespace NmDeviceInterface
