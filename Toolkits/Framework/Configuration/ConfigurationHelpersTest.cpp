/*
 * Checks the readers of the shared settings, the merging of waiting updates and the parser for
 * mask text. Authorization and mask texts run through tables of cases, whose first field becomes
 * the name of the test. ErrorOf turns an argument error into one string, so a single comparison
 * covers both its kind and the element it names. Describe wraps a fragment in a document for the
 * readers that expect one.
 */
#include "Toolkits/Framework/Configuration/ConfigurationHelpers.h"

#include <gmock/gmock.h>

#include <stdexcept>

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Configuration/WaitingUpdates.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

using namespace NmToolkit;

// Returns the error's code and arguments, such as "0 /authorization/password".
template <class Work>
static std::string ErrorOf(Work&& work) {
    // The codes in the expected strings are 0 for InvalidType, 1 for InvalidValue and 2 for
    // MissingValue. An empty result means that nothing was thrown, and an exception of another
    // type escapes and fails the test.
    try {
        work();
    } catch (const ImInvalidArgumentError& error) {
        std::string text = std::to_string(error.GetErrorCode());
        for (const std::string& argument : error.GetArguments()) text += " " + argument;
        return text;
    }
    return "";
}

// One text and what is expected of it. The secret is the user name, password, token and update key
// joined in that order, so "up" stands for user "u" with password "p", and "tk" for token "t" with
// update key "k".
struct SmAuthorizationCase {
    const char* name;
    const char* text;
    SmAuthorizationMethod method;
    bool isWindows;
    const char* secret;
};
class CmAuthorization : public testing::TestWithParam<SmAuthorizationCase> {};

TEST_P(CmAuthorization, IsRead) {
    const SmAuthorizationCase& c = GetParam();
    const SmAuthorizationSettings settings = ReadAuthorizationConfiguration(c.text);
    EXPECT_EQ(settings.method, c.method);
    EXPECT_EQ(settings.isWindows, c.isWindows);
    // Joining the four fields also shows that those the method does not use have stayed empty.
    EXPECT_EQ(settings.userName + settings.password + settings.token + settings.updateKey, c.secret);
}
using Method = SmAuthorizationMethod;
// "Basic" and "Anonymous" with a capital letter show that case does not matter. The Windows case
// expects BasicSOAP and differs from BasicIsSOAP only in the flag.
INSTANTIATE_TEST_SUITE_P(
    , CmAuthorization,
    testing::Values(
        SmAuthorizationCase{"Anonymous", "<authorization method='anonymous'/>", Method::Anonymous, false, ""},
        SmAuthorizationCase{"AnonymousWithPassword",
                            "<authorization method='Anonymous'><password>p</password></authorization>",
                            Method::Anonymous, false, "p"},
        SmAuthorizationCase{"MethodAsElement", "<authorization><method>anonymous</method></authorization>",
                            Method::Anonymous, false, ""},
        SmAuthorizationCase{
            "BasicIsSOAP",
            "<authorization method='Basic'><user_name>u</user_name><password>p</password></authorization>",
            Method::BasicSOAP, false, "up"},
        SmAuthorizationCase{"BasicHTTP",
                            "<authorization method='basic'><user_name>u</user_name><password>p</password>"
                            "<protocol>http</protocol></authorization>",
                            Method::BasicHTTP, false, "up"},
        SmAuthorizationCase{
            "Windows", "<authorization method='windows'><user_name>u</user_name><password>p</password></authorization>",
            Method::BasicSOAP, true, "up"},
        SmAuthorizationCase{"Token", "<authorization method='token'><token update_key='k'>t</token></authorization>",
                            Method::Token, false, "tk"}),
    [](const auto& info) { return std::string(info.param.name); });

TEST(Authorization, ErrorsNameTheInvalidElement) {
    const auto errorOf = [](const std::string& text) { return ErrorOf([&] { ReadAuthorizationConfiguration(text); }); };
    // Text that is no XML and a wrong root element give the same code, but only the first names
    // the root with a slash.
    EXPECT_EQ(errorOf("no xml"), "2 /authorization");
    EXPECT_EQ(errorOf("<other/>"), "2 authorization");
    EXPECT_EQ(errorOf("<authorization/>"), "0 /authorization/method");
    EXPECT_EQ(errorOf("<authorization method='card'/>"), "1 /authorization/method card");
    EXPECT_EQ(errorOf("<authorization method='token'><token>t</token></authorization>"),
              "0 /authorization/token/update_key");
    // The user name is valid here, so the error can only come from the lookup of the password.
    EXPECT_EQ(errorOf("<authorization method='basic'><user_name>u</user_name></authorization>"),
              "2 /authorization/password");
    // Both elements exist but are empty. The user name is read first and is therefore the one that
    // is named.
    EXPECT_EQ(errorOf("<authorization method='basic'><user_name/><password/></authorization>"),
              "0 /authorization/user_name");
    EXPECT_EQ(errorOf("<authorization method='basic'><user_name>u</user_name><password>p</password>"
                      "<protocol>FTP</protocol></authorization>"),
              "1 /authorization/protocol FTP");
}

// Puts the fragment under /toolkit/config, where the absolute paths of the readers look for it. An
// empty string gives a configuration without settings.
static CmToolkitDescription Describe(const std::string& config) {
    return NmXerces::CmXmlWrapper::LoadXml("<toolkit><config>" + config + "</config></toolkit>");
}

