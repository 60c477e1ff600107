/*
 * Runs signatures through hashing, signing, saving and loading, and checks both what must verify
 * and what must fail. Some tests start from the kept samples, others build records in memory or
 * write archive text by hand. Load and Save take the same path through records as stored
 * signatures do. The fixture supplies the sample certificate, with which MakeSigned signs.
 */
#include "Database/Signing/Signature.h"

#include <gmock/gmock.h>

#include <set>

#include "Database/Encryption/Hashing.h"
#include "Database/Signing/Archive.h"
#include "Database/Signing/SamplesForTests.h"
#include "Testing/FipsMode.h"
#include "Testing/HostLocale.h"

namespace NmDatabase {
namespace {

using NmTimeStamp::CmTimeSlice;
using NmTimeStamp::CmTimeStamp;
using testing::HasSubstr;
constexpr auto Sha2 = signing_algorithm_t::Sha2;

CmTimeSlice Slice(std::int64_t begin, std::int64_t end) { return {CmTimeStamp(begin), CmTimeStamp(end)}; }
// The result points into the given bytes, which must outlive its use.
SmRecordData Data(std::int64_t begin, std::int64_t end, std::string_view bytes) {
    return {CmTimeStamp(begin), CmTimeStamp(end), 0, bytes.size(), bytes.data()};
}
// The default payload and times are those that the kept samples were signed for.
CmRecord SampleRecord(std::string_view payload = "frame") {
    return CmRecord(Data(1700000000000, 1700000000040, payload));
}

// The times of the wrapping record are arbitrary, since only its payload is read.
CmSignature Load(const std::string& archive) {
    const CmRecord record(Data(0, 0, archive));
    CmSignature signature;
    signature.DeserializeFromRecord(&record);
    return signature;
}
// Refuses signatures that are unsigned or have no hashes in their chain. Tests that need such
// archives call WriteArchive instead.
std::string Save(const CmSignature& signature) {
    const auto record = signature.SerializeToRecord();
    return {record->GetPayload().begin(), record->GetPayload().end()};
}
bool Verifies(const CmSignature& signature, const CmRecord& record) { return signature.VerifyRecord(&record); }

// An archive of unsigned signatures without hashes, each the source of the one before it.
std::string Chain(std::size_t sources) {
    // Each round of the loop opens one more source, numbered i, and the final -1 ends the chain.
    // Chain(0) is just this text followed by that -1.
    std::string archive = "1 1\n0 1 H 0 0 0 0 0  0 -1";
    for (std::size_t i = 1; i <= sources; ++i) archive += " 0\n" + std::to_string(i) + " 1 H 0 0 0  0 -1";
    return archive + " -1";
}

class Signatures : public testing::Test {
protected:
    // The algorithm is given twice on purpose: VerifyRecord hashes with the one set in the
    // signature, which would otherwise be Md5 and match none of these hashes.
    std::unique_ptr<CmSignature> MakeSigned(const CmRecord& record) {
        auto signature = std::make_unique<CmSignature>();
        signature->SetHashingAlgorithm(Sha2);
        signature->AddHashes(CalculateRecordHashes(record, Sha2));
        signature->Sign(mCertificate);
        return signature;
    }

