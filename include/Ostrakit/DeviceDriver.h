// Everything that the author of a camera driver needs. Compiles as C11 and as C++; a driver links nothing of ours.
// doc/device-drivers.md leads from here to a running driver.
//
// A driver is a shared library that defines some of the functions declared below. Every driver needs GetInfo, GetXml,
// SetXmlParams, OpenMediaStream, CloseMediaStream, DeleteBuffer and, unless hosts configure a blank feature set,
// SetFeatureSet. It also chooses one of two ways of waiting for data:
//
// - A waiting driver has GetMediaDataBlock2 and CancelMediaStream, and blocks the caller itself.
// - A driver with an event has GetMediaDataBlock, and sets an event while a block is ready.
//
// A driver that offers both is used as a waiting driver.
//
// Linking. The functions have C linkage, the system's ordinary calling convention and default visibility. Names such as
// Initialize may exist in the host too, so link with -Wl,-Bsymbolic-functions. A bool is one byte.
//
// Memory. Strings are UTF-8, end with a NUL, and are valid during the call only. A block belongs to the driver, which
// keeps it unchanged until DeleteBuffer gives it back.
//
// Threads. Calls come on any thread, and at the same time for different streams. One loaded file serves all its
// cameras. Initialize and Terminate come once for each toolkit, nested and from several threads, so count them under a
// lock. When the last Terminate returns, every thread of the driver must have ended; otherwise link with
// -Wl,-z,nodelete.
//
// Static data may survive an unload, so do not rely on finding it fresh. Toolkits may be deleted while the process
// exits, so keep nothing that the calls need in a static object with a destructor.
//
// Streams. The address, media type, device index and stream index are a stream's only identity. Refuse to open a stream
// twice; hosts share one through the media fork.
//
// Failures. A C++ exception that leaves a driver is reported on the standard error stream and counts as a result of 0.
// A crash ends the host's process, and a call that hangs holds its caller.
#pragma once

#include <stdint.h>
#include <stdlib.h>
#include <string.h>

