/*
 * Runs a signature chain and a signature generator over short runs of records built in memory. The
 * usual path is to take the nine records of MakeRun, change, remove or sign some of them again,
 * and let Check feed the result to a chain and return a short verdict. Each item carries its own
 * copy of its signature as bytes, so a test can alter one item and leave its neighbours alone.
 * Many changes are judged twice, since a run that passes as Recorded may be refused as Exported.
 */
#include <Ostrakit/ToolkitError.h>
#include <gtest/gtest.h>

#include "Toolkits/Storage/Signing/SignatureChain.h"
#include "Toolkits/Storage/Signing/SignatureGenerator.h"

namespace NmToolkit {
namespace {

using namespace NmDatabase;
using NmTimeStamp::CmTimeStamp;
using CmBytes = std::vector<std::uint8_t>;
using enum CmSignatureChain::SmKind;

// Both certificates are made on the first call and then shared by the tests. Only 0 and 1 are
// valid; tests use 1 where the key has to change.
const CmCertificate& GetCertificate(int index) {
    static const std::vector<CmCertificate> certificates = [] {
        std::vector<CmCertificate> made(2);
        for (CmCertificate& each : made) each.GenerateSorvaneCertificate("Signer");
        return made;
    }();
    return certificates[index];
}

// The two parts are 40 ms apart and only the second depends on the index: MakeGroup(4) has "key"
// at 4000 and "original4" at 4040.
CmRecord MakeGroup(int index, const char* content = "original") {
    const CmTimeStamp first(1000 * index), second(1000 * index + 40);
    const std::string text = content + std::to_string(index);
    const SmRecordData parts[] = {{first, first, 0, 3, "key"}, {second, second, 0, text.size(), text.data()}};
    return CmRecord(parts);
}

// The bytes are copied because the serialized record is held only within this function.
CmBytes ToBytes(const CmSignature& signature) {
    const auto record = signature.SerializeToRecord();
    return {record->GetPayload().begin(), record->GetPayload().end()};
}

// One entry of a table as a reader would meet it. If `transcoded` is set, Check ignores the
// signature.
struct SmItem {
    CmRecord record;
    // No value means an unsigned record. An empty vector is different: it is a signature without
    // content, which the "EmptySignature" case expects to be refused.
    std::optional<CmBytes> signature = {};
    bool transcoded = false;
};
using CmRun = std::vector<SmItem>;

// Gives the items from `first` up to `end` one signature, and returns its link.
std::string Sign(CmRun& run, int first, int end, const std::string& link, int key = 0, bool unchained = false) {
    // `end` is exclusive, so Sign(run, 3, 6, link) covers records 3, 4 and 5.
    CmSignature signature;
    signature.SetHashingAlgorithm(signing_algorithm_t::Sha2);
    signature.SetInitialHash(link);
    signature.SetUnchained(unchained);
    for (int i = first; i < end; ++i)
        signature.AddHashes(CalculateRecordHashes(run[i].record, signing_algorithm_t::Sha2));
    // Signing needs the hashes, the link and the flag in place, and has to precede ToBytes, so
    // that each item gets the finished signature.
    std::string next = signature.Sign(GetCertificate(key));
    for (int i = first; i < end; ++i) run[i].signature = ToBytes(signature);
    return next;
}

// Nine records under three signatures.
CmRun MakeRun() {
    CmRun run;
    for (int i = 0; i < 9; ++i) run.push_back({MakeGroup(i)});
    // The innermost call runs first: records 0 to 2 start the chain with an empty link, 3 to 5
    // continue from it, and 6 to 8 from those. No signature is marked as the end of the chain.
    Sign(run, 6, 9, Sign(run, 3, 6, Sign(run, 0, 3, "")));
    return run;
}

// Returns the details of the error up to the time stamp, or "" if the run verifies.
std::string Check(CmSignatureChain::SmKind kind, const CmRun& run) {
    // Only signing errors become a verdict. Any other exception leaves this function and fails the
    // test.
    CmSignatureChain chain(kind);
    try {
        for (const SmItem& item : run) {
            CmHashedRecord record(item.record);
            // This is asked first because a transcoded item still has its old signature.
            if (item.transcoded)
                chain.PassGap();
            else if (item.signature)
                static_cast<void>(chain.Verify(record, *item.signature));
            else
                chain.PassUnsigned(record.GetBeginTime());
        }
    } catch (const ImSigningError& error) {
        // Cutting at the first colon drops the time, so the expected texts need none. Details
        // without a colon are kept whole, as find then returns npos.
        return error.GetDetails().substr(0, error.GetDetails().find(':'));
    }
    // A chain can give up without throwing. The separate word keeps that apart from a run that
    // verifies; the "Provisional" case expects it of a Recorded chain.
    return chain.IsAbandoned() ? "abandoned" : "";
}

TEST(SignatureChain, AcceptsAndRefusesByItsKind) {
    const char *const unverified = "Could not verify record at time stamp",
                      *const unconsumed = "Some hashes were not consumed from signature!",
                      *const link = "Verification of signature link failed!",
                      *const forged = "Verification of signature failed!";
    // The range is half-open: erase(4, 9) keeps records 0 to 3, and erase(0, 0) removes nothing.
    // The bounds are captured by value because the returned function outlives this call.
    const auto erase = [](int first, int end) {
        return [=](CmRun& run) { run.erase(run.begin() + first, run.begin() + end); };
    };
    // Only the flag changes. The records stay in the run, and Check calls PassGap for each of
    // them.
    const auto transcode = [](int first, int end) {
        return [=](CmRun& run) {
            for (int i = first; i < end; ++i) run[i].transcoded = true;
        };
    };
    // Leaves only the third record of the first signature, as thinning does with an archive.
    const auto thin = [](CmRun& run) {
        // The old signature is read before the erase, which moves item 2 to position 0. Records 3
        // to 5 still carry a link made from it, so the new signature takes it along as its source.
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
    // A run may begin or end inside a signature, so erase(0, 4) and erase(4, 9) pass. In between,
    // erase(1, 2) leaves the hashes of record 1 unused in the first signature. With erase(3, 6)
    // all records of the second signature go and no hash is left over, so only the link of the
    // third gives the cut away.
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
             // The flag changes but Sign is not called again, so the signature no longer fits its
             // content.
             signature.SetUnchained(true);
             run[3].signature = ToBytes(signature);
         },
         forged, forged},
        {"EmptySignature", [](CmRun& run) { run[0].signature = CmBytes(); }, unverified, unverified},
        {"FirstRecordUnsigned", [](CmRun& run) { run[0].signature.reset(); }, "", unverified},
        {"LastRecordUnsigned", [](CmRun& run) { run[8].signature.reset(); }, "", unverified},
        {"NothingSigned",
         [](CmRun& run) {
             // Neither kind objects if the whole run is unsigned, whereas one unsigned record
             // among signed ones makes an Exported chain fail.
             run = {{MakeGroup(0)}, {MakeGroup(1)}};
         },
         "", ""},
        {"OtherKeyAndUnchained",
         [](CmRun& run) {
             // Records 3 to 5 get the other key and the end mark. Their link is dropped, and
             // records 6 to 8 begin again with an empty one.
             Sign(run, 3, 6, Sign(run, 0, 3, ""), 1, true);
             Sign(run, 6, 9, "");
         },
         "", link},
        {"SecondChain",
         [](CmRun& run) {
             // The first chain ends properly after record 2; the second covers records 3 to 8 with
             // a single signature.
             Sign(run, 0, 3, "", 0, true);
             Sign(run, 3, 9, "");
         },
         "", link},
        {"FirstSignatureOfSecondChainRemoved",
         [](CmRun& run) {
             Sign(run, 0, 3, "", 0, true);
             Sign(run, 6, 9, Sign(run, 3, 6, ""));
             // The new items have no signature. Record 6 still links to the one that was removed,
             // which a Recorded chain reports, while an Exported chain already stops at the
             // unsigned records.
             for (int i = 3; i < 6; ++i) run[i] = {MakeGroup(i, "changed")};
         },
         link, unverified},
        {"SecondChainAfterACut", [](CmRun& run) { Sign(run, 6, 9, ""); }, "", link},
        {"SecondChainAfterTheRecorderWasKilled",
         [](CmRun& run) {
             // The first chain breaks off after record 4 without an end mark, record 5 is
             // unsigned, and record 6 starts a new chain.
             Sign(run, 3, 5, Sign(run, 0, 3, ""));
             run[5].signature.reset();
             Sign(run, 6, 9, "");
         },
         "", unverified},
        {"ChainOfAKilledRecorderAfterAThinnedArchive", thin, "", link},
        {"WholeSignatureCutAfterAThinnedArchive",
         [&](CmRun& run) {
             // Thinning comes first and leaves seven items, with records 3 to 5 at positions 1 to
             // 3. The erase then removes exactly those.
             thin(run);
             erase(1, 4)(run);
         },
         link, link},
        {"Provisional", [](CmRun& run) { Sign(run, 3, 6, "Unwritten!"); }, "abandoned", link},
        {"TranscodedWithinASignature", transcode(4, 5), "", ""},
        {"TranscodedAcrossSignatures", transcode(2, 7), "", ""},
        {"CutAfterTranscodedStretch",
         [&](CmRun& run) {
             // The gap at record 1 lies within the first signature, so it does not excuse the loss
             // of the whole second one. By contrast, a gap from record 2 to 6 touches all three
             // signatures and passes.
             transcode(1, 2)(run);
             erase(3, 6)(run);
         },
         link, link},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // Each case needs a run of its own, because `change` alters it.
        CmRun run = MakeRun();
        c.change(run);
        EXPECT_EQ(Check(Recorded, run), c.recorded);
        EXPECT_EQ(Check(Exported, run), c.exported);
    }
}

