#include "Host.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

using NmExamples::CmRegistration;

// The dictionary's exit handler deletes the toolkit first, because the pointer was initialized before the handler was
// registered.
TEST(RegistrationDeathTest, AStaticOneMayOutliveItsToolkit) {
    const auto run = [] {
        static std::unique_ptr<CmRegistration> registration;
        registration = std::make_unique<CmRegistration>(
            "folder", "<toolkit type='source'><provider>imagefolder</provider></toolkit>");
        std::exit(0);
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^$");
}
