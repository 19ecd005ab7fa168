// The window that a recovery ends with.
#pragma once

#include "app/wizard/commit_runner.h"

class FXWindow;

/// The message is mark-up. Also asks for a restart where the disks need one.
void showLastWindow(FXWindow* owner, const CommitResult& result, const Common::WString& message);
