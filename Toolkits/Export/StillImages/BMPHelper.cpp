/*
 * Saves decoded pictures as Windows bitmaps, predicts their file size and builds the chain that
 * delivers them in a fitting layout.
 */
#include "MediaProcessing/Image/Operations/ImageFileHelpers.h"
#include "Toolkits/Export/StillImages/CodecHelper.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"
#include "Toolkits/Framework/Playback/ImageAdapter.h"

namespace NmToolkit {

using CmReadError = CmStreamError<ImStreamError::Read>;

std::uint64_t CmBMPHelper::GetSizeOfEncodedData(const ImData& data) const {
    constexpr std::uint64_t headerSize = 54;
    const auto* image = dynamic_cast<const ImImage*>(&data);
    if (image == nullptr) throw CmReadError(NM_LOCATION + ": Image data is null");
    // The row stride includes padding. A picture of 640 x 480 with 1920 bytes per row gives 54 +
    // 480 * 1920 = 921654 bytes.
    return headerSize + image->GetPlaneHeight(0) * image->GetPlaneRowStride(0);
}

void CmBMPHelper::OutputDataToFile(ImData& data) {
    CmImageAdapter adapter(&data);
    const NmMediaProcessing::CmImage& image = *adapter.GetImage();
    if (!image.IsValid()) throw CmReadError(NM_LOCATION + ": Image is invalid");
    WriteFile(data.GetBeginTimeStamp(), [&image](const NmFile::CmFile& file) {
        NmMediaProcessing::CmImageFileHelpers::SaveAsWindowsBitmap(file.GetPath(), image);
    });
}

std::string CmBMPHelper::CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                                   std::int64_t endTime) const {
    // The last stage is the first to work: the decoder reads the source, and the converter reads
    // the decoder. Bitmap rows are padded to multiples of 4 bytes, hence the alignment.
    return BuildChain(
        {{"image_color_format_convert", {{"format", "RGB24"}, {"row_alignment", "4"}}}, {"video_decoder", {}}}, source,
        removableMasksLifted, endTime);
}

}  // namespace NmToolkit
