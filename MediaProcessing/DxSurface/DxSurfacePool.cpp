/*
 * Serves requests from a list of free surfaces and asks the factory for a new one if none fits.
 * Each surface goes out with a deleter that holds the pool and puts the surface back at the front
 * of the list, so the back has been idle longest. Requests also drive the trimming; there is no
 * timer. One lock guards the list and the settings, while surfaces are created and copied outside
 * it.
 */
#include "MediaProcessing/DxSurface/DxSurfacePool.h"

#include <algorithm>
#include <new>
#include <system_error>
#include <utility>

#include "Primitives/Error/Error.h"
#include "Primitives/Thread/Signals.h"

namespace NmMediaProcessing {

using NmThread::CmScopedCriticalSectionLock;

namespace {

NmThread::CmDeadline Now() { return NmThread::CmDeadline::ExactlyAfter({}); }

}  // namespace

std::shared_ptr<CmDxSurfacePool> CmDxSurfacePool::Create(std::shared_ptr<ImDxSurfaceFactory> factory) {
    // The constructor is private, so make_shared cannot reach it. The pool must be owned by a
    // shared_ptr, because AcquireSurface calls shared_from_this.
    return std::shared_ptr<CmDxSurfacePool>(new CmDxSurfacePool(std::move(factory)));
}

CmDxSurfacePool::CmDxSurfacePool(std::shared_ptr<ImDxSurfaceFactory> factory)
    : mFactory(std::move(factory)), mLastTrim(Now()) {}

void CmDxSurfacePool::AcquireSurface(DxSurfacePtr& surface, std::uint64_t width, std::uint64_t height,
                                     SmTextureFormat format, SmSubColorFormat subColorFormat, SmTextureKind kind) {
    width = std::max<std::uint64_t>(width, 2);
    height = std::max<std::uint64_t>(height, 2);
    std::unique_ptr<CmDxSurface> acquired = TakeFreeSurface(width, height, format, kind);
    if (!acquired) acquired = mFactory->CreateSurface(width, height, format, subColorFormat, kind);
    // The sub colour format is not part of the match, and a reused surface lost its own in
    // ResetPicture.
    acquired->SetSubColorFormat(subColorFormat);
    // The deleter drops its reference when it runs, because weak pointers to the surface keep the deleter alive.
    surface = DxSurfacePtr(acquired.release(), [pool = shared_from_this()](CmDxSurface* returned) mutable {
        // The temporary holds the pool until Return has finished and unlocked. If it was the last
        // reference, the pool is destroyed right after that.
        std::exchange(pool, nullptr)->Return(std::unique_ptr<CmDxSurface>(returned));
    });
}

std::unique_ptr<CmDxSurface> CmDxSurfacePool::TakeFreeSurface(std::uint64_t width, std::uint64_t height,
                                                              SmTextureFormat format, SmTextureKind kind) {
    const CmScopedCriticalSectionLock lock(mLock);
    const auto match = std::find_if(mFree.begin(), mFree.end(), [&](const SmFreeSurface& free) {
        const SmSurfaceSize size = free.surface->GetTextureSize();
        return size.width == width && size.height == height && free.surface->GetFormat() == format &&
               free.surface->GetKind() == kind;
    });
    std::unique_ptr<CmDxSurface> surface;
    if (match != mFree.end()) {
        surface = std::move(match->surface);
        mFree.erase(match);
    }
    // Trimming comes after the search, so it cannot destroy the surface that this request is about
    // to reuse.
    Trim();
    return surface;
}

void CmDxSurfacePool::Trim() {
    const auto now = Now();
    if (now - mLastTrim < mTrimInterval) return;
    mLastTrim = now;
    // The size test also guards back(): with a minimum of 0, an empty list returns here. At the
    // default of 200 ms, a surface idle for exactly 200 ms stays.
    if (mFree.size() <= mMinimumFreeCount || now - mFree.back().returnedAt <= mMaximumIdleTime) return;
    std::unique_ptr<CmDxSurface> idle = std::move(mFree.back().surface);
    mFree.pop_back();
    if (!idle->CanReleaseAsynchronously()) return;
    try {
        const NmThread::CmBlockedSignals blocked;
        // Assigning the future waits for the previous release, so at most one runs at a time. That
        // wait happens under the lock, which is possible because the task never calls the pool.
        mPendingRelease = std::async(std::launch::async, [surface = std::move(idle)]() mutable { surface.reset(); });
    } catch (const std::system_error&) {
        // No thread could be started, so the surface was destroyed on this one.
    }
}

void CmDxSurfacePool::Return(std::unique_ptr<CmDxSurface> surface) noexcept {
    // Done before locking, so that freeing the old picture's data does not hold up other threads.
    surface->ResetPicture();
    const CmScopedCriticalSectionLock lock(mLock);
    try {
        // The time is taken under the lock, which keeps the list ordered by return time, as Trim
        // expects.
        mFree.push_front({std::move(surface), Now()});
    } catch (const std::bad_alloc&) {
        // The surface is destroyed instead of kept.
    }
}

void CmDxSurfacePool::CopyToDevice(DxSurfacePtr& result, const DxSurfacePtr& source, bool allowAnyFormat) {
    if (!allowAnyFormat && source->GetFormat() != SmTextureFormat::BGRA) {
        NmError::SetSystemErrorCode(static_cast<std::uint32_t>(NmPlatform::SmGraphicsStatus::InvalidArgument));
        NM_THROW(NmError::CmSystemError, "CmDxSurfacePool::CopyToDevice only handles BGRA");
    }
    if (source->IsOnSameAdapter(mFactory->GetDevice())) {
        source->SetSyncPoint();
        result = source;
        return;
    }
    // A local variable, so that the caller's result stays unchanged if the copy fails.
    DxSurfacePtr copy;
    const SmSurfaceSize size = source->GetTextureSize();
    AcquireSurface(copy, size.width, size.height, source->GetFormat(), source->GetSubColorFormat(), source->GetKind());
    source->CopyDevice2Device(copy);
    result = std::move(copy);
}

void CmDxSurfacePool::ReleaseFreeSurfaces() {
    const CmScopedCriticalSectionLock lock(mLock);
    mFree.clear();
}

void CmDxSurfacePool::SetMaximumIdleTime(NmTimeStamp::CmTimeSpan time) {
    const CmScopedCriticalSectionLock lock(mLock);
    mMaximumIdleTime = time;
}

void CmDxSurfacePool::SetTrimInterval(NmTimeStamp::CmTimeSpan interval) {
    const CmScopedCriticalSectionLock lock(mLock);
    mTrimInterval = interval;
}

void CmDxSurfacePool::SetMinimumFreeCount(std::uint64_t count) {
    const CmScopedCriticalSectionLock lock(mLock);
    mMinimumFreeCount = count;
}

}  // namespace NmMediaProcessing
