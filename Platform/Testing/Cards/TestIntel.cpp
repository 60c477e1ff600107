#include "Platform/Testing/Cards/TestIntel.h"

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "Platform/Graphics/GraphicsDevice.h"
#include "Platform/Video/MediaSdkRuntime.h"

namespace NmPlatform {
namespace {

using Runtime = SmMediaSdkRuntime;

constinit std::atomic<std::int64_t> sessionCount{0};
constinit std::atomic<mfxIMPL> implementationOfAdapter{MFX_IMPL_HARDWARE};

CmCallScript& GetScript() {
    static auto* const script = new CmCallScript;
    return *script;
}

// The software session that does the decoding knows only system memory.
mfxVideoParam ForSoftware(mfxVideoParam parameters) {
    parameters.IOPattern = MFX_IOPATTERN_OUT_SYSTEM_MEMORY;
    parameters.mfx.NumThread = 1;
    return parameters;
}

bool WantsVideoMemory(const mfxVideoParam& parameters) {
    return parameters.IOPattern == MFX_IOPATTERN_OUT_VIDEO_MEMORY;
}

struct SmSession {
    mfxStatus QueryIOSurf(const mfxVideoParam& parameters, mfxFrameAllocRequest& request) const {
        mfxVideoParam own = ForSoftware(parameters);
        const mfxStatus status = GetSoftwareMediaSdk().QueryIOSurf(software, &own, &request);
        request.NumFrameMin = request.NumFrameSuggested = 2;
        if (WantsVideoMemory(parameters)) request.Type = MFX_MEMTYPE_DXVA2_DECODER_TARGET | MFX_MEMTYPE_FROM_DECODE;
        return status;
    }

    mfxStatus InitDecoder(const mfxVideoParam& parameters) {
        if (WantsVideoMemory(parameters)) {
            if (allocator == nullptr || device == nullptr) return MFX_ERR_INVALID_VIDEO_PARAM;
            mfxFrameAllocRequest request{};
            if (const mfxStatus status = QueryIOSurf(parameters, request); status != MFX_ERR_NONE) return status;
            if (const mfxStatus status = allocator->Alloc(allocator->pthis, &request, &frames); status != MFX_ERR_NONE)
                return status;
        }
        mfxVideoParam own = ForSoftware(parameters);
        return GetSoftwareMediaSdk().InitDecoder(software, &own);
    }

    mfxStatus CloseDecoder() {
        Hold(nullptr);
        if (frames.mids != nullptr) allocator->Free(allocator->pthis, &frames);
        return GetSoftwareMediaSdk().CloseDecoder(software);
    }

    mfxStatus Decode(mfxBitstream* stream, mfxFrameSurface1& work, mfxFrameSurface1*& output, mfxSyncPoint& point) {
        const mfxStatus status = frames.mids != nullptr
                                     ? DecodeToTexture(stream, work, output, point)
                                     : GetSoftwareMediaSdk().DecodeFrameAsync(software, stream, &work, &output, &point);
        if (status == MFX_ERR_NONE) Hold(output = &work);
        return status;
    }

    mfxStatus DecodeToTexture(mfxBitstream* stream, mfxFrameSurface1& work, mfxFrameSurface1*& output,
                              mfxSyncPoint& point) {
        const std::uint32_t width = work.Info.Width, height = work.Info.Height;
        pixels.resize(std::size_t{width} * height * 3 / 2);
        mfxFrameSurface1 frame = work;
        frame.Data.Y = pixels.data();
        frame.Data.UV = frame.Data.Y + std::size_t{width} * height;
        frame.Data.PitchLow = work.Info.Width;
        const mfxStatus status = GetSoftwareMediaSdk().DecodeFrameAsync(software, stream, &frame, &output, &point);
        if (status != MFX_ERR_NONE) return status;

        output = nullptr;
        mfxHDLPair handle{};
        if (allocator->GetHDL(allocator->pthis, work.Data.MemId, &handle.first) != MFX_ERR_NONE)
            return MFX_ERR_INVALID_HANDLE;
        ImTexture& texture = *static_cast<ImTexture*>(handle.first);
        TexturePlanes planes;
        if (Failed(device->Map(texture, SmMapAccess::Overwrite, planes))) return MFX_ERR_DEVICE_FAILED;
        NmPixels::Copy({frame.Data.Y, width, width, height}, planes[0]);
        NmPixels::Copy({frame.Data.UV, width, width, height / 2}, {planes[1].data, planes[1].step, width, height / 2});
        device->Unmap(texture, SmMapOutcome::Written);
        work.Info = frame.Info;
        work.Data.TimeStamp = frame.Data.TimeStamp;
        work.Data.Corrupted = frame.Data.Corrupted;
        return MFX_ERR_NONE;
    }

    // The last picture stays locked, as a reference for the next one.
    void Hold(mfxFrameSurface1* frame) {
        if (frame != nullptr) ++frame->Data.Locked;
        if (mfxFrameSurface1* const previous = std::exchange(reference, frame)) --previous->Data.Locked;
    }

