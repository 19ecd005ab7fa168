// Texts of the program by name, for links and settings that hold a name in place of a text.
#pragma once

namespace Processor {

/// Null when there is none.
const char16_t* loadResourceString(const char* name);

}  // namespace Processor
