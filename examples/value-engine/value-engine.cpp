// A complete search engine. It keeps the time, object id and value of each property in a SQLite file, and finds the
// hits whose value equals a string or lies in a range. README.md lists its settings.
#include <Ostrakit/SearchEngine.h>
#include <sqlite3.h>

#include <atomic>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <initializer_list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <utility>
#include <variant>

namespace {

// The host treats an exception like a result of false, so the code below simply throws.
void Require(bool condition) {
    if (!condition) throw std::runtime_error("value-engine failed");
}

std::string_view View(const taviString_t& text) { return {text.data, text.length}; }
taviString_t Wrap(std::string_view text) { return {static_cast<std::uint32_t>(text.size()), text.data()}; }

template <class Number>
std::optional<Number> ToNumber(std::string_view text) {
    Number number;
    const auto parsed = std::from_chars(text.data(), text.data() + text.size(), number);
    if (parsed.ec != std::errc() || parsed.ptr != text.data() + text.size() || std::isnan(number)) return std::nullopt;
    return number;
}

// The path must come from this file or from the engine's own configuration.
std::string ReadXml(const taviLibrary_t& library, const taviString_t& xml, const char* path) {
    taviString_t value;
    Require(library.GetXmlValue(library.context, &xml, path, "", &value));
    return std::string(View(value));
}

// Each object has its own connection, so objects share nothing with each other or with the engine.
class CmDatabase {
public:
    explicit CmDatabase(const std::string& path) {
        sqlite3* connection = nullptr;
        const int result = sqlite3_open_v2(path.c_str(), &connection,
                                           SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr);
        mConnection.reset(connection);
        Require(result == SQLITE_OK);
        sqlite3_busy_timeout(connection, /*ms=*/60'000);
        Execute("PRAGMA synchronous = NORMAL");
    }

    sqlite3* Get() const { return mConnection.get(); }
    void Execute(const char* sql) const { Require(sqlite3_exec(Get(), sql, nullptr, nullptr, nullptr) == SQLITE_OK); }

private:
    std::unique_ptr<sqlite3, decltype(&sqlite3_close)> mConnection{nullptr, sqlite3_close};
};

class CmStatement {
public:
    using Parameter = std::variant<std::optional<double>, std::int64_t, std::string_view>;

    CmStatement(const CmDatabase& database, const char* sql) {
        sqlite3_stmt* statement = nullptr;
        Require(sqlite3_prepare_v2(database.Get(), sql, -1, &statement, nullptr) == SQLITE_OK);
        mStatement.reset(statement);
    }

    // Restarts the statement with these parameters, of which the first one gets this position. The others keep their
    // values. An empty optional is NULL.
    void Bind(std::initializer_list<Parameter> parameters, int position = 1) {
        Reset();
        for (const Parameter& parameter : parameters) Require(Bind(position++, parameter) == SQLITE_OK);
    }
    int Step() { return sqlite3_step(mStatement.get()); }
    void Reset() { sqlite3_reset(mStatement.get()); }

    std::int64_t GetInteger(int column) const { return sqlite3_column_int64(mStatement.get(), column); }
    std::string GetText(int column) const {
        const unsigned char* const text = sqlite3_column_text(mStatement.get(), column);
        return {text, text + sqlite3_column_bytes(mStatement.get(), column)};
    }

private:
    int Bind(int position, const Parameter& parameter) {
        sqlite3_stmt* const statement = mStatement.get();
        if (const auto* integer = std::get_if<std::int64_t>(&parameter))
            return sqlite3_bind_int64(statement, position, *integer);
        if (const auto* text = std::get_if<std::string_view>(&parameter))
            return sqlite3_bind_text64(statement, position, text->data(), text->size(), SQLITE_TRANSIENT, SQLITE_UTF8);
        const auto& real = std::get<std::optional<double>>(parameter);
        return real ? sqlite3_bind_double(statement, position, *real) : sqlite3_bind_null(statement, position);
    }

    std::unique_ptr<sqlite3_stmt, decltype(&sqlite3_finalize)> mStatement{nullptr, sqlite3_finalize};
};

// Only the server's own configuration says where to store and which XPath expressions to evaluate.
struct SmEngine {
    SmEngine(const taviString_t& configuration, const taviLibrary_t& library)
        : databasePath(ReadXml(library, configuration, "database")) {
        const char *const columns[] = {"@name", nullptr}, *const defaults[] = {nullptr};
        taviStringArray_t cells;
        Require(library.GetXmlTable(library.context, &configuration, "property", columns, defaults, &cells));
        for (std::uint32_t i = 0; i < cells.count; i += 2)
            valuePaths.emplace(View(cells.items[i + 1]), View(cells.items[i]));

        // With a write-ahead log, a long search does not block the indexes. The value is part of the key because a time
        // comes twice if the camera's clock is set back, and so may the ids of its objects.
        Require(!databasePath.empty());
        CmDatabase(databasePath)
            .Execute(
                "PRAGMA journal_mode = WAL;"
                "CREATE TABLE IF NOT EXISTS hits (device TEXT, property TEXT, time INTEGER, object TEXT, value TEXT,"
                "  number REAL, PRIMARY KEY (device, property, time, object, value)) WITHOUT ROWID");
    }