TEST(SignatureChain, FindsPacketsWhoseTimesWereCorrected) {
    // The size is fixed at 4, so `content` must have at least four characters.
    const auto makePicture = [](int time, const char* content) {
        const CmTimeStamp stamp(time);
        return CmRecord(SmRecordData{stamp, stamp, 0, 4, content});
    };
    for (const int correction : {1, -3, 400}) {
        SCOPED_TRACE(correction);
        CmRun run;
        for (const int time : {0, 1000, 2000}) run.push_back({makePicture(time + correction, "same")});
        run.push_back({makePicture(3000 + correction, "last")});
        // Signing comes before the times are set, so the hashes keep the uncorrected times. With a
        // correction of 400, the hash for 1400 has to be found for the record at 1000.
        Sign(run, 0, 4, "");
        for (int i = 0; i < 4; ++i) run[i].record.SetTimeSlice({CmTimeStamp(i * 1000), CmTimeStamp(i * 1000)});
        EXPECT_EQ(Check(Recorded, run), "");
        // This run starts at 2000. Taking the first equal hash for it would leave two unused ones
        // before "last".
        EXPECT_EQ(Check(Recorded, CmRun(run.begin() + 2, run.end())), "") << "from the last of three equal pictures";
    }
}

// The times of the hashes are not signed.
TEST(SignatureChain, MissesARecordWhoseHashesWereGivenOtherTimes) {
    // The hashes of record 2 are moved far beyond the run, to the time of record 3, or to just
    // after the last part of record 1 at 1040.
    for (const std::int64_t time : {4102444800000L, 3000L, 1041L}) {
        SCOPED_TRACE(time);
        CmRun run = MakeRun();
        for (int i = 0; i < 3; ++i) {
            std::string text(run[i].signature->begin(), run[i].signature->end());
            for (const int part : {0, 40}) {
                // Gives the begin and end as they stand in the serialized text: write(2000) is "
                // 2000 2000 " for the first part and " 2040 2040 " for the second.
                const auto write = [&](std::int64_t each) {
                    return " " + std::to_string(each + part) + " " + std::to_string(each + part) + " ";
                };
                // If the text is not found, replace throws on npos, so a change of the format
                // fails the test instead of leaving the signature as it was.
                text.replace(text.find(write(2000)), write(2000).size(), write(time));
            }
            run[i].signature = CmBytes(text.begin(), text.end());
        }
        // The record goes, but records 0 and 1 still carry the signature with its moved hashes.
        run.erase(run.begin() + 2);
        EXPECT_NE(Check(Recorded, run), "");
        EXPECT_NE(Check(Exported, run), "");
    }
}

