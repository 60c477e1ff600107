#include "Primitives/Xerces/Xerces.h"

#include <gtest/gtest.h>

using namespace NmXerces;

TEST(Xml, SelectsAndReads) {
    const auto document = CmXmlWrapper::LoadXml("<toolkit type='source'><config><port>554</port></config></toolkit>");
    int port = 0;
    EXPECT_TRUE(document->SelectSingleNode("/toolkit/config/port")->GetValue(port));
    EXPECT_EQ(port, 554);
    EXPECT_EQ(document->SelectSingleNode("config")->ToString("UTF-8"), "<config><port>554</port></config>");
}
