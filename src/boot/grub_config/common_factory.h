// What a dialect of boot menus has to tell: which lines are items of which kind, and how changed ones are written.
#pragma once

#include <span>

#include "boot/grub_config/entry_impls.h"
#include "boot/grub_config/line_reader.h"

namespace Grub {

class CommonFactory {
 public:
  virtual ~CommonFactory() = default;

  // These take the reader's present line. ConfigError::otherKind and invalidCommand say that the next may try.
  virtual Common::Error parseText(LineReader& reader, EntryPtr& entry);
  /// A keyword of the tables, and words apart by blanks.
  virtual Common::Error parseCommand(LineReader& reader, EntryPtr& entry);
  /// Reads on to the entry's end.
  virtual Common::Error parseMenuEntry(LineReader& reader, EntryPtr& entry) = 0;

  // Both append.
  virtual Common::Error formatMenuEntry(MenuEntry& entry, std::string& text) = 0;
  virtual Common::Error formatCommand(CommandImpl& command, std::string& text);

  /// Gives the command the id of its name.
  virtual Common::Error validateCommand(CommandImpl& command);
  virtual Dialect dialect() const = 0;
  virtual Common::Error keywordId(const std::string& name, KeywordId& id) const;
  virtual Common::Error keywordText(KeywordId id, std::string& name) const;

  const char* lineEnding() const { return lineEnding_ == Lf ? "\n" : "\r\n"; }
  void adoptLineEnding(LineReader& reader) { lineEnding_ = detectLineEnding(reader); }

 protected:
  explicit CommonFactory(std::span<const Keyword> ownKeywords) : ownKeywords_(ownKeywords) {}

  /// Makes the command of the reader's line the entry, and validates it.
  Common::Error takeCommand(const LineReader& reader, const CommandPtr& command, EntryPtr& entry);
  /// As name=value.
  Common::Error formatAssignment(const CommandImpl& command, std::string& text) const;
  /// The head as it was read, or else the one given, and all further items.
  Common::Error formatTitled(MenuEntry& entry, std::string (*formatHead)(const Arguments&), std::string& text) const;

 private:
  std::span<const Keyword> ownKeywords_;
  LineEnding lineEnding_ = Lf;
};

Common::Error createFactory(Dialect dialect, FactoryPtr& factory);
Common::Error requireTitle(MenuEntry& entry);

/// A menu entry, else a command, else text.
Common::Error parseLine(LineReader& reader, CommonFactory& factory, EntryPtr& entry);
/// The same, but text comes with ConfigError::otherKind.
Common::Error parseOneLine(LineReader& reader, CommonFactory& factory, EntryPtr& entry);

/// A command that stands for the reader's line.
std::shared_ptr<CommandImpl> commandOfLine(const LineReader& reader, KeywordId id, Arguments arguments);

}  // namespace Grub