#ifdef __cplusplus
extern "C" {
#else
#include <stdbool.h>
#include <uchar.h>
#endif

// A BSTR points at UTF-16 units. Their length in bytes is stored as a uint32_t before them, and a zero unit follows
// them. Null is a valid, empty BSTR. Both sides allocate and free with the two functions below. A driver that replaces
// a BSTR frees the old one; the library frees whatever the variable holds after the call.
typedef char16_t* BSTR;

// Copies a NUL-terminated string. Returns null if the string is null or there is no memory.
static inline BSTR SysAllocString(const char16_t* string) {
    if (!string) return NULL;
    size_t units = 0;
    while (string[units] != 0) ++units;
    if (units > UINT32_MAX / sizeof *string) return NULL;
    uint32_t* const block = (uint32_t*)malloc(sizeof *block + (units + 1) * sizeof *string);
    if (!block) return NULL;
    *block = (uint32_t)(units * sizeof *string);
    return (BSTR)memcpy(block + 1, string, (units + 1) * sizeof *string);
}

static inline void SysFreeString(BSTR string) {
    if (string) free((char*)string - sizeof(uint32_t));
}

enum { OSTRAKIT_MEDIA_VIDEO = 0, OSTRAKIT_MEDIA_AUDIO = 1 };
enum { OSTRAKIT_INFO_SIZE = 1024 };
// The results of GetInfo that count as success.
enum { OSTRAKIT_INFO_OK = 0, OSTRAKIT_INFO_ALSO_OK = 77 };
enum { OSTRAKIT_WAIT_FOREVER = 0 };

// A handle of an event. It shares the event's state, so it stays valid after its stream has been closed.
typedef struct OstrakitEvent OstrakitEvent;
typedef struct OstrakitEventFunctions {
    OstrakitEvent* (*open)(const char* name);
    void (*set)(OstrakitEvent* event);
    void (*reset)(OstrakitEvent* event);
    void (*close)(OstrakitEvent* event);
} OstrakitEventFunctions;

#pragma GCC visibility push(default)

// The life of the driver. All of these are optional, except as said above.

// Called for each toolkit after it has loaded the file. Return false to refuse; no Terminate follows then.
bool Initialize(void);
// Called once for each successful Initialize, before that toolkit unloads the file.
void Terminate(void);
// Receives the toolkit's setting feature_set, right after Initialize.
void SetFeatureSet(const char* features);
// Turns a user name and password into the password that all later calls receive, and returns non-zero. After a result
// of 0, the later calls receive an empty name and an empty password. *credentials starts as null.
int32_t GenerateCredentials(const char* userName, const char* password, BSTR* credentials);

// Devices. An address has the form "host:FTP port:HTTP port".

// Writes two strings that describe the device into buffers of OSTRAKIT_INFO_SIZE bytes. Unlike the other functions, it
// returns OSTRAKIT_INFO_OK, which is 0, on success.
int32_t GetInfo(const char* address, const char* password, char* first, char* second);
// Stores the response to a request, which may be empty, in *xml and returns non-zero. *xml starts as null.
int32_t GetXml(const char* address, const char* userName, const char* password, const char* request, BSTR* xml);
// Applies settings and returns non-zero on success. The caller receives the final content of *xml in either case.
int32_t SetXmlParams(const char* address, const char* userName, const char* password, BSTR* xml);
// The same for the device's event settings.
int32_t SetXmlEvents(const char* address, const char* userName, const char* password, BSTR* xml);
// Moves a camera. The cameras of a device count from 1 here; the meaning of the movement is up to the driver.
void MoveCamera2(const char* address, int32_t camera, int32_t movement);

// Returns the handle of a parser for a device's event data.
uint16_t OpenXmlEventParser(const char* settings);
// Parses event data. The caller receives the result and the final content of *xml.
int32_t ParseXmlEventData(uint16_t parser, const void* data, int32_t size, BSTR* xml);
// Releases a parser.
void CloseXmlEventParser(uint16_t parser);

// Streams. A stream index of -1 means that the host has not chosen one.
//
// A block holds exactly one stream packet (see doc/packets.md). The toolkit makes one data object of each block, so of
// a multi packet or a block of several pictures only one item would arrive.

// Returns non-zero if the stream is open. For a waiting driver eventName is null. A driver with an event opens that
// event here and keeps the handle until the stream is closed; the library opens it only after this call.
int32_t OpenMediaStream(const char* address, const char* password, int32_t mediaType, int32_t deviceIndex,
                        int32_t streamIndex, const char* eventName);
// Ends a stream. No fetch or cancel of the same stream is running.
void CloseMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex);
// For drivers with an event: stores the next block in *block and returns its size, without waiting. Keep the event set
// while a block is ready, and reset it, under the lock of your queue, when you hand out the last one. A result of 0 or
// less means that there is no block, and ends the stream.
int32_t GetMediaDataBlock(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                          uint8_t** block);
// For waiting drivers: the same, but waits for up to the given milliseconds, or OSTRAKIT_WAIT_FOREVER. On a timeout,
// set *timedOut, unless timedOut is null, and hand out no block. No block without that flag ends the stream.
int32_t GetMediaDataBlock2(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                           uint8_t** block, int32_t milliseconds, bool* timedOut);
// For waiting drivers: makes GetMediaDataBlock2 return 0. It comes from another thread and must return at once. If no
// fetch is waiting, it must end the next one, or a Break just before a fetch would be lost. A new open forgets it.
bool CancelMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex);
// Takes a block back.
void DeleteBuffer(uint8_t* block);

