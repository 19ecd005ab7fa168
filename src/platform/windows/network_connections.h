// Folders of other computers that Windows has connected.
#pragma once

#include "common/text.h"

namespace Windows {

/// Drops all connections to this computer, or every one if none is named. With force also those with open files.
void cancelNetworkConnections(bool force, const Common::WString& server);

}  // namespace Windows
