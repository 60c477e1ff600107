// The names of properties, grouped by their type. Names are case-sensitive.
//
// A host requests properties when it calls ImSourceToolkit::Connect, and reads them with ImData::GetProperty.
#pragma once

namespace NmToolkit::PropertyKeys {

// ImUTCTimeProperty
inline constexpr char NextBeginTime[] = "Next_Begin_Time";
inline constexpr char NextEndTime[] = "Next_End_Time";
inline constexpr char PreviousBeginTime[] = "Prev_Begin_Time";
inline constexpr char PreviousEndTime[] = "Prev_End_Time";
inline constexpr char TriggerTime[] = "TriggerTime";

// ImBooleanProperty
inline constexpr char HasMotion[] = "Has_Motion";
inline constexpr char ExportDisallowed[] = "Export_Disallowed";
inline constexpr char Transcoded[] = "Transcoded";
inline constexpr char LivePreamble[] = "Live_Preamble";
inline constexpr char SignaturesRemoved[] = "Signatures_Removed";               // On export results.
inline constexpr char SignaturesFromPrebuffer[] = "Signatures_From_Prebuffer";  // On export results.
inline constexpr char SignaturesMissing[] = "Signatures_Missing";               // On export results.
inline constexpr char SignatureKeyChanged[] = "Signature_Key_Changed";          // On export results.

// ImInt64Property
inline constexpr char SequenceNumber[] = "Sequence_Number";

// ImInt32Property
inline constexpr char OriginalWidth[] = "Original_Width";
inline constexpr char OriginalHeight[] = "Original_Height";

// ImDoubleProperty
inline constexpr char MotionLevel[] = "Motion_Level";
inline constexpr char OriginalPixelAspectRatio[] = "Original_Pixel_Aspect_Ratio";

// ImByteArrayProperty
inline constexpr char RecordedSignatures[] = "Recorded_Signatures";
inline constexpr char ExportedSignatures[] = "Exported_Signatures";
inline constexpr char MotionLevelGrid[] = "Motion_Level_Grid";

// ImStringProperty
inline constexpr char Metadata[] = "Metadata";  // The XML document that belongs to a picture.
inline constexpr char DecoderImplementation[] = "Decoder_Implementation";
inline constexpr char RecordsMissing[] = "Records_Missing";  // On export results.
inline constexpr char BanksMissing[] = "Banks_Missing";      // On export results.
inline constexpr char SearchKey[] = "Key";
inline constexpr char SearchValue[] = "Value";
inline constexpr char SearchPropertyName[] = "PropertyName";

// ImPrivacyMaskProperty. In playback the image-server source puts the mask on the vector only, not on its elements.
// Code that takes a vector apart must take the mask from the vector.
inline constexpr char PrivacyMask[] = "Privacy_Mask";

// ImDataProperty: the data as it was before a conversion
inline constexpr char OriginalDataForSigning[] = "Orig_NonConv_Data_for_Signing";

}  // namespace NmToolkit::PropertyKeys
