#include "common/whole_file.h"

#include <string_view>

namespace {

struct EmbeddedFile {
  const char* name;
  const char* begin;
  const char* end;
};

}  // namespace

// The linker gathers here what salvadex_embed_files() made, and names the ends after the section. They are null when no
// target hands over any files.
extern "C" {
[[gnu::weak]] extern const EmbeddedFile __start_embedded_files[];
[[gnu::weak]] extern const EmbeddedFile __stop_embedded_files[];
}

std::vector<char> Common::readWholeFile(const char* path, std::size_t* size) {
  std::vector<char> bytes;
  for (const EmbeddedFile* file = __start_embedded_files; file != __stop_embedded_files; ++file) {
    if (std::string_view(file->name) != path) continue;
    bytes.assign(file->begin, file->end);
    break;
  }
  if (size) *size = bytes.size();
  return bytes;
}