// The library resolves the remaining functions, but never calls them, so their names are free for a driver's own use. A
// driver that exports some of them for others defines OSTRAKIT_DRIVER_ALL_EXPORTS before it includes this header.
#if defined(OSTRAKIT_DRIVER_ALL_EXPORTS) || defined(OSTRAKIT_DRIVER_TYPES_ONLY)
int32_t BeginDefineEvent(void*, void*, void*, int32_t);
int32_t ChangePassword(void*, void*, void*, void*);
void CloseConnection2(void*, int32_t);
void ConfigDevice2(void*, void*, void*, int32_t, void*, void*);
int32_t DefineBootEvent(void*);
int32_t DefineEvent(void*, void*, void*, void*, int32_t);
int32_t EndDefineEvent(void*, void*, void*);
int32_t GetImage2(void*, int32_t, void*);
int32_t OpenConnection(void*, void*, int32_t, int32_t);
int32_t OpenStreamConnection(void*, void*, int32_t, int32_t);
void PanTiltCamera2(void*, int32_t, int32_t, int32_t, int32_t);
int32_t QueryChangePorts(void);
void QueryDeviceTypeStr(void*);
int32_t QueryIsAbsolute(int32_t);
int32_t QueryNoInput(void);
int32_t MoveToPresetPosition(void*, int32_t, void*);
void SetPollingRate(void*, int32_t, int32_t);
int32_t QueryEvents(void*, void*);
int32_t QueryEvents2(void*, void*, void*, void*);
int32_t SetEvents(void*);
int32_t QueryNoOutput(void);
int32_t GetVideoDataBlock(void*, int32_t, void*);
int32_t QueryDeviceControlledFramerates(void*, void*, int32_t, void*, void*, void*);
int32_t GetDeviceControlledFramerate(void*, void*, int32_t, void*, void*);
int32_t SetDeviceControlledFramerate(void*, void*, int32_t, double);
int32_t QueryDeviceControlsFramerate(void*, void*, int32_t, void*);
void PTZAreaZoom(void*, void*, void*, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t);
void PTZCommand(void*, void*, void*, int32_t, int32_t, int32_t, int32_t);
int32_t PTZCommandSupported(void*, void*, void*, int32_t, int32_t, int32_t);
int32_t PTZGetAbsolute(void*, void*, void*, int32_t, int32_t, void*, void*, void*, void*);
void PTZSetAbsolute(void*, void*, void*, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t);
int32_t PTZGetAbsoluteDoubles(void*, void*, void*, int32_t, int32_t, void*, void*, void*, void*);
void PTZSetAbsoluteDoublesSpeed(void*, void*, void*, int32_t, int32_t, double, double, double, double, double);
void PTZSetAbsoluteDoubles(void*, void*, void*, int32_t, int32_t, double, double, double, double);
int32_t QueryAudioInputs(void);
int32_t QueryAudioOutputs(void);
int32_t QueryNumberOfAudioInputs(void*, void*);
int32_t QueryNumberOfAudioOutputs(void*, void*);
int32_t QueryNumberOfVideoInputs(void*, void*);
int32_t StartAudio(void*, void*, void*, int32_t);
int32_t StopAudio(void*, int32_t);
int32_t QuerySendFtp(void);
int32_t SetMediaStreamPollingRate(void*, int32_t, int32_t, int32_t, double);
int32_t SetMediaStreamQueueSizeAndMode(void*, int32_t, int32_t, int32_t, int32_t, int32_t);
bool DoPoll(void*, void*, void*);
int32_t IsDebugBuild(void);
int32_t QueryIsBrowsable(void);
int32_t Play(void*, int32_t, int32_t, int32_t, void*, double);
int32_t Pause(void*, int32_t, int32_t, int32_t);
int32_t ExecuteCustomCommand(void*, void*, int32_t, int32_t, int32_t, void*);
int32_t GetTimeLine(void*, int32_t, int32_t, int32_t, void*, void*, void*);
int32_t QueryIsIpix(void*, void*);
int32_t QueryIsCeilingMode(void*, void*);
void PreUnload(void);
void RefreshConfiguration(void*, void*, void*, int32_t);
int32_t DefineBootEventDyn(void*, void*, void*);
int32_t DefineEventDyn(void*, void*, void*, void*, void*, void*, int32_t);
int32_t QueryEventsDyn(void*, void*, void*, void*);
int32_t SetEventsDyn(void*, void*, void*);
int32_t QueryIsAbsoluteDyn(void*, void*, int32_t);
int32_t QueryIsPTZDeviceDyn(void*, void*);
int32_t QueryPtzCenterClickDyn(void*, void*);
int32_t QueryPtzMoveAdvancedDyn(void*, void*);
int32_t QueryPtzPortsDyn(void*, void*);
int32_t QueryPtzSupportedDyn(void*, void*, void*);
int32_t QueryPtzZoomRelDyn(void*, void*);
int32_t QueryPTZPosDyn(void*, void*);
int32_t QueryChangePortsDyn(void*, void*);
int32_t QueryDeviceIdDyn(void*, void*);
void QueryDeviceTypeStrDyn(void*, void*, void*);
int32_t QueryNumberOfCamDyn(void*, void*);
int32_t QueryAudioInputsDyn(void*, void*);
int32_t QueryAudioOutputsDyn(void*, void*);
int32_t QueryNoInputDyn(void*, void*);
int32_t QueryNoOutputDyn(void*, void*);
int32_t QuerySendFtpDyn(void*, void*);
uint16_t OpenXmlEventParserDyn(void*, void*, void*, void*);
int32_t ParseXmlEventDataDyn(void*, void*, void*, uint16_t, void*, int32_t, void*);
void CloseXmlEventParserDyn(void*, void*, void*, uint16_t);
int32_t GenerateCredentialsDyn(void*, void*, void*, void*);
int32_t GetRuntimeVersionDyn(void*, void*);
int32_t IsDebugBuildDyn(void*, void*);
int32_t QueryIsBrowsableDyn(void*, void*);
int32_t AddDeviceInstance(void*, void*, void*);
void RemoveDeviceInstance(void*);
int32_t GetStreamInfo(void*, void*, int32_t, void*);
int32_t OpenMediaStreamWithSettings(void*, void*, int32_t, int32_t, int32_t, void*, void*);
int32_t QueryDeviceId(void);
int32_t QueryNumberOfCam(void);
int32_t FunctionSupported(void*, void*, void*);
int32_t GetRuntimeVersion(void);
int32_t PreventAutoDetect(void);
int32_t PutMediaDataBlock(void*, int32_t, int32_t, int32_t, void*, int32_t, void*);
int32_t Retrieve(void*, int32_t, int32_t, int32_t, void*, void*);
int32_t RetrieveStatus(void*, int32_t, int32_t, int32_t);
void TriggerOutput(void*, void*, int32_t, int32_t);
int32_t SetOutput(void*, void*, int32_t, int32_t);
int32_t QueryIsPTZDevice(void);
int32_t QueryPtzCenterClick(void);
int32_t QueryPtzMoveAdvanced(void);
int32_t QueryPtzPorts(void);
int32_t QueryPtzSupported(void*);
int32_t QueryPtzZoomRel(void);
void SetPanTiltDriver(void*, void*, void*, void*, void*, void*);
void ZoomCamera2(void*, int32_t, int32_t, int32_t);
void PTZCamera(void*, int32_t, int32_t, int32_t, int32_t, int32_t);
int32_t QueryPTZMoveXY(void*, void*, void*, int32_t, int32_t);
void PTZMoveXY(void*, void*, void*, int32_t, int32_t, int32_t, int32_t);
int32_t QueryPTZMoveXYZ(void*, void*, void*, int32_t, int32_t);
void PTZMoveXYZ(void*, void*, void*, int32_t, int32_t, int32_t, int32_t, int32_t);
int32_t QueryPTZPos(void);
int32_t GetPTZPos(void*, int32_t, int32_t, void*, void*, void*);
int32_t QueryPresetPositions(void*, int32_t, int32_t, void*);
int32_t SetXmlCache(void*, void*, void*, void*);
void PTZAreaZoomEx(void*, void*, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t,
                   int32_t);
