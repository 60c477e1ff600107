// The base of the video decoder stages. It reads their settings, puts a cache in front of a playback source, and turns
// decoded pictures into items.
//
// MakeImageData is the only way for a decoded picture to leave a stage. It needs the picture's origin, so a picture is
// delivered with its own privacy mask or not at all.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "MediaProcessing/GenericVideo/GenericVideoDecoder.h"
#include "MediaProcessing/Image/Operations/NormalizeImage.h"
#include "Toolkits/Framework/Properties/ItemNotes.h"
#include "Toolkits/Processing/Stage/Cache.h"
#include "Toolkits/Processing/Stage/StandAloneAPM.h"
#include "Toolkits/Processing/Stage/ZKRSourceToolkit.h"

namespace NmToolkit {

// Decodes the first picture of a packet. The image is empty if no picture came out. Returns nothing if the decoder
// threw an error.
std::optional<NmMediaProcessing::CmImage> DecodeFirstPicture(NmMediaProcessing::CmGenericVideoDecoder& decoder,
                                                             const NmMediaProcessing::CmGenericByteData& packet);
// The same, but then resets the decoder, so that the picture owes nothing to earlier ones.
std::optional<NmMediaProcessing::CmImage> DecodeKeyFrame(NmMediaProcessing::CmGenericVideoDecoder& decoder,
                                                         const NmMediaProcessing::CmGenericByteData& packet);

// Limits a time to the range of CmTimeStamp, with room for a step in each direction.
std::int64_t LimitTime(std::int64_t time);

// Throws the error for a value that is not a MoveToMode.
[[noreturn]] void RefuseMode(MoveToMode mode);

class CmVideoDecoderBase : public CmZKRSourceToolkit {
protected:
    using SmConfiguration = NmMediaProcessing::SmVideoDecoderConfiguration;

    struct SmNeighbourTimes {
        std::optional<std::int64_t> previous, next;
    };

    CmVideoDecoderBase(const SmStageDefinition& definition, const SmConfiguration& configuration);

    CmPropertyNames PrepareConnect(const CmPropertyNames& requested) override;
    CmCommit ReadSettings() override;
    void PrepareUpdate() override;
    std::optional<std::string> FindMaskingValue(const std::string& setting, const std::string& value) override;
    void ChooseProperties(const CmPropertyNames& kept) override;
    bool DrawsMasks() const override { return mAppliesMasks; }
    // Runs when the decoder settings have changed. It must not fail.
    virtual void ApplyDecoderConfiguration(const SmConfiguration& configuration) = 0;

    const SmConfiguration& GetDecoderConfiguration() const { return mConfiguration; }
    bool AreRemovableMasksLifted() const { return mApplier.AreRemovableMasksLifted(); }
    // Exists if the source supports playback.
    CmCache& Cache() { return *mCache; }
    bool WantsPreviousTime() const;
    bool WantsNextTime() const;

    // Where a decoded picture came from, as its decoder tells.
    struct SmOrigin {
        SmOrigin() = default;
        SmOrigin(const NmMediaProcessing::CmSharedNotes& notes, CmSharedMaskGrid grid)
            : packet(std::dynamic_pointer_cast<const SmItemNotes>(notes)), mask(std::move(grid)) {}

        std::shared_ptr<const SmItemNotes> packet;
        CmSharedMaskGrid mask;  // It covers the picture.
    };

    // Normalizes and masks the picture, and adds its properties. It draws in place if the pixels are not shared.
    CmDataPtr MakeImageData(NmMediaProcessing::CmImage& image, const SmOrigin& origin,
                            NmMediaProcessing::SmDecoderImplementation implementation,
                            const SmNeighbourTimes& neighbours);

private:
    void NormalizeImage(NmMediaProcessing::CmImage& image);

    std::optional<CmCache> mCache;
    SmConfiguration mConfiguration;
    std::unique_ptr<NmMediaProcessing::CmNormalizeImage> mNormalizer;
    CmStandAloneAPM mApplier;
    bool mAppliesMasks = true;
    CmPropertyNames mFrameProperties;  // Those that travel from a packet to its picture.
};

}  // namespace NmToolkit
