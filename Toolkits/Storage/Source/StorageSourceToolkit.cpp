/*
 * Plays recorded tables from one or more storage banks, and creates either this source or a server
 * toolkit from an XML description. Connect reads the configuration, creates a shared server if one
 * is described, and builds a CmPlayback that holds the bank connection and the record reader until
 * Disconnect drops it. Moves and reads follow one pattern: they remember the cursor's place, try
 * the operation, and after a failure reopen the cursor at that place. The calls that use the
 * playback hold mLock meanwhile, so CmPlayback does no locking of its own.
 */
#include "Toolkits/Storage/Source/StorageSourceToolkit.h"

#include <algorithm>
#include <cstddef>
#include <optional>
#include <set>

#include "Database/Recovery/CameraFolders.h"
#include "Primitives/Thread/Deadline.h"
#include "Primitives/Thread/Thread.h"
#include "Toolkits/Framework/Configuration/Description.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/PassedRecords.h"
#include "Toolkits/Storage/Server/StorageConnection.h"
#include "Toolkits/Storage/Server/StorageServerToolkit.h"
#include "Toolkits/Storage/Source/RecordReader.h"

using namespace NmDatabase;
using NmError::CmError;
using NmInterface::SmCursorPlace;
using NmThread::CmScopedCriticalSectionLock;
using NmTimeStamp::CmTimeStamp;
using NmXerces::CmXmlWrapper;

namespace NmToolkit {
namespace {

// Bounds the retries in Open. Once it is over, a connection is accepted even if the tables changed
// while the banks were being opened, and an error about a missing table is passed on.
constexpr auto LongestMove = NmTimeStamp::CmTimeSpan::FromSeconds(10);
// Applies to errors about missing tables in Move and GetData: 50 failures are each followed by
// another attempt, and the 51st is reported.
constexpr int MostFailures = 50;

template <class E>
bool HasCode(const CmError& error, std::initializer_list<typename E::SmCode> codes) {
    // The cast also tells the error classes apart, so the same code value in another class does
    // not match.
    const auto* const coded = dynamic_cast<const E*>(&error);
    return coded != nullptr && std::ranges::find(codes, coded->GetErrorCode()) != codes.end();
}

// The table was split, moved or deleted, perhaps by another process.
bool IsAboutMissingTable(const CmError& failure) {
    // The telling error may be wrapped in a more general one, so the whole chain of nested errors
    // is searched.
    for (const CmError* each = &failure; each != nullptr; each = each->GetNestedError())
        if (HasCode<CmTableError>(*each, {CmTableError::DoesNotExist, CmTableError::NotActive}) ||
            HasCode<CmTableColumnError>(*each, {CmTableColumnError::Deactivated}) ||
            HasCode<CmTableReadCursorError>(*each, {CmTableReadCursorError::Deactivated}))
            return true;
    return false;
}

}  // namespace

// Everything that exists while the source is connected. Its members undo a connection, also one that failed halfway.
//
// A missing table plays as an empty one, together with its archives. Every move looks for it again, because a recorder
// may have created it.
class CmQVKStorageSourceToolkit::CmPlayback {
public:
    CmPlayback(CmServer* sharedServer, SmStorageSourceSettings settings, const std::set<std::string>& requested)
        : mSharedServer(sharedServer), mSettings(std::move(settings)), mRequested(requested) {
        // Without archives, a missing table makes this throw, so the reports below concern
        // playback with archives.
        Open();
        for (const std::string& name : mSettings.tableNames)
            if (!(*mConnection)->TableExists(name, SmArchives::Include))
                ReportMistake("No bank has a table '" + name + "', so it plays as an empty one.");
    }

    CmRecordReader& GetReader() const { return *mReader; }

    std::optional<std::vector<SmNamedTable>> GetRecordedTables() {
        std::vector<SmNamedTable> tables;
        if (!mSettings.includeArchives) return tables;
        for (const std::string& name : mSettings.tableNames) {
            // The table is opened only for this query and closed before the result is checked, so
            // the early return does not leave it open.
            CmClientTable* const table = (*mConnection)->OpenTableToPlay(name);
            const auto recorded = table->GetRecordedTables();
            (*mConnection)->CloseTable(table);
            // One table without a result voids the whole answer, since a partial list would look
            // complete. An empty list, in contrast, is the answer when archives are not played.
            if (!recorded) return std::nullopt;
            for (const SmRecordedTable& each : *recorded) tables.push_back({name, each});
        }
        return tables;
    }

