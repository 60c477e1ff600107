// A camera driver that plays files. The device address names a folder:
//
//     password               optional; its first line is the camera's password
//     video0-0/              the .jpg files of the video stream of device index 0 and stream index 0
//     audio0-0.wav           the audio stream of the same indexes, as 16-bit PCM
//
// Each open stream has a thread that turns the files into packets at their pace, endlessly, and puts them into a
// bounded queue. With WITH_EVENT defined the driver signals an event; otherwise it waits for data itself.
//
// Locks: driverLock guards the lists of streams and settings, and is taken before a stream's own lock. A stream that
// was found stays valid during a fetch, because the library never closes a stream that it is reading.
#define _POSIX_C_SOURCE 200809L

#include <Ostrakit/DeviceDriver.h>
#include <dirent.h>
#include <errno.h>
#include <limits.h>
#include <pthread.h>
#include <stdio.h>
#include <strings.h>
#include <sys/stat.h>
#include <time.h>

enum { QueueLength = 32, DefaultFrameRate = 25, HighestFrameRate = 1000, AudioPacketsPerSecond = 25 };
// See doc/packets.md.
enum { VideoPacket = 0x10, VideoHeaderSize = 32, JpegCodec = 1, KeyFrame = 1 };
enum { AudioPacket = 0x20, AudioHeaderSize = 42, PcmCodec = 1, BitsPerSample = 16 };

typedef struct Block {
    uint8_t* bytes;
    size_t size;
} Block;

// Settings belong to an address, and last until the last Terminate.
typedef struct Settings {
    struct Settings* next;
    int frameRate;
    char address[];
} Settings;

typedef struct Stream {
    struct Stream* next;
    char* address;
    int32_t mediaType, deviceIndex, streamIndex;
    OstrakitEvent* event;
    pthread_t thread;

    // Only the stream's thread uses these while it runs.
    char path[PATH_MAX];
    struct dirent** pictures;
    int pictureCount, frameRate;
    Block wave;
    const uint8_t* samples;
    size_t sampleCount, nextSample;
    uint32_t sampleRate, channels;

    pthread_mutex_t lock;  // Guards the rest.
    pthread_cond_t changed;
    Block queue[QueueLength];
    int first, count;
    bool closing, cancelled, failed;
} Stream;

static pthread_mutex_t driverLock = PTHREAD_MUTEX_INITIALIZER;
static int users;
static Stream* streams;
static Settings* allSettings;

// Files

// Writes the path of a file in the camera's folder, which is the address without its two ports.
static bool MakePath(char path[PATH_MAX], const char* address, const char* name) {
    size_t length = strlen(address);
    for (int ports = 0; ports < 2 && length > 0;) ports += address[--length] == ':';
    return length > 0 && length < PATH_MAX &&
           snprintf(path, PATH_MAX, "%.*s/%s", (int)length, address, name) < PATH_MAX;
}

// Reads a regular file that is not empty, behind some room for a header.
static bool ReadFile(const char* path, size_t room, Block* block) {
    struct stat status;
    if (stat(path, &status) != 0 || !S_ISREG(status.st_mode) || status.st_size == 0 ||
        (size_t)status.st_size > INT32_MAX - room)
        return false;
    FILE* const file = fopen(path, "rbe");
    if (!file) return false;
    const size_t size = (size_t)status.st_size;
    uint8_t* const bytes = calloc(room + size, 1);
    const bool read = bytes && fread(bytes + room, 1, size, file) == size;
    fclose(file);
    if (read)
        *block = (Block){bytes, room + size};
    else
        free(bytes);
    return read;
}

// Returns false also if there is no such camera.
static bool CheckPassword(const char* address, const char* password) {
    char path[PATH_MAX];
    struct stat status;
    if (!MakePath(path, address, ".") || stat(path, &status) != 0 || !MakePath(path, address, "password")) return false;
    if (lstat(path, &status) != 0) return errno == ENOENT;
    Block file;
    if (!ReadFile(path, 0, &file)) return false;
    const uint8_t* const lineEnd = memchr(file.bytes, '\n', file.size);
    const size_t length = lineEnd ? (size_t)(lineEnd - file.bytes) : file.size;
    const bool matches = strlen(password) == length && memcmp(password, file.bytes, length) == 0;
    free(file.bytes);
    return matches;
}