TEST(SignatureChain, FollowsATableThatIsThinnedWhileItIsRead) {
    CmRun run = MakeRun();
    auto source = std::make_unique<CmSignature>();
    source->DeserializeFromByteArray(*run[3].signature);
    CmSignature thinned;
    thinned.SetHashingAlgorithm(signing_algorithm_t::Sha2);
    for (const int kept : {3, 5}) thinned.AddHashes(CalculateRecordHashes(run[kept].record, signing_algorithm_t::Sha2));
    thinned.SetSourceSignature(std::move(source));
    thinned.Sign(GetCertificate(1));
    // Record 3 keeps the old signature, as if it had been read before the thinning, and record 5
    // has the new one. Record 4 is in neither the new signature nor the run.
    run[5].signature = ToBytes(thinned);
    run.erase(run.begin() + 4);
    CmSignatureChain chain(Recorded);
    for (const SmItem& item : run) {
        CmHashedRecord record(item.record);
        EXPECT_TRUE(chain.Verify(record, *item.signature));
    }
    EXPECT_TRUE(chain.MissesRecords()) << "Nobody can tell what the thinning has removed.";
}

// Thinning has left nothing of the third signature, which the next recording continues from.
TEST(SignatureChain, MissesARecordBeforeASignatureThatHoldsALaterOne) {
    CmRun run = MakeRun();
    const auto read = [&](int item) {
        auto signature = std::make_unique<CmSignature>();
        signature->DeserializeFromByteArray(*run[item].signature);
        return signature;
    };
    std::string link;
    // The first round signs records 0 to 2 again, the second record 3 alone, linked to the first
    // round's signature.
    for (const auto& [begin, end] : {std::pair(0, 3), std::pair(3, 4)}) {
        CmSignature thinned;
        thinned.SetHashingAlgorithm(signing_algorithm_t::Sha2);
        thinned.SetInitialHash(link);
        for (int i = begin; i < end; ++i)
            thinned.AddHashes(CalculateRecordHashes(run[i].record, signing_algorithm_t::Sha2));
        // The source is read before the items are overwritten below. In the second round, items 3
        // and 6 still have their original signatures.
        thinned.SetSourceSignature(read(begin));
        // Record 3's signature also takes in the third one, none of whose records remain after the
        // resize.
        if (begin != 0) thinned.AddSourceSignature(read(6));
        link = thinned.Sign(GetCertificate(0));
        for (int i = begin; i < end; ++i) run[i].signature = ToBytes(thinned);
    }
    run.resize(4);
    EXPECT_EQ(Check(Recorded, run), "");
    // Record 2 is the last under the first signature, so its hashes must be missed when record 3
    // follows.
    run.erase(run.begin() + 2);
    EXPECT_EQ(Check(Recorded, run), "Some hashes were not consumed from signature!");
}

