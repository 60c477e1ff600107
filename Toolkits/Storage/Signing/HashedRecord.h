// A record with its hashes, which are calculated on demand and once per algorithm. Verifying and signing share them.
//
// The record is borrowed. Not thread-safe. An invalid algorithm throws what CalculateRecordHashes throws.
#pragma once

#include <map>

#include "Database/Signing/Signature.h"

namespace NmToolkit {

class CmHashedRecord {
public:
    explicit CmHashedRecord(const NmDatabase::CmRecord& record) : mRecord(record) {}

    NmTimeStamp::CmTimeStamp GetBeginTime() const { return mRecord.GetBeginTime(); }
    const NmDatabase::CmRecordHashes& GetHashes(NmDatabase::signing_algorithm_t algorithm) {
        auto found = mHashes.find(algorithm);
        if (found == mHashes.end()) found = mHashes.emplace(algorithm, CalculateRecordHashes(mRecord, algorithm)).first;
        return found->second;
    }

private:
    const NmDatabase::CmRecord& mRecord;
    std::map<NmDatabase::signing_algorithm_t, NmDatabase::CmRecordHashes> mHashes;
};

}  // namespace NmToolkit