    mfxSession software = nullptr;
    mfxFrameAllocator* allocator = nullptr;
    ImGraphicsDevice* device = nullptr;
    mfxFrameAllocResponse frames{};  // Empty for system memory.
    mfxFrameSurface1* reference = nullptr;
    std::vector<mfxU8> pixels;
};

SmSession& GetSession(mfxSession handle) { return *reinterpret_cast<SmSession*>(handle); }

template <class Work>
mfxStatus Call(const char* name, Work&& work) {
    const auto failure = GetScript().Enter<mfxStatus>(name);
    return failure ? *failure : work();
}

template <class Function, class... Arguments>
mfxStatus Forward(const char* name, Function Runtime::*function, mfxSession handle, Arguments... arguments) {
    return Call(name, [&] { return (GetSoftwareMediaSdk().*function)(GetSession(handle).software, arguments...); });
}

mfxStatus InitEx(mfxInitParam parameters, mfxSession* handle) {
    return Call("InitEx", [&] {
        auto session = std::make_unique<SmSession>();
        const mfxStatus status = GetSoftwareMediaSdk().InitEx(parameters, &session->software);
        *handle = reinterpret_cast<mfxSession>(session.release());
        ++sessionCount;
        return status;
    });
}

mfxStatus Close(mfxSession handle) {
    const std::unique_ptr<SmSession> session(&GetSession(handle));
    --sessionCount;
    return GetScript().Enter<mfxStatus>("Close").value_or(GetSoftwareMediaSdk().Close(session->software));
}

template <class Value>
mfxStatus Store(const char* name, Value& target, Value value) {
    return Call(name, [&] {
        target = value;
        return MFX_ERR_NONE;
    });
}

const Runtime Table{
    .InitEx = InitEx,
    .Close = Close,
    .QueryVersion = [](auto... all) { return Forward("QueryVersion", &Runtime::QueryVersion, all...); },
    .QueryImplementation =
        [](mfxSession, mfxIMPL* result) {
            return Store("QueryImplementation", *result, implementationOfAdapter.load());
        },
    .LoadPlugin = [](auto... all) { return Forward("LoadPlugin", &Runtime::LoadPlugin, all...); },
    .UnloadPlugin = [](auto... all) { return Forward("UnloadPlugin", &Runtime::UnloadPlugin, all...); },
    .SyncOperation = [](auto... all) { return Forward("SyncOperation", &Runtime::SyncOperation, all...); },
    .DecodeHeader = [](auto... all) { return Forward("DecodeHeader", &Runtime::DecodeHeader, all...); },
    .Query =
        [](mfxSession handle, mfxVideoParam* in, mfxVideoParam* out) {
            *out = *in;
            mfxVideoParam own = ForSoftware(*in);
            return Forward("Query", &Runtime::Query, handle, &own, &own);
        },
    .QueryIOSurf =
        [](mfxSession handle, mfxVideoParam* parameters, mfxFrameAllocRequest* request) {
            return Call("QueryIOSurf", [&] { return GetSession(handle).QueryIOSurf(*parameters, *request); });
        },
    .InitDecoder =
        [](mfxSession handle, mfxVideoParam* parameters) {
            return Call("InitDecoder", [&] { return GetSession(handle).InitDecoder(*parameters); });
        },
    .ResetDecoder = [](auto... all) { return Forward("ResetDecoder", &Runtime::ResetDecoder, all...); },
    .CloseDecoder =
        [](mfxSession handle) {
            return GetScript().Enter<mfxStatus>("CloseDecoder").value_or(GetSession(handle).CloseDecoder());
        },
    .DecodeFrameAsync =
        [](mfxSession handle, mfxBitstream* stream, mfxFrameSurface1* work, mfxFrameSurface1** output,
           mfxSyncPoint* point) {
            return Call("DecodeFrameAsync", [&] { return GetSession(handle).Decode(stream, *work, *output, *point); });
        },
    .GetLostUnits = [](mfxSession handle) { return GetSoftwareMediaSdk().GetLostUnits(GetSession(handle).software); },
    .SetFrameAllocator =
        [](mfxSession handle, mfxFrameAllocator* allocator) {
            return Store("SetFrameAllocator", GetSession(handle).allocator, allocator);
        },
    .SetDevice = [](mfxSession handle,
                    ImGraphicsDevice* device) { return Store("SetDevice", GetSession(handle).device, device); },
};

}  // namespace

CmTestIntel& CmTestIntel::Install(std::int32_t adapter) {
    static CmTestIntel instance;
    implementationOfAdapter = adapter == 0 ? mfxIMPL{MFX_IMPL_HARDWARE} : MFX_IMPL_HARDWARE2 + adapter - 1;
    ReplaceHardwareMediaSdk(&Table);
    return instance;
}

CmCallScript& CmTestIntel::Calls() { return GetScript(); }

std::int64_t CmTestIntel::GetSessionCount() const { return sessionCount; }

}  // namespace NmPlatform
