#include <array>
#include <charconv>
#include <optional>
#include <string_view>

#include "Database/Signing/Archive.h"
#include "Database/Signing/DsaKeys.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

// Follows the library's bookkeeping: classes are numbered in the order in which they are first met, the first object of
// a class is preceded by the class's tracking flag and version, and each object of a tracked class by its own number. A
// length or count from the archive never decides how much memory is allocated.
class CmArchiveReader {
public:
    explicit CmArchiveReader(std::span<const std::uint8_t> bytes) : mInput(bytes) {}

    void ReadSignature(CmSignature& signature, std::size_t depth) {
        if (depth > CmSignature::MaxSources) throw CmArchiveError("too many source signatures");
        const unsigned version = BeginObject(Signature, ArchiveClassVersion);
        signature.mInitialHash = ReadString();
        ReadHashes(signature.mHashes);
        signature.mSignature = ReadString();
        signature.mUnchained = ReadBool();
        if (ReadPointer(Certificate)) {
            signature.mCertificate = std::make_unique<CmPublicKeyCertificate>();
            ReadCertificate(*signature.mCertificate);
        }
        if (ReadPointer(Signature)) {
            signature.mSource = std::make_unique<CmSignature>();
            ReadSignature(*signature.mSource, depth + 1);
        }
        ReadAlgorithm(version, signature.mHashingAlgorithm);
    }

private:
    enum SmClass {
        Signature,
        HashMap,
        HashEntry,
        TimeSlice,
        TimeStamp,
        Certificate,
        PublicKey,
        ClassCount,
    };
    struct SmClassState {
        std::optional<int> id;
        std::optional<unsigned> version;  // Set by the first object.
        bool tracked = false;
    };

    static constexpr int NullPointer = -1;
    static constexpr unsigned FirstVersionWithAlgorithm = 2;

    [[noreturn]] static void ThrowStreamError() { throw CmArchiveError("input stream error"); }

    template <class Number>
    Number ReadNumber() {
        const std::span<const std::uint8_t> bytes = mInput.GetRest();
        const std::string_view rest(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        const std::size_t start = rest.find_first_not_of(" \n\r\t");
        if (start == std::string_view::npos) ThrowStreamError();
        Number number{};
        const std::from_chars_result result = std::from_chars(rest.data() + start, rest.data() + rest.size(), number);
        if (result.ec != std::errc() || !mInput.Skip(result.ptr - rest.data())) ThrowStreamError();
        return number;
    }

    bool ReadBool() {
        const auto value = ReadNumber<unsigned>();
        if (value > 1) ThrowStreamError();
        return value == 1;
    }

    // A string is its length, one separator and its bytes.
    std::string_view ReadString() {
        const auto size = ReadNumber<std::uint64_t>();
        std::string_view text;
        if (!mInput.Skip(1) || !mInput.ReadString(size, text)) ThrowStreamError();
        return text;
    }

    int GetClassId(SmClass type) {
        if (!mClasses[type].id) mClasses[type].id = mNextClassId++;
        return *mClasses[type].id;
    }

    // Reads what precedes an object's members and returns the class version.
    unsigned BeginObject(SmClass type, unsigned newestVersion = 0) {
        GetClassId(type);
        SmClassState& state = mClasses[type];
        if (!state.version) {
            state.tracked = ReadBool();
            state.version = ReadNumber<unsigned>();
            if (*state.version > newestVersion) throw CmArchiveError("unsupported class version");
        }
        // A smaller number would refer to an earlier object, which would then have two owners.
        if (state.tracked && ReadNumber<std::uint64_t>() != mNextObjectId++)
            throw CmArchiveError("invalid object reference");
        return *state.version;
    }

    // Returns true if an object follows. Even a null pointer gives its class a number.
    bool ReadPointer(SmClass type) {
        const int expected = GetClassId(type);
        const int id = ReadNumber<int>();
        if (id != NullPointer && id != expected) throw CmArchiveError("unregistered class");
        return id != NullPointer;
    }

    void ReadAlgorithm(unsigned version, signing_algorithm_t& algorithm) {
        if (version >= FirstVersionWithAlgorithm) algorithm = signing_algorithm_t{ReadNumber<std::uint32_t>()};
    }

    NmTimeStamp::CmTimeStamp ReadTimeStamp() {
        BeginObject(TimeStamp);
        return NmTimeStamp::CmTimeStamp(static_cast<std::int64_t>(ReadNumber<std::uint64_t>()));
    }

    void ReadHashes(CmSignature::CmHashMap& hashes) {
        BeginObject(HashMap);
        const auto count = ReadNumber<std::uint64_t>();
        ReadNumber<unsigned>();  // The version of the entries, which BeginObject reads again.
        for (std::uint64_t i = 0; i < count; ++i) {
            BeginObject(HashEntry);
            BeginObject(TimeSlice);
            const NmTimeStamp::CmTimeStamp begin = ReadTimeStamp();
            const NmTimeStamp::CmTimeStamp end = ReadTimeStamp();
            hashes.emplace_hint(hashes.end(), NmTimeStamp::CmTimeSlice(begin, end), ReadString());
        }
    }

    std::shared_ptr<const CmDsaPublicKey> ReadKey() {
        BeginObject(PublicKey);
        const std::string_view encoded = ReadString();
        try {
            return encoded.empty() ? nullptr : CmDsaPublicKey::Load(encoded);
        } catch (const CryptoPP::Exception& error) {
            NM_THROW(NmError::CmError, "Error loading public key from string! " + error.GetWhat());
        }
    }

    void ReadCertificate(CmPublicKeyCertificate& certificate) {
        const unsigned version = BeginObject(Certificate, ArchiveClassVersion);
        certificate.mIdentity = ReadString();
        certificate.mPublicKey = ReadKey();
        certificate.mSignature = ReadString();
        ReadAlgorithm(version, certificate.mHashingAlgorithm);
    }

    NmBitStream::CmLittleEndianReader mInput;
    std::array<SmClassState, ClassCount> mClasses;
    int mNextClassId = 0;
    std::uint64_t mNextObjectId = 0;
};

CmSignature ReadSignatureArchive(std::span<const std::uint8_t> bytes) {
    CmSignature signature;
    CmArchiveReader(bytes).ReadSignature(signature, 0);
    return signature;
}

}  // namespace NmDatabase