static int IsPicture(const struct dirent* entry) {
    const char* const extension = strrchr(entry->d_name, '.');
    return extension && strcasecmp(extension, ".jpg") == 0;
}

static int ByName(const struct dirent** a, const struct dirent** b) { return strcmp((*a)->d_name, (*b)->d_name); }

static uint32_t GetLittleEndian(const uint8_t* bytes, int size) {
    uint32_t number = 0;
    while (size > 0) number = number << 8 | bytes[--size];
    return number;
}

// Finds the format and the samples among the chunks of a RIFF WAVE file.
static bool OpenWave(Stream* stream) {
    enum { FileHeaderSize = 12, ChunkHeaderSize = 8, FormatSize = 16, PcmFormat = 1 };
    if (!ReadFile(stream->path, 0, &stream->wave)) return false;
    const Block file = stream->wave;
    if (file.size < FileHeaderSize || memcmp(file.bytes, "RIFF", 4) != 0 || memcmp(file.bytes + 8, "WAVE", 4) != 0)
        return false;
    for (size_t at = FileHeaderSize; at + ChunkHeaderSize <= file.size;) {
        const uint8_t *const chunk = file.bytes + at, *const body = chunk + ChunkHeaderSize;
        const size_t rest = file.size - at - ChunkHeaderSize, declared = GetLittleEndian(chunk + 4, 4);
        const size_t size = declared < rest ? declared : rest;
        if (memcmp(chunk, "fmt ", 4) == 0) {
            if (size < FormatSize || GetLittleEndian(body, 2) != PcmFormat ||
                GetLittleEndian(body + 14, 2) != BitsPerSample)
                return false;
            stream->channels = GetLittleEndian(body + 2, 2);
            stream->sampleRate = GetLittleEndian(body + 4, 4);
        } else if (memcmp(chunk, "data", 4) == 0) {
            if (stream->channels == 0 || stream->channels > UINT8_MAX || stream->sampleRate < AudioPacketsPerSecond)
                return false;
            stream->samples = body;
            stream->sampleCount = size / (stream->channels * BitsPerSample / 8);
            return stream->sampleCount > 0;
        }
        at += ChunkHeaderSize + size + size % 2;
    }
    return false;
}

static bool OpenFiles(Stream* stream) {
    const bool video = stream->mediaType == OSTRAKIT_MEDIA_VIDEO;
    char name[64];
    snprintf(name, sizeof name, video ? "video%d-%d" : "audio%d-%d.wav", stream->deviceIndex,
             stream->streamIndex == -1 ? 0 : stream->streamIndex);
    if (!MakePath(stream->path, stream->address, name)) return false;
    if (!video) return stream->mediaType == OSTRAKIT_MEDIA_AUDIO && OpenWave(stream);
    stream->pictureCount = scandir(stream->path, &stream->pictures, IsPicture, ByName);
    return stream->pictureCount > 0;
}

// Packets

static void PutBigEndian(uint8_t* bytes, int size, uint64_t number) {
    for (; size > 0; number >>= 8) bytes[--size] = (uint8_t)number;
}

// The fields that video and audio packets share.
static void PutHeader(Block packet, int type, int codec, uint64_t sequence, int64_t time) {
    PutBigEndian(packet.bytes, 2, (uint64_t)type);
    PutBigEndian(packet.bytes + 2, 4, packet.size);
    PutBigEndian(packet.bytes + 6, 2, (uint64_t)codec);
    PutBigEndian(packet.bytes + 8, 2, sequence);
    PutBigEndian(packet.bytes + 12, 8, (uint64_t)time);
}

