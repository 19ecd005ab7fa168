// Reading disks needs root's rights. The program asks for them by starting itself again.
#pragma once

#include <optional>

#include "common/text.h"

/// Whether the disks can't be read as this user. Disk images can.
bool needsRights();

/// Asks the user for an administrator's password and runs the program as root. Answers how that one ended, or nothing
/// when the user or the system refused.
std::optional<int> runWithRights();

/// Mark-up that says what the user can do without them.
Common::WString describeMissingRights();
/// The same when runWithRights() has just answered nothing.
Common::WString describeRefusedRights();

/// Takes the settings of the user's desktop over that runWithRights() handed on. Call it first of all.
void takeHandedSettings(int& argc, char** argv);
