// What a client declares to a server before it indexes, searches or uses an assistant.
#pragma once

#include <map>
#include <string>

namespace NmToolkit {

struct SmClientDeclarations {
    std::string deviceId;
    bool objectsTracked = false;
    // A <search_engine> document for each property name. An assistant's client has exactly one.
    std::map<std::string, std::string> properties;
};

}  // namespace NmToolkit