// These two return the number of frames or samples in the packet, or 0 on failure.
static size_t MakeVideoPacket(Stream* stream, uint64_t sequence, int64_t time, Block* packet) {
    char path[PATH_MAX];
    const char* const name = stream->pictures[sequence % (uint64_t)stream->pictureCount]->d_name;
    if (snprintf(path, sizeof path, "%s/%s", stream->path, name) >= PATH_MAX ||
        !ReadFile(path, VideoHeaderSize, packet))
        return 0;
    PutHeader(*packet, VideoPacket, JpegCodec, sequence, time);
    PutBigEndian(packet->bytes + 10, 2, KeyFrame);
    PutBigEndian(packet->bytes + 20, 8, (uint64_t)time);
    return 1;
}

static size_t MakeAudioPacket(Stream* stream, uint64_t sequence, int64_t time, Block* packet) {
    const size_t sampleSize = stream->channels * BitsPerSample / 8, rest = stream->sampleCount - stream->nextSample;
    const size_t wanted = stream->sampleRate / AudioPacketsPerSecond, count = wanted < rest ? wanted : rest;
    packet->size = AudioHeaderSize + count * sampleSize;
    packet->bytes = calloc(packet->size, 1);
    if (!packet->bytes) return 0;
    PutHeader(*packet, AudioPacket, PcmCodec, sequence, time);
    PutBigEndian(packet->bytes + 20, 4, count);
    PutBigEndian(packet->bytes + 24, 1, stream->channels);
    PutBigEndian(packet->bytes + 25, 1, BitsPerSample);
    PutBigEndian(packet->bytes + 26, 4, stream->sampleRate);
    memcpy(packet->bytes + AudioHeaderSize, stream->samples + stream->nextSample * sampleSize, count * sampleSize);
    stream->nextSample = (stream->nextSample + count) % stream->sampleCount;
    return count;
}

// The stream's thread

static int64_t GetMilliseconds(clockid_t clock) {
    struct timespec now;
    clock_gettime(clock, &now);
    return (int64_t)now.tv_sec * 1000 + now.tv_nsec / 1000000;
}

// Waits for a change of the stream, whose lock the caller holds. Returns false once the monotonic time is reached.
static bool WaitUntil(Stream* stream, int64_t milliseconds) {
    const struct timespec end = {milliseconds / 1000, milliseconds % 1000 * 1000000};
    return pthread_cond_timedwait(&stream->changed, &stream->lock, &end) == 0;
}

// A real camera would drop packets when the queue is full. Files can wait.
static void* PlayStream(void* argument) {
    Stream* const stream = argument;
    const bool video = stream->mediaType == OSTRAKIT_MEDIA_VIDEO;
    const uint64_t unitsPerSecond = video ? (uint64_t)stream->frameRate : stream->sampleRate;
    const int64_t startTime = GetMilliseconds(CLOCK_REALTIME), start = GetMilliseconds(CLOCK_MONOTONIC);
    bool goOn = true;
    for (uint64_t sequence = 0, units = 0; goOn; ++sequence) {
        const int64_t offset = (int64_t)(units * 1000 / unitsPerSecond);
        Block packet = {NULL, 0};
        const size_t length =
            (video ? MakeVideoPacket : MakeAudioPacket)(stream, sequence, startTime + offset, &packet);
        units += length;

        pthread_mutex_lock(&stream->lock);
        while (!stream->closing && WaitUntil(stream, start + offset)) continue;
        while (!stream->closing && stream->count == QueueLength) pthread_cond_wait(&stream->changed, &stream->lock);
        stream->failed = length == 0;
        goOn = !stream->closing && !stream->failed;
        if (goOn)
            stream->queue[(stream->first + stream->count++) % QueueLength] = packet;
        else
            free(packet.bytes);
        OstrakitSetEvent(stream->event);  // After a failure the fetch finds nothing, which ends the stream.
        pthread_cond_broadcast(&stream->changed);
        pthread_mutex_unlock(&stream->lock);
    }
    return NULL;
}

// The caller holds the stream's lock.
static int32_t TakeBlock(Stream* stream, uint8_t** block) {
    if (stream->count == 0) return 0;
    const Block packet = stream->queue[stream->first];
    stream->first = (stream->first + 1) % QueueLength;
    if (--stream->count == 0 && !stream->failed) OstrakitResetEvent(stream->event);
    pthread_cond_broadcast(&stream->changed);
    *block = packet.bytes;
    return (int32_t)packet.size;
}