TEST(ExportSpan, IsReadAsItIs) {
    // The end is half a second before the begin. The span must come back as 2000 to 1500 ms,
    // neither swapped nor rejected.
    const auto span = ReadExportSpan(Describe("<span begin='1970-01-01T00:00:02Z' end='1970-01-01T00:00:01.5Z'/>"));
    EXPECT_EQ(span.GetBegin().GetAsMilliseconds(), 2000);
    EXPECT_EQ(span.GetEnd().GetAsMilliseconds(), 1500);
    EXPECT_EQ(ErrorOf([] { ReadExportSpan(Describe("")); }), "2 /toolkit/config/span");
    EXPECT_EQ(ErrorOf([] { ReadExportSpan(Describe("<span begin='1970-01-01T00:00:02Z'/>")); }),
              "2 /toolkit/config/span/end");
    // The end is missing as well, but begin is read first and its error wins.
    EXPECT_EQ(ErrorOf([] { ReadExportSpan(Describe("<span begin='yesterday'/>")); }), "0 /toolkit/config/span/begin");
}

TEST(RemovableMasks, AreLiftedOnlyByTheWordTrue) {
    for (const char* word : {"true", "True", "TRUE"})
        EXPECT_TRUE(ReadRemovableMasksLifted(
            Describe("<removable_masks_lifted>" + std::string(word) + "</removable_masks_lifted>")));
    // Covers a missing element, an empty one, the word for false and an unknown word. None of them
    // may lift the masks or throw.
    for (const char* text : {"", "<removable_masks_lifted/>", "<removable_masks_lifted>False</removable_masks_lifted>",
                             "<removable_masks_lifted>yes</removable_masks_lifted>"})
        EXPECT_FALSE(ReadRemovableMasksLifted(Describe(text))) << text;
}

// An update is dropped only if a later one sets everything it sets. Mask "a" gives way to the
// update with mask "b", but that one survives mask "c", because "c" does not set "on" as well.
// Token "1" gives way to token "2".
TEST(WaitingUpdates, StayWholeUntilALaterOneSetsTheSame) {
    CmWaitingUpdates updates;
    for (const ConfigurationList& settings : std::vector<ConfigurationList>{
             {{"mask", "a"}}, {{"mask", "b"}, {"on", "true"}}, {{"token", "1"}}, {{"mask", "c"}}, {{"token", "2"}}})
        updates.Add({settings});
    // Token "2" stays although this sets the same key, because the two differ in isRefused and so
    // do not replace each other.
    updates.Add({{{"token", "3"}}, /*isRefused=*/true});
    std::vector<ConfigurationList> left;
    while (const auto update = updates.Take()) left.push_back(update->settings);
    EXPECT_EQ(left, (std::vector<ConfigurationList>{
                        {{"mask", "b"}, {"on", "true"}}, {{"mask", "c"}}, {{"token", "2"}}, {{"token", "3"}}}));
}

// The error is the exact message of the exception, or empty if the text is valid.
struct SmMaskTextCase {
    const char* name;
    const char* text;
    const char* error;
};
class CmMaskText : public testing::TestWithParam<SmMaskTextCase> {};

TEST_P(CmMaskText, ErrorsDescribeTheFault) {
    std::string error;
    try {
        PrivacyMaskFromString(GetParam().text);
    } catch (const std::invalid_argument& thrown) {
        error = thrown.what();
    }
    // Stands after the handler so that valid texts are compared too: without an exception, error
    // is still empty.
    EXPECT_EQ(error, GetParam().error);
}
// "Good" ends without a semicolon, so the last one is optional. A size of 0x0 is an empty mask,
// but 3x0 is an error, since a single zero makes no grid. 9999 is the largest size allowed, so
// 10000 is the first that fails. RowMissing announces two rows and gives one.
INSTANTIATE_TEST_SUITE_P(, CmMaskText,
                         testing::Values(SmMaskTextCase{"Good", "3x2;010;000", ""}, SmMaskTextCase{"Empty", "0x0", ""},
                                         SmMaskTextCase{"NoSize", ";010", "Grid size is not specified in the mask"},
                                         SmMaskTextCase{"NoNumber", "3xa;", "Size is not a valid integer"},
                                         SmMaskTextCase{"NoRows", "3", "Size is not a valid integer"},
                                         SmMaskTextCase{"Negative", "-1x-1;", "Size is not a valid integer"},
                                         SmMaskTextCase{"TooLarge", "10000x1;", "Size is larger than limit: 9999"},
                                         SmMaskTextCase{"OneZero", "3x0;",
                                                        "Invalid dimension, one and only one dimension is zero"},
                                         SmMaskTextCase{"RowMissing", "3x2;010;",
                                                        "Not all rows has the number of columns defined in the size"},
                                         SmMaskTextCase{"OddCell", "3x1;012;", "A cell contains an invalid value."}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(MaskText, ReadsTheCellsRowByRow) {
    const auto grid = PrivacyMaskFromString("3x2;010;000;ignored");
    // The size is given as columns, then rows, as in the text.
    EXPECT_EQ(grid.GetSize(), (std::pair<std::uint64_t, std::uint64_t>(3, 2)));
    // Cells are addressed by row, then column. The 1 in "010" is at row 0, column 1, and the same
    // column in row 1 is 0. Text after the announced rows is not read as cells.
    EXPECT_TRUE(grid.IsCellMasked(0, 1));
    EXPECT_FALSE(grid.IsCellMasked(1, 1));
}
