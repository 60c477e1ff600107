// libjpeg reports errors by a call that must not return, so Fail jumps back to the function that entered it. No object
// with a destructor may live between the two; all such state is in members.
#include "Platform/Video/JpegEncoder.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <new>
#include <vector>

// Needs <cstdio> first.
#include <jpeglib.h>

namespace NmPlatform {
namespace {

// With a DCTSIZE of 8 this is 16 luma rows, which go with 8 rows of each chroma plane.
constexpr std::uint32_t RowsPerCall = 2 * DCTSIZE;  // One row of 4:2:0 coding units.

struct SmInputLayout {
    J_COLOR_SPACE colourSpace;
    int components;
};
// In the order of SmJpegInput.
constexpr SmInputLayout InputLayouts[] = {{JCS_GRAYSCALE, 1}, {JCS_YCbCr, 3},    {JCS_EXT_RGB, 3},
                                          {JCS_EXT_BGR, 3},   {JCS_EXT_RGBX, 4}, {JCS_EXT_BGRX, 4}};

// A width of 1918 gives 1920, and one of 1920 stays as it is.
std::uint32_t RoundUpToBlocks(std::uint32_t width) { return (width + DCTSIZE - 1) / DCTSIZE * DCTSIZE; }

// libjpeg reads raw planes in whole blocks. The last row is repeated below the plane, and rows that end inside a block
// are copied to `spare` with their last sample repeated.
void GetRows(const NmPixels::SmSource& plane, std::uint32_t first, std::span<JSAMPROW> rows, std::uint8_t*& spare) {
    const std::uint32_t paddedWidth = RoundUpToBlocks(plane.width);
    for (JSAMPROW& row : rows) {
        // The clamp repeats the last row. For a height of 1080 the last call starts at row 1072,
        // so its rows 1080 to 1087 all point at row 1079. The cast only satisfies libjpeg's type,
        // as the compressor does not write to its input.
        row = const_cast<std::uint8_t*>(plane.Row(std::min(first++, plane.height - 1)));
        if (paddedWidth == plane.width) continue;
        // copy_n returns the end of the copied samples, where the filling starts. A row of 1918
        // samples gets two more.
        std::fill(std::copy_n(row, plane.width, spare), spare + paddedWidth, row[plane.width - 1]);
        row = spare;
        spare += paddedWidth;
    }
}

}  // namespace

// libjpeg's structure points at the members mErrors and mDestination and at the object itself, so
// the object must stay at one address.
class CmJpegEncoder::CmCompressor {
public:
    CmCompressor() {
        mInfo.err = jpeg_std_error(&mErrors);
        mInfo.client_data = this;
        mErrors.error_exit = [](j_common_ptr info) { static_cast<CmCompressor*>(info->client_data)->Fail(); };
        mErrors.output_message = [](j_common_ptr) {};
        // The error handler has to be in place before this, since creating the compressor can
        // already fail.
        if (setjmp(mOnError) != 0) throw std::bad_alloc();
        jpeg_create_compress(&mInfo);
        // Set only now because jpeg_create_compress clears the structure except for err and
        // client_data. Each picture starts at the front of the buffer that the last one left.
        mDestination.init_destination = [](j_compress_ptr info) { Of(info).ProvideRoom(0); };
        mDestination.empty_output_buffer = [](j_compress_ptr info) -> boolean {
            // libjpeg calls this when the whole buffer is full, whatever free_in_buffer says.
            // Growing keeps the bytes written so far.
            Of(info).ProvideRoom(Of(info).mBuffer.size());
            return TRUE;
        };
        // There is nothing to flush. Encode works out the size itself.
        mDestination.term_destination = [](j_compress_ptr) {};
        mInfo.dest = &mDestination;
    }
    ~CmCompressor() { jpeg_destroy_compress(&mInfo); }

    SmJpegEncoded Encode(SmJpegInput input, const NmPixels::SmSourcePlanes& planes,
                         const SmJpegParameters& parameters) {
        mSize = 0;
        // Enough for one call even if every row is copied: 16 luma rows and 16 chroma rows, none
        // wider than the padded luma width. Allocating here keeps the pointers into it fixed while
        // libjpeg runs.
        if (input == SmJpegInput::Planar420) mSpareRows.resize(2 * RowsPerCall * RoundUpToBlocks(planes.y.width));
        mFailure = SmJpegEncoded::BadParameters;
        // The jump target must be set anew in each call, because the constructor that set it
        // before has returned. After a jump mSize is still 0, so GetOutput is empty, and the abort
        // makes the compressor usable for the next picture.
        if (setjmp(mOnError) != 0) {
            jpeg_abort_compress(&mInfo);
            return mFailure;
        }
        Configure(input, planes.y, parameters);
        jpeg_start_compress(&mInfo, TRUE);
        // A member rather than a local variable, whose value would be indeterminate after the jump
        // if it changed since setjmp.
        mFailure = SmJpegEncoded::WriteFailed;
        // libjpeg takes extra markers only between the start and the first row.
        if (!parameters.comment.empty())
            jpeg_write_marker(&mInfo, JPEG_COM, reinterpret_cast<const JOCTET*>(parameters.comment.data()),
                              static_cast<unsigned>(parameters.comment.size()));
        if (input == SmJpegInput::Planar420)
            WritePlanes(planes);
        else
            WritePixels(planes.y);
        jpeg_finish_compress(&mInfo);
        // Valid only after jpeg_finish_compress, which still writes the last coded bytes and the
        // end marker. A buffer of 65536 bytes with 15536 free holds a picture of 50000.
        mSize = mBuffer.size() - mDestination.free_in_buffer;
        return SmJpegEncoded::Done;
    }

