// The safe way to change a small file of a Linux.
#pragma once

#include "common/control_requests.h"

/// Gives a file the contents of another in its directory, in one step, and removes that other. The file keeps its
/// owner, its mode and its extended attributes, the security label among them. Only the running system's own may be
/// open.
struct ReplaceContentsRequest : RequestNamed<controlCode("RPLC")> {
  Common::WString name, source;
};
