#include "Platform/Testing/Cards/TestIntel.h"

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "Platform/Graphics/GraphicsDevice.h"
#include "Platform/Testing/Cards/SoftwareMediaSdk.h"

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

// Wraps a software session, which does the decoding.
class CmSession {
public:
    mfxSession software = nullptr;

    mfxStatus SetFrameAllocator(mfxFrameAllocator* allocator) {
        if (mAllocator != nullptr) return MFX_ERR_UNDEFINED_BEHAVIOR;
        mAllocator = allocator;
        return MFX_ERR_NONE;
    }
    mfxStatus SetDevice(ImGraphicsDevice* device) {
        if (mDevice != nullptr) return MFX_ERR_UNDEFINED_BEHAVIOR;
        mDevice = device;
        return MFX_ERR_NONE;
    }

    mfxStatus QueryIOSurf(const mfxVideoParam& parameters, mfxFrameAllocRequest& request) const {
        constexpr mfxU16 frames = 6;  // Enough for streams with three B pictures between others.
        mfxVideoParam own = ForSoftware(parameters);
        const mfxStatus status = GetSoftwareMediaSdk().QueryIOSurf(software, &own, &request);
        request.NumFrameMin = request.NumFrameSuggested = frames;
        if (WantsVideoMemory(parameters)) request.Type = MFX_MEMTYPE_DXVA2_DECODER_TARGET | MFX_MEMTYPE_FROM_DECODE;
        return status;
    }

    mfxStatus InitDecoder(const mfxVideoParam& parameters) {
        const bool inVideoMemory = WantsVideoMemory(parameters);
        if (inVideoMemory && (mAllocator == nullptr || mDevice == nullptr)) return MFX_ERR_INVALID_VIDEO_PARAM;
        mfxVideoParam own = ForSoftware(parameters);
        mfxStatus status = GetSoftwareMediaSdk().InitDecoder(software, &own);
        if (status != MFX_ERR_NONE || !inVideoMemory) return status;

        mfxFrameAllocRequest request{};
        status = QueryIOSurf(parameters, request);
        if (status == MFX_ERR_NONE) status = mAllocator->Alloc(mAllocator->pthis, &request, &mFrames);
        if (status != MFX_ERR_NONE) GetSoftwareMediaSdk().CloseDecoder(software);
        return status;
    }

    mfxStatus ResetDecoder(mfxVideoParam* parameters) {
        ReleaseFrames();
        return GetSoftwareMediaSdk().ResetDecoder(software, parameters);
    }

    mfxStatus CloseDecoder() {
        ReleaseFrames();
        if (mFrames.mids != nullptr) mAllocator->Free(mAllocator->pthis, &mFrames);
        return GetSoftwareMediaSdk().CloseDecoder(software);
    }

    mfxStatus Decode(mfxBitstream* stream, mfxFrameSurface1& work, mfxFrameSurface1*& output, mfxSyncPoint& point) {
        output = nullptr;
        point = nullptr;
        if (work.Data.Locked != 0) return MFX_ERR_MORE_SURFACE;

        SmDecodedFrame picture(work.Info);
        const mfxU32 offered = stream != nullptr ? stream->DataLength : 0;
        mfxFrameSurface1* decoded = nullptr;
        mfxStatus status = GetSoftwareMediaSdk().DecodeFrameAsync(software, stream, &picture.frame, &decoded, &point);
        if (stream != nullptr && stream->DataLength != offered) {
            ++work.Data.Locked;
            mTargets[stream->TimeStamp] = &work;
            if (status < MFX_ERR_NONE && status != MFX_ERR_MORE_DATA && status != MFX_ERR_MORE_SURFACE)
                Release(stream->TimeStamp);
        }
        for (const SmLostUnit& lost : GetSoftwareMediaSdk().GetLostUnits(software))
            Release(static_cast<mfxU64>(lost.tag));
        point = nullptr;
        if (status != MFX_ERR_NONE) return status;

        const auto target = mTargets.extract(picture.frame.Data.TimeStamp);
        if (!target) return MFX_ERR_UNDEFINED_BEHAVIOR;
        output = target.mapped();
        output->Info = picture.frame.Info;
        output->Data.TimeStamp = picture.frame.Data.TimeStamp;
        output->Data.Corrupted = picture.frame.Data.Corrupted;
        point = reinterpret_cast<mfxSyncPoint>(++mLastPoint);
        mUnfinished.emplace(point, std::pair(output, std::move(picture)));
        return MFX_ERR_NONE;
    }

    mfxStatus Synchronize(mfxSyncPoint point) {
        const auto unfinished = mUnfinished.extract(point);
        if (!unfinished) return MFX_ERR_INVALID_HANDLE;
        auto& [target, picture] = unfinished.mapped();
        // The last picture stays locked, as a reference for the next one.
        if (mfxFrameSurface1* const previous = std::exchange(mReference, target)) --previous->Data.Locked;
        return mFrames.mids != nullptr ? WriteToTexture(picture, *target) : WriteToMemory(picture, *target);
    }

private:
    struct SmDecodedFrame {
        explicit SmDecodedFrame(const mfxFrameInfo& info) : pixels(std::size_t{info.Width} * info.Height * 3 / 2) {
            frame.Info = info;
            frame.Data.Y = pixels.data();
            frame.Data.UV = frame.Data.Y + std::size_t{info.Width} * info.Height;
            frame.Data.PitchLow = info.Width;
        }
        NmPixels::SmSource GetLuma() const {
            return {frame.Data.Y, frame.Info.Width, frame.Info.Width, frame.Info.Height};
        }
        NmPixels::SmSource GetChroma() const {
            return {frame.Data.UV, frame.Info.Width, frame.Info.Width, frame.Info.Height / 2u};
        }

