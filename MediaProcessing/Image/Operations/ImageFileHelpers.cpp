/*
 * Saves an image as a bitmap file by converting it to BGR24, building the headers in a string and
 * appending the rows from the bottom up. The string also serves as the write buffer and is flushed
 * whenever it has grown large enough. File errors are rethrown with the path and a code that tells
 * opening from writing.
 */
#include "MediaProcessing/Image/Operations/ImageFileHelpers.h"

#include <cstdint>

#include "MediaProcessing/Image/ImageBufferHelpers.h"
#include "MediaProcessing/Image/Operations/ImageColorFormatConvert.h"
#include "Primitives/File/File.h"

namespace NmMediaProcessing {

using NmFile::CmFileError;

namespace {

constexpr std::uint32_t FileHeaderSize = 14, InformationHeaderSize = 40;
constexpr std::uint32_t PixelOffset = FileHeaderSize + InformationHeaderSize;
constexpr std::size_t WriteSize = 128 * 1024;  // The stream is not buffered, so collect rows up to this size.

// Returns both headers. See doc/bitmap-files.md.
std::string MakeHeaders(std::uint32_t width, std::uint32_t height, std::uint32_t pixelBytes) {
    std::string headers = "BM";
    const auto put = [&](std::uint32_t value, int bytes) {
        // The lowest byte comes first: 54 in four bytes is written as 54, 0, 0, 0.
        for (int i = 0; i < bytes; ++i) headers.push_back(static_cast<char>(value >> 8 * i));
    };
    put(PixelOffset + pixelBytes, 4);
    put(0, 4);
    put(PixelOffset, 4);

    put(InformationHeaderSize, 4);
    put(width, 4);
    put(height, 4);  // A positive height means that the bottom row comes first.
    put(1, 2);       // Planes.
    put(24, 2);      // Bits per pixel.
    put(0, 4);       // No compression.
    put(pixelBytes, 4);
    // The fields above take 38 bytes, so this appends 16 zero bytes to reach 54.
    headers.resize(PixelOffset);  // The resolution and the palette size are 0.
    return headers;
}

}  // namespace

void CmImageFileHelpers::SaveAsWindowsBitmap(const std::string& path, const CmImage& image) {
    CmImage planar, bitmap;
    if (image.GetColorFormat() == SmColorFormat::NV12)
        CmImageColorFormatConvert(SmColorFormat::YCbCr420_Planar, 0).Execute(image, planar);
    CmImageColorFormatConvert(SmColorFormat::BGR24, 0).Execute(planar.IsValid() ? planar : image, bitmap);
    const ImImageMemoryAllocation::CmPlane& pixels = bitmap.Allocator().GetPlane(0);
    const std::uint64_t rowLength = pixels.GetRowLength();
    // Each row in the file is padded to a multiple of 4 bytes: 5 pixels take 15 bytes and get one
    // byte of padding.
    const std::uint64_t fileRowLength = CmImageBufferHelpers::RoundUpToMultiple(rowLength, 4);

    NmCountedPtr::CmCountedPtrTSFast<NmFile::ImOutputFileStream> file;
    try {
        // The file is opened after the conversion, so an image that cannot be converted does not
        // cost the caller an existing file.
        file = NmFile::CmFile(path).OpenOutputFileStream(NmFile::SmOpenMode::CreateOrReplace);
    } catch (const CmFileError& cause) {
        NM_THROW(CmFileError, "Cannot open bitmap file \"" + path + "\" for writing", CmFileError::TruncateFile, cause);
    }
    std::string bytes = MakeHeaders(static_cast<std::uint32_t>(pixels.width), static_cast<std::uint32_t>(pixels.height),
                                    static_cast<std::uint32_t>(fileRowLength * pixels.height));
    try {
        // The test comes before the decrement, so the unsigned counter stops correctly after row
        // 0; a height of 3 visits rows 2, 1 and 0.
        for (std::uint64_t y = pixels.height; y-- > 0;) {
            bytes.append(reinterpret_cast<const char*>(pixels.GetPixelAddress(0, y)), rowLength);
            bytes.append(fileRowLength - rowLength, '\0');
            if (bytes.size() < WriteSize) continue;
            file->Write(bytes.data(), bytes.size());
            bytes.clear();
        }
        // Writes the rows left since the last flush, and the headers too if the image was small.
        // Close is inside the try block so that its errors are also reported as WriteFile.
        file->Write(bytes.data(), bytes.size());
        file->Close();
    } catch (const CmFileError& cause) {
        NM_THROW(CmFileError, "Cannot write data to bitmap file \"" + path + "\"", CmFileError::WriteFile, cause);
    }
}

}  // namespace NmMediaProcessing