// Streams and settings

static void FreeStream(Stream* stream) {
    for (int i = 0; i < stream->count; ++i) free(stream->queue[(stream->first + i) % QueueLength].bytes);
    for (int i = 0; i < stream->pictureCount; ++i) free(stream->pictures[i]);
    OstrakitCloseEvent(stream->event);
    pthread_cond_destroy(&stream->changed);
    pthread_mutex_destroy(&stream->lock);
    free(stream->pictures);
    free(stream->wave.bytes);
    free(stream->address);
    free(stream);
}

static void EndStream(Stream* stream) {
    pthread_mutex_lock(&stream->lock);
    stream->closing = true;
    pthread_cond_broadcast(&stream->changed);
    pthread_mutex_unlock(&stream->lock);
    pthread_join(stream->thread, NULL);
    FreeStream(stream);
}

// These two return the link that points at the match, or the list's final null link. The caller holds driverLock.
static Stream** FindStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    Stream** link = &streams;
    while (*link && ((*link)->mediaType != mediaType || (*link)->deviceIndex != deviceIndex ||
                     (*link)->streamIndex != streamIndex || strcmp((*link)->address, address) != 0))
        link = &(*link)->next;
    return link;
}

static Settings** FindSettings(const char* address) {
    Settings** link = &allSettings;
    while (*link && strcmp((*link)->address, address) != 0) link = &(*link)->next;
    return link;
}

// Returns the stream with its lock held, or null.
static Stream* LockStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    pthread_mutex_lock(&driverLock);
    Stream* const stream = *FindStream(address, mediaType, deviceIndex, streamIndex);
    if (stream) pthread_mutex_lock(&stream->lock);
    pthread_mutex_unlock(&driverLock);
    return stream;
}

static int GetFrameRate(const char* address) {
    pthread_mutex_lock(&driverLock);
    const Settings* const settings = *FindSettings(address);
    const int frameRate = settings ? settings->frameRate : DefaultFrameRate;
    pthread_mutex_unlock(&driverLock);
    return frameRate;
}

// Exports

bool Initialize(void) {
    pthread_mutex_lock(&driverLock);
    ++users;
    pthread_mutex_unlock(&driverLock);
    return true;
}

void Terminate(void) {
    pthread_mutex_lock(&driverLock);
    if (--users == 0) {
        for (Stream* stream; (stream = streams) != NULL; EndStream(stream)) streams = stream->next;
        for (Settings* settings; (settings = allSettings) != NULL; free(settings)) allSettings = settings->next;
    }
    pthread_mutex_unlock(&driverLock);
}

// This driver has no optional features, but toolkits send a feature set by default.
void SetFeatureSet(const char* features) { (void)features; }

int32_t GetInfo(const char* address, const char* password, char* first, char* second) {
    enum { Refused = 1 };
    if (!CheckPassword(address, password)) return Refused;
    snprintf(first, OSTRAKIT_INFO_SIZE, "File camera");
    snprintf(second, OSTRAKIT_INFO_SIZE, "%s", address);
    return OSTRAKIT_INFO_OK;
}

// The only setting is exchanged as <frames_per_second>25</frames_per_second>, whatever the request.
int32_t GetXml(const char* address, const char* userName, const char* password, const char* request, BSTR* xml) {
    (void)userName, (void)request;
    if (!CheckPassword(address, password)) return 0;
    char narrow[64];
    char16_t wide[sizeof narrow];
    const int length =
        snprintf(narrow, sizeof narrow, "<frames_per_second>%d</frames_per_second>", GetFrameRate(address));
    for (int i = 0; i <= length; ++i) wide[i] = (char16_t)narrow[i];
    *xml = SysAllocString(wide);
    return *xml != NULL;
}

