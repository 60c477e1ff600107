// libjpeg reports errors by a call that must not return, so Stop jumps back to the function that entered it. No object
// with a destructor may live between the two.
#include "Platform/Video/JpegDamage.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <vector>

// These need <cstdio> first, and jerror.h needs jpeglib.h.
#include <jpeglib.h>

#include <jerror.h>

namespace NmPlatform {
namespace {

class CmProbe {
public:
    CmProbe() {
        mInfo.err = jpeg_std_error(&mErrors);
        mInfo.client_data = this;
        mErrors.output_message = [](j_common_ptr) {};
        mErrors.error_exit = [](j_common_ptr info) { Of(info).Stop(); };
        mErrors.emit_message = [](j_common_ptr info, int level) {
            constexpr int warning = -1;
            if (level == warning && IsDamage(info->err->msg_code)) Of(info).Stop();
        };
    }
    ~CmProbe() { jpeg_destroy_decompress(&mInfo); }

    bool FindsDamage(std::span<const std::uint8_t> bytes) {
        if (setjmp(mOnDamage) != 0) return true;
        jpeg_create_decompress(&mInfo);
        jpeg_mem_src(&mInfo, bytes.data(), bytes.size());
        jpeg_read_header(&mInfo, TRUE);
        mInfo.scale_num = 1;
        mInfo.scale_denom = DCTSIZE;
        mInfo.out_color_space = JCS_GRAYSCALE;
        jpeg_start_decompress(&mInfo);
        mRow.resize(mInfo.output_width);
        JSAMPROW row = mRow.data();
        while (mInfo.output_scanline < mInfo.output_height) jpeg_read_scanlines(&mInfo, &row, 1);
        return !EndsWithItsData(bytes);
    }

private:
    // Damaged data mostly codes more or fewer blocks than the picture has. Some cameras write a few stray bytes before
    // the end marker, or any number of zeros.
    bool EndsWithItsData(std::span<const std::uint8_t> bytes) const {
        constexpr std::ptrdiff_t mostStrayBytes = 8;  // libjpeg reads as many bytes ahead.
        constexpr std::uint8_t endMarker[] = {0xFF, 0xD9};
        const auto stop = bytes.end() - static_cast<std::ptrdiff_t>(mInfo.src->bytes_in_buffer) -
                          (mInfo.unread_marker != 0 ? std::ssize(endMarker) : 0);
        auto end = std::search(stop, bytes.end(), std::begin(endMarker), std::end(endMarker));
        while (end != bytes.begin() && (end[-1] == 0 || end[-1] == 0xFF)) --end;
        return std::abs(end - stop) <= mostStrayBytes;
    }

    static CmProbe& Of(j_common_ptr info) { return *static_cast<CmProbe*>(info->client_data); }
    [[noreturn]] void Stop() { std::longjmp(mOnDamage, 1); }

    static bool IsDamage(int code) {
        return code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_ARITH_BAD_CODE ||
               code == JWRN_MUST_RESYNC;
    }

    jpeg_decompress_struct mInfo{};
    jpeg_error_mgr mErrors{};
    std::jmp_buf mOnDamage;
    std::vector<JSAMPLE> mRow;
};

}  // namespace

bool HasDamagedJpegData(std::span<const std::uint8_t> bytes) { return CmProbe().FindsDamage(bytes); }

}  // namespace NmPlatform
