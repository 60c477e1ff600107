/*
 * Tests that the factory deletes only toolkits it has recorded, passes on the reason for a failed
 * creation, and copes with toolkits that call it from their own destructors. CreateInstance and
 * DeleteInstance are defined here, so the factory makes probes. A shared counter of living probes
 * shows how many are left after each step.
 */
#include "Toolkits/Framework/Factory/ToolkitFactory.h"

#include <Ostrakit/Ostrakit.h>
#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>
#include <vector>

#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/CreationFailure.h"

using namespace NmToolkit;

namespace {

std::atomic<int> alive{0};

class CmProbeToolkit : public ImToolkit {
public:
    CmProbeToolkit() { ++alive; }
    ~CmProbeToolkit() override {
        --alive;
        // Hold records the inner probe after this one, so the factory's destructor has already
        // deleted it by now. DeleteToolkit then finds no record of it and returns false instead of
        // deleting it twice.
        if (mInner != nullptr) mFactory->DeleteToolkit(mInner);
    }
    void Break() override {}
    void Hold(CmToolkitFactory& factory) {
        mFactory = &factory;
        mInner = factory.CreateToolkit("inner");
    }

private:
    CmToolkitFactory* mFactory = nullptr;
    ImToolkit* mInner = nullptr;
};

}  // namespace

// The factory calls these two functions, which the library normally exports.
ImToolkit* CreateInstance(const char* description) {
    if (std::strcmp(description, "none") != 0) return new CmProbeToolkit;
    SetCreationFailure(std::make_unique<CmConfigurationError<ImConfigurationError::Invalid>>("the reason"));
    return nullptr;
}
void DeleteInstance(ImToolkit* toolkit) { delete toolkit; }

TEST(ToolkitFactory, DeletesOnlyItsOwnToolkits) {
    CmToolkitFactory one, other;
    ImToolkit* toolkit = one.CreateToolkit("x");
    EXPECT_FALSE(other.DeleteToolkit(toolkit));
    EXPECT_EQ(alive, 1);
    EXPECT_TRUE(one.DeleteToolkit(toolkit));
    // The record went with the first deletion, so this call only compares pointers and does not
    // touch the freed probe.
    EXPECT_FALSE(one.DeleteToolkit(toolkit));
    EXPECT_EQ(alive, 0);
}

TEST(ToolkitFactory, ThrowsAFileErrorIfThereIsNoSuchToolkit) {
    try {
        CmToolkitFactory().CreateToolkit("none");
        FAIL();
    } catch (const ImFileError& error) {
        EXPECT_EQ(error.GetErrorCode(), ImFileError::OpenFile);
        EXPECT_STREQ(error.what(), "Could not open file 'Ostrakit.dll'!");
        ASSERT_NE(error.GetInnerError(), nullptr);
        EXPECT_EQ(error.GetInnerError()->GetDetails(), "the reason");
    }
}

TEST(ToolkitFactory, DeletesTheRemainingToolkitsEvenIfTheyUseIt) {
    {
        CmToolkitFactory factory;
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&] {
                for (int n = 0; n < 100; ++n) {
                    auto* toolkit = static_cast<CmProbeToolkit*>(factory.CreateToolkit("outer"));
                    toolkit->Hold(factory);
                    if (n % 2 == 0) factory.DeleteToolkit(toolkit);
                }
            });
        for (std::thread& thread : threads) thread.join();
        // Each thread keeps the probes of its 50 odd rounds, an outer and an inner one each, which
        // makes 400.
        EXPECT_EQ(alive, 4 * 50 * 2);
    }
    EXPECT_EQ(alive, 0);
}