    SmSourceBanks GetBanks() {
        const CmCameras& cameras = mSettings.tableNames;
        SmSourceBanks banks;
        for (const SmBankStatus& bank : (*mConnection)->GetSession().ListBankStatus()) {
            // A bank that hides only tables of other cameras does not count as missing.
            const bool hidesTables = std::ranges::any_of(
                bank.hiddenTables, [&](const std::string& table) { return IsTableOf(cameras, table); });
            if (!bank.available || hidesTables) banks.missing.insert(bank.directory.GetPath());
            // This is asked for each bank, also an available one, and adds to the same set, so a
            // path found twice appears once.
            banks.missing.merge(FindUnrepairableTablesOf(cameras, bank.directory));
            banks.absences += bank.absences;
        }
        return banks;
    }

    void LookForMissingTables() {
        // Reopens only when the number has dropped. If two tables were missing and one has been
        // created, the count is 1 < 2, and OpenReader stores the 1. If reopening fails there, the
        // stored number stays 2, so the next move tries again; that is why the result can be
        // ignored. With nothing missing, the tables are not looked up at all.
        if (mMissingTables != 0 && CountMissingTables(*mConnection) < mMissingTables) ReopenCursor(GetPlace(), nullptr);
    }

    // Returns nothing if the cursor is unusable. The recording place is empty for a cursor that plays no archives.
    std::optional<SmCursorPlace> GetPlace() const {
        try {
            return mReader->GetCursor().GetPlace();
        } catch (const CmError&) {
            return std::nullopt;
        }
    }

    // A cursor stays unusable after its table has been deleted, moved or repaired. The new one begins at the place. If
    // none opens, the old one is kept, and the result is false.
    bool ReopenCursor(const std::optional<SmCursorPlace>& place, const CmError* failure) {
        try {
            // Tells the two ways of returning to a place apart. With a recording place, the cursor
            // is opened right there through the settings; without one, it is opened first and then
            // moved by time.
            const bool isAtTable = place && place->recordingPlace != CmTimeStamp();
            // Must be set before either branch below, as both end in OpenReader, which passes
            // these settings to the new cursor. Assigning nothing also clears the start left by an
            // earlier reopening.
            mSettings.recorded.start = isAtTable ? place : std::nullopt;
            // If another process has moved the table, only a server that opens the banks anew can find it.
            if (failure != nullptr && IsAboutMissingTable(*failure))
                Open();
            else
                mReader = OpenReader(*mConnection);
            if (place && !isAtTable)
                mReader->GetCursor().MoveTo(mReader->GetPrimaryColumnId(), place->time, SmMoveMode::AtOrBefore);
            return true;
        } catch (const CmError&) {  // The caller reports the error that led here.
            return false;
        }
    }

private:
    // Takes the connection as an argument because Open calls this, through OpenReader, for a
    // connection that is not yet in mConnection.
    std::ptrdiff_t CountMissingTables(CmStorageConnection& connection) const {
        return std::count_if(mSettings.tableNames.begin(), mSettings.tableNames.end(), [&](const std::string& name) {
            return !connection->TableExists(name, SmArchives::Include);
        });
    }

    // Another process may split the table meanwhile, or move archives from one bank to the other. One that leaves a
    // bank before, and reaches the other one after that was opened, would be in neither. So would one that is split off
    // in between.
    void Open() {
        const auto end = NmThread::CmDeadline::After(LongestMove);
        std::set<std::string> before = FindTables();
        for (;;) {
            auto connection = OpenBanks();
            std::set<std::string> after = FindTables();
            // Equal lists before and after mean that no table changed its path while the banks
            // were opened. For example, {A, B} before and {A, C} after drops this connection and
            // opens the banks again, now comparing with {A, C}.
            const bool isWhole = before == after;
            before = std::move(after);
            if (!isWhole && !end.IsOver()) continue;
            try {
                // The order matters. If this throws, the old reader and connection both remain. If
                // it succeeds, the old reader is destroyed here, before the next line destroys the
                // connection it was opened from.
                mReader = OpenReader(*connection);
                mConnection = std::move(connection);
                return;
            } catch (const CmError& error) {
                // Other errors would not go away by waiting, so they leave at once. The list for
                // the next round has already been taken over above.
                if (!IsAboutMissingTable(error) || end.IsOver()) throw;
                NmThread::CmThread::Sleep(1);  // Let the other thread or process finish the move.
            }
        }
    }

    // Returns nothing for a single bank.
    std::set<std::string> FindTables() const {
        std::set<std::string> paths;
        // The two empty lists then compare as equal, so Open accepts the first connection without
        // searching the directory.
        if (mSettings.banks.size() < 2) return paths;
        for (const SmStorageBankEntry& bank : mSettings.banks)
            paths.merge(FindTablesOf(mSettings.tableNames, bank.path));
        return paths;
    }