    // Members are built in this order and destroyed in reverse, so the mode outlives the
    // certificate.
    const NmTesting::CmFipsMode mOrdinaryMachine{false};
    const CmCertificate mCertificate = ReadSampleCertificate();
};

TEST_F(Signatures, KeptSamplesLoadAndVerify) {
    for (const std::string name : {"version1", "version2", "derived"}) {
        SCOPED_TRACE(name);
        const std::string archive = ReadSample("SignatureFuzzer/" + name);
        const CmSignature signature = Load(archive);
        // In the derived sample it is the source that is checked against the record.
        const CmSignature& original = name == "derived" ? *signature.GetSourceSignature() : signature;
        EXPECT_TRUE(signature.VerifySignature());
        EXPECT_TRUE(original.VerifySignature());
        EXPECT_TRUE(Verifies(original, SampleRecord()));
        EXPECT_EQ(signature.GetCertificate()->GetPublicKey(), mCertificate.GetPublicKey());
        EXPECT_EQ(signature.SerializeToRecord()->GetTimeSlice(), SampleRecord().GetTimeSlice());
        // The oldest sample has to load and verify, but is not expected to be written back byte
        // for byte.
        if (name != "version1") {
            EXPECT_EQ(Save(signature), archive);
        }
    }
}

TEST_F(Signatures, OneChangedByteFailsTheVerification) {
    const std::string archive = ReadSample("SignatureFuzzer/version2");
    const CmSignature signature = Load(archive);
    EXPECT_FALSE(Verifies(signature, SampleRecord("frbme")));
    // These three parts feed the check in different ways: the first two go into the hash of
    // hashes, the third is what is compared with it.
    for (const std::string& part :
         {signature.GetInitialHash(), signature.GetHashes().begin()->second, signature.GetSignatureBytes()}) {
        for (std::size_t i = 0; i < part.size(); ++i) {
            std::string changed = part;
            // Flipping the lowest bit keeps the length, so the archive still loads and it is the
            // verification that fails, not the reading.
            changed[i] ^= 1;
            EXPECT_FALSE(Load(Replaced(archive, part, changed)).VerifySignature()) << i;
        }
    }
    const std::string derived = ReadSample("SignatureFuzzer/derived");
    const std::string sourceHash = CalculateHash("frame", 5, signing_algorithm_t::Md5);
    // Only the source is altered here. The outer signature must fail all the same, because the
    // hash of hashes of its source is part of its own. The 32 zeros are as long as the MD5 text
    // they replace.
    EXPECT_FALSE(Load(Replaced(derived, sourceHash, std::string(32, '0'))).VerifySignature());
}

TEST_F(Signatures, TheHashOfHashesFollowsTimeOrderAndTheUnchainedFlag) {
    CmSignature signature;
    signature.SetInitialHash("link");
    // Added out of order and with one slice given twice. Sorted by begin and then end, the map
    // holds 1-2 "a", 1-3 "b" and 2-2 "c".
    signature.AddHashes({CmRecordHashes{{Slice(2, 2), "c"}, {Slice(1, 3), "replaced"}},
                         CmRecordHashes{{Slice(1, 3), "b"}, {Slice(1, 2), "a"}}});
    signature.SetUnchained(true);
    // The eight bytes are four of the initial hash, one for each of the three hashes, and 0xFF for
    // the unchained flag. Without a source nothing else is added.
    EXPECT_EQ(signature.Sign(mCertificate), CalculateHash("linkabc\xFF", 8, signing_algorithm_t::Md5));
    EXPECT_TRUE(Load(Save(signature)).VerifySignature());
    // The flag byte turns from 0xFF to 0x00, so the string is no longer the one that was signed.
    signature.SetUnchained(false);
    EXPECT_FALSE(signature.VerifySignature());
    signature.SetInitialHash("");
    EXPECT_TRUE(signature.HasInitialHash("InitialHash"));
}

TEST_F(Signatures, OnlySubRecordsAreFoundUnderTheirBegin) {
    const auto signature = MakeSigned(CmRecord(std::vector{Data(10, 20, "a"), Data(30, 30, "b"), Data(50, 60, "c")}));
    const CmRecord extended(std::vector{Data(10, 20, "a"), Data(30, 40, "b")});
    // The slice 30-40 has no hash, but falls back to 30-30. That "c" is absent from the record
    // does no harm.
    EXPECT_TRUE(Verifies(*signature, extended));
    // The same data as a whole record gets no fallback.
    EXPECT_FALSE(Verifies(*signature, CmRecord(Data(30, 40, "b"))));
    EXPECT_FALSE(Verifies(*signature, CmRecord(std::vector{Data(10, 20, "a"), Data(30, 30, "x")})));
    EXPECT_THROW((void)signature->VerifyRecord(nullptr), NmError::CmIntegrityError);
    // Removal uses the fallback too, so "b" goes although its slice ends at 40 here.
    EXPECT_EQ(signature->RemoveHashesOfRecord(&extended), 2u);
    EXPECT_THAT(signature->GetHashes(), testing::ElementsAre(testing::Key(Slice(50, 60))));
}

TEST_F(Signatures, EachPictureHasAHashEvenIfTheTimesDoNotRise) {
    const CmRecord stored(std::vector{Data(10, 10, "a"), Data(10, 10, "b"), Data(10, 10, "c"), Data(5, 30, "d")});
    // Each begin is compared with the moved one before it, so the last goes from 5 to 13 and keeps
    // its end of 30.
    EXPECT_THAT(GetHashedSlices(stored),
                testing::ElementsAre(Slice(10, 10), Slice(11, 11), Slice(12, 12), Slice(13, 30)));
    const auto signature = MakeSigned(stored);
    EXPECT_EQ(signature->GetHashes().size(), 4u);
    EXPECT_TRUE(Verifies(*signature, stored));
    // These times already rise, so they stay as they are and give the same keys as the stored
    // record.
    const CmRecord played(std::vector{Data(10, 10, "a"), Data(11, 11, "b"), Data(12, 12, "c")});
    EXPECT_TRUE(Verifies(*signature, played));
    // With "b" left out, "c" moves to 11 and meets the hash of "b".
    EXPECT_FALSE(Verifies(*signature, CmRecord(std::vector{Data(10, 10, "a"), Data(10, 10, "c")})));
}

TEST_F(Signatures, ADerivedSignatureKeepsItsSourcesAndTheirSpan) {
    auto signature = MakeSigned(CmRecord(std::vector{Data(10, 20, "a"), Data(30, 40, "b"), Data(50, 60, "c")}));
    // The first round leaves two of three hashes, the second one of two. Each new signature owns
    // the one before it as its source.
    for (const CmTimeSlice& dropped : {Slice(10, 20), Slice(50, 60)}) {
        auto derived = std::make_unique<CmSignature>();
        derived->SetHashingAlgorithm(Sha2);
        // Must run before the move below, which leaves `signature` null.
        EXPECT_EQ(derived->CopyHashesExcept(*signature, std::set{dropped}), signature->GetHashes().size() - 1);
        derived->SetSourceSignature(std::move(signature));
        derived->Sign(mCertificate);
        signature = std::move(derived);
    }
    // The newest signature holds only 30-40. The rest of the span comes from its sources.
    EXPECT_EQ(signature->SerializeToRecord()->GetTimeSlice(), Slice(10, 60));
    const CmSignature loaded = Load(Save(*signature));
    EXPECT_TRUE(loaded.VerifySignature());
    EXPECT_TRUE(Verifies(loaded, CmRecord(Data(30, 40, "b"))));
    EXPECT_EQ(loaded.GetSourceSignature()->GetSourceSignature()->GetHashes().size(), 3u);
}

TEST_F(Signatures, IncompleteOnesAreNeitherStoredNorVerified) {
    CmSignature signature;
    EXPECT_THAT(FailureOf([&] { signature.SerializeToRecord(); }), HasSubstr("without any hashes!"));
    signature.AddHashes(CalculateRecordHashes(SampleRecord(), Sha2));
    // The failed attempt must leave the signature unsigned, which the next two checks rely on.
    EXPECT_THAT(FailureOf([&] { signature.Sign(CmCertificate()); }), HasSubstr("Error computing signature of hashes!"));
    EXPECT_THAT(FailureOf([&] { signature.SerializeToRecord(); }), HasSubstr("Error serializing unsigned signature"));
    EXPECT_THAT(FailureOf([&] { (void)signature.VerifySignature(); }), HasSubstr("Unable to verify unsigned"));
}

TEST_F(Signatures, TimesAreMillisecondsInAnyLocale) {
    const NmTesting::CmHostLocale locale;
    SmRecordData data = Data(-1, 1700000000000, "a");
    // Less than a millisecond, so it is lost when the time is saved.
    data.end += NmTimeStamp::CmTimeSpan::FromTicks(9999);
    const std::string archive = Save(*MakeSigned(CmRecord(data)));
    EXPECT_EQ(Load(archive).GetHashes().begin()->first, Slice(-1, 1700000000000));
    // The time -1 is written as an unsigned 64-bit number, which is 2^64 - 1, and is read back as
    // -1.
    EXPECT_THAT(archive, HasSubstr(" 18446744073709551615 1700000000000 "));
}

TEST_F(Signatures, HostileArchivesGiveTheDeserializingError) {
    const std::string good = ReadSample("SignatureFuzzer/version2");
    // The messages show which way an error took: archive errors follow the text directly, whereas
    // the cause of a CmError starts on a new line, as in TimeOutOfRange. ChainTooLong has one
    // source more than MaxSources. BadKey spoils the first byte of the encoded key, so that the
    // archive itself can be read but the key cannot.
    const struct {
        const char* name;
        std::string archive;
        const char* message;
    } cases[] = {
        {"HugeString", "1 2\n0 3000000000 x", "input stream error"},
        {"NegativeLength", "1 2\n0 -1 x", "input stream error"},
        {"HugeCount", "1 2\n0 1 H 0 0 18446744073709551615 0", "input stream error"},
        {"ItsOwnSource", "1 2\n0 1 H 0 0 0 0 0  0 -1 0 0 1", "invalid object reference"},
        {"SignatureAsCertificate", "1 2\n0 1 H 0 0 0 0 0  0 0 0 -1 1", "unregistered class"},
        {"FutureVersion", Replaced(good, "1 2\n0", "1 3\n0"), "unsupported class version"},
        {"ChainTooLong", Chain(1001), "too many source signatures"},
        {"TimeOutOfRange", Replaced(good, "1700000000000", "9000000000000000000"), "record!\n"},
        {"BadKey", Replaced(good, "\x30\x82\x01", "\x31\x82\x01"), "loading public key from string! BER decode error"},
    };
    for (const auto& c : cases)
        EXPECT_THAT(FailureOf([&] { Load(c.archive); }),
                    testing::AllOf(HasSubstr("Error deserializing signature from record!"), HasSubstr(c.message)))
            << c.name;
    // Stops before the length that lacks just the final line feed, which is tested below.
    for (std::size_t size = 0; size < good.size() - 1; ++size)
        EXPECT_THAT(FailureOf([&] { Load(good.substr(0, size)); }), HasSubstr("input stream error")) << size;
    EXPECT_TRUE(Load(good.substr(0, good.size() - 1)).VerifySignature());  // The last line feed is optional.
}

TEST_F(Signatures, NoChainIsWrittenThatCouldNotBeRead) {
    // This chain is unsigned and has no hashes, hence WriteArchive in the next line instead of
    // Save.
    auto longest = std::make_unique<CmSignature>(Load(Chain(CmSignature::MaxSources)));
    // Comparing the hash of hashes covers every signature in the chain, since it recurses through
    // all sources.
    EXPECT_EQ(Load(WriteArchive(*longest)).GetHashOfHashes(), longest->GetHashOfHashes());
    const auto longer = MakeSigned(SampleRecord());
    // The new source makes 1001. The signature made before no longer fits, but storing does not
    // verify it; it only has to be present, as do the hashes, to get as far as the archive.
    longer->SetSourceSignature(std::move(longest));
    EXPECT_THAT(FailureOf([&] { longer->SerializeToRecord(); }), HasSubstr("Error serializing signature to record! "));
}

TEST_F(Signatures, AreStoredWithThePublicPartOfTheirCertificate) {
    const CmSignature loaded = Load(Save(*MakeSigned(SampleRecord())));
    EXPECT_EQ(loaded.GetCertificate()->WriteXMLString(""), mCertificate.WriteXMLString(""));
    // The original certificate signs and the loaded one checks, which shows that the public key
    // survived storage.
    EXPECT_TRUE(loaded.GetCertificate()->VerifySignature(mCertificate.CreateSignature("text"), "text"));
}

}  // namespace
}  // namespace NmDatabase
