// Short names for the errors that the image-server source throws. For the source files of this module only.
#pragma once

#include "Toolkits/Framework/Errors/ToolkitErrors.h"

namespace NmToolkit::NmImageServerErrors {

using BreakRequested = CmBreakError<ImBreakError::Requested>;
using ConnectFailed = CmNotConnectedError<ImNotConnectedError::ConnectFailed>;
using NotConnected = CmNotConnectedError<ImNotConnectedError::NotConnected>;
using Cancelled = CmNotConnectedError<ImNotConnectedError::Cancelled>;
using ReadFailed = CmStreamError<ImStreamError::Read>;
using MoveFailed = CmStreamError<ImStreamError::Position>;
using StartLiveFailed = CmStreamError<ImStreamError::StartLive>;
using InvalidValue = CmInvalidArgumentError<ImInvalidArgumentError::InvalidValue>;
using MissingValue = CmInvalidArgumentError<ImInvalidArgumentError::MissingValue>;

}  // namespace NmToolkit::NmImageServerErrors
