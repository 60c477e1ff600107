/*
 * Provokes errors in many kinds of functions and checks their location text, system error codes,
 * cause chains and copies. The helpers in NmProbe throw through NM_THROW, and Catch turns a thrown
 * error into a heap clone that a test can examine after the handler has ended. The Linux code
 * turns ECONNREFUSED into 10061, so tests that set errno to it also see whether the translation
 * took place. A static object throws once before main and once after it.
 */
#include "Primitives/Error/Error.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <thread>
#include <utility>

namespace NmProbe {

class CmProbeError : public NmError::CmCodedError<CmProbeError> {
    using CmCodedError::CmCodedError;
};
struct CmProbeErrorCode {};

class CmProbe {
public:
    void FailMember(int) const { NM_THROW(CmProbeError, "Error probing!", 7); }
    bool operator<(const CmProbe&) const { NM_THROW(NmError::CmError, "Error comparing!"); }
};
template <class T>
class CmProbeQueue {
public:
    void Fail() { NM_THROW(NmError::CmError, "Error queueing!"); }
};

void FailInLambda() {
    [](int) { NM_THROW(NmError::CmError, "Error in lambda!"); }(0);
}

void FailSystemCall() {
    // The 1000-character string is too long for a string's inner buffer, so memory is allocated
    // and freed around the failure, and errno has to survive that. Its substr(999) leaves one
    // character, which makes the message "x failed".
    errno = ECONNREFUSED;
    NM_THROW(NmError::CmSystemError, std::string(1000, 'x').substr(999) + " failed");
}

template <class Work>
std::unique_ptr<NmError::CmError> Catch(Work&& work) {
    try {
        work();
    } catch (const NmError::CmError& error) {
        // The caught object dies with the handler, so the caller gets a clone of its own. Work
        // that throws nothing gives null, and exceptions of other types pass through.
        return std::unique_ptr<NmError::CmError>(error.Clone());
    }
    return nullptr;
}

}  // namespace NmProbe

using namespace NmError;
using namespace NmProbe;

TEST(Location, NamesFunctionFileAndLine) {
    // NM_LOCATION has to stay on the line right after this one, or the + 1 no longer fits.
    const int line = __LINE__ + 1;
    const std::string here = NM_LOCATION;
    EXPECT_TRUE(here.ends_with("::TestBody (line Primitives/Error/ErrorTest.cpp, " + std::to_string(line) + ")"))
        << here;

    const auto functionOf = [](auto&& work) {
        const std::string location = Catch(work)->GetLocation();
        return location.substr(0, location.find(" (line "));
    };
    EXPECT_EQ(functionOf([] { CmProbe().FailMember(1); }), "NmProbe::CmProbe::FailMember");
    EXPECT_EQ(functionOf([] { (void)(CmProbe() < CmProbe()); }), "NmProbe::CmProbe::operator<");
    EXPECT_EQ(functionOf([] { CmProbeQueue<CmProbe>().Fail(); }), "NmProbe::CmProbeQueue<NmProbe::CmProbe>::Fail");
    EXPECT_EQ(functionOf([] { FailInLambda(); }), "NmProbe::FailInLambda");
}

TEST(Location, NameIsCutOutOfWhatTheCompilerSays) {
    EXPECT_EQ(QualifiedFunctionName("int main(int, char**)"), "main");
    EXPECT_EQ(
        QualifiedFunctionName("std::map<int, std::string>& NmA::CmB::Get(const std::function<void (int)>&) const"),
        "NmA::CmB::Get");
    EXPECT_EQ(QualifiedFunctionName("NmA::CmB::operator bool() const"), "NmA::CmB::operator bool");
    EXPECT_EQ(QualifiedFunctionName("bool NmA::CmB::operator()(int) const"), "NmA::CmB::operator()");
    EXPECT_EQ(QualifiedFunctionName("void NmA::Do(T, U) [with T = int; U = char]"), "NmA::Do");
    // Template parameters that are part of the name get their values from the bracket: T becomes
    // char and N becomes 3. In the case before, T and U occur only in the parameter list, which is
    // cut off.
    EXPECT_EQ(QualifiedFunctionName("void NmA::CmB<T, N>::Do() [with T = char; int N = 3]"), "NmA::CmB<char, 3>::Do");
    EXPECT_EQ(QualifiedFunctionName("void {anonymous}::Do()"), "{anonymous}::Do");
}