TEST(SignatureChain, TellsWhatItCouldNotVerify) {
    CmRun run = MakeRun();
    const auto check = [&] {
        CmSignatureChain chain(Recorded);
        // Signing errors are not caught here: a record that cannot be verified has to show as a
        // lower count, not as an exception.
        int verified = 0;
        for (const SmItem& item : run) {
            CmHashedRecord record(item.record);
            if (!item.signature)
                chain.PassUnsigned(record.GetBeginTime());
            else if (chain.Verify(record, *item.signature))
                ++verified;
        }
        return std::tuple(verified, chain.MissesRecords(), chain.HasKeyChanged());
    };
    EXPECT_EQ(check(), std::tuple(9, false, false));
    // Only the outermost call gets key 1, so the links stay whole and the key changes at record 6.
    Sign(run, 6, 9, Sign(run, 3, 6, Sign(run, 0, 3, "")), 1);
    EXPECT_EQ(check(), std::tuple(9, false, true));
    // The tenth record borrows the signature of record 8, which has no hashes for it. The count
    // therefore stays at 9.
    run.push_back({MakeGroup(9), run.back().signature});
    EXPECT_EQ(check(), std::tuple(9, false, true)) << "The signature before it does not vouch for the last record.";
    run = MakeRun();
    Sign(run, 6, 9, "");
    EXPECT_EQ(check(), std::tuple(9, true, false)) << "The end of the first chain is missing.";
}

TEST(SignatureChain, ReturnsEachSignatureOnceAndUnchanged) {
    const CmRun run = MakeRun();
    CmSignatureChain chain(Recorded);
    std::vector<CmBytes> taken;
    for (const SmItem& item : run) {
        CmHashedRecord record(item.record);
        ASSERT_TRUE(chain.Verify(record, *item.signature));
        // Nine records give three entries, because TakeSignature has to return null for the
        // further records of a signature.
        if (const CmSignature* const signature = chain.TakeSignature()) taken.push_back(ToBytes(*signature));
    }
    EXPECT_EQ(taken, (std::vector{*run[0].signature, *run[3].signature, *run[6].signature}));
}

TEST(SignatureGenerator, ChainsOneSignaturePerRecordAndEndsTheChain) {
    CmRun run{{MakeGroup(0)}, {MakeGroup(1)}, {MakeGroup(2)}};
    std::vector<bool> unchained;
    // The writer lags one record behind, as record 0's signature arrives during the Add of record
    // 1. The number of signatures written so far therefore serves as the index of the record.
    CmSignatureGenerator generator(GetCertificate(0), [&](const CmSignature& signature) {
        // Expected to be true for the first signature only, which was given an empty link.
        EXPECT_EQ(signature.HasInitialHash("InitialHash"), unchained.empty());
        run.at(unchained.size()).signature = ToBytes(signature);
        // This comes last, because the lines above use the size as it was before.
        unchained.push_back(signature.IsUnchained());
    });
    // The writer assigns to elements of `run` during this loop but never adds or removes one, so
    // the iteration stays valid.
    for (const SmItem& item : run) {
        CmHashedRecord record(item.record);
        generator.Add(record);
    }
    // Without this the third signature would not be written.
    generator.Finish();
    EXPECT_EQ(unchained, (std::vector{false, false, true}));
    EXPECT_EQ(Check(Exported, run), "");
}

}  // namespace
}  // namespace NmToolkit
