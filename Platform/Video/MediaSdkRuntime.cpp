/*
 * Keeps the process-wide choice of the table through which Media SDK calls go. It starts with the
 * dispatcher's, and an atomic pointer lets one thread replace it while others read it.
 */
#include "Platform/Video/MediaSdkRuntime.h"

#include <atomic>

namespace NmPlatform {
namespace {

// SetFrameAllocator and SetDevice stay null here, so callers must check them first.
constexpr SmMediaSdkRuntime Dispatcher{
    .InitEx = MFXInitEx,
    .Close = MFXClose,
    .QueryVersion = MFXQueryVersion,
    .QueryImplementation = MFXQueryIMPL,
    .LoadPlugin = MFXVideoUSER_Load,
    .UnloadPlugin = MFXVideoUSER_UnLoad,
    .SyncOperation = MFXVideoCORE_SyncOperation,
    .DecodeHeader = MFXVideoDECODE_DecodeHeader,
    .Query = MFXVideoDECODE_Query,
    .QueryIOSurf = MFXVideoDECODE_QueryIOSurf,
    .InitDecoder = MFXVideoDECODE_Init,
    .ResetDecoder = MFXVideoDECODE_Reset,
    .CloseDecoder = MFXVideoDECODE_Close,
    .DecodeFrameAsync = MFXVideoDECODE_DecodeFrameAsync,
    .GetLostUnits = [](mfxSession) { return std::span<const SmLostUnit>(); },
};

constinit std::atomic<const SmMediaSdkRuntime*> currentRuntime{&Dispatcher};

}  // namespace

const SmMediaSdkRuntime& GetMediaSdkRuntime() { return *currentRuntime.load(); }

// Affects only later calls of GetMediaSdkRuntime. References obtained earlier still lead to the
// former table.
void ReplaceHardwareMediaSdk(const SmMediaSdkRuntime* runtime) {
    currentRuntime = runtime != nullptr ? runtime : &Dispatcher;
}

}  // namespace NmPlatform
