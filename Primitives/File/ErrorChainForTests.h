// Describes a thrown error by the codes of its chain, the outermost first: for example "11 0", or "11 system" if the
// cause is a failed system call.
#pragma once

#include <string>

#include "Primitives/File/FileError.h"

namespace NmFile {

template <class Work>
std::string ErrorsOf(Work&& work) {
    std::string chain;
    try {
        work();
        return "none";
    } catch (const NmError::CmError& error) {
        for (const NmError::CmError* each = &error; each != nullptr; each = each->GetNestedError()) {
            if (!chain.empty()) chain += ' ';
            if (const auto* file = dynamic_cast<const CmFileError*>(each))
                chain += std::to_string(file->GetErrorCode());
            else
                chain += dynamic_cast<const NmError::CmSystemError*>(each) != nullptr ? "system" : "error";
        }
    }
    return chain;
}

}  // namespace NmFile
