// The two encrypted forms of a record's payload. See doc/database-record.md.
#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "Database/Encryption/EncryptionHelper.h"
#include "Database/Record/Record.h"
#include "Primitives/BitStream/ByteReader.h"
#include "Primitives/Error/Error.h"

namespace NmDatabase {

namespace {

using NmError::CmError;

// The partial form starts with the number of encrypted bytes.
using CmLengthPrefix = std::uint32_t;

// Makes `output` a plain record of that size with the times and flags of `source`, and returns its payload.
std::uint8_t* PrepareOutput(const CmRecord& source, CmRecord& output, std::uint64_t size) {
    // Preparing the output resizes it and resets its header, which would destroy the source before
    // its payload has been read.
    if (&output == &source)
        NM_THROW(NmError::CmIntegrityError, "The output must be a different record!",
                 NmError::CmIntegrityErrorCode::OutOfRange);
    output.EnsureCapacity(size);
    // This has to come between the two neighbouring calls: the size must fit the capacity, and
    // SetTimeSlice does nothing as long as the record has sub-records, which SetData removes.
    output.SetData(size, nullptr);
    output.SetTimeSlice(source.GetTimeSlice());
    output.SetFlags(source.GetFlags());
    return output.GetData();
}

}  // namespace

void CmRecord::EncryptRecord(const std::string& password, CmRecord& output, encryption_algorithm_t algorithm,
                             std::uint64_t sizeToEncrypt) const {
    const std::span<const std::uint8_t> plain = GetPayload();
    if (plain.empty()) throw std::invalid_argument("Record has no data to encrypt");
    try {
        if (sizeToEncrypt == 0) {
            CmEncryptionHelper::EncryptMediaData(algorithm, password, plain,
                                                 PrepareOutput(*this, output, plain.size()));
            return;
        }
        // The stored length is cut to the payload. For 100 bytes and a sizeToEncrypt of 16, the
        // output has 104: the prefix of 4 with the value 16, 16 encrypted bytes and 84 plain ones.
        // For a payload of 10 bytes, the prefix is 10 and no plain bytes follow.
        const auto length = static_cast<CmLengthPrefix>(std::min<std::uint64_t>(sizeToEncrypt, plain.size()));
        std::uint8_t* target = PrepareOutput(*this, output, sizeof length + plain.size());
        NmBitStream::Store<std::endian::little>(target, length);
        target += sizeof length;
        CmEncryptionHelper::EncryptMediaData(algorithm, password, plain.first(length), target);
        std::memcpy(target + length, plain.data() + length, plain.size() - length);
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error encrypting record!", cause);
    }
}

void CmRecord::DecryptRecord(const std::string& password, CmRecord& output, encryption_algorithm_t algorithm,
                             std::uint64_t sizeToEncrypt) const {
    if (GetDataSize() == 0) throw std::invalid_argument("Record has no data to decrypt");
    try {
        std::span<const std::uint8_t> encrypted = GetPayload(), plainTail;
        if (sizeToEncrypt != 0) {
            NmBitStream::CmLittleEndianReader reader(GetPayload());
            CmLengthPrefix length = 0;
            // Either read fails if the payload is too short, for the prefix itself or for the
            // number of bytes it announces.
            if (!reader.Read(length) || !reader.ReadBytes(length, encrypted))
                NM_THROW(CmError, "The number of encrypted bytes is invalid!");
            if (length == 0) NM_THROW(CmError, "Decryption failed. Most likely the password is wrong!");
            encrypted = encrypted.first(std::min<std::uint64_t>(sizeToEncrypt, length));
            // What follows the encrypted bytes was stored in plain form and is appended unchanged
            // below.
            plainTail = reader.GetRest();
        }
        std::uint8_t* const target = PrepareOutput(*this, output, encrypted.size() + plainTail.size());
        CmEncryptionHelper::DecryptMediaData(password, algorithm, encrypted, target);
        std::copy(plainTail.begin(), plainTail.end(), target + encrypted.size());
        // PrepareOutput has made the output a plain record, and the headers of sub-records can be
        // read only after decryption. So the views and the count are found again here, once the
        // whole payload is in place.
        output.ParseSubRecords();
    } catch (const CmError& cause) {
        NM_THROW(CmError, "Error decrypting record!", cause);
    }
}

}  // namespace NmDatabase