        std::vector<mfxU8> pixels;
        mfxFrameSurface1 frame{};
    };

    void Release(mfxU64 timeStamp) {
        if (const auto target = mTargets.extract(timeStamp)) --target.mapped()->Data.Locked;
    }

    void ReleaseFrames() {
        for (const auto& [timeStamp, frame] : std::exchange(mTargets, {})) --frame->Data.Locked;
        for (const auto& [point, unfinished] : std::exchange(mUnfinished, {})) --unfinished.first->Data.Locked;
        if (mfxFrameSurface1* const frame = std::exchange(mReference, nullptr)) --frame->Data.Locked;
    }

    static mfxStatus WriteToMemory(const SmDecodedFrame& picture, const mfxFrameSurface1& target) {
        const std::ptrdiff_t pitch = target.Data.PitchHigh << 16 | target.Data.PitchLow;
        const NmPixels::SmSource luma = picture.GetLuma(), chroma = picture.GetChroma();
        NmPixels::Copy(luma, {target.Data.Y, pitch, luma.width, luma.height});
        NmPixels::Copy(chroma, {target.Data.UV, pitch, chroma.width, chroma.height});
        return MFX_ERR_NONE;
    }

    mfxStatus WriteToTexture(const SmDecodedFrame& picture, const mfxFrameSurface1& target) const {
        mfxHDLPair handle{};
        if (mAllocator->GetHDL(mAllocator->pthis, target.Data.MemId, &handle.first) != MFX_ERR_NONE)
            return MFX_ERR_INVALID_HANDLE;
        ImTexture& texture = *static_cast<ImTexture*>(handle.first);
        TexturePlanes planes;
        if (Failed(mDevice->Map(texture, SmMapAccess::Overwrite, planes))) return MFX_ERR_DEVICE_FAILED;
        const NmPixels::SmSource luma = picture.GetLuma(), chroma = picture.GetChroma();
        NmPixels::Copy(luma, planes[0]);
        NmPixels::Copy(chroma, {planes[1].data, planes[1].step, chroma.width, chroma.height});
        mDevice->Unmap(texture, SmMapOutcome::Written);
        return MFX_ERR_NONE;
    }

    mfxFrameAllocator* mAllocator = nullptr;
    ImGraphicsDevice* mDevice = nullptr;
    mfxFrameAllocResponse mFrames{};  // Empty for system memory.

    // All of these frames are locked.
    std::map<mfxU64, mfxFrameSurface1*> mTargets;  // Where the pictures that are being decoded will go, by time stamp.
    std::map<mfxSyncPoint, std::pair<mfxFrameSurface1*, SmDecodedFrame>> mUnfinished;
    mfxFrameSurface1* mReference = nullptr;
    std::uintptr_t mLastPoint = 0;
};

CmSession& GetSession(mfxSession handle) { return *reinterpret_cast<CmSession*>(handle); }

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
        auto session = std::make_unique<CmSession>();
        const mfxStatus status = GetSoftwareMediaSdk().InitEx(parameters, &session->software);
        *handle = reinterpret_cast<mfxSession>(session.release());
        ++sessionCount;
        return status;
    });
}

mfxStatus Close(mfxSession handle) {
    const std::unique_ptr<CmSession> session(&GetSession(handle));
    --sessionCount;
    return GetScript().Enter<mfxStatus>("Close").value_or(GetSoftwareMediaSdk().Close(session->software));
}

const Runtime Table{
    .InitEx = InitEx,
    .Close = Close,
    .QueryVersion = [](auto... all) { return Forward("QueryVersion", &Runtime::QueryVersion, all...); },
    .QueryImplementation =
        [](mfxSession, mfxIMPL* result) {
            return Call("QueryImplementation", [&] {
                *result = implementationOfAdapter;
                return MFX_ERR_NONE;
            });
        },
    .LoadPlugin = [](auto... all) { return Forward("LoadPlugin", &Runtime::LoadPlugin, all...); },
    .UnloadPlugin = [](auto... all) { return Forward("UnloadPlugin", &Runtime::UnloadPlugin, all...); },
    .SyncOperation =
        [](mfxSession handle, mfxSyncPoint point, mfxU32) {
            return Call("SyncOperation", [&] { return GetSession(handle).Synchronize(point); });
        },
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
    .ResetDecoder =
        [](mfxSession handle, mfxVideoParam* parameters) {
            return Call("ResetDecoder", [&] { return GetSession(handle).ResetDecoder(parameters); });
        },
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
            return Call("SetFrameAllocator", [&] { return GetSession(handle).SetFrameAllocator(allocator); });
        },
    .SetDevice =
        [](mfxSession handle, ImGraphicsDevice* device) {
            return Call("SetDevice", [&] { return GetSession(handle).SetDevice(device); });
        },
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
