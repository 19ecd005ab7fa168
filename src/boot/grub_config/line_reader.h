// Reads a text file line by line.
#pragma once

#include <cstdint>
#include <string>

#include "common/file_object.h"

inline constexpr std::uint32_t noTextLine = 0xFFFFFFFF;

/// Reads a line of any length and answers that length, or noTextLine when nothing could be read. It ends at LF or at
/// CR LF, which goes to `terminator` where that is given.
std::uint32_t readTextLine(ri_file& file, std::string& line, std::string* terminator = nullptr);

namespace Grub {

enum LineEnding : std::uint32_t { CrLf = 0, Lf = 1 };

/// One pass over a file, from its first byte.
class LineReader {
 public:
  explicit LineReader(ri_file& file);

  bool readNextLine();
  /// Up to its first NUL.
  const std::string& line() const { return line_; }
  /// All that stood between that text and the next line.
  const std::string& tail() const { return tail_; }
  std::uint64_t lineStart() const { return lineStart_; }
  /// Gives lines back.
  void seekTo(std::uint64_t position) { file_.seek(position); }
  ri_file& file() const { return file_; }

  /// How many blocks are open around the present line.
  unsigned depth = 0;

 private:
  ri_file& file_;
  std::string line_, tail_;
  std::uint64_t lineStart_ = 0;
};

/// That of the first line, if it ends within 4,096 bytes. The reader stands at the file's start afterwards.
LineEnding detectLineEnding(LineReader& reader);

}  // namespace Grub
