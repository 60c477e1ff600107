// Creates data objects from database records that are not media. Thread-safe.
#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "Toolkits/Framework/Data/MotionLevelGridData.h"
#include "Toolkits/Framework/Data/SequenceInfoData.h"

namespace NmToolkit {

// Holds no state. Each method hands its arguments to the constructor of one data class and returns
// the result as plain ImData.
class CmRawDataFactory {
public:
    // Virtual, so that a derived factory can be deleted through a pointer to this class.
    virtual ~CmRawDataFactory() = default;

    // Copies the bytes.
    std::unique_ptr<ImData> CreateMotionLevelGridData(const std::uint8_t* bytes, std::uint64_t size,
                                                      const NmTimeStamp::CmTimeStamp& begin,
                                                      const NmTimeStamp::CmTimeStamp& end,
                                                      std::unique_ptr<ImPropertySet> properties) const {
        // The pointer must be good for the full size. Invalid grid bytes are accepted here and
        // make only the first query throw.
        return std::make_unique<CmMotionLevelGridData>(std::vector<std::uint8_t>(bytes, bytes + size), begin, end,
                                                       std::move(properties));
    }
    // The begin and end are the times of the data object itself, while the sequence is the range
    // that it reports.
    std::unique_ptr<ImData> CreateSequenceInfoData(const NmTimeStamp::CmTimeStamp& begin,
                                                   const NmTimeStamp::CmTimeStamp& end,
                                                   const NmTimeStamp::CmTimeSlice& sequence,
                                                   std::unique_ptr<ImPropertySet> properties) const {
        return std::make_unique<CmSequenceInfoData>(begin, end, sequence, std::move(properties));
    }
};

}  // namespace NmToolkit
