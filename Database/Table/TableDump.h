// What a table knows about its dumps, which stream its folder out to a client or in from one.
//
// The engine supplies the factory, and casts the objects that the table hands back to its own classes. The table calls
// these functions with its lock held. Open throws NmError::CmError; Close and Deactivate do not throw.
#pragma once

#include <memory>
#include <string>

#include "Database/Configuration/BlockFileSettings.h"
#include "Primitives/File/Directory.h"

namespace NmDatabase {

class ImTableDump {
public:
    virtual ~ImTableDump() = default;
    virtual void Close() = 0;
    // Makes every further transfer fail.
    virtual void Deactivate() = 0;
};

class ImDumpReader : public ImTableDump {
public:
    // The dump carries the value as a property under the key.
    virtual void Open(const NmFile::CmDirectory& directory, const std::string& key, const std::string& value) = 0;
};

class ImDumpWriter : public ImTableDump {
public:
    virtual void Open(const NmFile::CmDirectory& directory) = 0;
};

class ImDumpFactory {
public:
    virtual ~ImDumpFactory() = default;
    virtual std::shared_ptr<ImDumpReader> MakeDumpReader(const SmBlockFileSettings& settings) = 0;
    virtual std::shared_ptr<ImDumpWriter> MakeDumpWriter(const SmBlockFileSettings& settings) = 0;
};

}  // namespace NmDatabase
