// Foreign text inside mark-up: lies in src/common, for the texts that are made below the windows.
#pragma once

#include "common/escape_markup.h"