    std::span<std::uint8_t> GetOutput() { return {mBuffer.data(), mSize}; }

private:
    static CmCompressor& Of(j_compress_ptr info) { return *static_cast<CmCompressor*>(info->client_data); }
    [[noreturn]] void Fail() { std::longjmp(mOnError, 1); }

    void Configure(SmJpegInput input, const NmPixels::SmSource& first, const SmJpegParameters& parameters) {
        const SmInputLayout layout = InputLayouts[static_cast<std::size_t>(input)];
        mInfo.image_width = first.width;
        mInfo.image_height = first.height;
        mInfo.in_color_space = layout.colourSpace;
        mInfo.input_components = layout.components;
        // Needs the input colour space set above, and resets quality, raw input and density, so
        // those must follow it.
        jpeg_set_defaults(&mInfo);  // 4:2:0, the standard Huffman tables and no restart markers.
        // TRUE limits the quantisation values to the 255 that baseline JPEG allows, which matters
        // at low quality.
        jpeg_set_quality(&mInfo, parameters.quality, TRUE);
        mInfo.raw_data_in = input == SmJpegInput::Planar420;
        mInfo.X_density = parameters.xDensity;
        mInfo.Y_density = parameters.yDensity;
    }

    void WritePlanes(const NmPixels::SmSourcePlanes& planes) {
        JSAMPROW y[RowsPerCall], cb[RowsPerCall / 2], cr[RowsPerCall / 2];
        JSAMPARRAY components[] = {y, cb, cr};
        for (std::uint32_t row = 0; row < planes.y.height; row += RowsPerCall) {
            // The spare rows are used again for each call, as libjpeg is done with them when
            // jpeg_write_raw_data returns.
            std::uint8_t* spare = mSpareRows.data();
            GetRows(planes.y, row, y, spare);
            GetRows(planes.cb, row / 2, cb, spare);
            GetRows(planes.cr, row / 2, cr, spare);
            jpeg_write_raw_data(&mInfo, components, RowsPerCall);
        }
    }

    void WritePixels(const NmPixels::SmSource& pixels) {
        JSAMPROW rows[RowsPerCall];
        // libjpeg advances next_scanline itself. The last call may pass fewer rows, and here
        // libjpeg does the padding to whole blocks.
        while (mInfo.next_scanline < pixels.height) {
            const std::uint32_t count = std::min(RowsPerCall, pixels.height - mInfo.next_scanline);
            for (std::uint32_t i = 0; i < count; ++i)
                rows[i] = const_cast<std::uint8_t*>(pixels.Row(mInfo.next_scanline + i));
            jpeg_write_scanlines(&mInfo, rows, count);
        }
    }

    // Points libjpeg at the free part of the buffer, which grows if there is none.
    void ProvideRoom(std::size_t used) {
        // Equal at the very first picture, when both are 0, and whenever the buffer is full. Grow
        // has returned before Fail jumps, so the jump skips no destructor.
        if (used == mBuffer.size() && !Grow()) Fail();
        mDestination.next_output_byte = mBuffer.data() + used;
        mDestination.free_in_buffer = mBuffer.size() - used;
    }

    bool Grow() noexcept {
        constexpr std::size_t firstSize = 1 << 16;
        if (mBuffer.size() == MaximumSize) return false;
        try {
            // The size goes from 0 to 64 KiB and then doubles up to MaximumSize. The exception is
            // caught here because it must not pass through libjpeg's C functions.
            mBuffer.resize(std::clamp(2 * mBuffer.size(), firstSize, MaximumSize));
        } catch (const std::bad_alloc&) {
            return false;
        }
        return true;
    }

    jpeg_compress_struct mInfo{};
    jpeg_error_mgr mErrors{};
    jpeg_destination_mgr mDestination{};
    std::jmp_buf mOnError;
    SmJpegEncoded mFailure = SmJpegEncoded::BadParameters;  // What an error means at the current stage.
    // The size of mBuffer is the room for output, of which only the first mSize bytes are the
    // picture.
    std::vector<std::uint8_t> mBuffer, mSpareRows;
    std::size_t mSize = 0;
};

CmJpegEncoder::CmJpegEncoder() : mCompressor(std::make_unique<CmCompressor>()) {}

// Defined here because the header knows CmCompressor only by name, and unique_ptr needs the whole
// type to delete it.
CmJpegEncoder::~CmJpegEncoder() = default;

SmJpegEncoded CmJpegEncoder::Encode(SmJpegInput input, const NmPixels::SmSourcePlanes& planes,
                                    const SmJpegParameters& parameters) {
    return mCompressor->Encode(input, planes, parameters);
}

std::span<std::uint8_t> CmJpegEncoder::GetOutput() { return mCompressor->GetOutput(); }

}  // namespace NmPlatform
