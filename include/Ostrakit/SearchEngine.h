// Everything that the author of a search engine needs. Compiles as C11 and as C++; an engine links nothing of ours.
// doc/search-engines.md leads from here to a running engine.
//
// An engine is a shared library NAME.so beside libOstrakit.so that exports taviCreateSearchEngine. It creates three
// kinds of objects: an index stores the items of a live source, a query finds hits in them, and an assistant answers
// requests about them. Each object serves one property of one device. Functions return true for success.
//
// Tables. The host zeroes a table and the engine fills every member except `instance`, which is optional. The host then
// copies the table, so find your object through `instance`, never through the table's address.
//
// Memory. Whatever the host passes, including the three exchange structures, and whatever a service returns is valid
// until the current call into the engine returns. Copy what you keep, free none of it, and never call back later. The
// exception is the pointer to the services, which is valid until the object's Destroy returns. Each object must use
// its own services, and only inside its calls. Strings are UTF-8. The host's strings are followed by a NUL, but
// payloads and byte arrays are not. Times are milliseconds since 1970-01-01 00:00 UTC.
//
// Hits. A query returns hits in the order of their begin times, within the range of the search, and with balanced
// sequence flags. For tracked objects, a sequence is one appearance of one object. Otherwise it is a run of hits, each
// of which is valid until the next one begins. A span excludes its end time. Hits outside a sequence are ignored.
//
// Threads. Successive calls on an object may come from different threads, and different objects are called
// concurrently. Stop may come from another thread at any time, even when no search is running. It must end a waiting
// GetData, and it stays in effect until the next Start. A query's UpdateConfiguration may also overlap GetData. No
// other calls on one object overlap.
//
// Lifetime. Objects must keep working after their engine's Destroy, and while the process exits. So keep nothing that
// the calls need in a static object with a destructor. The library is never unloaded.
//
// Updates. An index also receives the updates that are meant for the live source, so return true for unknown keys.
//
// HTTP. An item that arrives over HTTP has only its payload and the properties that the client declared, so
// ReadNumberOfObjects returns 0. To support such clients, read the objects from the payload or a declared property.
//
// Trust. The device id, the property name, an object's configuration, updates, requests and items all come from
// unauthenticated clients, and a client's settings override the server's defaults. Never turn any of them into a path,
// SQL or an XPath expression. Take the storage location from the engine's own configuration.
//
// Failures. A C++ exception that leaves an engine counts as a result of false. A crash ends the host's process, and a
// call that never returns holds its thread.
#pragma once

#include <assert.h>
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#else
#include <stdbool.h>
#endif

typedef struct taviString_t {
    uint32_t length;  // In bytes, without a terminating NUL.
    const char* data;
} taviString_t;

typedef struct taviStringArray_t {
    uint32_t count;
    const taviString_t* items;
} taviStringArray_t;

enum taviPropertyType_t {
    taviBoolean = 0,
    taviInt32 = 1,
    taviInt64 = 2,
    taviDouble = 3,
    taviUTCTime = 4,
    taviByteArray = 5,
    taviString = 6
};

typedef struct taviProperty_t {
    uint32_t type;  // One of taviPropertyType_t.
    union {
        bool boolean;
        int32_t int32;
        int64_t int64;
        double real;
        uint64_t time;
        taviString_t bytes;
        taviString_t string;
    } value;
} taviProperty_t;

