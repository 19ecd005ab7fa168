// The items of a boot menu: lines of text, commands, and menu entries that hold further items. An item that was read
// keeps its line until it is changed. How it is written then, the factory of its dialect knows.
#pragma once

#include <list>
#include <memory>
#include <string>
#include <vector>

#include "boot/grub_config/config_errors.h"
#include "boot/grub_config/keywords.h"

namespace Grub {

class CommonFactory;
class StringEntry;
class Command;

using FactoryPtr = std::shared_ptr<CommonFactory>;
using EntryPtr = std::shared_ptr<StringEntry>;
using CommandPtr = std::shared_ptr<Command>;
using Entries = std::list<EntryPtr>;
using Arguments = std::vector<std::string>;

enum EntryKind : std::uint32_t { KindCommand = 0, KindText = 1, KindMenuEntry = 2 };

class StringEntry {
 public:
  virtual ~StringEntry() = default;

  /// Without the end of its last line.
  virtual Common::Error getText(std::string& text) = 0;
  virtual EntryKind type() const = 0;
};

class Command : public StringEntry {
 public:
  EntryKind type() const override { return KindCommand; }

  virtual Common::Error getName(std::string& name) const = 0;
  /// Fails unless it has exactly one.
  virtual Common::Error getArgument(std::string& value) const = 0;
  virtual Common::Error getArguments(Arguments& arguments) const = 0;
  // After these two the line is written anew, in the dialect's usual form.
  virtual Common::Error setArgument(const std::string& value) = 0;
  virtual Common::Error setArguments(const Arguments& arguments) = 0;
  /// Replaces arguments, or leaves some out, and keeps all else of the line as it was read.
  virtual void editArguments(const Arguments& arguments) = 0;

  virtual KeywordId token() const = 0;
  /// Only the tokens of what an entry does; KeywordUnresolved for the others.
  KeywordId entryToken() const { return token() < KeywordDefault ? token() : KeywordUnresolved; }
};

/// The items of a menu entry or of a whole file, in their order.
class EntryList {
 public:
  using iterator = Entries::iterator;

  virtual ~EntryList() = default;

  iterator begin() { return items_.begin(); }
  iterator end() { return items_.end(); }
  /// The end is left alone.
  Common::Error erase(iterator position);
  /// Inserts a clone that is bound to this list's factory.
  Common::Error insert(iterator position, const EntryPtr& item);

  // The first among its own items. Where no KeywordKernel is found, its other spellings count.
  Common::Error findCommand(const std::string& name, iterator& found);
  Common::Error findCommand(KeywordId token, iterator& found);
  std::vector<CommandPtr> commands() const;

 protected:
  virtual const FactoryPtr& factoryOfItems() const = 0;

  Entries items_;
};

/// Its first item is its head: the title, or ELILO's image. A complete one ends with a KeywordEntryEnd.
class MenuEntry : public StringEntry, public EntryList {
 public:
  EntryKind type() const override { return KindMenuEntry; }
};

Common::Error findCommandByName(EntryList& list, const std::string& name, EntryList::iterator& found);
Common::Error findExactCommandById(EntryList& list, KeywordId token, EntryList::iterator& found);
Common::Error findCommandById(EntryList& list, KeywordId token, EntryList::iterator& found);

Common::Error appendEntry(EntryList& owner, const EntryPtr& item);
/// Makes a clone of the item for that factory.
Common::Error bindToFactory(const EntryPtr& item, const FactoryPtr& factory, EntryPtr& bound);
/// Joins their texts by the factory's line ending. The first that fails ends it.
Common::Error writeEntries(const CommonFactory& factory, EntryList::iterator first, EntryList::iterator last,
                           std::string& text);

// What these make has no factory until it is put into a list.

/// Its arguments are those before the first empty one.
CommandPtr makeCommand(KeywordId token, const std::string& first, const std::string& second = {},
                       const std::string& third = {});
CommandPtr makeAssignment(const std::string& text, const std::string& name, const std::string& value);
std::shared_ptr<MenuEntry> makeMenuEntry(const std::string& title, const std::string& quote,
                                         const std::string& options);
std::shared_ptr<MenuEntry> makeQuotedMenuEntry(const std::string& title);
std::shared_ptr<MenuEntry> makeImageMenuEntry(const std::string& line, const std::string& image);

}  // namespace Grub
