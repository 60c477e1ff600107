/*
 * Tests how released blocks are kept, found again and freed, on stores with their own limits and
 * through CmPixelMemory, which uses one store for the whole process. Time passes only where a test
 * advances the clock. The store tests give every block back before the store is destroyed, because
 * its destructor frees only idle ones. Addresses are compared to show that a block was really
 * reused.
 */
#include "Primitives/PixelMemory/BlockStore.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>
#include <vector>

#include "Primitives/PixelMemory/PixelMemory.h"
#include "Testing/ManualClock.h"

using namespace NmPixels;

namespace {

constexpr std::size_t Megabyte = std::size_t(1) << 20;

// Time stands still, because the store frees its idle blocks when the last block comes back after a long time.
class BlockStore : public testing::Test {
protected:
    NmTesting::CmManualClock mClock;
};
class PixelMemory : public BlockStore {};

TEST_F(BlockStore, SizesHaveRoomAndWasteLittle) {
    for (std::size_t size = 1; size < 3000 * Megabyte; size += 1 + size / 7) {
        const std::size_t block = CmBlockStore::GetBlockSize(size);
        ASSERT_GE(block, size);
        // Callers hand a block size to Take and GiveBack, so rounding it again must change
        // nothing.
        ASSERT_EQ(CmBlockStore::GetBlockSize(block), block);
        // Small blocks may waste up to 4096 bytes and large ones up to a huge page, even if that
        // is more than an eighth. A request of 100000 may get at most 112500 bytes.
        ASSERT_LE(block, size + std::max(size / 8, size < 2 * Megabyte - Megabyte / 8 ? 4096 : CmBlockStore::HugePage));
    }
}

TEST_F(BlockStore, ReturnedBlocksServeAgain) {
    CmBlockStore store(64 * Megabyte);
    const std::size_t small = CmBlockStore::GetBlockSize(100000), large = CmBlockStore::GetBlockSize(3 * Megabyte);
    void* const first = store.Take(small);
    void* const second = store.Take(large);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(second) % CmBlockStore::HugePage, 0);
    std::memset(first, 1, small);
    std::memset(second, 1, large);
    store.GiveBack(first, small);
    store.GiveBack(second, large);
    EXPECT_EQ(store.GetIdleBytes(), small + large);
    EXPECT_EQ(store.Take(large), second);
    EXPECT_EQ(store.Take(small), first);
    EXPECT_EQ(store.GetIdleBytes(), 0);
    store.GiveBack(first, small);
    store.GiveBack(second, large);
}

TEST_F(BlockStore, TheOldestGoWhenItIsFull) {
    CmBlockStore store(8 * Megabyte);
    const std::size_t size = 2 * Megabyte;
    std::vector<void*> blocks;
    for (int i = 0; i < 6; ++i) blocks.push_back(store.Take(size));
    // Six blocks are 12 MB, so the limit of 8 MB pushes out blocks 0 and 1, which came back first.
    for (void* block : blocks) store.GiveBack(block, size);
    EXPECT_EQ(store.GetIdleBytes(), 8 * Megabyte);
    // Take hands out the newest idle block first, hence the countdown.
    for (int i = 5; i >= 2; --i) EXPECT_EQ(store.Take(size), blocks[i]);
    for (int i = 2; i < 6; ++i) store.GiveBack(blocks[i], size);

    void* const huge = store.Take(10 * Megabyte);
    store.GiveBack(huge, 10 * Megabyte);
    EXPECT_EQ(store.GetIdleBytes(), 8 * Megabyte);  // It never fitted, and the others stay.
}

TEST_F(BlockStore, BlocksThatNobodyWantsAreGivenUp) {
    CmBlockStore store(64 * Megabyte);
    store.GiveBack(store.Take(4 * Megabyte), 4 * Megabyte);
    // Each round reuses the same small block, so the 4 MB block sees 2048 later returns, twice
    // what it may stay idle for.
    for (std::uint64_t i = 0; i < 2 * CmBlockStore::ReturnsUntilGivenUp; ++i) store.GiveBack(store.Take(4096), 4096);
    EXPECT_EQ(store.GetIdleBytes(), 4096);
}

TEST_F(BlockStore, NothingStaysIdleAfterTheStreamsHaveEnded) {
    CmBlockStore store(64 * Megabyte);
    const std::size_t size = 2 * Megabyte;
    void* const first = store.Take(size);
    void* const second = store.Take(size);
    // This exceeds ShortestStream, but the idle blocks go only when the second block is back and
    // none is in use.
    mClock.Advance(NmTimeStamp::CmTimeSpan::FromSeconds(60));
    store.GiveBack(first, size);
    EXPECT_EQ(store.GetIdleBytes(), size);
    store.GiveBack(second, size);
    EXPECT_EQ(store.GetIdleBytes(), 0);
    store.GiveBack(store.Take(size), size);  // A single picture.
    EXPECT_EQ(store.GetIdleBytes(), size);
}

TEST_F(BlockStore, ServesManyThreads) {
    CmBlockStore store(4 * Megabyte);
    std::vector<std::thread> threads;
    for (int number = 0; number < 8; ++number)
        threads.emplace_back([&, number] {
            for (int i = 0; i < 1000; ++i) {
                const std::size_t size = CmBlockStore::GetBlockSize(50000 * (1 + (i + number) % 4));
                void* const block = store.Take(size);
                // Two threads that held the same block would overwrite each other's number.
                std::memset(block, number, 64);
                std::memset(static_cast<char*>(block) + size - 64, number, 64);
                EXPECT_EQ(static_cast<char*>(block)[63], number);
                store.GiveBack(block, size);
            }
        });
    for (std::thread& thread : threads) thread.join();
    EXPECT_LE(store.GetIdleBytes(), 4 * Megabyte);
}

TEST_F(PixelMemory, StartsAtAnyAlignment) {
    for (const std::uint64_t alignment : {1, 4, 32, 48, 100, 4096, 65536}) {
        for (const std::uint64_t size : {1, 1000, 100000, 3000000}) {
            const CmPixelMemory memory(size, alignment);
            EXPECT_EQ(reinterpret_cast<std::uintptr_t>(memory.GetData()) % alignment, 0);
            std::memset(memory.GetData(), 1, size);
        }
    }
    // With 128 spare bytes and the alignment of 32 this just reaches the limit of 0x7FFFFFFF, so
    // it is the smallest size that fails.
    EXPECT_THROW(CmPixelMemory(0x7FFFFFFF - 128 - 32, 32), std::bad_alloc);
}

TEST_F(PixelMemory, IsRecycledUnlessUsesAfterReleaseAreLookedFor) {
    constexpr std::uint64_t size = 8000000;
    // The temporary dies at the end of this statement, so its block has already been given back.
    const volatile std::uint8_t* const released = CmPixelMemory(size, 32).GetData();
    if constexpr (CmPixelMemory::RecyclesBlocks)
        EXPECT_EQ(CmPixelMemory(size - 100, 32).GetData(), released);
    else
        EXPECT_DEATH(static_cast<void>(*released), "use-after-free");
}

}  // namespace
