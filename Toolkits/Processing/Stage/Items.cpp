#include "Toolkits/Processing/Stage/Items.h"

#include <utility>

#include "Toolkits/Framework/Playback/ImageAdapter.h"

namespace NmToolkit {

using namespace NmMediaProcessing;

CmImage TakeImage(CmDataPtr item) {
    CmImage image = *CmImageAdapter(item.get()).GetImage();
    image.GetAttributes().timeStamp = NmTimeStamp::CmTimeStamp(item->GetBeginTimeStamp());
    item.reset();  // A parameter may live until the end of the caller's statement.
    return image;
}

void EmptyImage(CmImage& image) {
    const NmTimeStamp::CmTimeStamp time = image.GetAttributes().timeStamp;
    image.Reset();
    image.GetAttributes().timeStamp = time;
}

}  // namespace NmToolkit
