// Data objects: everything that a toolkit hands to its host or to another toolkit.
//
// An object received through an out-parameter belongs to the receiver, who deletes it through ImData; so does a clone.
// It may outlive its toolkit. The parameter is null when there was nothing. Find out what an object is with
// dynamic_cast; test for ImEventData before ImOutOfBandData. All other pointers and references that an object hands out
// are borrowed and live as long as the object.
//
// Times are milliseconds since 1970-01-01 00:00 UTC and may lie before it.
// Threads: one at a time for each object; clones are independent. Failures: what is absent is null or 0, but where a
// kind says otherwise below.
#pragma once

#include <Ostrakit/Property.h>

#include <cstdint>
#include <string>
#include <vector>

namespace NmToolkit {

class ImData {
public:
    virtual ~ImData() = default;
    virtual std::int64_t GetBeginTimeStamp() const = 0;
    // Equals the begin time for data of one instant.
    virtual std::int64_t GetEndTimeStamp() const = 0;
    // The whole byte form, packet headers included; 0 and null when there is none.
    virtual std::uint64_t GetDataSize() const = 0;
    virtual const std::uint8_t* GetDataPointer() const = 0;
    // Null when there is no property of that name.
    virtual const ImProperty* GetProperty(const std::string& name) const = 0;
    virtual ImData* Clone() const = 0;
};

// Coded video, audio or metadata.
class ImMediaData : public ImData {
public:
    // The coded payload alone.
    virtual std::uint64_t GetMediaBodySize() const = 0;
    virtual const std::uint8_t* GetMediaBodyPointer() const = 0;
};

// Several media data objects in order, a group of pictures for example.
class ImMediaDataVector : public ImMediaData {
public:
    virtual std::vector<ImMediaData*> GetMediaDataVector() const = 0;
};

// A decoded picture. It has no byte form; its pixels are reached plane by plane.
class ImImage : public ImMediaData {
public:
    // 0 gray, 1 RGB24, 2 BGR24, 3 RGB32, 4 BGR32, 5 to 7 planar YCbCr 4:2:0, 4:2:2 and 4:4:4, 8 RGBA, 9 BGRA, 10 NV12
    // A picture without planes has none and throws a std::exception.
    virtual std::uint32_t GetColorFormat() const = 0;
    // 0 not applicable, 1 JFIF, 2 BT.601, 3 full range
    virtual std::uint32_t GetColorSpaceDetail() const = 0;
    // Width of a pixel divided by its height.
    virtual double GetPixelAspectRatio() const = 0;
    virtual std::uint64_t GetWidth() const = 0;
    virtual std::uint64_t GetHeight() const = 0;
    // Packed formats have one plane, NV12 two, planar YCbCr three.
    virtual std::uint64_t GetPlaneWidth(std::uint64_t plane) const = 0;
    virtual std::uint64_t GetPlaneHeight(std::uint64_t plane) const = 0;
    // Bytes from one row to the next.
    virtual std::uint64_t GetPlaneRowStride(std::uint64_t plane) const = 0;
    virtual const std::uint8_t* GetPlaneData(std::uint64_t plane) const = 0;
};

// What arrives between the media of a live stream.
class ImOutOfBandData : public ImData {};

// The state of a camera and its stream. A query answers false, and leaves its argument alone, when the state was not
// reported.
class ImLiveStatusData : public ImOutOfBandData {
public:
    virtual std::int64_t GetStatusTime() const = 0;
    virtual bool GetStatusItem1(bool& on) const = 0;    // the camera's stream has started
    virtual bool GetStatusItem2(bool& on) const = 0;    // something moves
    virtual bool GetStatusItem3(bool& on) const = 0;    // the stream is being recorded
    virtual bool GetStatusItem4(bool& on) const = 0;    // an event was notified
    virtual bool GetStatusItem5(bool& on) const = 0;    // the connection to the camera is lost
    virtual bool GetStatusItem6(bool& on) const = 0;    // the database fails
    virtual bool GetStatusItem7(bool& on) const = 0;    // the server runs out of disk space
    virtual bool GetStatusItem100(bool& on) const = 0;  // this client's stream has stopped
};

// An event without text throws std::bad_alloc when it is asked for its bytes.
class ImEventData : public ImOutOfBandData {
public:
    virtual std::string GetEventText() const = 0;
};

class ImMetaData : public ImData {};

// What an export did, told by its properties. Asked for its bytes it throws an ImNotSupportedError.
class ImExportData : public ImData {};

class ImSearchData : public ImData {
public:
    virtual std::string GetText() const = 0;
};

// The recorded sequence, a run without a gap, around a position.
class ImSequenceInfoData : public ImData {
public:
    virtual std::int64_t GetSequenceBeginTimeStamp() const = 0;
    virtual std::int64_t GetSequenceEndTimeStamp() const = 0;
};

// How much moved in each cell of a picture. These queries throw a std::exception when the stored grid is damaged.
class ImMotionLevelGridData : public ImData {
public:
    virtual std::uint64_t GetGridWidth() const = 0;
    virtual std::uint64_t GetGridHeight() const = 0;
    virtual std::uint64_t GetImageWidth() const = 0;
    virtual std::uint64_t GetImageHeight() const = 0;
    virtual double GetSensitivity() const = 0;
    // Row by row.
    virtual const std::vector<std::uint32_t>& GetMotionLevels() const = 0;
};

}  // namespace NmToolkit
