#include "Primitives/IPP/IPP.h"

#include <gtest/gtest.h>

#include <cfenv>
#include <memory>
#include <new>

TEST(PrimitivesStatus, BecomesAnError) {
    EXPECT_NO_THROW(NmIPP::ThrowIPPStatus(0));
    EXPECT_THROW(NmIPP::ThrowIPPStatus(-4), std::bad_alloc);
    EXPECT_THROW(NmIPP::ThrowIPPStatus(-9), std::bad_alloc);
    for (const IppStatus status : {-8, 7}) {
        try {
            NmIPP::ThrowIPPStatus(status);
            ADD_FAILURE();
        } catch (const NmIPP::CmIPPError& error) {
            EXPECT_EQ(error.GetStatus(), status);
            EXPECT_EQ(error.GetErrorCode(), NmError::CmIntegrityErrorCode::OutOfRange);
            EXPECT_EQ(error.GetMessage(),
                      NmIPP::FormatIPPStatus("Integrated Performance Primitives (IPP) error", status));
            const std::unique_ptr<NmError::CmError> clone(error.Clone());
            EXPECT_NE(NmError::FindCause<NmError::CmIntegrityError>(*clone), nullptr);
        }
    }
}

TEST(PrimitivesSetUp, SupportsTheProcessorThatRunsIt) {
    EXPECT_TRUE(CmAutoInitializeIPP::InitializeIPP());
    EXPECT_NO_THROW(CmAutoInitializeIPP::EnsureInitialized());
}

TEST(RoundingGuard, RoundsAsToldUntilItEnds) {
    volatile double one = 1, three = 3;
    const double nearest = one / three;
    const auto quotient = [&](std::uint32_t rounding) {
        const FpuRoundingModeGuard guard(rounding);
        volatile double result = one / three;
        return result;
    };
    EXPECT_EQ(quotient(0), nearest);
    EXPECT_EQ(quotient(1), nearest);
    EXPECT_GT(quotient(2), nearest);
    EXPECT_EQ(quotient(3), nearest);
    const FpuRoundingModeGuard up(2);
    EXPECT_GT(quotient(7), nearest);
    EXPECT_EQ(quotient(1), nearest);
    EXPECT_EQ(std::fegetround(), FE_UPWARD);
}
