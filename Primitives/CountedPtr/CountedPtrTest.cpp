#include "Primitives/CountedPtr/CountedPtr.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace NmCountedPtr;

struct SmCounted {
    static inline std::atomic<int> alive{0};
    SmCounted() { ++alive; }
    virtual ~SmCounted() { --alive; }
};
struct SmDerived : SmCounted {};

template <class Pointer>
class CmCountedPtrOf : public testing::Test {};
using Pointers = testing::Types<CmCountedPtr<SmCounted>, CmCountedPtrTSFast<SmCounted>>;
TYPED_TEST_SUITE(CmCountedPtrOf, Pointers);

TYPED_TEST(CmCountedPtrOf, LastOwnerDeletesOnce) {
    TypeParam first(new SmDerived);
    TypeParam second = first, third;
    third = second;
    third.Reset(first.Get());  // It already holds this object.
    first.Release();
    second = *&second;
    second.Release();
    EXPECT_EQ(SmCounted::alive, 1);
    third.Release();
    EXPECT_EQ(SmCounted::alive, 0);
    EXPECT_FALSE(third);
}

TYPED_TEST(CmCountedPtrOf, ReleasedPointerCanBeUsedOn) {
    TypeParam pointer(new SmCounted);
    pointer.Release();
    pointer.Release();
    TypeParam copy(pointer), other;
    other = pointer;
    other.Reset(new SmCounted);
    pointer = other;
    EXPECT_EQ(pointer.Get(), other.Get());
    pointer.Reset();
    other.Reset();
    EXPECT_EQ(SmCounted::alive, 0);
}

TEST(CountedPtrTSFast, ObjectMadeWithItsCountGoesOnceToo) {
    CmCountedPtrTSFast<SmCounted> base;
    {
        auto derived = CmCountedPtrTSFast<SmDerived>::Make();
        base = derived;
        const CmCountedPtrTSFast<SmCounted> moved(std::move(derived));
        EXPECT_FALSE(derived);
        EXPECT_EQ(moved.Get(), base.Get());
    }
    EXPECT_EQ(SmCounted::alive, 1);
    base.Release();
    EXPECT_EQ(SmCounted::alive, 0);
}

TEST(CountedPtrTSFast, OwnersMayLiveInSeveralThreads) {
    std::vector<std::thread> threads;
    {
        const CmCountedPtrTSFast<SmCounted> shared(new SmCounted);
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([own = shared] {
                for (int n = 0; n < 10000; ++n) CmCountedPtrTSFast<SmCounted> copy(own);
            });
    }
    for (std::thread& thread : threads) thread.join();
    threads.clear();
    EXPECT_EQ(SmCounted::alive, 0);
}
