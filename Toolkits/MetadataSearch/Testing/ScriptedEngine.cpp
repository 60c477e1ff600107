/*
 * Implements a search engine that acts out a script taken from its configuration and logs what the
 * host does to it. taviCreateSearchEngine fills the host's table with creators, and each creator
 * builds an SmObject, puts its functions into another table and passes ownership to the host until
 * Destroy takes it back. Most calls go through SmObject::Call, which writes to the shared journal
 * before it refuses or throws, so a test can wait for a call and then check it. Where a query's
 * mutex and the journal's are both held, the query's is locked first.
 */
#include "Toolkits/MetadataSearch/Testing/ScriptedEngine.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <sstream>
#include <thread>

using NmTesting::SmEngineJournal;

// The unmangled, exported name is what lets the test find this function with dlsym and share the
// journal with the engine.
extern "C" __attribute__((visibility("default"))) SmEngineJournal* GetEngineJournal() {
    // It is not deleted, so objects destroyed late in the process can still record their calls.
    static auto* const journal = new SmEngineJournal;
    return journal;
}

namespace {

std::string ToString(const taviString_t* text) { return {text->data, text->length}; }

// Locks the journal's mutex, which is not recursive, so the caller must not hold it. The object
// count changes even while nothing is recorded, and the notification wakes tests that wait for a
// call or for a count.
void Record(const std::string& call, int moreObjects = 0) {
    SmEngineJournal& journal = *GetEngineJournal();
    const std::lock_guard lock(journal.mutex);
    if (journal.isRecording) journal.calls.push_back(call);
    journal.objects += moreObjects;
    journal.changed.notify_all();
}

struct SmHit {
    std::int64_t begin, end;
    int flags;
    std::string objectId;
};

// Serves as the engine and as each kind of object.
struct SmObject {
    // Reads the whole script once, at creation. If the configuration cannot be read, the
    // constructor throws an int, and the creation is not recorded.
    SmObject(std::string name, const taviString_t* configuration, const taviLibrary_t* services)
        : name(std::move(name)), library(services) {
        // Paths, defaults and the items read below match by position, and the null ends the list
        // of paths. A new setting needs its place in all three.
        const char* const paths[] = {"refuse", "throw", "omit", "hits", "then", "finite", nullptr};
        const char* const defaults[] = {"", "", "", "", "", "no"};
        taviStringArray_t values;
        if (!library->GetXmlValues(library->context, configuration, paths, defaults, &values)) throw 0;
        refused = ToString(&values.items[0]);
        thrown = ToString(&values.items[1]);
        omitted = ToString(&values.items[2]);
        std::istringstream text(ToString(&values.items[3]));
        // Reads groups of four until one is incomplete: "10 20 1 a 30 40 2 -" gives two hits. The
        // dash is needed because >> cannot read an empty id, and it is cleared before the loop's
        // last step stores the hit.
        for (SmHit hit; text >> hit.begin >> hit.end >> hit.flags >> hit.objectId; hits.push_back(hit))
            if (hit.objectId == "-") hit.objectId.clear();
        then = ToString(&values.items[4]);
        // An absent element yields the default "no", of length 2, while <finite/> yields a text of
        // length 0.
        isFinite = values.items[5].length == 0;
    }

    // Throwing goes before refusing if both name the same function. Nothing is recorded here,
    // which suits GetData, as its polling would flood the journal.
    bool Outcome(const std::string& function) const {
        if (thrown == function) throw 0;
        return refused != function;
    }
    // Records first, so that a call that is refused or throws still shows up in the journal.
    bool Call(const std::string& function, const std::string& arguments = "") const {
        Record(function + ' ' + name + (arguments.empty() ? "" : ' ' + arguments));
        return Outcome(function);
    }
    // An omitted member is left as the host set it, and the object is marked so that HandOver will
    // not give it away.
    template <class Member, class Function>
    void Fill(const char* memberName, Member& member, Function function) {
        if (omitted == memberName)
            isComplete = false;
        else
            member = function;
    }

    const std::string name;
    const taviLibrary_t* const library;
    std::string refused, thrown, omitted, then;
    bool isFinite, isComplete = true;
    std::vector<SmHit> hits;