// The frame rate applies to the streams that are opened afterwards.
int32_t SetXmlParams(const char* address, const char* userName, const char* password, BSTR* xml) {
    (void)userName;
    if (!CheckPassword(address, password) || !*xml) return 0;
    char narrow[64] = "";
    for (size_t i = 0; i + 1 < sizeof narrow && (*xml)[i] != 0; ++i)
        narrow[i] = (*xml)[i] < 128 ? (char)(*xml)[i] : '?';
    int frameRate = 0, length = 0;
    sscanf(narrow, "<frames_per_second>%4d</frames_per_second>%n", &frameRate, &length);
    if (length == 0 || frameRate < 1 || frameRate > HighestFrameRate) return 0;

    pthread_mutex_lock(&driverLock);
    Settings** const link = FindSettings(address);
    if (!*link && (*link = calloc(1, sizeof **link + strlen(address) + 1)) != NULL) strcpy((*link)->address, address);
    const bool stored = *link != NULL;
    if (stored) (*link)->frameRate = frameRate;
    pthread_mutex_unlock(&driverLock);
    return stored;
}

int32_t OpenMediaStream(const char* address, const char* password, int32_t mediaType, int32_t deviceIndex,
                        int32_t streamIndex, const char* eventName) {
    if (!CheckPassword(address, password)) return 0;
    Stream* const stream = malloc(sizeof *stream);
    if (!stream) return 0;
    *stream = (Stream){.address = strdup(address),
                       .mediaType = mediaType,
                       .deviceIndex = deviceIndex,
                       .streamIndex = streamIndex,
                       .event = OstrakitOpenEvent(eventName),
                       .frameRate = GetFrameRate(address)};
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    pthread_cond_init(&stream->changed, &attributes);
    pthread_condattr_destroy(&attributes);
    pthread_mutex_init(&stream->lock, NULL);

    bool opened = stream->address && (stream->event || !eventName) && OpenFiles(stream);
    pthread_mutex_lock(&driverLock);
    Stream** const link = FindStream(address, mediaType, deviceIndex, streamIndex);
    opened = opened && !*link && pthread_create(&stream->thread, NULL, PlayStream, stream) == 0;
    if (opened) *link = stream;
    pthread_mutex_unlock(&driverLock);
    if (!opened) FreeStream(stream);
    return opened;
}

void CloseMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    pthread_mutex_lock(&driverLock);
    Stream** const link = FindStream(address, mediaType, deviceIndex, streamIndex);
    Stream* const stream = *link;
    if (stream) *link = stream->next;
    pthread_mutex_unlock(&driverLock);
    if (stream) EndStream(stream);
}

void DeleteBuffer(uint8_t* block) { free(block); }

#ifdef WITH_EVENT

int32_t GetMediaDataBlock(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                          uint8_t** block) {
    Stream* const stream = LockStream(address, mediaType, deviceIndex, streamIndex);
    if (!stream) return 0;
    const int32_t size = TakeBlock(stream, block);
    pthread_mutex_unlock(&stream->lock);
    return size;
}

#else

int32_t GetMediaDataBlock2(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex,
                           uint8_t** block, int32_t milliseconds, bool* timedOut) {
    Stream* const stream = LockStream(address, mediaType, deviceIndex, streamIndex);
    if (!stream) return 0;
    const int64_t end = GetMilliseconds(CLOCK_MONOTONIC) + milliseconds;
    bool inTime = true;
    while (inTime && stream->count == 0 && !stream->cancelled && !stream->failed) {
        if (milliseconds == OSTRAKIT_WAIT_FOREVER)
            pthread_cond_wait(&stream->changed, &stream->lock);
        else
            inTime = WaitUntil(stream, end);
    }
    if (!inTime && timedOut) *timedOut = true;
    const int32_t size = inTime && !stream->cancelled ? TakeBlock(stream, block) : 0;
    pthread_mutex_unlock(&stream->lock);
    return size;
}

// The cancel stays in force until the stream is closed, so it also ends a fetch that has not begun yet.
bool CancelMediaStream(const char* address, int32_t mediaType, int32_t deviceIndex, int32_t streamIndex) {
    Stream* const stream = LockStream(address, mediaType, deviceIndex, streamIndex);
    if (!stream) return false;
    stream->cancelled = true;
    pthread_cond_broadcast(&stream->changed);
    pthread_mutex_unlock(&stream->lock);
    return true;
}

#endif