TEST(SystemError, KeepsErrnoAcrossTheTextsAndAddsTheSystemsText) {
    const auto error = Catch(FailSystemCall);
    const auto* system = FindCause<CmSystemError>(*error);
    ASSERT_NE(system, nullptr);
    EXPECT_EQ(system->GetErrorCode(), 10061u);
    EXPECT_EQ(system->GetMessage(), std::string("x failed : ") + strerrordesc_np(ECONNREFUSED));
    EXPECT_EQ(system->GetDescription(), system->GetLocation() + system->what() + ": GetLastError() : 10061");
}

// Each number gives a separate throw site, which all threads reach for the first time at once.
template <int Site>
void FailTogether(std::atomic<int>& arrivals, int threads) {
    // Site 0 waits for 3 arrivals, site 1 for 6, and so on. A thread gets to the next site only
    // after all three have arrived here, so the sum alone tells that everybody is present.
    for (++arrivals; arrivals < threads * (Site + 1);) std::this_thread::yield();
    errno = ECONNREFUSED;
    const CmSystemError error(NM_LOCATION, "");
    EXPECT_EQ(error.GetErrorCode(), 10061u);
}

TEST(SystemError, KeepsErrnoWhileAnotherThreadBuildsTheLocation) {
    std::atomic<int> arrivals{0};
    // The fold runs the sites in ascending order, as the arrival count requires. The 3 stands for
    // the two jthreads and the test's own thread; with another number of threads, the loops would
    // not end or would not line up.
    const auto failAt = [&]<int... Site>(std::integer_sequence<int, Site...>) {
        (FailTogether<Site>(arrivals, 3), ...);
    };
    constexpr std::make_integer_sequence<int, 30> sites;
    const std::jthread first(failAt, sites), second(failAt, sites);
    failAt(sites);
}

TEST(SystemError, TakesACodeSetBeforehandOnce) {
    errno = ENOENT;
    // A code set beforehand wins over errno. As a signed number, 0x80000001 is -2147483647, for
    // which the system has no text, so the fallback text appears.
    SetSystemErrorCode(0x80000001);
    const CmSystemError unknown("F", "");
    EXPECT_EQ(unknown.GetDescription(), "F : Further error description unavaliable!: GetLastError() : -2147483647");
    errno = ENOENT;
    EXPECT_EQ(CmSystemError("F", "").GetErrorCode(), std::uint32_t{ENOENT});
}

TEST(ErrorChain, ReadsFromOutsideInAndIsCopiedWhole) {
    const CmGenericError<CmProbeErrorCode, CmError> bottom("Bottom", "b", 2);
    using CmWithBase = CmGenericErrorWithBaseErrorCode<CmProbeErrorCode, CmIntegrityError, 2>;
    auto copy = std::make_unique<CmError>("", "");
    {
        const CmProbeError middle("Middle", "m", 9, bottom);
        const CmError top("Top", "t", middle);
        *copy = top;
    }
    EXPECT_EQ(copy->GetDescription(), "Top: t\nMiddle: m\nBottom: b: error code 2");
    EXPECT_STREQ(copy->what(), "t");
    EXPECT_EQ(FindCause<CmProbeError>(*copy)->GetErrorCode(), 9u);
    EXPECT_EQ(FindCause<CmSystemError>(*copy), nullptr);
    EXPECT_EQ(CmWithBase("L", "m", 5).GetDescription(), "L: m: error code 5: base error code 2");

    testing::internal::CaptureStderr();
    copy->Print();
    EXPECT_EQ(testing::internal::GetCapturedStderr(), copy->GetDescription() + "\n");
}

TEST(LastError, HoldsACopyOfTheNewest) {
    CmLastError<CmProbeError> last;
    EXPECT_EQ(last.GetLastError(), nullptr);
    last.SetLastError(CmProbeError("", "first", 1));
    last.SetLastError(CmProbeError("", "second", 2));
    EXPECT_EQ(last.GetLastError()->GetErrorCode(), 2u);
    last.ResetLastError();
    EXPECT_EQ(last.GetLastError(), nullptr);
}

// The constructor runs before main, and the destructor after it.
struct SmEarlyAndLate {
    SmEarlyAndLate() : early(Catch([] { CmProbe().FailMember(1); })) {}
    ~SmEarlyAndLate() {
        // After main, a failed expectation would no longer reach the test report, so abort has to
        // make the process fail.
        if (!Catch([] { CmProbe().FailMember(1); })) abort();
    }
    std::unique_ptr<CmError> early;
};
static const SmEarlyAndLate earlyAndLate;

TEST(Error, WorksBeforeAndAfterMain) { EXPECT_STREQ(earlyAndLate.early->what(), "Error probing!"); }
