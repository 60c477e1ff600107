/*
 * Feeds the arguments to boost::format one by one; a surplus argument throws in the loop, a
 * missing one in str().
 */
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

#include <boost/format.hpp>

namespace NmToolkit {

std::string FormatToolkitMessage(const std::string& format, const std::vector<std::string>& arguments) {
    try {
        boost::format message(format);
        for (const std::string& argument : arguments) message % argument;
        return message.str();
    } catch (const boost::io::format_error& error) {
        return format + "; " + error.what();
    }
}

}  // namespace NmToolkit