    std::unique_ptr<CmStorageConnection> OpenBanks() const {
        auto connection = std::make_unique<CmStorageConnection>(mSharedServer);
        for (const SmStorageBankEntry& bank : mSettings.banks) {
            // Open calls this outside its try block, so a directory that is not there ends the
            // attempt immediately instead of being retried.
            if (NmFile::CmDirectory(bank.path).GetState() != NmFile::SmDirectoryState::Directory)
                NM_THROW(CmError, "Specified database bank directory '" + bank.path + "' does not exist");
            connection->AddBank({.path = bank.path,
                                 .alternateId = {},
                                 .password = bank.password,
                                 .readOnly = true,
                                 .isFollowed = false});  // Until the end, it plays what was there at the start.
        }
        return connection;
    }

    std::unique_ptr<CmRecordReader> OpenReader(CmStorageConnection& connection) {
        // Counted before the cursor is opened. A table created in between is then still counted as
        // missing, and the next move merely reopens once more. Counted afterwards, it could pass
        // as present while the cursor plays it as empty, and nothing would look for it again.
        const std::ptrdiff_t missing = CountMissingTables(connection);
        // This is a plain CmError, which IsAboutMissingTable does not recognise, so Open does not
        // retry it.
        if (missing != 0 && !mSettings.includeArchives) NM_THROW(CmError, "Not all of the tables can be opened.");
        const SmArchives archives = mSettings.includeArchives ? SmArchives::Include : SmArchives::Exclude;
        auto reader = std::make_unique<CmRecordReader>(
            connection->OpenTableReadCursor(mSettings.tableNames, archives, SmMissingTables::AreEmpty,
                                            mSettings.recorded),
            mSettings, mRequested);
        // Stored only after the reader exists, so that after a failure the number still belongs to
        // the reader that is kept.
        mMissingTables = missing;
        return reader;
    }

