// Counted pointers: several owners share one heap object, and the last one deletes it through its virtual destructor.
//
// The owners share a count too. Make creates an object and its count in one block of memory; an object that exists
// already gets a count apart. How the count is held is the policy's business:
//     CmCountedPtrTSFast<T>                            atomic: owners may live in different threads
//     CmCountedPtr<T, CmUnserializedReferenceCount>    plain: all owners stay with one thread at a time
// (NmThread::CmLockedReferenceCount adds one that is held under a mutex.) A null object needs no count.
//
// Threads: one pointer object belongs to one thread at a time, whatever the policy. Failures: only memory exhaustion;
// then the object given is deleted, not leaked.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <type_traits>
#include <utility>

namespace NmCountedPtr {

class CmUnserializedReferenceCount {
public:
    void InitCount() { mCount = 1; }
    void IncrementCount() { ++mCount; }
    // True when the count was 1: the caller was the last owner.
    [[nodiscard]] bool DecrementCount() { return mCount-- == 1; }

private:
    std::uint32_t mCount = 0;
};

class CmAtomicReferenceCount {
public:
    void InitCount() { mCount.store(1, std::memory_order_relaxed); }
    void IncrementCount() { mCount.fetch_add(1, std::memory_order_seq_cst); }
    // Only an owner can make others, so a count of 1 stays 1 and needs no locked instruction.
    [[nodiscard]] bool DecrementCount() {
        return mCount.load(std::memory_order_acquire) == 1 || mCount.fetch_sub(1, std::memory_order_seq_cst) == 1;
    }

private:
    std::atomic<std::uint32_t> mCount{0};
};

// The count of an object and, in the classes derived from it, the object itself.
template <class Count>
struct SmHolder : Count {
    virtual ~SmHolder() = default;
};

template <class T, class Count = CmUnserializedReferenceCount>
class CmCountedPtr {
public:
    CmCountedPtr() noexcept = default;
    // Takes the object over.
    explicit CmCountedPtr(T* object) { Take(object); }
    // A new object of exactly this class.
    template <class... Arguments>
    [[nodiscard]] static CmCountedPtr Make(Arguments&&... arguments) {
        auto* const holder = new SmTogether(std::forward<Arguments>(arguments)...);
        CmCountedPtr pointer;
        pointer.Hold(holder, &holder->object);
        return pointer;
    }
    CmCountedPtr(const CmCountedPtr& other) : mHolder(other.mHolder), mObject(other.mObject) { Share(); }
    CmCountedPtr(CmCountedPtr&& other) noexcept
        : mHolder(std::exchange(other.mHolder, nullptr)), mObject(std::exchange(other.mObject, nullptr)) {}
    // A pointer to a derived class can be held as one to its base: the count is shared.
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    CmCountedPtr(const CmCountedPtr<U, Count>& other) : mHolder(other.mHolder), mObject(other.mObject) {
        Share();
    }
    template <class U, class = std::enable_if_t<std::is_convertible_v<U*, T*>>>
    CmCountedPtr(CmCountedPtr<U, Count>&& other) noexcept
        : mHolder(std::exchange(other.mHolder, nullptr)), mObject(std::exchange(other.mObject, nullptr)) {}
    ~CmCountedPtr() {
        static_assert(std::has_virtual_destructor_v<T>, "the object is deleted through its virtual destructor");
        Release();
    }

    CmCountedPtr& operator=(const CmCountedPtr& other) {
        CmCountedPtr(other).Swap(*this);
        return *this;
    }
    CmCountedPtr& operator=(CmCountedPtr&& other) noexcept {
        CmCountedPtr(std::move(other)).Swap(*this);
        return *this;
    }

    // No effect when it already holds that object.
    void Reset(T* object = nullptr) {
        if (object != mObject) CmCountedPtr(object).Swap(*this);
    }
    // Gives up this owner's share; the pointer is null afterwards and can be used on.
    void Release() {
        mObject = nullptr;
        SmHolder<Count>* const holder = std::exchange(mHolder, nullptr);
        if (holder != nullptr && holder->DecrementCount()) delete holder;
    }
    void Swap(CmCountedPtr& other) noexcept {
        std::swap(mHolder, other.mHolder);
        std::swap(mObject, other.mObject);
    }

    T* operator->() const { return mObject; }
    T& operator*() const { return *mObject; }
    T* Get() const { return mObject; }
    explicit operator bool() const { return mObject != nullptr; }
    bool operator==(const CmCountedPtr& other) const { return mObject == other.mObject; }

private:
    template <class U, class C>
    friend class CmCountedPtr;

    struct SmApart : SmHolder<Count> {
        explicit SmApart(std::unique_ptr<T> given) : object(std::move(given)) {}
        const std::unique_ptr<T> object;
    };
    struct SmTogether : SmHolder<Count> {
        template <class... Arguments>
        explicit SmTogether(Arguments&&... arguments) : object(std::forward<Arguments>(arguments)...) {}
        T object;
    };

    void Take(T* object) {
        if (object == nullptr) return;
        std::unique_ptr<T> owned(object);
        Hold(new SmApart(std::move(owned)), object);
    }
    void Hold(SmHolder<Count>* holder, T* object) {
        holder->InitCount();
        mHolder = holder;
        mObject = object;
    }
    void Share() {
        if (mHolder != nullptr) mHolder->IncrementCount();
    }

    SmHolder<Count>* mHolder = nullptr;
    T* mObject = nullptr;
};

template <class T>
using CmCountedPtrTSFast = CmCountedPtr<T, CmAtomicReferenceCount>;

}  // namespace NmCountedPtr
