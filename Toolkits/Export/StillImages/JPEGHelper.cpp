/*
 * Stores the body of a JPEG packet unchanged as the file, so the size is known before anything is
 * written, and leaves decoding, masking and turning to the chain that it describes.
 */
#include "Toolkits/Export/StillImages/CodecHelper.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

const ImMediaData& GetPicture(const ImData& data, const std::string& location) {
    const auto* media = dynamic_cast<const ImMediaData*>(&data);
    if (media == nullptr) throw CmStreamError<ImStreamError::Read>(location + ": Media data is null");
    return *media;
}

}  // namespace

std::uint64_t CmJPEGHelper::GetSizeOfEncodedData(const ImData& data) const {
    return GetPicture(data, NM_LOCATION).GetMediaBodySize();
}

void CmJPEGHelper::OutputDataToFile(ImData& data) {
    const ImMediaData& picture = GetPicture(data, NM_LOCATION);
    WriteFile(picture.GetBeginTimeStamp(), [&picture](const NmFile::CmFile& file) {
        const auto stream = file.OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace);
        stream->Write(picture.GetMediaBodyPointer(), picture.GetMediaBodySize());
        // Closing inside the callback lets a failure of the close reach WriteFile, which then
        // deletes the file.
        stream->Close();
    });
}

std::string CmJPEGHelper::CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                                    std::int64_t endTime) const {
    // An upright JPEG picture passes both stages unchanged. One that must be turned is decoded,
    // and the encoder then compresses the bitmap.
    return BuildChain({{"jpeg_encoder", {{"non_bitmap_pass_through", "true"}}},
                       {"conditional_video_decoder", {{"pass_format", "jpeg"}, {"pass_orientation", "upright"}}}},
                      source, removableMasksLifted, endTime);
}

}  // namespace NmToolkit
