/*
 * Puts a path into single quotes if it needs them: it's becomes 'it'\''s'.
 */
#include "common/quote_for_shell.h"

std::string quoteForShell(std::string path) {
  if (path.find_first_of(" \t\"'\\$`&;()<>|*?[]#~!{}") == std::string::npos) return path;
  // Steps over the four inserted characters, whose quotes would be found again.
  for (std::size_t at = 0; (at = path.find('\'', at)) != std::string::npos; at += 4) path.replace(at, 1, "'\\''");
  return '\'' + path + '\'';
}