void PTZCenterClick(void*, void*, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, int32_t, double);
int32_t QueryDriverVersion(void*);
#endif

#pragma GCC visibility pop

// Events. The library passes its functions to the driver before Initialize, through the one function that this header
// defines in every driver. The library itself needs only the types above.
#ifndef OSTRAKIT_DRIVER_TYPES_ONLY

extern const OstrakitEventFunctions* ostrakitEventFunctions __attribute__((weak, visibility("hidden")));
const OstrakitEventFunctions* ostrakitEventFunctions = NULL;

__attribute__((weak, visibility("default"))) void OstrakitSetEventFunctions(const OstrakitEventFunctions* functions);
void OstrakitSetEventFunctions(const OstrakitEventFunctions* functions) {
    __atomic_store_n(&ostrakitEventFunctions, functions, __ATOMIC_RELEASE);
}

static inline const OstrakitEventFunctions* OstrakitGetEventFunctions(void) {
    return __atomic_load_n(&ostrakitEventFunctions, __ATOMIC_ACQUIRE);
}

// These four may be called from any thread, accept a null handle and let no exception out. Opening creates the event,
// not set and with manual reset, if none of that name exists; it returns null on failure.
static inline OstrakitEvent* OstrakitOpenEvent(const char* name) { return OstrakitGetEventFunctions()->open(name); }
static inline void OstrakitSetEvent(OstrakitEvent* event) { OstrakitGetEventFunctions()->set(event); }
static inline void OstrakitResetEvent(OstrakitEvent* event) { OstrakitGetEventFunctions()->reset(event); }
static inline void OstrakitCloseEvent(OstrakitEvent* event) { OstrakitGetEventFunctions()->close(event); }

#endif

#ifdef __cplusplus
}
#endif
