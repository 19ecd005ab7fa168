/*
 * Reads and writes menus whose entries run from a head line to the next head, or to an empty line
 * behind the last command. parseMenuEntry checks the head, on which the reader must already stand;
 * readSection then runs ahead to find that last command, returns to the head and takes the lines
 * one by one.
 */
#include "boot/grub_config/section_factories.h"

#include "boot/grub_config/line_tokenizer.h"

namespace Grub {
namespace {

using Common::Error;

struct SectionHead {
  std::string_view keyword, separators;

  /// ConfigError::otherKind for any other line. The value may be empty.
  Error read(const std::string& line, std::string& value) const {
    LineTokenizer tokenizer(line);
    std::string word;
    const Error error = tokenizer.nextToken(separators, word);
    // A keyword without a separator behind it is refused too: "title" alone is no head, while
    // "title " is one with an empty value.
    if (error.failed() || word != keyword) return configError(ConfigError::otherKind, error);
    if (tokenizer.rest(value).failed()) value.clear();
    return {};
  }
  bool begins(const std::string& line) const {
    std::string value;
    return read(line, value).code() != ConfigError::otherKind;
  }
};

constexpr SectionHead titleHead = {"title", blanks}, imageHead = {"image", commandSeparators};

/// Where the last command before the next head begins, or the head itself. The loaders pass over empty lines, so one
/// that a command follows doesn't end the section.
std::uint64_t findLastCommand(LineReader& reader, CommonFactory& factory, const SectionHead& head) {
  const std::uint64_t first = reader.lineStart();
  std::uint64_t last = first;
  // With commands at offsets 20 and 60 and empty lines at 45 and 80, the answer is 60, so
  // readSection keeps the line at 45 and ends the section at 80.
  for (EntryPtr command; reader.readNextLine() && !head.begins(reader.line());) {
    if (factory.parseCommand(reader, command).ok()) last = reader.lineStart();
  }
  // Reads the head once more, so that the reader's line and position are what they were before the
  // search.
  reader.seekTo(first);
  reader.readNextLine();
  return last;
}

Error readSection(LineReader& reader, CommonFactory& factory, const SectionHead& head, MenuEntryImpl& section) {
  const std::uint64_t lastCommand = findLastCommand(reader, factory, head);
  while (reader.readNextLine()) {
    if (head.begins(reader.line())) {
      // The next readNextLine has to give this head again, as it opens another entry.
      reader.seekTo(reader.lineStart());
      section.close();
      break;
    }
    if (reader.line().empty() && reader.lineStart() > lastCommand) {
      section.add(commandOfLine(reader, KeywordEntryEnd, {}));
      break;
    }
    EntryPtr item;
    if (const Error error = parseLine(reader, factory, item); error.failed()) return error;
    section.add(std::move(item));
  }
  return {};
}

}  // namespace

Error GrubLegacyFactory::parseMenuEntry(LineReader& reader, EntryPtr& entry) {
  std::string title;
  if (const Error error = titleHead.read(reader.line(), title); error.failed()) return error;
  const auto section = std::make_shared<MenuEntryImpl>(commandOfLine(reader, KeywordTitle, {title, "\"", ""}));
  // Set before the lines are read, so the caller holds the entry as far as it got even when
  // readSection fails.
  entry = section;
  return readSection(reader, *this, titleHead, *section);
}

Error GrubLegacyFactory::formatMenuEntry(MenuEntry& entry, std::string& text) {
  return formatTitled(
      entry, [](const Arguments& head) { return "title " + head[0] + ' '; }, text);
}

Error EliloFactory::parseCommand(LineReader& reader, EntryPtr& entry) {
  LineTokenizer tokenizer(reader.line());
  std::string keyword, value;
  const Error error = tokenizer.nextToken(commandSeparators, keyword);
  // "image" is refused here, as it opens a section and isn't a command within one.
  if (error.failed() || keyword == imageHead.keyword) return configError(ConfigError::otherKind, error);
  // The keyword is empty when the line starts with "=".
  if (keyword.empty() || keyword.front() == commentMarker) return configError(ConfigError::invalidCommand);
  tokenizer.rest(value);
  return takeCommand(reader, makeAssignment(reader.line(), keyword, value), entry);
}

Error EliloFactory::parseMenuEntry(LineReader& reader, EntryPtr& entry) {
  std::string image;
  if (const Error error = imageHead.read(reader.line(), image); error.failed()) return error;
  const auto head = commandOfLine(reader, KeywordKernel, {image});
  // Makes formatCommand write the head as an assignment.
  head->isAssignment = true;
  const auto section = std::make_shared<MenuEntryImpl>(head);
  entry = section;
  return readSection(reader, *this, imageHead, *section);
}

// ELILO takes a section without a label.
Error EliloFactory::formatMenuEntry(MenuEntry& entry, std::string& text) {
  std::string lines;
  const Error error = writeEntries(*this, entry.begin(), entry.end(), lines);
  text += lines;
  return error;
}

Error EliloFactory::formatCommand(CommandImpl& command, std::string& text) {
  if (const Error error = validateCommand(command); error.failed()) return error;
  return command.isAssignment ? formatAssignment(command, text) : CommonFactory::formatCommand(command, text);
}

Error EliloFactory::keywordId(const std::string& name, KeywordId& id) const {
  // So a lookup doesn't fail here, and an option that the tables lack can still be kept.
  if (CommonFactory::keywordId(name, id).failed()) id = KeywordCustom;
  return {};
}

}  // namespace Grub
