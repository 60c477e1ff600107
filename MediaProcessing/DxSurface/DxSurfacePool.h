// Keeps released surfaces and hands them out again, so that a steady stream creates no textures.
//
//     const auto pool = CmDxSurfacePool::Create(std::make_shared<CmDxSurfaceFactory>(device));
//     DxSurfacePtr surface;
//     pool->AcquireSurface(surface, 1920, 1080, SmTextureFormat::BGRA, {}, SmTextureKind::RenderTarget);
//
// A surface returns to the pool when its last reference is dropped. Requests trim the pool: once per trim interval, the
// surface that has been free longest is destroyed if it has exceeded the maximum idle time. When the owner lets go, the
// pool lives on until its last surface is back.
//
// Threads: all calls are thread-safe, and any thread may release a surface. Failures: those of the factory and of
// CmDxSurface::CopyDevice2Device.
#pragma once

#include <cstdint>
#include <deque>
#include <future>
#include <memory>

#include "MediaProcessing/DxSurface/DxSurface.h"
#include "MediaProcessing/DxSurface/DxSurfaceFactory.h"
#include "Primitives/Lock/CriticalSection.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/TimeStamp/TimeSpan.h"

namespace NmMediaProcessing {

class CmDxSurfacePool : public std::enable_shared_from_this<CmDxSurfacePool> {
public:
    static std::shared_ptr<CmDxSurfacePool> Create(std::shared_ptr<ImDxSurfaceFactory> factory);

    // Sides below 2 are raised to 2. A reused surface has default attributes, but still holds its earlier pixels.
    void AcquireSurface(DxSurfacePtr& surface, std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                        SmSubColorFormat subColorFormat, SmTextureKind kind);
    // Gives the source itself if it is on the pool's adapter, and otherwise a copy in a surface of the pool. Only BGRA
    // can be copied; without `allowAnyFormat`, other formats are refused in both cases.
    void CopyToDevice(DxSurfacePtr& result, const DxSurfacePtr& source, bool allowAnyFormat);
    void ReleaseFreeSurfaces();

    void SetMaximumIdleTime(NmTimeStamp::CmTimeSpan time);
    void SetTrimInterval(NmTimeStamp::CmTimeSpan interval);
    void SetMinimumFreeCount(std::uint64_t count);

private:
    struct SmFreeSurface {
        std::unique_ptr<CmDxSurface> surface;
        NmThread::CmDeadline returnedAt;
    };

    explicit CmDxSurfacePool(std::shared_ptr<ImDxSurfaceFactory> factory);

    std::unique_ptr<CmDxSurface> TakeFreeSurface(std::uint64_t width, std::uint64_t height, SmTextureFormat format,
                                                 SmTextureKind kind);
    void Trim() NM_REQUIRES(mLock);
    void Return(std::unique_ptr<CmDxSurface> surface) noexcept;

    const std::shared_ptr<ImDxSurfaceFactory> mFactory;
    NmThread::CmCriticalSection mLock{"Surface pool"};
    std::deque<SmFreeSurface> mFree NM_GUARDED_BY(mLock);  // The most recently returned surface is at the front.
    NmTimeStamp::CmTimeSpan mMaximumIdleTime NM_GUARDED_BY(mLock) = NmTimeStamp::CmTimeSpan::FromMilliseconds(200);
    NmTimeStamp::CmTimeSpan mTrimInterval NM_GUARDED_BY(mLock) = NmTimeStamp::CmTimeSpan::FromMilliseconds(300);
    std::uint64_t mMinimumFreeCount NM_GUARDED_BY(mLock) = 1;
    NmThread::CmDeadline mLastTrim NM_GUARDED_BY(mLock);
    std::future<void> mPendingRelease NM_GUARDED_BY(mLock);  // Replacing or destroying it waits for its task.
};

}  // namespace NmMediaProcessing
