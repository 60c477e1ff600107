// The decoding calls of the Media SDK as a table of function pointers. They go to the system's dispatcher, which
// refuses them on a machine without Intel graphics.
//
// Thread-safe; each session belongs to one thread at a time. Calls return an mfxStatus and do not throw.
#pragma once

#include <mfxplugin.h>
#include <mfxvideo.h>

// Needs the headers above.
#include <mfxjpeg.h>

#include <span>

#include "Platform/Video/VideoEngine.h"

namespace NmPlatform {

class ImGraphicsDevice;

struct SmMediaSdkRuntime {
    decltype(&MFXInitEx) InitEx;
    decltype(&MFXClose) Close;
    decltype(&MFXQueryVersion) QueryVersion;
    decltype(&MFXQueryIMPL) QueryImplementation;
    decltype(&MFXVideoUSER_Load) LoadPlugin;
    decltype(&MFXVideoUSER_UnLoad) UnloadPlugin;
    decltype(&MFXVideoCORE_SyncOperation) SyncOperation;
    decltype(&MFXVideoDECODE_DecodeHeader) DecodeHeader;
    decltype(&MFXVideoDECODE_Query) Query;
    decltype(&MFXVideoDECODE_QueryIOSurf) QueryIOSurf;
    decltype(&MFXVideoDECODE_Init) InitDecoder;
    decltype(&MFXVideoDECODE_Reset) ResetDecoder;
    decltype(&MFXVideoDECODE_Close) CloseDecoder;
    // A frame's TimeStamp is the one that the bit stream had when its picture was taken.
    decltype(&MFXVideoDECODE_DecodeFrameAsync) DecodeFrameAsync;
    // Our addition: the TimeStamp values that the last DecodeFrameAsync found to give no picture. The dispatcher cannot
    // tell, and returns none.
    std::span<const SmLostUnit> (*GetLostUnits)(mfxSession session);
    // Only a runtime that can decode into the textures of Platform/Graphics has these two. The dispatcher cannot.
    decltype(&MFXVideoCORE_SetFrameAllocator) SetFrameAllocator = nullptr;
    mfxStatus (*SetDevice)(mfxSession session, ImGraphicsDevice* device) = nullptr;
};

const SmMediaSdkRuntime& GetMediaSdkRuntime();
// For tests: puts a table in the place of the dispatcher. It must outlive all sessions; null restores the dispatcher.
void ReplaceHardwareMediaSdk(const SmMediaSdkRuntime* runtime);

}  // namespace NmPlatform
