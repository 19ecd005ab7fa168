// Foreign text among our own.
#pragma once

#include "common/text.h"

/// For every value that isn't ours (labels, names, paths, what a system call said) where it enters a marked-up text,
/// and nowhere else. Mark-up becomes the letters that it was written with; controls, line breaks and signs that turn
/// the direction of the text around become blanks.
Common::WString escapeMarkup(Common::WStringView foreign);

/// The same for labels, lists, maps and tips, which show mark-up as the letters that it is.
Common::WString withoutControls(Common::WStringView foreign);
