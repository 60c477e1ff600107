// Including this makes the test program wait after each test until the servers have been told of closed streams and
// sessions. Otherwise that would continue during the next test, and could disturb its clock.
#pragma once

#include <gtest/gtest.h>

#include "Toolkits/MobileServerClient/Farewell.h"

namespace NmMobileServerCommunication {

class CmFarewellListener : public testing::EmptyTestEventListener {
    void OnTestEnd(const testing::TestInfo&) override { AwaitFarewells(); }
};
inline const bool awaitsFarewells = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new CmFarewellListener);
    return true;
}();

}  // namespace NmMobileServerCommunication