// The host's services. Pass `context` as the first argument. A service writes its result only if it succeeds.
//
// An XML string ends after `length` bytes or at a NUL, whichever is first; a length of 0 means up to the NUL. It may
// have up to 1 MiB. Paths are XPath 1.0, and an array of paths ends with a null pointer. A default is used if its path
// matches nothing; if the default is null, the call fails.
typedef struct taviLibrary_t {
    void* context;
    bool (*GetXmlValue)(void* context, const taviString_t* xml, const char* path, const char* defaultValue,
                        taviString_t* value);
    bool (*GetXmlValues)(void* context, const taviString_t* xml, const char* const* paths, const char* const* defaults,
                         taviStringArray_t* values);
    // For each node that matches rowPath, returns the node's own text and then one string for each column path.
    bool (*GetXmlTable)(void* context, const taviString_t* xml, const char* rowPath, const char* const* columnPaths,
                        const char* const* defaults, taviStringArray_t* cells);
    bool (*EncodeBase64)(void* context, const taviString_t* bytes, taviString_t* text);
    bool (*DecodeBase64)(void* context, const taviString_t* text, taviString_t* bytes);
    // These use RFC 3339. FormatTime writes the local time with its offset, and ParseTime requires a time zone.
    bool (*FormatTime)(void* context, int64_t time, taviString_t* text);
    bool (*ParseTime)(void* context, const taviString_t* text, int64_t* time);
} taviLibrary_t;

// The item that is being indexed.
typedef struct taviIndexData_t taviIndexData_t;
struct taviIndexData_t {
    void* context;
    int64_t beginTime;
    int64_t endTime;
    // Returns the media without its packet header.
    bool (*ReadPayload)(taviIndexData_t* data, taviString_t* payload);
    // Returns false if the property is missing or has a type that taviProperty_t cannot hold.
    bool (*ReadProperty)(taviIndexData_t* data, const taviString_t* name, taviProperty_t* value);
    // These read the properties "NumberOfObjects" (0 if it is missing), "ObjectId[index]" and "name[index]".
    int32_t (*ReadNumberOfObjects)(taviIndexData_t* data);
    bool (*ReadObjectId)(taviIndexData_t* data, int32_t index, taviString_t* objectId);
    bool (*ReadIndexedProperty)(taviIndexData_t* data, const taviString_t* name, int32_t index, taviProperty_t* value);
};

// Receives one hit. The host copies the strings.
typedef struct taviQueryResult_t taviQueryResult_t;
struct taviQueryResult_t {
    void* context;
    // The last call wins. If a time is out of range, this returns false and the search fails.
    bool (*WriteResult)(taviQueryResult_t* result, int64_t beginTime, int64_t endTime, bool sequenceStart,
                        bool sequenceEnd, const taviString_t* objectId, const taviString_t* payload);
    bool (*WriteProperty)(taviQueryResult_t* result, const taviString_t* name, const taviProperty_t* value);
};

// Receives an assistant's response. The last call wins.
typedef struct taviAssistantResponse_t taviAssistantResponse_t;
struct taviAssistantResponse_t {
    void* context;
    void (*reserved)(void);  // Always null.
    bool (*WriteResponse)(taviAssistantResponse_t* response, const taviString_t* text);
};

typedef struct taviIndex_t taviIndex_t;
struct taviIndex_t {
    void* instance;
    void (*Destroy)(taviIndex_t* index);
    bool (*UpdateConfiguration)(taviIndex_t* index, const taviString_t* key, const taviString_t* value);
    bool (*Index)(taviIndex_t* index, taviIndexData_t* data);
};

typedef struct taviQuery_t taviQuery_t;
struct taviQuery_t {
    void* instance;
    void (*Destroy)(taviQuery_t* query);
    bool (*UpdateConfiguration)(taviQuery_t* query, const taviString_t* key, const taviString_t* value);
    // Begins a search. A query is started once for each search of its client.
    bool (*Start)(taviQuery_t* query, int64_t beginTime, int64_t endTime);
    bool (*Stop)(taviQuery_t* query);
    // Writes the next hit, and may wait for it. Return true without a hit at the end of the search and after Stop.
    bool (*GetData)(taviQuery_t* query, taviQueryResult_t* result);
};

typedef struct taviAssistant_t taviAssistant_t;
struct taviAssistant_t {
    void* instance;
    void (*Destroy)(taviAssistant_t* assistant);
    bool (*Erase)(taviAssistant_t* assistant, int64_t fromTime, int64_t toTime);
    // The request is an XML document in the engine's own vocabulary.
    bool (*ProcessRequest)(taviAssistant_t* assistant, const taviString_t* request, taviAssistantResponse_t* response);
};