    std::string databasePath;
    std::map<std::string, std::string> valuePaths;  // For each property, relative to an <Object>.
};

// What every object copies when it is created, because it may outlive the engine.
struct SmScope {
    std::string databasePath, device, property, valuePath;
    const taviLibrary_t& library;
};

// The property that carries the document. HTTP clients must declare it, so it gets an index that does nothing.
constexpr std::string_view Metadata = "Metadata";

class CmIndex {
public:
    explicit CmIndex(SmScope scope) : mScope(std::move(scope)) {}

    void Index(taviIndexData_t& item) {
        if (mScope.valuePath.empty()) return;
        const taviString_t name = Wrap(Metadata);
        taviProperty_t property;
        taviString_t document;
        if (item.ReadProperty(&item, &name, &property) && property.type == taviString)
            document = property.value.string;
        else
            Require(item.ReadPayload(&item, &document));

        const char *const columns[] = {"@ObjectId", mScope.valuePath.c_str(), nullptr}, *const defaults[] = {"", ""};
        taviStringArray_t cells;
        // An item without a readable document, such as a plain picture, has no objects. It must not end the stream.
        if (!mScope.library.GetXmlTable(mScope.library.context, &document,
                                        "//*[local-name()='Frame']/*[local-name()='Object']", columns, defaults,
                                        &cells))
            return;
        if (cells.count > 0) Store(item.beginTime, cells);
    }

private:
    // Each row has the text of the <Object> itself, its id and the value.
    void Store(std::int64_t time, const taviStringArray_t& cells) {
        // Erasing needs some free space for the write-ahead log. When the disk is nearly full, the file may therefore
        // not grow, and only reuses erased pages: SQLite never sets this limit below the file's current size.
        mDatabase.Execute(std::filesystem::space(mScope.databasePath).available < SpaceForErasing
                              ? "PRAGMA max_page_count = 1"
                              : "PRAGMA max_page_count = 4294967294");
        mDatabase.Execute("BEGIN IMMEDIATE");
        try {
            for (std::uint32_t i = 0; i < cells.count; i += 3) {
                const std::string_view object = View(cells.items[i + 1]), value = View(cells.items[i + 2]);
                if (value.empty()) continue;
                mInsert.Bind({mScope.device, mScope.property, time, object, value, ToNumber<double>(value)});
                Require(mInsert.Step() == SQLITE_DONE);
            }
            mDatabase.Execute("COMMIT");
        } catch (...) {
            mDatabase.Execute("ROLLBACK");
            throw;
        }
    }

    static constexpr std::uintmax_t SpaceForErasing = 16 << 20;

    const SmScope mScope;
    const CmDatabase mDatabase{mScope.databasePath};
    CmStatement mInsert{mDatabase, "INSERT OR REPLACE INTO hits VALUES (?, ?, ?, ?, ?, ?)"};
};

// Hits that are at most max_gap apart form a sequence: one for each object if objects are tracked, and otherwise one
// for all. To know whether a hit ends its sequence, the query reads that far ahead. Between two calls, it has no
// statement open: the write-ahead log would grow for as long as somebody leaves a search window open.
class CmQuery {
public:
    CmQuery(SmScope scope, bool objectsTracked, const taviString_t& configuration)
        : mScope(std::move(scope)), mObjectsTracked(objectsTracked) {
        for (const char* name : {"value", "minimum", "maximum", "max_gap"})
            Require(Set(name, ReadXml(mScope.library, configuration, name)));
        // This lets Stop interrupt a long scan that finds nothing.
        sqlite3_progress_handler(
            mDatabase.Get(), /*instructions=*/1000,
            [](void* stopped) -> int { return *static_cast<std::atomic<bool>*>(stopped); }, &mStopped);
    }

    // Every query of a search receives every update, so a key names its property, as in "Speed.minimum".
    bool Update(std::string_view key, std::string_view value) {
        const std::string prefix = mScope.property + '.';
        const std::lock_guard lock(mMutex);
        return !key.starts_with(prefix) || Set(key.substr(prefix.size()), value);
    }

