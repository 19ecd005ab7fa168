// Where the program's help lies.
#pragma once

#include "common/text.h"

/// The file that an installation has named in the registry; empty when it hasn't.
Common::WString findHelpFile();
