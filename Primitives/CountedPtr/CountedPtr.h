// Reference-counted pointers. The last owner deletes the object through its virtual destructor.
//
// Make allocates an object and its count in one block; an existing object gets a separate count. A policy decides how
// the count is stored:
//     CmCountedPtrTSFast<T>                            atomic, so the owners may be on different threads
//     CmCountedPtr<T, CmUnserializedReferenceCount>    plain, so all owners must be used by one thread at a time
//
// NmThread::CmLockedReferenceCount is a third policy that uses a mutex. A null pointer has no count.
//
// Threads: a single pointer object is not thread-safe under any policy. Failures: only std::bad_alloc, in which case
// the object that was passed in is deleted.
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
    // Returns true if the caller was the last owner.
    [[nodiscard]] bool DecrementCount() { return mCount-- == 1; }

private:
    std::uint32_t mCount = 0;
};

class CmAtomicReferenceCount {
public:
    void InitCount() { mCount.store(1, std::memory_order_relaxed); }
    void IncrementCount() { mCount.fetch_add(1, std::memory_order_seq_cst); }
    // Only an owner can create another owner, so a count of 1 cannot change and needs no atomic update.
    [[nodiscard]] bool DecrementCount() {
        return mCount.load(std::memory_order_acquire) == 1 || mCount.fetch_sub(1, std::memory_order_seq_cst) == 1;
    }

private:
    std::atomic<std::uint32_t> mCount{0};
};

// Holds the count. Derived classes also hold the object.
template <class Count>
struct SmHolder : Count {
    virtual ~SmHolder() = default;
};

template <class T, class Count = CmUnserializedReferenceCount>
class CmCountedPtr {
public:
    CmCountedPtr() noexcept = default;
    // Takes ownership of the object.
    explicit CmCountedPtr(T* object) { Take(object); }
    // Creates an object of exactly type T.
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
    // Converts a pointer to a derived class. The two pointers share the count.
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

    // Does nothing if the pointer already holds that object.
    void Reset(T* object = nullptr) {
        if (object != mObject) CmCountedPtr(object).Swap(*this);
    }
    // Drops this reference. The pointer becomes null and can be reused.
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
