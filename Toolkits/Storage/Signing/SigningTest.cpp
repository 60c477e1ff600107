#include <Ostrakit/ToolkitError.h>
#include <gtest/gtest.h>

#include "Toolkits/Storage/Signing/SignatureGenerator.h"

namespace NmToolkit {
namespace {

using namespace NmDatabase;
using NmTimeStamp::CmTimeStamp;
using CmBytes = std::vector<std::uint8_t>;
using enum CmSignatureChain::SmKind;

const CmCertificate& GetCertificate(int index) {
    static const std::vector<CmCertificate> certificates = [] {
        std::vector<CmCertificate> made(2);
        for (CmCertificate& each : made) each.GenerateSorvaneCertificate("Signer");
        return made;
    }();
    return certificates[index];
}

CmRecord MakeGroup(int index, const char* content = "original") {
    const CmTimeStamp first(1000 * index), second(1000 * index + 40);
    const std::string text = content + std::to_string(index);
    const SmRecordData parts[] = {{first, first, 0, 3, "key"}, {second, second, 0, text.size(), text.data()}};
    return CmRecord(parts);
}

CmBytes ToBytes(const CmSignature& signature) {
    const auto record = signature.SerializeToRecord();
    return {record->GetPayload().begin(), record->GetPayload().end()};
}

struct SmItem {
    CmRecord record;
    std::optional<CmBytes> signature = {};
    bool transcoded = false;
};
using CmRun = std::vector<SmItem>;

// Gives the items from `first` up to `end` one signature, and returns its link.
std::string Sign(CmRun& run, int first, int end, const std::string& link, int key = 0, bool unchained = false) {
    CmSignature signature;
    signature.SetHashingAlgorithm(signing_algorithm_t::Sha2);
    signature.SetInitialHash(link);
    signature.SetUnchained(unchained);
    for (int i = first; i < end; ++i)
        signature.AddHashes(CalculateRecordHashes(run[i].record, signing_algorithm_t::Sha2));
    std::string next = signature.Sign(GetCertificate(key));
    for (int i = first; i < end; ++i) run[i].signature = ToBytes(signature);
    return next;
}

// Nine records under three signatures.
CmRun MakeRun() {
    CmRun run;
    for (int i = 0; i < 9; ++i) run.push_back({MakeGroup(i)});
    Sign(run, 6, 9, Sign(run, 3, 6, Sign(run, 0, 3, "")));
    return run;
}

// Returns the details of the error up to the time stamp, or "" if the run verifies.
std::string Check(CmSignatureChain::SmKind kind, const CmRun& run, CmSignatureWriter writer = {}) {
    CmSignatureChain chain(kind, std::move(writer));
    try {
        for (const SmItem& item : run) {
            CmHashedRecord record(item.record);
            if (item.transcoded)
                chain.PassTranscoded();
            else if (item.signature)
                chain.Verify(record, *item.signature);
            else
                chain.PassUnsigned(record.GetBeginTime());
        }
    } catch (const ImSigningError& error) {
        return error.GetDetails().substr(0, error.GetDetails().find(':'));
    }
    return chain.IsAbandoned() ? "abandoned" : "";
}

TEST(SignatureChain, AcceptsAndRefusesByItsKind) {
    const char *const unverified = "Could not verify record at time stamp",
                      *const unconsumed = "Some hashes were not consumed from signature!",
                      *const link = "Verification of signature link failed!",
                      *const forged = "Verification of signature failed!";
    const auto erase = [](int first, int end) {
        return [=](CmRun& run) { run.erase(run.begin() + first, run.begin() + end); };
    };
    const auto transcode = [](int first, int end) {
        return [=](CmRun& run) {
            for (int i = first; i < end; ++i) run[i].transcoded = true;
        };
    };
    // Leaves only the third record of the first signature, as thinning does with an archive.
    const auto thin = [](CmRun& run) {
        auto source = std::make_unique<CmSignature>();
        source->DeserializeFromByteArray(*run[2].signature);
        run.erase(run.begin(), run.begin() + 2);
        CmSignature thinned;
        thinned.SetHashingAlgorithm(signing_algorithm_t::Sha2);
        thinned.AddHashes(CalculateRecordHashes(run[0].record, signing_algorithm_t::Sha2));
        thinned.SetSourceSignature(std::move(source));
        thinned.SetUnchained(true);
        thinned.Sign(GetCertificate(0));
        run[0].signature = ToBytes(thinned);
    };
    const struct {
        const char* name;
        std::function<void(CmRun&)> change;
        const char *recorded, *exported;
    } cases[] = {
        {"Untouched", erase(0, 0), "", ""},
        {"BeginsInsideASignature", erase(0, 4), "", ""},
        {"EndsInsideASignature", erase(4, 9), "", ""},
        {"RecordChanged", [](CmRun& run) { run[4].record = MakeGroup(4, "changed"); }, unverified, unverified},
        {"RecordCutFromFirstSignature", erase(1, 2), unconsumed, unconsumed},
        {"RecordCutFromEndOfFirstSignature", erase(2, 3), unconsumed, unconsumed},
        {"RecordCutFromBeginOfLastSignature", erase(6, 7), unconsumed, unconsumed},
        {"RecordCutFromLastSignature", erase(7, 8), unconsumed, unconsumed},
        {"WholeSignatureCut", erase(3, 6), link, link},
        {"RecordRepeated", [](CmRun& run) { run[5] = run[4]; }, unverified, unverified},
        {"SignatureChanged",
         [](CmRun& run) {
             CmSignature signature;
             signature.DeserializeFromByteArray(*run[3].signature);
             signature.SetUnchained(true);
             run[3].signature = ToBytes(signature);
         },
         forged, forged},
        {"EmptySignature", [](CmRun& run) { run[0].signature = CmBytes(); }, unverified, unverified},
        {"FirstRecordUnsigned", [](CmRun& run) { run[0].signature.reset(); }, "", unverified},
        {"LastRecordUnsigned", [](CmRun& run) { run[8].signature.reset(); }, "", unverified},
        {"NothingSigned",
         [](CmRun& run) {
             run = {{MakeGroup(0)}, {MakeGroup(1)}};
         },
         "", ""},
        {"OtherKeyAndUnchained",
         [](CmRun& run) {
             Sign(run, 3, 6, Sign(run, 0, 3, ""), 1, true);
             Sign(run, 6, 9, "");
         },
         "", link},
        {"SecondChain",
         [](CmRun& run) {
             Sign(run, 0, 3, "", 0, true);
             Sign(run, 3, 9, "");
         },
         "", link},
        {"FirstSignatureOfSecondChainRemoved",
         [](CmRun& run) {
             Sign(run, 0, 3, "", 0, true);
             Sign(run, 6, 9, Sign(run, 3, 6, ""));
             for (int i = 3; i < 6; ++i) run[i] = {MakeGroup(i, "changed")};
         },
         link, unverified},
        {"SecondChainWithoutReason", [](CmRun& run) { Sign(run, 6, 9, ""); }, link, link},
        {"SecondChainAfterTheRecorderWasKilled",
         [](CmRun& run) {
             Sign(run, 3, 5, Sign(run, 0, 3, ""));
             run[5].signature.reset();
             Sign(run, 6, 9, "");
         },
         "", unverified},
        {"ChainOfAKilledRecorderAfterAThinnedArchive", thin, "", link},
        {"WholeSignatureCutAfterAThinnedArchive",
         [&](CmRun& run) {
             thin(run);
             erase(1, 4)(run);
         },
         link, link},
        {"Provisional", [](CmRun& run) { Sign(run, 3, 6, "Unwritten!"); }, "abandoned", link},
        {"TranscodedWithinASignature", transcode(4, 5), "", ""},
        {"TranscodedAcrossSignatures", transcode(2, 7), "", ""},
        {"CutAfterTranscodedStretch",
         [&](CmRun& run) {
             transcode(1, 2)(run);
             erase(3, 6)(run);
         },
         link, link},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        CmRun run = MakeRun();
        c.change(run);
        EXPECT_EQ(Check(Recorded, run), c.recorded);
        EXPECT_EQ(Check(Exported, run), c.exported);
    }
}

// After a reconnection, the first table ends with a copy of the group with which the second begins.
TEST(SignatureChain, AcceptsTheLongerCopyOfARepeatedGroup) {
    const auto makeCopy = [](int pictures) {
        std::vector<SmRecordData> parts;
        for (int i = 0; i < pictures; ++i) parts.push_back({CmTimeStamp(2000 + i), CmTimeStamp(2000 + i), 0, 3, "key"});
        return SmItem{CmRecord(parts)};
    };
    for (const auto& [first, second] : {std::pair(2, 5), {5, 5}, {5, 2}}) {
        SCOPED_TRACE(std::to_string(first) + " and " + std::to_string(second));
        CmRun before{{MakeGroup(0)}, {MakeGroup(1)}, makeCopy(first)}, after{makeCopy(second), {MakeGroup(3)}};
        Sign(before, 0, 3, "", 0, true);
        Sign(after, 0, 2, "");
        (first > second ? after : before).erase(first > second ? after.begin() : before.end() - 1);
        before.insert(before.end(), after.begin(), after.end());
        EXPECT_EQ(Check(Recorded, before), "");
        before.erase(before.begin() + 2);
        EXPECT_EQ(Check(Recorded, before), "Some hashes were not consumed from signature!") << "Both are gone.";
    }
}

TEST(SignatureChain, TellsWhatItCouldNotVerify) {
    CmRun run = MakeRun();
    const auto check = [&] {
        CmSignatureChain chain(Recorded, {});
        for (const SmItem& item : run) {
            CmHashedRecord record(item.record);
            item.signature ? chain.Verify(record, *item.signature) : chain.PassUnsigned(record.GetBeginTime());
        }
        return std::pair(chain.HasUnverifiedRecords(), chain.HasKeyChanged());
    };
    EXPECT_EQ(check(), std::pair(false, false));
    Sign(run, 6, 9, Sign(run, 3, 6, Sign(run, 0, 3, "")), 1);
    EXPECT_EQ(check(), std::pair(false, true));
    run.back().signature.reset();
    EXPECT_EQ(check(), std::pair(true, true));
}

TEST(SignatureChain, WritesEachSignatureOnceAndUnchanged) {
    const CmRun run = MakeRun();
    std::vector<CmBytes> written;
    EXPECT_EQ(Check(Recorded, run, [&](const CmSignature& signature) { written.push_back(ToBytes(signature)); }), "");
    EXPECT_EQ(written, (std::vector{*run[0].signature, *run[3].signature, *run[6].signature}));
}

TEST(SignatureGenerator, ChainsOneSignaturePerRecordAndEndsTheChain) {
    CmRun run{{MakeGroup(0)}, {MakeGroup(1)}, {MakeGroup(2)}};
    std::vector<bool> unchained;
    CmSignatureGenerator generator(GetCertificate(0), [&](const CmSignature& signature) {
        EXPECT_EQ(signature.HasInitialHash("InitialHash"), unchained.empty());
        run.at(unchained.size()).signature = ToBytes(signature);
        unchained.push_back(signature.IsUnchained());
    });
    for (const SmItem& item : run) {
        CmHashedRecord record(item.record);
        generator.Add(record);
    }
    generator.Finish();
    EXPECT_EQ(unchained, (std::vector{false, false, true}));
    EXPECT_EQ(Check(Exported, run), "");
}

}  // namespace
}  // namespace NmToolkit
