/*
 * Opens a hardware session, finds out which adapter it runs on and, for H265, loads a decoder
 * plug-in. If opening, the version query or the plug-in fails, the status becomes the system error
 * code and the constructor throws. Failing to find the adapter is tolerated: the index stays -1,
 * which rules out decoding into textures.
 */
#include "MediaProcessing/MediaSDKCodec/MediaSDKSession.h"

#include <string>

#include "Primitives/Error/Error.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/DebugLine.h"

namespace NmMediaProcessing {
namespace {

using NmError::CmSystemError;
using NmPlatform::SmMediaSdkRuntime;
using NmThread::WriteDebugLine;

NmThread::CmCriticalSection& GetCreationLock() {
    // The lock is never destroyed, so it can still be used while static objects are being
    // destroyed at exit.
    static auto& lock = *new NmThread::CmCriticalSection("Media SDK sessions");
    return lock;
}

// Makes the status the code of the next system error. Most machines have no such card, so this is only a detail.
void NoteFailure(const std::string& what, mfxStatus status, const std::string& more = {}) {
    NmThread::WriteDebugDetail(what + " Status = " + std::to_string(status) + more);
    NmError::SetSystemErrorCode(static_cast<std::uint32_t>(status));
}

}  // namespace

CmMediaSDKSession::CmMediaSDKSession(NmHardwareInformation::SmDecodingCodec codec)
    : mRuntime(NmPlatform::GetMediaSdkRuntime()), mHandle(nullptr, mRuntime.Close) {
    const NmThread::CmScopedCriticalSectionLock lock(GetCreationLock());
    mfxInitParam parameters{};
    parameters.Implementation = MFX_IMPL_HARDWARE_ANY;
    parameters.Version.Major = 1;
    parameters.GPUCopy = MFX_GPUCOPY_ON;
    mfxSession handle = nullptr;
    // Errors are negative and warnings positive, so a warning still opens the session.
    if (const mfxStatus status = mRuntime.InitEx(parameters, &handle); status < MFX_ERR_NONE) {
        NoteFailure("Failed MFX initialization.", status,
                    ", decoderType = " + std::to_string(parameters.Implementation));
        NM_THROW(CmSystemError, "Error initializing MFX Video Session!");
    }
    // From here on the handle closes the session even if a later step throws, when this class's
    // own destructor does not run.
    mHandle.reset(handle);

    mfxVersion version;
    if (const mfxStatus status = Call(&SmMediaSdkRuntime::QueryVersion, &version); status != MFX_ERR_NONE) {
        NoteFailure("Failed to query version of MFX.", status);
        NM_THROW(CmSystemError, "Error querying version for MFX Video Session!");
    }
    FindAdapter();
    if (codec == NmHardwareInformation::SmDecodingCodec::H265) LoadH265Plugin();
}

CmMediaSDKSession::~CmMediaSDKSession() {
    // The decoder is closed before the plug-in that it may be using is unloaded. The session
    // itself closes last, when mHandle is destroyed after this body.
    Call(&SmMediaSdkRuntime::CloseDecoder);
    if (mPlugin != nullptr && Call(&SmMediaSdkRuntime::UnloadPlugin, mPlugin) != MFX_ERR_NONE)
        WriteDebugLine("CmMediaSDKVideoDecoder::~CmMediaSDKVideoDecoder: FAILED to Unload Plugin!!");
}

void CmMediaSDKSession::FindAdapter() {
    mfxIMPL actual;
    if (const mfxStatus status = Call(&SmMediaSdkRuntime::QueryImplementation, &actual); status != MFX_ERR_NONE)
        return WriteDebugLine("Failed to query implementation of MFX. Status = " + std::to_string(status));
    const mfxIMPL base = MFX_IMPL_BASETYPE(actual);
    if (base == MFX_IMPL_HARDWARE) mAdapterIndex = 0;
    // These constants are consecutive, so MFX_IMPL_HARDWARE2 to MFX_IMPL_HARDWARE4 give 1 to 3.
    // Any other base, such as software, leaves -1.
    if (base >= MFX_IMPL_HARDWARE2 && base <= MFX_IMPL_HARDWARE4) mAdapterIndex = 1 + base - MFX_IMPL_HARDWARE2;
}

void CmMediaSDKSession::LoadH265Plugin() {
    constexpr mfxU32 pluginVersion = 1;
    const mfxPluginUID* const plugin = &MFX_PLUGINID_HEVCD_HW;
    if (const mfxStatus status = Call(&SmMediaSdkRuntime::LoadPlugin, plugin, pluginVersion); status != MFX_ERR_NONE) {
        NoteFailure("Failed to load MFX plugin.", status);
        NM_THROW(CmSystemError, "CmMediaSDKVideoDecoder::CreateMFXVideoDecoder: FAILED to Load Plugin!!");
    }
    // Stays null for the other codecs, so the destructor has nothing to unload for them.
    mPlugin = plugin;
}

}  // namespace NmMediaProcessing
