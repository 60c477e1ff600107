/*
 * Tests the lens reader on small XML documents built from text. The constants each extend the one
 * before by one valid element, so a test can stop at a chosen check or go on to the lens profile.
 * The tests cover a full profile, the reason for each refusal, and the profiles that throw.
 */
#include "MediaProcessing/LensConfiguration/LensConfiguration.h"

#include <gtest/gtest.h>

#include "Testing/Errors.h"

namespace NmMediaProcessing {
namespace {

// The constants use mixed case on purpose of comparison: the reader looks for "yes", "ground" and
// "immervision" without regard to case.
const std::string Enabled = "<enabled>YES</enabled>";
const std::string Mounted = Enabled + "<cameramount>Ground</cameramount>";
const std::string Typed = Mounted + "<type>ImmerVision</type>";

std::unique_ptr<ImPanoramicLensConfiguration> Load(const std::string& content, std::string& error) {
    const std::string text = "<camera><panoramiclens>" + content + "</panoramiclens></camera>";
    return LoadLensConfiguration(*NmXerces::CmXmlWrapper::LoadXml(text), error);
}

// Returns a copy, because the loaded lens is destroyed at the end of the return statement. The
// cast to a reference throws if the lens is of another type.
CmImmerVisionLensConfiguration LoadProfile(const std::string& profile) {
    std::string error;
    return dynamic_cast<CmImmerVisionLensConfiguration&>(
        *Load(Typed + "<immervision><lensprofile>" + profile + "</lensprofile></immervision>", error));
}

TEST(LensConfiguration, ReadsTheProfile) {
    const auto lens = LoadProfile("<rpl>A0**V</rpl><name>Lobby</name><fovangle>187.5</fovangle>");
    EXPECT_EQ(lens.GetCameraMount(), SmCameraPosition::Ground);
    EXPECT_EQ(lens.GetRPL(), "A0**V");
    EXPECT_EQ(lens.GetName(), "Lobby");
    // 187.5 has an exact binary form, so comparing for equality is sound.
    EXPECT_EQ(lens.GetFovAngle(), 187.5f);
    // An element without text keeps the default field of view.
    EXPECT_EQ(LoadProfile("<rpl>A</rpl><fovangle/>").GetFovAngle(), 180);
}

TEST(LensConfiguration, GivesTheReasonForARefusal) {
    const std::pair<std::string, std::string> cases[] = {
        {"<enabled/>", "<enabled> node not found"},
        {"<enabled>true</enabled>", "lens not enabled"},
        {Enabled, "<cameramount> node not found"},
        {Enabled + "<cameramount>roof</cameramount>", "Unknown cameramount:roof"},
        {Mounted, "lens <type> node not found"},
        {Mounted + "<type>pinhole</type>", "lens type unknown:pinhole"},
        {Typed, ""},
    };
    for (const auto& [content, reason] : cases) {
        // The old text shows that the reader clears the error even when it has no reason to give.
        std::string error = "stale";
        EXPECT_EQ(Load(content, error), nullptr) << content;
        EXPECT_EQ(error, reason);
    }
    // A document without a lens element also gives null.
    std::string error;
    EXPECT_EQ(LoadLensConfiguration(*NmXerces::CmXmlWrapper::LoadXml("<camera/>"), error), nullptr);
}

TEST(LensConfiguration, ThrowsForABadProfile) {
    // Without a code the XML is readable, but the constructor refuses it.
    EXPECT_EQ(NmTesting::CodeOf<NmError::CmIntegrityError>([] { LoadProfile("<name>Lobby</name>"); }),
              NmError::CmIntegrityErrorCode::InvalidInput);
    EXPECT_THROW(LoadProfile("<rpl>A</rpl><fovangle>wide</fovangle>"), NmXerces::CmXmlError);
}

}  // namespace
}  // namespace NmMediaProcessing
