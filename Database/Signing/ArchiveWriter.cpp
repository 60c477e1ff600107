// Take care when changing this file: the library numbers classes in the order in which it meets them, and it tracks a
// class as soon as any code in the program serializes it through a pointer. The kept samples in the tests guard both.
#include <boost/archive/text_oarchive.hpp>
#include <boost/serialization/map.hpp>
#include <boost/serialization/string.hpp>
#include <boost/serialization/version.hpp>
#include <locale>
#include <sstream>

#include "Database/Signing/Archive.h"

BOOST_CLASS_VERSION(NmDatabase::CmPublicKeyCertificate, NmDatabase::ArchiveClassVersion)
BOOST_CLASS_VERSION(NmDatabase::CmSignature, NmDatabase::ArchiveClassVersion)

namespace {

using boost::archive::text_oarchive;

// A key is a class of its own in the archive.
struct SmKey {
    void serialize(text_oarchive& archive, unsigned) { archive << encoded; }
    const std::string& encoded;
};

template <class T>
void Put(text_oarchive& archive, const T& value) {
    archive << value;
}

std::string Write(const NmDatabase::CmSignature& signature) {
    std::ostringstream stream;
    stream.imbue(std::locale::classic());  // The host's locale might group digits.
    try {
        text_oarchive archive(stream, boost::archive::no_header | boost::archive::no_codecvt);
        archive << signature;
    } catch (const boost::archive::archive_exception& error) {
        throw NmDatabase::CmArchiveError(error.what());
    }
    // The archive's destructor has written the final line feed.
    if (!stream) throw NmDatabase::CmArchiveError("output stream error");
    return std::move(stream).str();
}

}  // namespace

namespace boost::serialization {

void serialize(text_oarchive& archive, NmTimeStamp::CmTimeStamp& stamp, unsigned) {
    Put(archive, static_cast<std::uint64_t>(stamp.GetAsMilliseconds()));
}

void serialize(text_oarchive& archive, NmTimeStamp::CmTimeSlice& slice, unsigned) {
    archive << slice.GetBegin() << slice.GetEnd();
}

void serialize(text_oarchive& archive, NmDatabase::CmPublicKeyCertificate& certificate, unsigned) {
    archive << certificate.GetIdentity();
    Put(archive, SmKey{certificate.GetPublicKey()});
    archive << certificate.GetSignature();
    Put(archive, static_cast<std::uint32_t>(certificate.GetHashingAlgorithm()));
}

void serialize(text_oarchive& archive, NmDatabase::CmSignature& signature, unsigned) {
    archive << signature.GetInitialHash() << signature.GetHashes() << signature.GetSignatureBytes();
    Put(archive, signature.IsUnchained());
    Put(archive, signature.GetCertificate());
    Put(archive, signature.GetSourceSignature());
    Put(archive, static_cast<std::uint32_t>(signature.GetHashingAlgorithm()));
}

}  // namespace boost::serialization

namespace NmDatabase {

std::string WriteArchive(const CmSignature& signature) {
    std::size_t sources = 0;
    for (const CmSignature* each = signature.GetSourceSignature(); each != nullptr; each = each->GetSourceSignature())
        if (++sources > CmSignature::MaxSources) throw CmArchiveError("too many source signatures");
    return Write(signature);
}

}  // namespace NmDatabase
