/*
 * Checks how guards and holders change a section's entry count, by probing from a second thread
 * whether it is free.
 */
#include "Primitives/Lock/CriticalSection.h"

#include <gtest/gtest.h>

#include <thread>

using namespace NmThread;

// Probes from a new thread because the section is recursive, so TryEnter on the holding thread
// would succeed.
static bool IsFree(CmCriticalSection& section) {
    bool entered = false;
    std::thread([&]() NM_NO_LOCK_CHECK {
        entered = section.TryEnter();
        if (entered) section.Leave();
    }).join();
    return entered;
}

TEST(CriticalSection, InverseGuardReleasesForItsScope) {
    CmCriticalSection section;
    {
        const CmScopedCriticalSectionLock lock(section);
        EXPECT_FALSE(IsFree(section));
        {
            const CmScopedCriticalSectionLock unlock(section, SmInverse::Unlock);
            EXPECT_TRUE(IsFree(section));
        }
        // Enters a second time, so the two destructors take the count from 2 to 0.
        const CmScopedCriticalSectionLock copy(lock);
        EXPECT_FALSE(IsFree(section));
    }
    EXPECT_TRUE(IsFree(section));
}

TEST(CriticalSection, HolderLeavesOnlyWhatItHolds) {
    CmCriticalSection section;
    { const CmCriticalSectionLock idle(section, false, true); }
    CmCriticalSectionLock holder(section, false, true);
    EXPECT_TRUE(holder.TryLock());
    {
        CmCriticalSectionLock keeps(section, true, false);
        EXPECT_FALSE(IsFree(section));
        holder.Unlock();
        EXPECT_FALSE(IsFree(section));  // The other holder has still entered it once.
        // Must be explicit, because this holder does not release at destruction. The count drops
        // from 1 to 0.
        keeps.Unlock();
    }
    EXPECT_TRUE(IsFree(section));
}
