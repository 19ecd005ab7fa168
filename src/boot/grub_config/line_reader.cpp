/*
 * Cuts a file into lines whose text and tail together give back the bytes that were read. Reading
 * goes by the file's own position, so that has to stand at the start of a line, such as one that
 * lineStart() gave.
 */
#include "boot/grub_config/line_reader.h"

std::uint32_t readTextLine(ri_file& file, std::string& line, std::string* terminator) {
  line.clear();
  if (terminator) terminator->clear();
  for (char buffer[256];;) {
    std::size_t count = 0;
    file.read(buffer, sizeof buffer, count);
    if (file.hasError() || count == 0) return line.empty() ? noTextLine : static_cast<std::uint32_t>(line.size());
    const std::string_view piece(buffer, count);
    const std::size_t end = piece.find('\n');
    line += piece.substr(0, end);
    if (end == piece.npos) continue;

    // Goes back over what was read past the LF: of 256 bytes with the LF at offset 9, that is 246.
    file.seekRelative(-static_cast<std::int64_t>(count - end - 1));
    // Asked of the whole line, as CR and LF may fall into different pieces.
    const bool hasReturn = line.ends_with('\r');
    if (hasReturn) line.pop_back();
    if (terminator) *terminator = hasReturn ? "\r\n" : "\n";
    return static_cast<std::uint32_t>(line.size());
  }
}

namespace Grub {

LineReader::LineReader(ri_file& file) : file_(file) { file_.rewind(); }

bool LineReader::readNextLine() {
  lineStart_ = file_.seekRelative(0);
  if (readTextLine(file_, line_, &tail_) == noTextLine) return false;
  if (const std::size_t nul = line_.find('\0'); nul != line_.npos) {
    // The tail then holds the NUL, what follows it and the line ending, in that order.
    tail_.insert(0, line_, nul);
    line_.resize(nul);
  }
  return true;
}

LineEnding detectLineEnding(LineReader& reader) {
  char buffer[4096];
  std::size_t count = 0;
  reader.file().rewind();
  reader.file().read(buffer, sizeof buffer, count);
  reader.file().rewind();
  const std::string_view start(buffer, reader.file().hasError() ? 0 : count);
  const std::size_t end = start.find('\n');
  return end != start.npos && start.substr(0, end).ends_with('\r') ? CrLf : Lf;
}

}  // namespace Grub
