/*
 * Hands a producer's items to a fork that works as a pipe. The constructor looks for the fork
 * through the nested toolkit, Connect accepts it only if it is a pipe, and PutData passes items
 * on. PutData uses mFork without a check of its own, because mIsConnected is set only after
 * Connect has tested it.
 */
#include "Toolkits/Fork/ZFORKInputSinkToolkit.h"

#include "Primitives/Xerces/Xerces.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Factory/NestedToolkit.h"

namespace NmToolkit {

CmZFORKInputSinkToolkit::CmZFORKInputSinkToolkit(const NmXerces::CmXmlNodeWrapper& configuration) {
    const auto nested = configuration.SelectNodes("toolkit");
    // Any other number of nested toolkits leaves mFork null, which Connect reports, not the
    // constructor.
    if (nested.size() == 1) mFork = FindFork<ImZFORKInputSink>(CreateNestedToolkit(nested.front()));
}

void CmZFORKInputSinkToolkit::Connect(std::int64_t) {
    if (!mFork || !mFork->IsPipe())
        throw CmConfigurationError<ImConfigurationError::Invalid>(
            "<get_sink> needs a reference to a fork with <pipe/>.");
    mIsConnected = true;
}

void CmZFORKInputSinkToolkit::PutData(const ImData* data) {
    if (!mIsConnected) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    if (data == nullptr) throw CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>("data");
    mFork->PutData(*data);
}

}  // namespace NmToolkit
