// A search engine whose indexes do nothing.
#include <Ostrakit/SearchEngine.h>

#pragma GCC diagnostic ignored "-Wunused-parameter"

static void DestroyIndex(taviIndex_t* index) {}
// Reports success, as Index does, so that the caller carries on as if the data had been stored.
static bool Update(taviIndex_t* index, const taviString_t* key, const taviString_t* value) { return true; }
static bool Index(taviIndex_t* index, taviIndexData_t* data) { return true; }

// The initializer goes by position, so its order has to match the members of taviIndex_t. The
// context is NULL because none of the functions keeps any state.
static bool CreateIndex(taviSearchEngine_t* engine, const taviString_t* device, bool tracked,
                        const taviString_t* property, const taviString_t* configuration, const taviLibrary_t* library,
                        taviIndex_t* index) {
    *index = (taviIndex_t){NULL, DestroyIndex, Update, Index};
    return true;
}

// Returns false and leaves the query untouched, so this engine can be used for indexing only.
// CreateAssistant does the same.
static bool CreateQuery(taviSearchEngine_t* engine, const taviString_t* device, bool tracked,
                        const taviString_t* property, const taviString_t* configuration, const taviLibrary_t* library,
                        const taviStringArray_t* requested, taviQuery_t* query) {
    return false;
}

static bool CreateAssistant(taviSearchEngine_t* engine, const taviString_t* device, bool tracked,
                            const taviString_t* property, const taviString_t* configuration,
                            const taviLibrary_t* library, taviAssistant_t* assistant) {
    return false;
}

static void DestroyEngine(taviSearchEngine_t* engine) {}
static void Reserved(void) {}

// Not static, unlike the rest, because the host has to find this function by name in the loaded
// library. Nothing is allocated, so DestroyEngine has nothing to free.
bool taviCreateSearchEngine(const taviString_t* configuration, const taviLibrary_t* library,
                            taviSearchEngine_t* engine) {
    *engine = (taviSearchEngine_t){NULL, DestroyEngine, Reserved, CreateIndex, CreateQuery, CreateAssistant};
    return true;
}
