/*
 * Checks what users of an error see through its interface: kind, code, arguments and message, then
 * the description of nested errors and its survival through cloning, and last the fallback for
 * unsuitable formats.
 */
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

#include <gmock/gmock.h>

using namespace NmToolkit;
using testing::ElementsAre;

TEST(ToolkitErrors, TellKindNumberArgumentsAndMessage) {
    // The value looks like a placeholder itself, to show that inserted arguments are not
    // substituted again.
    const CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue> error("name", "x%2%");
    EXPECT_EQ(error.GetMessage(), "Argument 'name' has invalid value 'x%2%' specified!");
    EXPECT_STREQ(error.what(), error.GetMessage().c_str());
    EXPECT_EQ(error.GetTypeName(), "NmToolkit::ImInvalidArgumentError");
    EXPECT_EQ(error.GetErrorCode(), 1u);
    EXPECT_THAT(error.GetArguments(), ElementsAre("name", "x%2%"));
    EXPECT_EQ(CmFileError<ImFileError::MakeDirectory>("/x").GetErrorCode(), 17u);
}

TEST(ToolkitErrors, DescribeTheWholeChain) {
    const auto thrown = [] {
        try {
            throw CmStreamError<ImStreamError::Read>("outer", CmNotConnectedError<ImNotConnectedError::NotConnected>(
                                                                  "", CmBreakError<ImBreakError::Requested>("d")));
        } catch (const ImStreamError& error) {
            // The clone outlives the thrown object, which is destroyed when the handler ends.
            return std::unique_ptr<ImToolkitError>(error.Clone());
        }
    }();
    EXPECT_EQ(thrown->GetDescription(),
              "Error reading from stream! : outer\n"
              "  Not connected to toolkit! : \n"
              "  The operation received a break request! : d");
    const std::unique_ptr<ImToolkitError> copy(thrown->Clone());
    // Different addresses show that the inner error was copied, not shared.
    EXPECT_NE(copy->GetInnerError(), thrown->GetInnerError());
    EXPECT_EQ(copy->GetDescription(), thrown->GetDescription());
}

TEST(ToolkitErrors, AFormatThatDoesNotFitNeverThrows) {
    // The first format lacks an argument and the second gets one too many; both return the format
    // first.
    EXPECT_THAT(FormatToolkitMessage("'%1%'", {}), testing::StartsWith("'%1%'; "));
    EXPECT_THAT(FormatToolkitMessage("%1%", {"a", "b"}), testing::StartsWith("%1%; "));
}
