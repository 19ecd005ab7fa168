// A file for the editors that is just a text.
#pragma once

#include "boot/linux_files/edited_file.h"

struct TextFile : RestoreAnywhere::EditedFile {
  explicit TextFile(std::string& contents) : text(contents) {}
  static std::unique_ptr<TextFile> of(std::string& contents) { return std::make_unique<TextFile>(contents); }

  Common::Error read(std::string& contents) override {
    contents = text;
    return {};
  }
  Common::Error replace(const std::string& contents) override {
    text = contents;
    return {};
  }

  std::string& text;
};

/// Each `from` becomes `to`. Throws when there is none.
inline std::string replaced(std::string text, const std::string& from, const std::string& to) {
  std::size_t at = text.find(from);
  if (at == text.npos) throw std::invalid_argument("no " + from);
  for (; at != text.npos; at = text.find(from, at + to.size())) text.replace(at, from.size(), to);
  return text;
}