    // Null if the configuration describes no shared server.
    CmServer* const mSharedServer;
    // Not constant, because ReopenCursor changes the start in it.
    SmStorageSourceSettings mSettings;
    // A copy, since each reopening builds a new reader that needs the names again.
    const std::set<std::string> mRequested;
    // Declared before mReader, so that it is destroyed after it.
    std::unique_ptr<CmStorageConnection> mConnection;
    std::ptrdiff_t mMissingTables = 0;
    std::unique_ptr<CmRecordReader> mReader;
};

// The description is only stored. It is parsed by Connect, so mistakes in it surface there.
CmQVKStorageSourceToolkit::CmQVKStorageSourceToolkit(std::string description) : mDescription(std::move(description)) {}

// Defined here because CmPlayback is a complete type only in this file, and destroying mPlayback
// needs that.
CmQVKStorageSourceToolkit::~CmQVKStorageSourceToolkit() = default;

// --- Connecting ---

void CmQVKStorageSourceToolkit::CreateSharedServer(const std::string& description) {
    ImToolkit* toolkit = nullptr;
    try {
        toolkit = mFactory.CreateToolkit(description);
    } catch (const ImFileError& error) {
        throw CmConfigurationError<ImConfigurationError::Invalid>("The server in <get_source> cannot be created.",
                                                                  error);
    }
    // The server is expected inside a composite toolkit. Anything else, including a null pointer,
    // makes a cast yield null and ends in the error below.
    if (auto* const composite = dynamic_cast<ImCompositeToolkit*>(toolkit))
        mSharedServer = dynamic_cast<CmQVKStorageServerToolkit*>(composite->GetInnerToolkit());
    // The toolkit is not deleted on success, since mSharedServer points to the toolkit inside it.
    if (mSharedServer != nullptr) return;
    mFactory.DeleteToolkit(toolkit);
    throw CmConfigurationError<ImConfigurationError::Invalid>("The toolkit in <get_source> is not a database server.");
}

SmStorageSourceSettings CmQVKStorageSourceToolkit::ReadConfiguration() {
    using CmMissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;
    if (mDescription.empty()) throw CmMissingValue("Configuration");
    try {
        const auto document = LoadDescription(mDescription);
        const auto server = document->SelectSingleNode("/toolkit/config/get_source/toolkit");
        const std::string serverDescription = server ? server->ToString("UTF-8") : "";  // This counts as reading it.
        // An existing server is used again, so connecting after a Disconnect does not create a
        // second one. The text above is read in either case, or the element would be reported as
        // unread on the second connection.
        if (server && mSharedServer == nullptr) CreateSharedServer(serverDescription);
        SmStorageSourceSettings settings = ReadStorageSourceSettings(*document);
        // Has to follow all reading of the document, since it reports what nobody has read by
        // then.
        ReportUnreadSettings(*document);
        return settings;
    } catch (const NmXerces::CmXmlError&) {
        throw CmMissingValue("/toolkit/config/table/name");
    }
}

void CmQVKStorageSourceToolkit::Connect(const std::set<std::string>& requested, std::set<std::string>& provided,
                                        std::uint64_t) {
    using CmConnectError = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
    const CmScopedCriticalSectionLock lock(mLock);
    // A call while connected changes nothing, and leaves the provided set as it is.
    if (mPlayback) return;
    const std::set<std::string> names = requested;  // The caller may pass the same set twice.
    provided.clear();
    SmStorageSourceSettings settings = ReadConfiguration();
    // Asked after ReadConfiguration, which may just have created the server toolkit.
    CmServer* const server = mSharedServer != nullptr ? mSharedServer->GetServer() : nullptr;
    if (mSharedServer != nullptr && server == nullptr) throw CmConnectError("The server toolkit runs no server.");
    try {
        // If the constructor throws, mPlayback stays empty, so Connect can be called again.
        mPlayback = std::make_unique<CmPlayback>(server, std::move(settings), names);
    } catch (const CmError& error) {
        // The error and its direct cause are carried over as two nested connect errors; causes
        // further down are not.
        const CmError* const cause = error.GetNestedError();
        if (cause == nullptr) throw CmConnectError(error.what());
        throw CmConnectError(error.what(), CmConnectError(cause->GetDescription()));
    } catch (const std::exception& error) {
        throw CmConnectError(error.what());
    }
    provided = mPlayback->GetReader().GetSupportedProperties();
}

void CmQVKStorageSourceToolkit::ConnectSimple(std::uint64_t timeout) {
    std::set<std::string> provided;
    Connect({}, provided, timeout);
}

void CmQVKStorageSourceToolkit::Disconnect() {
    const CmScopedCriticalSectionLock lock(mLock);
    // Does nothing if not connected. The shared server stays for the next Connect.
    mPlayback.reset();
}

std::optional<std::vector<SmNamedTable>> CmQVKStorageSourceToolkit::GetRecordedTables() {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetPlayback().GetRecordedTables();
}

SmSourceBanks CmQVKStorageSourceToolkit::GetBanks() {
    const CmScopedCriticalSectionLock lock(mLock);
    return GetPlayback().GetBanks();
}

// --- Playback ---

CmQVKStorageSourceToolkit::CmPlayback& CmQVKStorageSourceToolkit::GetPlayback() {
    // Takes no lock itself, so callers must hold mLock for as long as they use the reference.
    if (!mPlayback) throw CmNotConnectedError<ImNotConnectedError::NotConnected>();
    return *mPlayback;
}

template <class Step>
std::uint32_t CmQVKStorageSourceToolkit::Move(const Step& step) {
    const CmScopedCriticalSectionLock lock(mLock);
    CmPlayback& playback = GetPlayback();
    // Comes before the place is taken, because it may replace the cursor.
    playback.LookForMissingTables();
    const std::optional<SmCursorPlace> place = playback.GetPlace();
    for (int failures = 1;; ++failures) {
        try {
            // Fetched anew in each round, since ReopenCursor replaces the reader and a reference
            // from the previous round would dangle.
            CmRecordReader& reader = playback.GetReader();
            return step(reader.GetCursor(), reader) ? StatusSuccess : StatusNone;
        } catch (const CmError& error) {
            // The limit follows the latest error. Any other error gets one retry: at the first
            // failure 1 > 1 is false, so the cursor is reopened at the place and the step
            // repeated, and the second failure throws. Such an error also throws at once if it
            // follows several failures about missing tables.
            const int most = IsAboutMissingTable(error) ? MostFailures : 1;
            if (failures > most || !playback.ReopenCursor(place, &error))
                throw CmStreamError<ImStreamError::Position>();
        }
    }
}

std::uint32_t CmQVKStorageSourceToolkit::MoveFirst() {
    // The column is asked for inside the step, so a repeated step uses the one of the reader that
    // is open by then.
    return Move([](auto& cursor, auto& reader) { return cursor.MoveFirst(reader.GetPrimaryColumnId()); });
}

std::uint32_t CmQVKStorageSourceToolkit::MoveLast() {
    return Move([](auto& cursor, auto& reader) { return cursor.MoveLast(reader.GetPrimaryColumnId()); });
}

std::uint32_t CmQVKStorageSourceToolkit::MoveNext() {
    return Move([](auto& cursor, auto& reader) { return cursor.MoveNext(reader.GetPrimaryColumnId()); });
}

std::uint32_t CmQVKStorageSourceToolkit::MovePrevious() {
    return Move([](auto& cursor, auto& reader) { return cursor.MovePrevious(reader.GetPrimaryColumnId()); });
}

// Where the archive before a sequence was deleted, the rest of it begins with that archive's last picture. So this goes
// on to the first record. If that is the one at which it began, there is no other sequence.
template <class Step>
std::uint32_t CmQVKStorageSourceToolkit::MoveToSequence(const Step& step) {
    return Move([&](auto& cursor, auto& reader) {
        // Taken inside the step, so that after a reopening it describes the new cursor.
        const SmCursorPlace start = cursor.GetPlace();
        if (!step(cursor, reader.GetSequenceColumnId()) ||
            !cursor.MoveTo(reader.GetPrimaryColumnId(), cursor.GetCurrentTimeStamp(), SmMoveMode::AtOrAfter))
            return false;
        const SmCursorPlace end = cursor.GetPlace();
        // Suppose the cursor is at a sequence's first record, at time 100, and the deleted
        // archive's last picture was at 90. Moving to the previous sequence finds 90, going on to
        // the first record leads back to 100, and the equal places give StatusNone. Time alone
        // would not do, as a record in another table can have the same time.
        return end.time != start.time || end.recordingPlace != start.recordingPlace || end.liveTable != start.liveTable;
    });
}

std::uint32_t CmQVKStorageSourceToolkit::MoveNextSequence() {
    return MoveToSequence([](auto& cursor, auto column) { return cursor.MoveNext(column); });
}

std::uint32_t CmQVKStorageSourceToolkit::MovePreviousSequence() {
    return MoveToSequence([](auto& cursor, auto column) { return cursor.MovePrevious(column); });
}

std::uint32_t CmQVKStorageSourceToolkit::MoveTo(std::int64_t time, MoveToMode mode) {
    return Move([&](auto& cursor, auto& reader) {
        // The mode is converted by its number, so the values of MoveToMode and SmMoveMode must
        // stay in step.
        return cursor.MoveTo(reader.GetPrimaryColumnId(), NmTimeStamp::CmTimeStamp(time),
                             static_cast<SmMoveMode>(mode));
    });
}

std::uint32_t CmQVKStorageSourceToolkit::GetData(ImData*& data) {
    // Stays null if this call throws. On success, release() hands the object to the caller, who
    // then owns it.
    data = nullptr;
    const CmScopedCriticalSectionLock lock(mLock);
    CmPlayback& playback = GetPlayback();
    const std::optional<SmCursorPlace> place = playback.GetPlace();
    for (int failures = 1;; ++failures) {
        try {
            data = playback.GetReader().Read().release();
            return StatusSuccess;
        } catch (const CmError& error) {
            // A cursor over two tables moves while it looks at the neighbours, so a failure can leave it elsewhere.
            const bool isReopened = playback.ReopenCursor(place, &error);
            if (isReopened && IsAboutMissingTable(error) && failures <= MostFailures) continue;
            // Fetched after the reopening, so the time and slice in the error come from the reader
            // that is now in use.
            CmRecordReader& reader = playback.GetReader();
            const std::string time = reader.GetCursor().GetCurrentTimeStamp().GetAsRFC3339String(true);
            throw CmUnreadableRecordError(reader.GetCurrentSlice(), NM_LOCATION + ": The record at " + time +
                                                                        " cannot be read: " + error.GetDescription());
        }
    }
}

ImToolkit* CreateQVKStorageToolkit(const std::string& description) {
    try {
        const auto document = CmXmlWrapper::LoadXml(description);
        // A server element decides, even if the description also contains a table.
        if (document->SelectSingleNode("/toolkit/config/database_server") ||
            document->SelectSingleNode("/toolkit/config/remote_database_server"))
            return new CmQVKStorageServerToolkit(description);
        // A host that only wants a server would never connect this source, and so never learn of a misspelt element.
        if (!document->SelectSingleNode("/toolkit/config/table") &&
            !document->SelectSingleNode("/toolkit/config/get_source"))
            ReportMistake("The provider 'qvks' needs <database_server> for a server, or <table> for a source.");
        return new CmQVKStorageSourceToolkit(description);
    } catch (const NmXerces::CmXmlError&) {
        throw CmConfigurationError<ImConfigurationError::Invalid>();
    }
}

}  // namespace NmToolkit
