// Compares playing and exporting 1 GiB, in groups of 25 pictures of 20 KB, with plain reads and writes of the same
// bytes.
#include <cryptopp/aes.h>
#include <cryptopp/dsa.h>
#include <cryptopp/modes.h>
#include <cryptopp/osrng.h>
#include <cryptopp/sha.h>
#include <fcntl.h>
#include <unistd.h>

#include "Primitives/File/FileHelpersOS.h"
#include "Testing/Require.h"
#include "Toolkits/Storage/Testing/TestStorage.h"
#include "benchmarks/Compare.h"

using namespace NmTesting;
using namespace NmToolkit;
using NmFile::CmFileHandle;

namespace {

// Records the same pictures into a test server and into a flat file, then times playing and
// exporting the recording against reading and copying the file. The sizes give 2148 groups of 25 x
// 20,000 = 500,000 bytes, or 1,074,000,000 bytes, just over 1 GiB. ReadGroups fetches group i at
// offset i * GroupSize, and CopyGroups builds on it, with a hook that may change the bytes before
// they are written. Record has to run before everything else, and the signed export before the
// last comparison, which reads it.
constexpr int Groups = 2148, GroupLength = 25, Rounds = 3;
constexpr std::size_t PictureSize = 20'000, GroupSize = GroupLength * PictureSize;

void Record(const CmTestServer& server, const std::string& plainFile) {
    CmTestRecording recording(server, "gate");
    const std::vector<std::uint8_t> picture(PictureSize, 7);
    std::ofstream file(plainFile, std::ios_base::binary);
    for (int first = 0; first < Groups * GroupLength; first += GroupLength) {
        CmClip group;
        // The last argument is the time of the group's first picture: pictures 25 to 49 all carry
        // TimeOf(25).
        for (int i = first; i < first + GroupLength; ++i)
            group.push_back(MakeVideoPacket(NmMediaProcessing::SmVideoCodec::H264, picture, TimeOf(i), TimeOf(first)));
        recording.Add(group, GroupLength);
        file << JoinPayloads(group);
    }
}

std::string Export(const std::string& source, const std::string& bank, const std::string& options) {
    // Every export starts without the bank of the round before, just as CopyGroups removes its old
    // file.
    std::filesystem::remove_all(bank);
    const auto toolkit = Create<ImExportToolkit>(
        "<toolkit type='export'><provider>qvks</provider><config>"
        "<span begin='2023-01-01T00:00:00Z' end='2024-01-01T00:00:00Z'/><table><name>gate</name></table><bank_path>" +
        bank + "</bank_path>" + options + "<track>" + source + "</track></config></toolkit>");
    ImData* result = nullptr;
    Require(toolkit->Export(result, nullptr) == StatusSuccess);
    delete result;
    // The description can serve as the source of another export, as main does with the signed
    // bank.
    return DescribeBankSource(bank, "gate");
}

template <class Work>
void ReadGroups(const std::string& path, const Work& work) {
    const CmFileHandle file(::open(path.c_str(), O_RDONLY));
    for (std::size_t i = 0; i < Groups; ++i) {
        // Plain new leaves the bytes uninitialized; std::make_unique would first clear half a
        // megabyte per group.
        const std::unique_ptr<std::uint8_t[]> bytes(new std::uint8_t[GroupSize]);
        Require(::pread(file.Get(), bytes.get(), GroupSize, static_cast<off_t>(i * GroupSize)) == GroupSize);
        work(bytes.get());
    }
}

template <class Work>
void CopyGroups(const std::string& from, const std::string& to, const Work& work) {
    std::filesystem::remove(to);
    const CmFileHandle file(::open(to.c_str(), O_WRONLY | O_CREAT, 0600));
    ReadGroups(from, [&](std::uint8_t* bytes) {
        work(bytes);
        Require(::write(file.Get(), bytes, GroupSize) == GroupSize);
    });
    // The sync is inside the measured work, so the time includes bringing the data to the disk.
    Require(::fsync(file.Get()) == 0);
}

class CmPlainProtection {
public:
    CmPlainProtection() { mSigner.AccessKey().GenerateRandomWithKeySize(mRandom, 1024); }

    void Protect(std::uint8_t* bytes) {
        // A DSA signature with a 1024-bit key is two numbers of 20 bytes, hence 40.
        std::uint8_t digest[CryptoPP::SHA256::DIGESTSIZE], signature[40];
        // The digest must be taken first, because the encryption below overwrites the group in
        // place.
        CryptoPP::SHA256().CalculateDigest(digest, bytes, GroupSize);
        mSigner.SignMessage(mRandom, digest, sizeof digest, signature);
        const std::uint8_t key[32] = {};
        CryptoPP::CTR_Mode<CryptoPP::AES>::Encryption(key, sizeof key, key).ProcessData(bytes, bytes, GroupSize);
    }

private:
    CryptoPP::AutoSeededRandomPool mRandom;
    CryptoPP::DSA::Signer mSigner;
};

}  // namespace

int main() {
    const CmTestServer server;
    const CmTemporaryFolder folder;
    const std::string plain = folder / "plain", target = folder / "target", copy = folder / "copy";
    Record(server, plain);
    const std::string source = server.DescribeSource("<name>gate</name>");

    CmTestPlayer player(source);
    // Each call starts again at the first group and stops at the first status other than success,
    // so it can be repeated.
    const auto play = [&] {
        for (auto status = player->MoveFirst(); status == StatusSuccess; status = player->MoveNext()) player.Get();
    };
    NmMeasure::Compare(
        "play a group", Groups, play, "pread", [&] { ReadGroups(plain, [](auto* b) { NmMeasure::Keep(b); }); }, Rounds);

    NmMeasure::Compare(
        "export a group", Groups, [&] { Export(source, target, ""); }, "pread, write",
        [&] { CopyGroups(plain, copy, [](std::uint8_t*) {}); }, Rounds);

    const std::string sign = "<signing exported_signatures='generate'/>";
    // Made once, outside the measured work, so that the export below has signatures to verify.
    const std::string signedSource = Export(source, folder / "signed", sign);
    CmPlainProtection protection;
    NmMeasure::Compare(
        "export a group: verify, sign, encrypt", Groups,
        [&] { Export(signedSource, target, sign + "<encryption><password>secret</password></encryption>"); },
        "the same with Crypto++", [&] { CopyGroups(plain, copy, [&](std::uint8_t* b) { protection.Protect(b); }); },
        Rounds);
}
