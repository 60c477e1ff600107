// Data objects: everything that a toolkit delivers to its host or to another toolkit.
//
// The caller owns an object that it receives through an out-parameter or from Clone, and deletes it through ImData.
// The object may outlive its toolkit. The out-parameter is null if there was nothing to deliver. Use dynamic_cast to
// find out what an object is, and test for ImEventData before ImOutOfBandData. All other pointers and references that
// an object returns belong to the object and are valid for as long as it exists.
//
// Times are milliseconds since 1970-01-01 00:00 UTC and may be negative.
//
// Threads: an object is not thread-safe, but its clones are independent of it. Failures: a value that is absent is
// returned as null or 0, unless a comment below says otherwise.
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
    // Equals the begin time if the data describes a single instant.
    virtual std::int64_t GetEndTimeStamp() const = 0;
    // The serialized data, including packet headers. These return 0 and null if the object has no serialized form.
    virtual std::uint64_t GetDataSize() const = 0;
    virtual const std::uint8_t* GetDataPointer() const = 0;
    // Returns null if there is no property with that name.
    virtual const ImProperty* GetProperty(const std::string& name) const = 0;
    virtual ImData* Clone() const = 0;
};

// Encoded video, audio or metadata.
class ImMediaData : public ImData {
public:
    // The encoded payload without packet headers.
    virtual std::uint64_t GetMediaBodySize() const = 0;
    virtual const std::uint8_t* GetMediaBodyPointer() const = 0;
};

// An ordered list of media data objects, such as a group of pictures.
class ImMediaDataVector : public ImMediaData {
public:
    virtual std::vector<ImMediaData*> GetMediaDataVector() const = 0;
};

// The values of ImImage::GetColorFormat. The names of packed formats give the order of the bytes in a pixel.
struct ColorFormat {
    enum : std::uint32_t {
        Gray = 0,
        RGB24 = 1,
        BGR24 = 2,
        RGB32 = 3,  // The fourth byte is unused.
        BGR32 = 4,  // The fourth byte is unused.
        YCbCr420_Planar = 5,
        YCbCr422_Planar = 6,
        YCbCr444_Planar = 7,
        RGBA = 8,
        BGRA = 9,
        NV12 = 10,  // One plane of Y, and one of interleaved Cb and Cr.
    };
};

// The values of ImImage::GetColorSpaceDetail: the range and matrix of gray and YCbCr pictures.
struct ColorSpaceDetail {
    enum : std::uint32_t {
        NotApplicable = 0,
        JFIF = 1,       // BT.601 with the full range of values.
        BT601 = 2,      // Luma from 16 to 235 and chroma from 16 to 240.
        FullRange = 3,  // Full-range luma with the chroma scaling of YUV.
    };
};

// A decoded picture. It has no serialized form; access its pixels plane by plane.
class ImImage : public ImMediaData {
public:
    // Returns one of ColorFormat. Throws std::exception if the picture has no planes.
    virtual std::uint32_t GetColorFormat() const = 0;
    // Returns one of ColorSpaceDetail.
    virtual std::uint32_t GetColorSpaceDetail() const = 0;
    // Returns the width of a pixel divided by its height.
    virtual double GetPixelAspectRatio() const = 0;
    virtual std::uint64_t GetWidth() const = 0;
    virtual std::uint64_t GetHeight() const = 0;
    // Packed formats have one plane, NV12 has two, and planar YCbCr has three.
    virtual std::uint64_t GetPlaneWidth(std::uint64_t plane) const = 0;
    virtual std::uint64_t GetPlaneHeight(std::uint64_t plane) const = 0;
    // Returns the distance in bytes from the start of one row to the start of the next.
    virtual std::uint64_t GetPlaneRowStride(std::uint64_t plane) const = 0;
    virtual const std::uint8_t* GetPlaneData(std::uint64_t plane) const = 0;
};

// Data other than media that arrives in a live stream.
class ImOutOfBandData : public ImData {};

// The state of a camera and its stream. Each GetStatusItem method returns false, and leaves its argument unchanged, if
// the item was not reported.
class ImLiveStatusData : public ImOutOfBandData {
public:
    virtual std::int64_t GetStatusTime() const = 0;
    virtual bool GetStatusItem1(bool& on) const = 0;    // The camera's stream has started.
    virtual bool GetStatusItem2(bool& on) const = 0;    // Motion is detected.
    virtual bool GetStatusItem3(bool& on) const = 0;    // The stream is being recorded.
    virtual bool GetStatusItem4(bool& on) const = 0;    // An event was reported.
    virtual bool GetStatusItem5(bool& on) const = 0;    // The connection to the camera is lost.
    virtual bool GetStatusItem6(bool& on) const = 0;    // The database has failed.
    virtual bool GetStatusItem7(bool& on) const = 0;    // The server is running out of disk space.
    virtual bool GetStatusItem100(bool& on) const = 0;  // This client's stream has stopped.
};

// An event. If its text is empty, asking for its serialized data throws std::bad_alloc.
class ImEventData : public ImOutOfBandData {
public:
    virtual std::string GetEventText() const = 0;
};

class ImMetaData : public ImData {};

// The result of an export, described by its properties. Asking for its serialized data throws ImNotSupportedError.
class ImExportData : public ImData {};

class ImSearchData : public ImData {
public:
    virtual std::string GetText() const = 0;
};

// The sequence that contains a position. A sequence is a run of records without a gap.
class ImSequenceInfoData : public ImData {
public:
    virtual std::int64_t GetSequenceBeginTimeStamp() const = 0;
    virtual std::int64_t GetSequenceEndTimeStamp() const = 0;
};

// The amount of motion in each cell of a picture. These methods throw std::exception if the stored grid is damaged.
class ImMotionLevelGridData : public ImData {
public:
    virtual std::uint64_t GetGridWidth() const = 0;
    virtual std::uint64_t GetGridHeight() const = 0;
    virtual std::uint64_t GetImageWidth() const = 0;
    virtual std::uint64_t GetImageHeight() const = 0;
    virtual double GetSensitivity() const = 0;
    // Returns one level for each cell, row by row.
    virtual const std::vector<std::uint32_t>& GetMotionLevels() const = 0;
};

}  // namespace NmToolkit
