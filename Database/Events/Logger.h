// Where the database writes log lines. Implementations are called from any thread.
#pragma once

#include <string>

namespace NmDatabase {

class ILogger {
public:
    virtual ~ILogger() = default;
    virtual void LogInfo(const std::string& text) = 0;
    virtual void LogError(const std::string& text) = 0;
    virtual void LogFatal(const std::string& text) = 0;
};

// Discards everything.
class VoidLogger : public ILogger {
public:
    void LogInfo(const std::string&) override {}
    void LogError(const std::string&) override {}
    void LogFatal(const std::string&) override {}
};

}  // namespace NmDatabase
