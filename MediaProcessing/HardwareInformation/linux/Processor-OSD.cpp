#include <fstream>
#include <locale>

#include "MediaProcessing/HardwareInformation/Processor.h"

namespace NmHardwareInformation {

std::optional<SmProcessorTimes> ReadProcessorTimes() {
    std::ifstream file("/proc/stat");
    file.imbue(std::locale::classic());  // The host's locale might take the blanks for part of a number.
    std::string label;
    std::uint64_t user, nice, system, idle, ioWait, interrupts, softInterrupts, stolen;
    if (!(file >> label >> user >> nice >> system >> idle >> ioWait >> interrupts >> softInterrupts >> stolen))
        return std::nullopt;
    // A core that waits for I/O is free to decode. The guest times that follow are part of the user time already.
    return SmProcessorTimes{idle + ioWait, user + nice + system + idle + ioWait + interrupts + softInterrupts + stolen};
}

std::optional<std::string> GetProcessorName() {
    std::ifstream file("/proc/cpuinfo");
    if (!file) return std::nullopt;
    for (std::string line; std::getline(file, line);)
        if (const std::size_t colon = line.find(": "); line.starts_with("model name") && colon != std::string::npos)
            return line.substr(colon + 2);
    return std::string();
}

}  // namespace NmHardwareInformation
