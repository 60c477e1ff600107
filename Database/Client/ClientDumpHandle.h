// An open dump of a session, which the destructor closes. An import that has not been committed is then discarded.
// Transfer the chunks through the session, with GetId. The session must outlive the handle.
//
// One thread at a time may use a session and its handles. Only the constructor throws, as OpenTableDump does.
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "Database/Client/ClientSupport.h"
#include "Database/Operations/DirectRequestHandler.h"

namespace NmDatabase {

class CmClientDumpHandle {
public:
    CmClientDumpHandle(ImDirectRequestHandler& session, SmDumpAccess access, const std::string& table)
        : mSession(session), mId(session.OpenTableDump(access, table)) {}
    ~CmClientDumpHandle() { Close(DiscardDumpOption); }
    CmClientDumpHandle(const CmClientDumpHandle&) = delete;
    CmClientDumpHandle& operator=(const CmClientDumpHandle&) = delete;

    CmDumpId GetId() const { return mId; }
    void CloseReader() { Close(DiscardDumpOption); }
    // Returns null on success, and otherwise the error. An empty archive source keeps the dump's.
    [[nodiscard]] std::unique_ptr<NmError::CmError> CloseWriter(const std::string& archiveSource, SmImport outcome) {
        return Close(outcome == SmImport::Discard ? DiscardDumpOption : archiveSource);
    }

private:
    // A reader ignores the option.
    std::unique_ptr<NmError::CmError> Close(const std::string& option) {
        if (!std::exchange(mOpen, false)) return nullptr;
        return NmClient::CatchError([&] { mSession.CloseTableDump(mId, option); });
    }

    ImDirectRequestHandler& mSession;
    const CmDumpId mId;
    bool mOpen = true;
};

}  // namespace NmDatabase
