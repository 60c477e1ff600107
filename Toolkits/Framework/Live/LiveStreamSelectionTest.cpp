/*
 * Compares the XML that each selection writes with the expected text.
 */
#include "Toolkits/Framework/Live/LiveStreamSelection.h"

#include <gtest/gtest.h>

#include "Primitives/Xerces/Xerces.h"

using namespace NmToolkit;

// Writes through a clone, so the test also fails if Clone loses the hints or the type. The cast to
// a reference throws std::bad_cast for a clone of an unsuitable type.
static std::string Write(const ImInternalLiveStreamSelection& selection) {
    const std::unique_ptr<ImLiveStreamSelection> clone(selection.Clone());
    const auto root = NmXerces::CmXmlWrapper::CreateDocument("live")->GetDocumentElement();
    EXPECT_TRUE(dynamic_cast<const ImInternalLiveStreamSelection&>(*clone).WriteToXml(root));
    return root->GetChildNodes().front()->ToString("utf-8");
}

TEST(LiveStreamSelection, WritesItsRequest) {
    // The largest unsigned hint appears as -1 because of the signed conversion.
    EXPECT_EQ(Write(CmAdaptiveStreamingByResolution(640, 0xFFFFFFFF)),
              "<adaptivestreaming><resolution><widthhint>640</widthhint><heighthint>-1</heighthint></resolution>"
              "</adaptivestreaming>");
    EXPECT_EQ(Write(CmDefaultStream()), "<adaptivestreaming><disabled/></adaptivestreaming>");
    EXPECT_EQ(Write(CmMaxResolution()), "<adaptivestreaming><maxresolution/></adaptivestreaming>");
    EXPECT_FALSE(CmMaxResolution().WriteToXml(nullptr));
}