// Each configuration is an XML document whose root element is <plugin_configuration>. The calls on one engine never
// overlap.
typedef struct taviSearchEngine_t taviSearchEngine_t;
struct taviSearchEngine_t {
    void* instance;
    void (*Destroy)(taviSearchEngine_t* engine);
    void (*Reserved)(void);  // Never called, but must not be null.
    bool (*CreateIndex)(taviSearchEngine_t* engine, const taviString_t* deviceId, bool objectsTracked,
                        const taviString_t* propertyName, const taviString_t* configuration,
                        const taviLibrary_t* library, taviIndex_t* index);
    bool (*CreateQuery)(taviSearchEngine_t* engine, const taviString_t* deviceId, bool objectsTracked,
                        const taviString_t* propertyName, const taviString_t* configuration,
                        const taviLibrary_t* library, const taviStringArray_t* requestedProperties, taviQuery_t* query);
    bool (*CreateAssistant)(taviSearchEngine_t* engine, const taviString_t* deviceId, bool objectsTracked,
                            const taviString_t* propertyName, const taviString_t* configuration,
                            const taviLibrary_t* library, taviAssistant_t* assistant);
};

// The only function that an engine exports. It is called once for each <search_engine> of a server that starts.
__attribute__((visibility("default"))) bool taviCreateSearchEngine(const taviString_t* configuration,
                                                                   const taviLibrary_t* library,
                                                                   taviSearchEngine_t* engine);

// The interface has no version number, so these layouts never change.
#define TAVI_SIZE(type, size) static_assert(sizeof(type) == (size), "size of " #type)
#define TAVI_OFFSET(type, member, offset) static_assert(offsetof(type, member) == (offset), "offset of " #member)
TAVI_SIZE(bool, 1);
TAVI_SIZE(taviString_t, 16);
TAVI_OFFSET(taviString_t, data, 8);
TAVI_SIZE(taviStringArray_t, 16);
TAVI_OFFSET(taviStringArray_t, items, 8);
TAVI_SIZE(taviProperty_t, 24);
TAVI_OFFSET(taviProperty_t, value, 8);
TAVI_SIZE(taviLibrary_t, 64);
TAVI_OFFSET(taviLibrary_t, GetXmlValue, 8);
TAVI_OFFSET(taviLibrary_t, ParseTime, 56);
TAVI_SIZE(taviIndexData_t, 64);
TAVI_OFFSET(taviIndexData_t, beginTime, 8);
TAVI_OFFSET(taviIndexData_t, ReadPayload, 24);
TAVI_OFFSET(taviIndexData_t, ReadIndexedProperty, 56);
TAVI_SIZE(taviQueryResult_t, 24);
TAVI_OFFSET(taviQueryResult_t, WriteProperty, 16);
TAVI_SIZE(taviAssistantResponse_t, 24);
TAVI_OFFSET(taviAssistantResponse_t, WriteResponse, 16);
TAVI_SIZE(taviIndex_t, 32);
TAVI_OFFSET(taviIndex_t, Index, 24);
TAVI_SIZE(taviQuery_t, 48);
TAVI_OFFSET(taviQuery_t, Start, 24);
TAVI_OFFSET(taviQuery_t, GetData, 40);
TAVI_SIZE(taviAssistant_t, 32);
TAVI_OFFSET(taviAssistant_t, ProcessRequest, 24);
TAVI_SIZE(taviSearchEngine_t, 48);
TAVI_OFFSET(taviSearchEngine_t, Reserved, 16);
TAVI_OFFSET(taviSearchEngine_t, CreateAssistant, 40);
#undef TAVI_SIZE
#undef TAVI_OFFSET

#ifdef __cplusplus
}
#endif
