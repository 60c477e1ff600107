/*
 * Checks that errors keep their class and code as a cause, that codes stay out of descriptions,
 * and that the reaction to a fatal error can be switched.
 */
#include <gtest/gtest.h>

#include <stdexcept>
#include <type_traits>

#include "Database/Errors/CodedErrors.h"
#include "Database/Errors/FatalError.h"

namespace NmDatabase {
namespace {

// Both have the kind WriteCursor, so only their types let a handler treat a full disk differently.
static_assert(!std::is_base_of_v<CmWriteCursorError, CmWriteCursorNoDiskSpaceError>);
// Both use SmDumpCodes, so this holds only as long as their kinds differ.
static_assert(!std::is_same_v<CmDumpReaderError, CmDumpWriterError>);

template <class E>
void ExpectFoundAsCause(const E& cause, SmErrorKind kind) {
    // The outer error holds a clone of the cause. A class without its own Clone would be stored as
    // its base class, and the search below would find nothing.
    const CmDatabaseError outer("outer", "Failed!", cause);
    const E* found = NmError::FindCause<E>(outer);
    // An ASSERT leaves the function on failure, which keeps the next line from using a null
    // pointer.
    ASSERT_NE(found, nullptr) << typeid(E).name();
    EXPECT_EQ(found->GetErrorKind(), kind);
}

TEST(DatabaseErrors, KeepTheirClassAsACause) {
    ExpectFoundAsCause(StorageError("l", "m", NmError::CmError("l", "m")), SmErrorKind::Storage);
    ExpectFoundAsCause(CryptographicError("l", "m"), SmErrorKind::General);
    ExpectFoundAsCause(TableReservationError("l", "m"), SmErrorKind::General);
    ExpectFoundAsCause(TableDatabaseException("l", "m"), SmErrorKind::General);
    ExpectFoundAsCause(TableDatabaseReadOnlyException("l", "m"), SmErrorKind::General);
    ExpectFoundAsCause(CmWriteCursorNoDiskSpaceError("l", "m", CmWriteCursorNoDiskSpaceError::NoDiskSpace),
                       SmErrorKind::WriteCursor);
}

TEST(DatabaseErrors, CarryTheCodeWithoutDescribingIt) {
    const CmTableError error("a", "Outer!", CmTableError::Open, CmBlockError("b", "Inner!", CmBlockError::Scan));
    // The inner code is found although the outer error has a code of its own.
    EXPECT_EQ(NmError::FindCause<CmBlockError>(error)->GetErrorCode(), CmBlockError::Scan);
    EXPECT_EQ(DescribeError(error), "a: Outer!\nb: Inner!");
    EXPECT_EQ(DescribeError(error, "Add"), "a: Outer!\nb: Inner! in Add");
}

TEST(DatabaseErrors, CatalogueErrorShowsTheResultCode) {
    try {
        ThrowTableDatabaseExceptionWithCode(NM_LOCATION, "SQL execution failed", 5);
    } catch (const TableDatabaseException& error) {
        // what() gives the message without the location, unlike DescribeError above.
        EXPECT_STREQ(error.what(), "SQL execution failed with error code: 5");
    }
    EXPECT_THROW(ThrowTableDatabaseReadOnlyException(NM_LOCATION, "m"), TableDatabaseReadOnlyException);
}

TEST(FatalErrorDeathTest, AbortsUnlessToldToThrow) {
    // The statement runs in a child process, so the abort does not end the test run. This needs
    // the default action, hence it comes before the switch.
    EXPECT_DEATH(RaiseFatalError("Impossible state"), "Impossible state");
    const SmFatalErrorAction previous = SetFatalErrorAction(SmFatalErrorAction::Throw);
    EXPECT_THROW(RaiseFatalError("Impossible state"), std::runtime_error);
    // The action belongs to the whole process, so later tests would otherwise get an exception
    // instead of an abort.
    SetFatalErrorAction(previous);
}

}  // namespace
}  // namespace NmDatabase
