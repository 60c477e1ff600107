/*
 * Carries failures as text: one function reads the description back out of a result item, the
 * other obtains it from the exception being handled.
 */
#include "Toolkits/MetadataSearch/Results/QueryError.h"

#include <Ostrakit/ToolkitError.h>

#include <exception>

#include "Primitives/Error/Error.h"

namespace NmToolkit {

std::optional<std::string> GetQueryErrorText(const ImData& item) {
    if (item.GetBeginTimeStamp() != 0 || !dynamic_cast<const ImOutOfBandData*>(&item)) return std::nullopt;
    return std::string(item.GetDataPointer(), item.GetDataPointer() + item.GetDataSize());
}

std::string DescribeCurrentError() {
    try {
        // Throwing again lets the handlers below sort by type. With no exception being handled,
        // this would call std::terminate.
        throw;
    } catch (const NmError::CmError& error) {
        return error.GetDescription();
    } catch (const ImToolkitError& error) {
        return error.GetDescription();
    } catch (const std::exception& error) {
        return error.what();
    } catch (...) {
        return "Unknown error!";
    }
}

}  // namespace NmToolkit
