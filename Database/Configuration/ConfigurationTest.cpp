/*
 * Tests the conversion of configuration names, the merging of updates, and the offline helper that
 * keeps table updates by name. The merge tests fill only some fields, because the difference
 * between a set and an unset field decides the result.
 */
#include <gtest/gtest.h>

#include "Database/Configuration/OfflineConfigurationHelper.h"
#include "Database/Configuration/SerializationHelper.h"

namespace NmDatabase {
namespace {

using Helper = CmSerializationHelper;
using NmError::CmIntegrityError;
using NmTimeStamp::CmTimeSpan;

TEST(SerializationHelper, ReadsTheNamesOfOlderFiles) {
    EXPECT_EQ(Helper::ConvertSigningAlgorithmFromString("true"), signing_algorithm_t::Md5);
    EXPECT_EQ(Helper::ConvertSigningAlgorithmFromString("false"), signing_algorithm_t::None);
    // With the two-argument form the flag decides alone here: true gives Md5 although the text
    // says "SHA2".
    EXPECT_EQ(Helper::ConvertSigningAlgorithmFromString(true, "SHA2"), signing_algorithm_t::Md5);
    EXPECT_EQ(Helper::ConvertSigningAlgorithmFromString(false, ""), signing_algorithm_t::None);
    EXPECT_EQ(Helper::GetPreBufferModeFromString("true"), pre_buffer_mode_t::Disk);
    EXPECT_EQ(Helper::GetPreBufferModeFromString("false"), pre_buffer_mode_t::Disabled);
    // An empty password selection is accepted as Undefined, whereas an empty pre-buffer mode
    // throws in the next test.
    EXPECT_EQ(Helper::GetPasswordSelection(""), password_selection_t::Undefined);
}

TEST(SerializationHelper, RefusesUnknownNamesExceptThoseOfCiphers) {
    EXPECT_THROW(Helper::ConvertSigningAlgorithmFromString("sha2"), NmError::CmError);
    // The cast makes a value that has no name to convert to, so the way back to text must throw as
    // well.
    EXPECT_THROW(Helper::ConvertSigningAlgorithmToCString(signing_algorithm_t{3}), NmError::CmError);
    EXPECT_THROW(Helper::GetPreBufferModeFromString(""), CmIntegrityError);
    EXPECT_THROW(Helper::GetPasswordSelection("password_c"), CmIntegrityError);
    EXPECT_THROW(Helper::GetTablePasswordsFIPSstate("2"), CmIntegrityError);
    EXPECT_THROW(Helper::GetTablePasswordsFIPSstateName(tablepasswordsfipsstate_t{3}), CmIntegrityError);
    // An unknown cipher name gives Disabled instead of an exception, so a caller cannot tell it
    // from encryption that is switched off.
    EXPECT_EQ(Helper::GetEncryptionAlgorithmFromString("AES-256"), encryption_algorithm_t::Disabled);
}

TEST(BankConfigurationUpdate, MergesOnlyWhatIsSet) {
    SmBankConfigurationUpdate target;
    target.path = "/target";
    target.description = "kept";
    target.maxSize = 1;

    SmBankConfigurationUpdate update;
    update.path = "/other";
    // The path does not count as a change: an update that sets nothing else merges nothing and
    // returns false.
    EXPECT_FALSE(update.MergeInto(target));
    update.maxSize = 2;
    update.archiveLink = SmArchiveLink(std::string("/a"), std::string("/b"), true, CmTimeSpan::FromSeconds(1));
    EXPECT_TRUE(update.MergeInto(target));

    EXPECT_EQ(target.path, "/target");
    // The update has no description, so the target keeps its own, while maxSize goes from 1 to 2.
    EXPECT_EQ(target.description.value(), "kept");
    EXPECT_EQ(target.maxSize.value(), 2u);
    EXPECT_EQ(target.archiveLink.value().destination.GetPath(), "/b");
    // Neither side ever set maxTime. Reading an unset field throws rather than giving a default.
    EXPECT_THROW(target.maxTime.value(), CmIntegrityError);
}

TEST(OfflineConfigurationHelper, KeepsTheLatestUpdateOfATableInAnyLetterCase) {
    NmInternal::CmSimpleOfflineConfigurationHelper helper;
    SmTableConfigurationUpdate first, second, result;
    first.description = "first";
    second.group = "second";
    helper.SetTableConfiguration("Camera", first);
    // The second update replaces the first as a whole instead of being merged with it, which is
    // why the description is gone below.
    helper.SetTableConfiguration("CAMERA", second);

    // Set beforehand to show that the helper merges into the result: fields that the stored update
    // leaves unset survive.
    result.pruneDataDuringArchiving = true;
    EXPECT_TRUE(helper.GetTableConfiguration("camera", result));
    EXPECT_FALSE(result.description.has_value());
    EXPECT_EQ(result.group.value(), "second");
    EXPECT_TRUE(result.pruneDataDuringArchiving.value());

    helper.RemoveTableConfiguration("cAMERA");
    EXPECT_FALSE(helper.GetTableConfiguration("camera", result));
}

}  // namespace
}  // namespace NmDatabase
