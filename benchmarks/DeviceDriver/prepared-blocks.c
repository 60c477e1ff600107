// A driver that always has the same block ready. The device index is the block's size, at most 1 MiB.
#include <Ostrakit/DeviceDriver.h>

#pragma GCC diagnostic ignored "-Wunused-parameter"

// An H.264 key frame whose length of 0 means the rest of the block.
static uint8_t packet[1 << 20] = {[1] = 0x10, [7] = 10, [11] = 1};
static OstrakitEvent* event;

int32_t GetInfo(const char* address, const char* password, char* first, char* second) { return 1; }
int32_t GetXml(const char* address, const char* userName, const char* password, const char* request, BSTR* xml) {
    return 0;
}
int32_t SetXmlParams(const char* address, const char* userName, const char* password, BSTR* xml) { return 0; }
void DeleteBuffer(uint8_t* block) {}

int32_t OpenMediaStream(const char* address, const char* password, int32_t mediaType, int32_t deviceIndex,
                        int32_t streamIndex, const char* eventName) {
    memset(packet + 32, 1, sizeof packet - 32);
    OstrakitSetEvent(event = OstrakitOpenEvent(eventName));
    return 1;
}

void CloseMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    OstrakitCloseEvent(event);
}

int32_t GetMediaDataBlock(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                          uint8_t** block) {
    *block = packet;
    return deviceIndex;
}

#ifndef WITH_EVENT
int32_t GetMediaDataBlock2(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                           uint8_t** block, int32_t milliseconds, bool* timedOut) {
    return GetMediaDataBlock(address, mediaType, deviceIndex, streamIndex, block);
}

bool CancelMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    return true;
}
#endif