    // Guards the three fields below, because Stop and Start may run while another thread is in
    // GetData.
    std::mutex mutex;
    std::condition_variable stopChanged;
    bool isStopped = false, isInGetData = false;
    // Index of the next hit. It keeps counting past the last one, to number the made-up hits.
    std::size_t next = 0;
};

template <class Table>
SmObject& Get(Table* table) {
    return *static_cast<SmObject*>(table->instance);
}

// Taking ownership first frees the object even if the script makes Destroy throw. The -1 offsets
// the 1 recorded at creation.
template <class Table>
void Destroy(Table* table) {
    const std::unique_ptr<SmObject> object(&Get(table));
    Record("Destroy " + object->name, -1);
    object->Outcome("Destroy");
}

template <class Table>
bool Update(Table* table, const taviString_t* key, const taviString_t* value) {
    return Get(table).Call("UpdateConfiguration", ToString(key) + '=' + ToString(value));
}

// A hook replaces all of this. Otherwise the payload is read before the call is recorded, so a
// failed read leaves no entry, and the entry keeps at most 20 bytes of the payload.
bool Index(taviIndex_t* index, taviIndexData_t* data) {
    SmEngineJournal& journal = *GetEngineJournal();
    if (journal.onIndex) return journal.onIndex(*data);
    taviString_t payload;
    if (!data->ReadPayload(data, &payload)) return false;
    const bool succeeded =
        Get(index).Call("Index", std::to_string(data->beginTime) + ' ' + ToString(&payload).substr(0, 20));
    std::unique_lock lock(journal.mutex);
    // The call is already in the journal, so a test can await it, look at the host while Index
    // hangs, and then let it go on. The outcome is returned after that.
    journal.changed.wait(lock, [&] { return !journal.holdIndex; });
    return succeeded;
}

// Rewinds to the first hit, even if the script then refuses the call.
bool Start(taviQuery_t* table, std::int64_t begin, std::int64_t end) {
    SmObject& query = Get(table);
    const std::lock_guard lock(query.mutex);
    if (query.isInGetData) {
        // The lock ends with this block, since Call locks the same mutex again to record.
        const std::lock_guard journalLock(GetEngineJournal()->mutex);
        ++GetEngineJournal()->startsDuringGetData;
    }
    query.isStopped = false;
    query.next = 0;
    return query.Call("Start", std::to_string(begin) + ' ' + std::to_string(end));
}

// The flag is set under the mutex that GetData waits with, so the wake-up cannot be lost.
bool Stop(taviQuery_t* table) {
    SmObject& query = Get(table);
    const std::lock_guard lock(query.mutex);
    query.isStopped = true;
    query.stopChanged.notify_all();
    return query.Call("Stop");
}

// Writes at most one result per call: first the scripted hits, then whatever <then> asks for.
bool GetData(taviQuery_t* table, taviQueryResult_t* result) {
    SmObject& query = Get(table);
    if (const auto& hook = GetEngineJournal()->onGetData) return hook(*result, *query.library);
    std::unique_lock lock(query.mutex);
    // After Stop, the remaining hits are held back until Start clears the flag.
    if (query.isStopped) return true;
    const auto write = [result](const SmHit& hit) {
        const taviString_t objectId{static_cast<std::uint32_t>(hit.objectId.size()), hit.objectId.data()};
        result->WriteResult(result, hit.begin, hit.end, hit.flags & 1, hit.flags & 2, &objectId, nullptr);
        return true;  // A careless engine: it ignores a refusal.
    };
    if (query.next < query.hits.size()) return write(query.hits[query.next++]);
    // A scripted failure of GetData takes effect here, so with two hits it is the third call that
    // fails. With a <then> this line does not return, and the failure does not occur.
    if (query.then.empty()) return query.Outcome("GetData");

    query.isInGetData = true;
    if (query.then == "wait") {
        // Recorded while the mutex is held: a Stop sent on seeing this entry cannot get in before
        // the wait has begun.
        Record("Waiting " + query.name);
        query.stopChanged.wait(lock, [&] { return query.isStopped; });
    } else if (query.then == "slow") {
        // Sleeping without the lock lets Stop and Start in, and a Start during the pause finds
        // isInGetData set and is counted.
        lock.unlock();
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        lock.lock();
    }
    query.isInGetData = false;
    // With two scripted hits, next is 2, so the first made-up hit runs from 1020 to 1025 and the
    // following one from 1030 to 1035.
    const auto time = static_cast<std::int64_t>(1000 + 10 * query.next++);
    return query.then == "wait" || write({time, time + 5, 3, "x"});
}

bool Erase(taviAssistant_t* assistant, std::int64_t from, std::int64_t to) {
    return Get(assistant).Call("Erase", std::to_string(from) + ' ' + std::to_string(to));
}

bool ProcessRequest(taviAssistant_t* assistant, const taviString_t* request, taviAssistantResponse_t* response) {
    // A refused request gets no response. For <silent/> the call succeeds without one.
    return Get(assistant).Call("ProcessRequest", ToString(request)) &&
           (ToString(request) == "<silent/>" || response->WriteResponse(response, request));
}

// Returns null if the creation is to fail.
template <class Table>
std::unique_ptr<SmObject> Create(const std::string& function, const taviString_t* deviceId, bool tracked,
                                 const taviString_t* property, const taviString_t* configuration,
                                 const taviLibrary_t* library, Table* table, const std::string& more = "") {
    auto object = std::make_unique<SmObject>(ToString(property), configuration, library);
    // Gives an entry such as "CreateQuery Speed door tracked Color Size " and then the
    // configuration. On refusal the object is freed and the table stays untouched.
    if (!object->Call(function, ToString(deviceId) + (tracked ? " tracked " : " ") + more + ToString(configuration)))
        return nullptr;
    table->instance = object.get();
    object->Fill("Destroy", table->Destroy, Destroy<Table>);
    return object;
}

// An incomplete object is freed here and not counted, yet the creation reports success, so the
// host has to notice the null member by itself.
bool HandOver(std::unique_ptr<SmObject> object) {
    // The host never destroys an object whose table is incomplete.
    if (object->isComplete) Record("Created " + object.release()->name, 1);
    return true;
}

bool CreateIndex(taviSearchEngine_t*, const taviString_t* deviceId, bool tracked, const taviString_t* property,
                 const taviString_t* configuration, const taviLibrary_t* library, taviIndex_t* table) {
    auto index = Create("CreateIndex", deviceId, tracked, property, configuration, library, table);
    if (!index) return false;
    index->Fill("UpdateConfiguration", table->UpdateConfiguration, Update<taviIndex_t>);
    index->Fill("Index", table->Index, Index);
    return HandOver(std::move(index));
}

bool CreateQuery(taviSearchEngine_t* engine, const taviString_t* deviceId, bool tracked, const taviString_t* property,
                 const taviString_t* configuration, const taviLibrary_t* library, const taviStringArray_t* requested,
                 taviQuery_t* table) {
    std::string names;
    for (std::uint32_t i = 0; i < requested->count; ++i) names += ToString(&requested->items[i]) + ' ';
    auto query = Create("CreateQuery", deviceId, tracked, property, configuration, library, table, names);
    if (!query) return false;
    // Without a <then>, the query ends after its hits. This has to happen before the host receives
    // the query and may call it.
    if (Get(engine).isFinite) query->then.clear();
    query->Fill("UpdateConfiguration", table->UpdateConfiguration, Update<taviQuery_t>);
    query->Fill("Start", table->Start, Start);
    query->Fill("Stop", table->Stop, Stop);
    query->Fill("GetData", table->GetData, GetData);
    return HandOver(std::move(query));
}

bool CreateAssistant(taviSearchEngine_t*, const taviString_t* deviceId, bool tracked, const taviString_t* property,
                     const taviString_t* configuration, const taviLibrary_t* library, taviAssistant_t* table) {
    auto assistant = Create("CreateAssistant", deviceId, tracked, property, configuration, library, table);
    if (!assistant) return false;
    assistant->Fill("Erase", table->Erase, Erase);
    assistant->Fill("ProcessRequest", table->ProcessRequest, ProcessRequest);
    return HandOver(std::move(assistant));
}

}  // namespace

bool taviCreateSearchEngine(const taviString_t* configuration, const taviLibrary_t* library,
                            taviSearchEngine_t* table) {
    auto engine = std::make_unique<SmObject>("engine", configuration, library);
    if (!engine->Call("taviCreateSearchEngine", ToString(configuration))) return false;
    // Set directly, so the script cannot omit it. An engine is handed over and counted even if
    // other members are missing, and a test that awaits zero objects relies on the host destroying
    // it.
    table->Destroy = Destroy<taviSearchEngine_t>;
    engine->Fill("Reserved", table->Reserved, [] {});
    engine->Fill("CreateIndex", table->CreateIndex, CreateIndex);
    engine->Fill("CreateQuery", table->CreateQuery, CreateQuery);
    engine->Fill("CreateAssistant", table->CreateAssistant, CreateAssistant);
    table->instance = engine.release();
    Record("Created engine", 1);
    return true;
}
