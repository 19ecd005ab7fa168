// Where the program keeps what it remembers between its runs.
#pragma once

#include <string>

/// For root a folder under /var/lib for each user who starts the program, since a user could put links into a folder of
/// their own. Without root's rights it is the user's own. SALVADEX_STATE names another one. Made when it is missing;
/// empty when that fails.
std::string stateFolder();