    void Start(std::int64_t begin, std::int64_t end) {
        const std::lock_guard lock(mMutex);
        mSelect.Bind({mScope.device, mScope.property, begin, "", end, mValue, mMinimum, mMaximum});
        mLatest.clear();
        mAhead.clear();
        mHasMoreRows = true;
        mStopped = false;
    }

    void Stop() {
        mStopped = true;
        const std::lock_guard lock(mMutex);  // Waits for a running GetData, which ends because of the flag.
    }

    bool GetData(taviQueryResult_t& result) {
        const std::lock_guard lock(mMutex);
        if (!IsFirstHitSettled()) ReadAhead();
        if (mStopped || mAhead.empty()) return true;

        const SmHit& hit = mAhead.front();
        const taviString_t object = Wrap(hit.object);
        // A span excludes its end. Without the millisecond, other properties could not match a sequence's last frame.
        const bool written =
            result.WriteResult(&result, hit.time, hit.time + 1, hit.isFirst, hit.isLast, &object, nullptr);
        if (const auto latest = hit.isLast ? mLatest.find(GetSequenceKey(hit)) : mLatest.end();
            latest != mLatest.end() && latest->second == &hit)
            mLatest.erase(latest);
        mAhead.pop_front();
        return written;
    }

private:
    struct SmHit {
        std::int64_t time;
        std::string object;
        bool isFirst = true, isLast = true;
    };

    static constexpr std::int64_t DefaultMaxGap = 1000;

    // An empty value restores the default. Returns false if a number is invalid.
    bool Set(std::string_view name, std::string_view value) {
        if (name == "value") {
            mValue = value;
        } else if (name == "minimum" || name == "maximum") {
            const auto bound = ToNumber<double>(value);
            if (!bound && !value.empty()) return false;
            (name == "minimum" ? mMinimum : mMaximum) = bound;
        } else if (name == "max_gap") {
            const auto gap = value.empty() ? DefaultMaxGap : ToNumber<std::int64_t>(value);
            if (!gap || *gap < 0) return false;
            mMaxGap = *gap;
        }
        return true;
    }

    const std::string& GetSequenceKey(const SmHit& hit) const { return mObjectsTracked ? hit.object : mScope.property; }

    bool IsFirstHitSettled() const {
        return !mAhead.empty() && (!mAhead.front().isLast || mAhead.back().time - mAhead.front().time > mMaxGap);
    }

    void ReadAhead() {
        // Go on behind the last row that was read. No object id lies between it and itself with a NUL.
        if (!mAhead.empty()) mSelect.Bind({mAhead.back().time, mAhead.back().object + '\0'}, /*position=*/3);
        while (!mStopped && mHasMoreRows && !IsFirstHitSettled()) ReadRow();
        mSelect.Reset();
    }

    void ReadRow() {
        const int result = mSelect.Step();
        mHasMoreRows = result == SQLITE_ROW;
        Require(mHasMoreRows || result == SQLITE_DONE || mStopped);
        if (!mHasMoreRows) return;
        mAhead.push_back({mSelect.GetInteger(0), mSelect.GetText(1)});
        SmHit& hit = mAhead.back();
        SmHit*& latest = mLatest[GetSequenceKey(hit)];
        if (latest && hit.time - latest->time <= mMaxGap) latest->isLast = hit.isFirst = false;
        latest = &hit;
    }

    const SmScope mScope;
    const bool mObjectsTracked;
    std::atomic<bool> mStopped{true};

    std::mutex mMutex;  // Guards everything below.
    const CmDatabase mDatabase{mScope.databasePath};
    CmStatement mSelect{
        mDatabase,
        "SELECT DISTINCT time, object FROM hits WHERE device = ?1 AND property = ?2 AND (time, object) >= (?3, ?4)"
        " AND time <= ?5 AND (?6 = '' OR value = ?6) AND (?7 IS NULL OR number >= ?7) AND (?8 IS NULL OR number <= ?8)"
        " ORDER BY time, object"};
    std::string mValue;
    std::optional<double> mMinimum, mMaximum;
    std::int64_t mMaxGap = DefaultMaxGap;
    bool mHasMoreRows = false;
    std::deque<SmHit> mAhead;                         // The hits that have been read but not yet written.
    std::unordered_map<std::string, SmHit*> mLatest;  // The latest of them for each sequence key.
};

class CmAssistant {
public:
    explicit CmAssistant(SmScope scope) : mScope(std::move(scope)) {}

