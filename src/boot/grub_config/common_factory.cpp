#include "boot/grub_config/common_factory.h"

#include <algorithm>

#include "boot/grub_config/grub2_factory.h"
#include "boot/grub_config/line_tokenizer.h"
#include "boot/grub_config/section_factories.h"

namespace Grub {

using Common::Error;

template <class Value>
static const Keyword* findKeyword(std::span<const Keyword> own, Value Keyword::*column, const Value& value) {
  for (const std::span<const Keyword> table : {own, std::span<const Keyword>(commonKeywords)}) {
    if (const auto row = std::ranges::find(table, value, column); row != table.end()) return &*row;
  }
  return nullptr;
}

Error CommonFactory::keywordId(const std::string& name, KeywordId& id) const {
  const Keyword* row = findKeyword(ownKeywords_, &Keyword::text, std::string_view(name));
  if (!row) return configError(ConfigError::unknownKeyword);
  id = row->id;
  return {};
}

Error CommonFactory::keywordText(KeywordId id, std::string& name) const {
  const Keyword* row = findKeyword(ownKeywords_, &Keyword::id, id);
  if (!row) return configError(ConfigError::unknownKeyword);
  name = row->text;
  return {};
}

Error CommonFactory::validateCommand(CommandImpl& command) {
  if (command.id != KeywordUnresolved) return {};
  if (const Error error = keywordId(command.name, command.id); error.failed()) {
    return configError(ConfigError::invalidCommand, error);
  }
  if (command.id != KeywordCustom) command.name.clear();
  const bool lacksValue = command.id == KeywordCustom && command.arguments.empty();
  return lacksValue ? configError(ConfigError::invalidCommand, configError(ConfigError::otherKind)) : Error();
}

// Reading

std::shared_ptr<CommandImpl> commandOfLine(const LineReader& reader, KeywordId id, Arguments arguments) {
  const auto command = std::make_shared<CommandImpl>(reader.line(), id, std::move(arguments));
  command->tail = reader.tail();
  return command;
}

Error CommonFactory::parseText(LineReader& reader, EntryPtr& entry) {
  const auto text = std::make_shared<StringEntryImpl>(reader.line());
  text->tail = reader.tail();
  entry = text;
  return {};
}

Error CommonFactory::takeCommand(const LineReader& reader, const CommandPtr& command, EntryPtr& entry) {
  auto& made = static_cast<CommandImpl&>(*command);
  made.tail = reader.tail();
  entry = command;
  return validateCommand(made);
}

Error CommonFactory::parseCommand(LineReader& reader, EntryPtr& entry) {
  LineTokenizer tokenizer(reader.line());
  std::string keyword;
  if (const Error error = tokenizer.nextToken(commandSeparators, keyword); error.failed()) {
    return configError(ConfigError::otherKind, error);
  }
  // A line that begins with "=" would pass for the end of an entry, whose keyword is empty.
  if (keyword.empty() || keyword.front() == commentMarker) return configError(ConfigError::invalidCommand);

  Arguments arguments;
  for (bool isLast = false; !isLast;) {
    std::string word;
    isLast = tokenizer.nextToken(blanks, word).failed();
    if (!word.empty()) arguments.push_back(std::move(word));
  }
  return takeCommand(reader, std::make_shared<CommandImpl>(reader.line(), keyword, std::move(arguments)), entry);
}

Error parseLine(LineReader& reader, CommonFactory& factory, EntryPtr& entry) {
  constexpr std::size_t longestCommand = 64 << 10;  // the kernel takes a few thousand bytes
  if (reader.line().size() > longestCommand) return factory.parseText(reader, entry);
  for (const auto parse : {&CommonFactory::parseMenuEntry, &CommonFactory::parseCommand}) {
    const Error error = (factory.*parse)(reader, entry);
    if (error.code() != ConfigError::otherKind && error.code() != ConfigError::invalidCommand) return error;
  }
  return factory.parseText(reader, entry);
}

Error parseOneLine(LineReader& reader, CommonFactory& factory, EntryPtr& entry) {
  entry = nullptr;
  if (const Error error = parseLine(reader, factory, entry); error.failed()) return error;
  if (!entry) return configError(ConfigError::noEntry);
  return entry->type() == KindText ? configError(ConfigError::otherKind) : Error();
}

// Writing

Error CommonFactory::formatCommand(CommandImpl& command, std::string& text) {
  if (const Error error = validateCommand(command); error.failed()) return error;
  std::string line = command.name;
  if (const Error error = line.empty() ? keywordText(command.id, line) : Error(); error.failed()) return error;
  for (const std::string& argument : command.arguments) line += ' ' + argument;
  text += trimRight(line, " ");
  return {};
}

Error CommonFactory::formatAssignment(const CommandImpl& command, std::string& text) const {
  std::string name = command.name;
  if (const Error error = name.empty() ? keywordText(command.id, name) : Error(); error.failed()) return error;
  text += name + '=' + (command.arguments.empty() ? "" : command.arguments.front());
  return {};
}

Error requireTitle(MenuEntry& entry) {
  EntryList::iterator title;
  const Error error = findExactCommandById(entry, KeywordTitle, title);
  return error.failed() ? configError(ConfigError::noTitle, error) : Error();
}

Error CommonFactory::formatTitled(MenuEntry& entry, std::string (*formatHead)(const Arguments&),
                                  std::string& text) const {
  if (const Error error = requireTitle(entry); error.failed()) return error;
  EntryList::iterator found;
  findExactCommandById(entry, KeywordTitle, found);
  const auto& title = dynamic_cast<const CommandImpl&>(**found);
  constexpr std::size_t titleQuoteAndOptions = 3;
  Arguments arguments = title.arguments;
  arguments.resize(titleQuoteAndOptions);

  std::string body;
  if (const Error error = writeEntries(*this, std::next(entry.begin()), entry.end(), body); error.failed())
    return error;
  text += (title.text.empty() ? formatHead(arguments) : title.text) + lineEnding() + body;
  return {};
}

Error createFactory(Dialect dialect, FactoryPtr& factory) {
  if (dialect == Legacy) {
    factory = std::make_shared<GrubLegacyFactory>();
  } else if (dialect == Grub2) {
    factory = std::make_shared<Grub2Factory>();
  } else if (dialect == Elilo) {
    factory = std::make_shared<EliloFactory>();
  } else {
    return configError(ConfigError::unknownDialect);
  }
  return {};
}

}  // namespace Grub
