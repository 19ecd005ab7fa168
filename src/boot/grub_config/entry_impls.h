// The items as the factories make and see them.
#pragma once

#include <optional>

#include "boot/grub_config/entries.h"

namespace Grub {

/// What a list needs of its items.
class FactorySetter {
 public:
  virtual ~FactorySetter() = default;

  virtual EntryPtr clone() const = 0;
  virtual Common::Error setFactory(const FactoryPtr& factory);
  /// Appends its lines, each with the end that it had in the file.
  virtual Common::Error appendSource(std::string& source) = 0;

  /// Of a line that was read: LineReader::tail.
  std::optional<std::string> tail;

 protected:
  Common::Error appendLine(StringEntry& line, std::string& source) const;

  FactoryPtr factory_;
};

class StringEntryImpl final : public StringEntry, public FactorySetter {
 public:
  explicit StringEntryImpl(std::string text) : text_(std::move(text)) {}

  Common::Error getText(std::string& text) override;
  EntryKind type() const override { return KindText; }
  void setText(std::string text) { text_ = std::move(text); }
  EntryPtr clone() const override { return std::make_shared<StringEntryImpl>(*this); }
  Common::Error appendSource(std::string& source) override { return appendLine(*this, source); }

 private:
  std::string text_;
};

class CommandImpl final : public Command, public FactorySetter {
 public:
  CommandImpl(std::string line, std::string keyword, Arguments values)
      : text(std::move(line)), name(std::move(keyword)), arguments(std::move(values)) {}
  CommandImpl(std::string line, KeywordId keyword, Arguments values)
      : text(std::move(line)), arguments(std::move(values)), id(keyword) {}

  Common::Error getText(std::string& out) override;
  Common::Error getName(std::string& out) const override;
  Common::Error getArgument(std::string& value) const override;
  Common::Error getArguments(Arguments& out) const override;
  Common::Error setArgument(const std::string& value) override { return setArguments({value}); }
  Common::Error setArguments(const Arguments& values) override;
  void editArguments(const Arguments& values) override;
  KeywordId token() const override { return id; }

  EntryPtr clone() const override { return std::make_shared<CommandImpl>(*this); }
  Common::Error appendSource(std::string& source) override { return appendLine(*this, source); }

  std::string text;  // the line as read; empty when it is to be written anew
  std::string name;  // only where the id doesn't tell it
  bool isAssignment = false;
  Arguments arguments;
  KeywordId id = KeywordUnresolved;
};

class MenuEntryImpl final : public MenuEntry, public FactorySetter {
 public:
  MenuEntryImpl() = default;
  explicit MenuEntryImpl(EntryPtr head) { add(std::move(head)); }

  /// Completes an entry that lacks its end.
  Common::Error getText(std::string& text) override;
  EntryPtr clone() const override;
  Common::Error setFactory(const FactoryPtr& factory) override;
  Common::Error appendSource(std::string& source) override;

  /// Takes the item itself, and no clone.
  void add(EntryPtr item) { items_.push_back(std::move(item)); }
  /// An end that no line stands for.
  void close();

 private:
  const FactoryPtr& factoryOfItems() const override { return factory_; }
};

/// FactorySetter::appendSource of each.
Common::Error appendSources(EntryList& list, std::string& source);

}  // namespace Grub