    // Erases in portions, so that neither the indexes have to wait for long nor the write-ahead log gets large.
    void Erase(std::int64_t from, std::int64_t to) {
        constexpr std::int64_t portion = 100'000;
        CmStatement erase(mDatabase,
                          "DELETE FROM hits WHERE device = ?1 AND property = ?2 AND time BETWEEN ?3 AND min(?4, ifnull("
                          "(SELECT time FROM hits WHERE device = ?1 AND property = ?2 AND time >= ?3 ORDER BY time"
                          " LIMIT 1 OFFSET ?5), ?4))");
        while (true) {
            erase.Bind({mScope.device, mScope.property, from, to, portion});
            Require(erase.Step() == SQLITE_DONE);
            if (sqlite3_changes(mDatabase.Get()) <= portion) return;
            // An index that waits for the file tries again after 100 ms at the latest.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
        }
    }

    // The only request is <count/>.
    std::string ProcessRequest(const taviString_t& request) {
        taviString_t ignored;
        Require(mScope.library.GetXmlValue(mScope.library.context, &request, "/count", nullptr, &ignored));
        CmStatement count(mDatabase, "SELECT count(*) FROM hits WHERE device = ? AND property = ?");
        count.Bind({mScope.device, mScope.property});
        Require(count.Step() == SQLITE_ROW);
        return "<count>" + std::to_string(count.GetInteger(0)) + "</count>";
    }

private:
    const SmScope mScope;
    const CmDatabase mDatabase{mScope.databasePath};
};

// The rest connects these classes to the host's tables.

template <class Object, class Table>
Object& Get(Table* table) {
    return *static_cast<Object*>(table->instance);
}

template <class Object, class Table>
void Own(Table* table, Object* object) {
    table->instance = object;
    table->Destroy = [](Table* self) { delete &Get<Object>(self); };
}

SmScope MakeScope(taviSearchEngine_t* table, const taviString_t* device, const taviString_t* property,
                  const taviLibrary_t* library) {
    const SmEngine& engine = Get<SmEngine>(table);
    const std::string name(View(*property));
    const auto path = engine.valuePaths.find(name);
    const bool isKnown = path != engine.valuePaths.end();
    Require(isKnown || name == Metadata);
    return {engine.databasePath, std::string(View(*device)), name, isKnown ? path->second : "", *library};
}

bool CreateIndex(taviSearchEngine_t* engine, const taviString_t* device, bool, const taviString_t* property,
                 const taviString_t*, const taviLibrary_t* library, taviIndex_t* index) {
    Own(index, new CmIndex(MakeScope(engine, device, property, library)));
    index->UpdateConfiguration = [](taviIndex_t*, const taviString_t*, const taviString_t*) { return true; };
    index->Index = [](taviIndex_t* self, taviIndexData_t* item) {
        Get<CmIndex>(self).Index(*item);
        return true;
    };
    return true;
}

bool CreateQuery(taviSearchEngine_t* engine, const taviString_t* device, bool objectsTracked,
                 const taviString_t* property, const taviString_t* configuration, const taviLibrary_t* library,
                 const taviStringArray_t*, taviQuery_t* query) {
    Own(query, new CmQuery(MakeScope(engine, device, property, library), objectsTracked, *configuration));
    query->UpdateConfiguration = [](taviQuery_t* self, const taviString_t* key, const taviString_t* value) {
        return Get<CmQuery>(self).Update(View(*key), View(*value));
    };
    query->Start = [](taviQuery_t* self, std::int64_t begin, std::int64_t end) {
        Get<CmQuery>(self).Start(begin, end);
        return true;
    };
    query->Stop = [](taviQuery_t* self) {
        Get<CmQuery>(self).Stop();
        return true;
    };
    query->GetData = [](taviQuery_t* self, taviQueryResult_t* result) { return Get<CmQuery>(self).GetData(*result); };
    return true;
}

bool CreateAssistant(taviSearchEngine_t* engine, const taviString_t* device, bool, const taviString_t* property,
                     const taviString_t*, const taviLibrary_t* library, taviAssistant_t* assistant) {
    Own(assistant, new CmAssistant(MakeScope(engine, device, property, library)));
    assistant->Erase = [](taviAssistant_t* self, std::int64_t from, std::int64_t to) {
        Get<CmAssistant>(self).Erase(from, to);
        return true;
    };
    assistant->ProcessRequest = [](taviAssistant_t* self, const taviString_t* request,
                                   taviAssistantResponse_t* response) {
        const std::string text = Get<CmAssistant>(self).ProcessRequest(*request);
        const taviString_t wrapped = Wrap(text);
        return response->WriteResponse(response, &wrapped);
    };
    return true;
}

}  // namespace

bool taviCreateSearchEngine(const taviString_t* configuration, const taviLibrary_t* library,
                            taviSearchEngine_t* engine) {
    Own(engine, new SmEngine(*configuration, *library));
    engine->Reserved = [] {};
    engine->CreateIndex = CreateIndex;
    engine->CreateQuery = CreateQuery;
    engine->CreateAssistant = CreateAssistant;
    return true;
}
