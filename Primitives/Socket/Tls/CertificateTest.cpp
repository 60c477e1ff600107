/*
 * Checks the matching of names, the loading of PEM texts and the decoding of thumbprints. A table
 * of name pairs runs through MatchDnsName as one parameterized test. The tests after it have an
 * authority issue certificates and rearrange their PEM text to reach the single rules of FromPEM
 * and CertificateNamesHost.
 */
#include "Primitives/Socket/Tls/Certificate.h"

#include <gtest/gtest.h>

#include "Testing/TestAuthority.h"

using namespace NmSocket;

namespace {

struct SmNameCase {
    // Becomes part of the test's name, so it must be unique and may contain only letters, digits
    // and underscores.
    const char* name;
    // A string rather than a pointer, because one case has a zero byte in the middle.
    std::string certificateName;
    std::string host;
    bool matches;
};
// GoogleTest finds this by the type of its argument and prints the pair when a case fails.
void PrintTo(const SmNameCase& c, std::ostream* out) { *out << c.certificateName << " for " << c.host; }
class CmMatchDnsName : public testing::TestWithParam<SmNameCase> {};

}  // namespace

TEST_P(CmMatchDnsName, Matches) {
    EXPECT_EQ(MatchDnsName(GetParam().certificateName, GetParam().host), GetParam().matches);
}
// In NoLabel, the host leaves only "com" behind its first dot, which is not "example.com". In
// AsteriskForAMappedAddress, both sides leave "0.0.1", so only the colon makes the match fail. The
// length 25 in CutByAZeroByte is 15 characters, the zero byte and 9 more. Without it, the string
// would end at the zero byte and equal the host.
INSTANTIATE_TEST_SUITE_P(, CmMatchDnsName,
                         testing::Values(SmNameCase{"Same", "Cam.example.com", "cam.EXAMPLE.com", true},
                                         SmNameCase{"FinalDot", "cam.example.com", "cam.example.com.", true},
                                         SmNameCase{"OneLabelForTheAsterisk", "*.example.com", "cam.example.com", true},
                                         SmNameCase{"NoLabel", "*.example.com", "example.com", false},
                                         SmNameCase{"EmptyLabel", "*.example.com", ".example.com", false},
                                         SmNameCase{"TwoLabels", "*.example.com", "a.b.example.com", false},
                                         SmNameCase{"OtherSuffix", "*.example.com", "cam.example.org", false},
                                         SmNameCase{"AsteriskWithinALabel", "c*.example.com", "cam.example.com", false},
                                         SmNameCase{"AsteriskAlone", "*", "localhost", false},
                                         SmNameCase{"AsteriskForAnAddress", "*.0.0.1", "127.0.0.1", false},
                                         SmNameCase{"AsteriskForAShortAddress", "*.1", "127.1", false},
                                         SmNameCase{"AsteriskForAMappedAddress", "*.0.0.1", "::ffff:127.0.0.1", false},
                                         SmNameCase{"AddressAsAName", "127.0.0.1", "127.0.0.1", true},
                                         SmNameCase{"Nothing", "", "", false},
                                         SmNameCase{"CutByAZeroByte", std::string("cam.example.com\0.evil.org", 25),
                                                    "cam.example.com", false}),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Certificate, CommonNameCountsOnlyWithoutAlternativeNames) {
    const NmTesting::CmTestAuthority authority;
    const auto named =
        CmCertificate::FromPEM(authority.Issue({.commonName = "old.example", .names = {"a.example", "b.example"}}));
    // Asks for the second name, so the search has to go past the first entry.
    EXPECT_TRUE(CertificateNamesHost(named->GetX509(), "b.example"));
    EXPECT_FALSE(CertificateNamesHost(named->GetX509(), "old.example"));
    // The same common name without alternative names is accepted, so the refusal above came from
    // their presence.
    const auto old = CmCertificate::FromPEM(authority.Issue({.commonName = "old.example"}));
    EXPECT_TRUE(CertificateNamesHost(old->GetX509(), "old.example"));
}

TEST(Certificate, NeedsItsOwnKey) {
    const NmTesting::CmTestAuthority authority;
    const std::string one = authority.Issue({}), other = authority.Issue({});
    // Finds where the key begins, which lets the cases below cut a text into its certificate and
    // its key.
    const auto key = [](const std::string& text) { return text.find("-----BEGIN PRIVATE"); };
    EXPECT_NE(CmCertificate::FromPEM(one), nullptr);
    // Puts the key first and another certificate last. This works only because LoadPEM searches
    // for the key and the certificates separately.
    EXPECT_NE(CmCertificate::FromPEM(one.substr(key(one)) + one.substr(0, key(one)) + authority.GetPEM()), nullptr);
    EXPECT_EQ(CmCertificate::FromPEM(one.substr(0, key(one))), nullptr);
    // Both halves are well formed, so only the comparison of key and certificate can refuse them.
    EXPECT_EQ(CmCertificate::FromPEM(one.substr(0, key(one)) + other.substr(key(other))), nullptr);
    EXPECT_EQ(CmCertificate::FromPEM(""), nullptr);
}

TEST(Certificate, ThumbprintTextsBecomeBytes) {
    // Covers both cases of letters and a leading zero byte, which must not be dropped.
    EXPECT_EQ(HexTextToBytes("00fFa1"), (std::vector<std::uint8_t>{0, 255, 161}));
    EXPECT_EQ(HexTextToBytes("a1b"), (std::vector<std::uint8_t>{161, 11}));
}
