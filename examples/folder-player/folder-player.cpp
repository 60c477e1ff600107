#include <Ostrakit/Ostrakit.h>

#include <iostream>
#include <memory>

int main() {
    const std::unique_ptr<NmToolkit::ImToolkit, void (*)(NmToolkit::ImToolkit*)> toolkit(
        CreateInstance("<toolkit type=\"source\"><provider>imagefolder</provider></toolkit>"), DeleteInstance);
    if (!toolkit) std::cout << "The library is loaded; there is no toolkit in it yet.\n";
}
