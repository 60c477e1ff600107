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
        const std::uint8_t* const data = mInfo.src->next_input_byte;
        jpeg_start_decompress(&mInfo);
        mRow.resize(mInfo.output_width);
        JSAMPROW row = mRow.data();
        while (mInfo.output_scanline < mInfo.output_height) jpeg_read_scanlines(&mInfo, &row, 1);
        return !MayHaveLongRunsOfZeros() && HasLongRunOfZeros({data, mInfo.src->next_input_byte});
    }

private:
    // Zeros take the place of data that a camera or a network has lost. They can be decoded, mostly to coefficients of
    // -1 without end, which no encoder writes. Only if the code for the end of a block is all zeros, they may be flat.
    bool MayHaveLongRunsOfZeros() const {
        return mInfo.progressive_mode || mInfo.arith_code ||
               std::ranges::any_of(mInfo.ac_huff_tbl_ptrs, [](const JHUFF_TBL* table) {
                   constexpr int endOfBlock = 0;
                   return table != nullptr && table->huffval[0] == endOfBlock;
               });
    }
    static bool HasLongRunOfZeros(std::span<const std::uint8_t> data) {
        constexpr int longRun = 64;
        return std::search_n(data.begin(), data.end(), longRun, 0) != data.end();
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
