#include "boot/grub_config/grub2_factory.h"

#include "boot/grub_config/line_tokenizer.h"

namespace Grub {
namespace {

using Common::Error;

/// Each level is a call, and a copy of all that it holds.
constexpr unsigned deepestEntry = 32;

/// Follows the braces that GRUB takes for such: none in quotes, in a comment or behind a backslash.
class BraceCounter {
 public:
  void pass(std::string_view line) {
    for (std::size_t i = 0; i < line.size(); ++i) {
      const char c = line[i];
      if (c == '\\' && quote_ != '\'') {
        ++i;
      } else if (quote_) {
        if (c == quote_) quote_ = 0;
      } else if (c == '\'' || c == '"') {
        quote_ = c;
      } else if (c == commentMarker && (i == 0 || std::string_view(" \t;{}").find(line[i - 1]) != line.npos)) {
        return;
      } else if (c == '{') {
        ++open_;
        wasOpened_ = true;
      } else if (c == '}') {
        --open_;
      }
    }
  }

  bool isClosed() const { return wasOpened_ ? open_ <= 0 : open_ < 0; }
  bool isInQuotes() const { return quote_ != 0; }

 private:
  std::int64_t open_ = 0;
  bool wasOpened_ = false;
  char quote_ = 0;
};

/// Title, quote and options of what follows the keyword. Empty without a title in quotes.
Arguments readHead(const std::string& text) {
  const std::size_t opening = text.find_first_of(quoteCharacters);
  const std::size_t closing = opening == text.npos ? opening : text.find(text[opening], opening + 1);
  if (closing == text.npos || closing == opening + 1) return {};
  const std::size_t brace = text.rfind('{');
  const bool hasOptions = brace != text.npos && brace > closing;
  return {text.substr(opening + 1, closing - opening - 1), text.substr(opening, 1),
          hasOptions ? text.substr(closing + 1, brace - closing - 1) : ""};
}

Error readBlock(LineReader& reader, CommonFactory& factory, BraceCounter braces, MenuEntryImpl& block) {
  while (reader.readNextLine()) {
    BraceCounter behindLine = braces;
    behindLine.pass(reader.line());
    if (behindLine.isClosed()) {
      block.add(commandOfLine(reader, KeywordEntryEnd, {}));
      break;
    }
    EntryPtr item;
    const Error error = braces.isInQuotes() ? factory.parseText(reader, item) : parseLine(reader, factory, item);
    if (error.failed()) return error;
    if (item->type() != KindMenuEntry) braces = behindLine;  // an entry has read up to its own closing brace
    block.add(std::move(item));
  }
  return {};
}

}  // namespace

Error Grub2Factory::parseCommand(LineReader& reader, EntryPtr& entry) {
  LineTokenizer tokenizer(reader.line());
  std::string keyword, name, value;
  if (const Error error = tokenizer.nextToken(blanks, keyword); error.failed()) {
    return configError(ConfigError::otherKind, error);
  }
  if (keyword == "menuentry") return configError(ConfigError::otherKind);  // one that wasn't understood
  if (keyword != "set") return CommonFactory::parseCommand(reader, entry);

  const Error error = tokenizer.nextUntil("=", name);
  if (error.failed() || name.empty()) return configError(ConfigError::otherKind, error);
  tokenizer.rest(value);
  return takeCommand(reader, makeAssignment(reader.line(), name, value), entry);
}

Error Grub2Factory::parseMenuEntry(LineReader& reader, EntryPtr& entry) {
  LineTokenizer tokenizer(reader.line());
  std::string keyword, rest;
  const Error noKeyword = tokenizer.nextToken(blanks, keyword);
  if (noKeyword.failed() || keyword != "menuentry") return configError(ConfigError::otherKind, noKeyword);
  tokenizer.rest(rest);
  Arguments head = readHead(rest);
  BraceCounter braces;
  braces.pass(rest);
  if (head.empty() || braces.isClosed() || reader.depth >= deepestEntry) return configError(ConfigError::otherKind);

  const auto block = std::make_shared<MenuEntryImpl>(commandOfLine(reader, KeywordTitle, std::move(head)));
  entry = block;
  ++reader.depth;
  const Error error = readBlock(reader, *this, braces, *block);
  --reader.depth;
  return error;
}

Error Grub2Factory::validateCommand(CommandImpl& command) {
  return command.isAssignment && command.name != "root" ? Error() : CommonFactory::validateCommand(command);
}

Error Grub2Factory::formatCommand(CommandImpl& command, std::string& text) {
  if (const Error error = validateCommand(command); error.failed()) return error;
  // GRUB 2 has no command of that name.
  if (!command.isAssignment && command.id != KeywordRoot) return CommonFactory::formatCommand(command, text);
  text += "set ";
  return formatAssignment(command, text);
}

Error Grub2Factory::formatMenuEntry(MenuEntry& entry, std::string& text) {
  const auto formatHead = [](const Arguments& head) {
    return "menuentry " + head[1] + head[0] + head[1] + ' ' + head[2] + '{';
  };
  return formatTitled(entry, formatHead, text);
}

Error Grub2Factory::keywordText(KeywordId id, std::string& name) const {
  if (id != KeywordEntryEnd) return CommonFactory::keywordText(id, name);
  name = std::string("}") + lineEnding();
  return {};
}

}  // namespace Grub
