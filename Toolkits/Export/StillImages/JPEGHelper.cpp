#include "Toolkits/Export/StillImages/CodecHelper.h"
#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit {
namespace {

// Returns the data itself, or the only element of a vector.
const ImMediaData& GetPicture(const ImData& data, const std::string& location) {
    using CmReadError = CmStreamError<ImStreamError::Read>;
    if (const auto* vector = dynamic_cast<const ImMediaDataVector*>(&data)) {
        const std::vector<ImMediaData*> elements = vector->GetMediaDataVector();
        if (elements.size() != 1 || elements.front() == nullptr)
            throw CmReadError("Unexpected toolkit data format for JPEG image received!");
        return *elements.front();
    }
    const auto* media = dynamic_cast<const ImMediaData*>(&data);
    if (media == nullptr) throw CmReadError(location + ": Media data or vector is null");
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
        stream->Close();
    });
}

std::string CmJPEGHelper::CreateSourceConfiguration(const std::string& source, bool removableMasksLifted,
                                                    std::int64_t endTime) const {
    return BuildChain({{"jpeg_encoder", {{"non_bitmap_pass_through", "true"}}},
                       {"conditional_video_decoder", {{"pass_format", "jpeg"}, {"pass_orientation", "upright"}}}},
                      source, removableMasksLifted, endTime);
}

}  // namespace NmToolkit
