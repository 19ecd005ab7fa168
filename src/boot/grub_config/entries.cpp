#include "boot/grub_config/entries.h"

#include <algorithm>

#include "boot/grub_config/common_factory.h"

namespace Grub {

using Common::Error;

Error EntryList::erase(iterator position) {
  if (position != end()) items_.erase(position);
  return {};
}

Error EntryList::insert(iterator position, const EntryPtr& item) {
  EntryPtr bound;
  const Error error = bindToFactory(item, factoryOfItems(), bound);
  if (error.ok()) items_.insert(position, std::move(bound));
  return error;
}

Error EntryList::findCommand(const std::string& name, iterator& found) { return findCommandByName(*this, name, found); }
Error EntryList::findCommand(KeywordId token, iterator& found) { return findCommandById(*this, token, found); }

std::vector<CommandPtr> EntryList::commands() const {
  std::vector<CommandPtr> commands;
  for (const EntryPtr& item : items_) {
    if (item->type() == KindCommand) commands.push_back(std::static_pointer_cast<Command>(item));
  }
  return commands;
}

Error findCommandByName(EntryList& list, const std::string& name, EntryList::iterator& found) {
  for (found = list.begin(); found != list.end(); ++found) {
    if ((*found)->type() != KindCommand) continue;
    std::string own;
    const Error error = static_cast<const Command&>(**found).getName(own);
    if (error.failed() || own == name) return error;
  }
  return configError(ConfigError::notFound);
}

Error findExactCommandById(EntryList& list, KeywordId token, EntryList::iterator& found) {
  found = std::find_if(list.begin(), list.end(), [&](const EntryPtr& item) {
    return item->type() == KindCommand && static_cast<const Command&>(*item).token() == token;
  });
  return found == list.end() ? configError(ConfigError::notFound) : Error();
}

Error findCommandById(EntryList& list, KeywordId token, EntryList::iterator& found) {
  constexpr std::pair<KeywordId, KeywordId> otherSpellings[] = {
      {KeywordKernel, KeywordLinux16}, {KeywordKernel, KeywordLinuxEfi}, {KeywordModule, KeywordModule2}};
  Error error = findExactCommandById(list, token, found);
  for (const auto& [usual, other] : otherSpellings) {
    if (error.failed() && token == usual) error = findExactCommandById(list, other, found);
  }
  return error;
}

Error appendEntry(EntryList& owner, const EntryPtr& item) { return owner.insert(owner.end(), item); }

Error bindToFactory(const EntryPtr& item, const FactoryPtr& factory, EntryPtr& bound) {
  const auto* source = dynamic_cast<const FactorySetter*>(item.get());
  bound = source ? source->clone() : nullptr;
  auto* clone = dynamic_cast<FactorySetter*>(bound.get());
  return clone ? clone->setFactory(factory) : configError(ConfigError::otherKind);
}

Error writeEntries(const CommonFactory& factory, EntryList::iterator first, EntryList::iterator last,
                   std::string& text) {
  std::string joined;
  for (auto item = first; item != last; ++item) {
    std::string own;
    if (const Error error = (*item)->getText(own); error.failed()) return error;
    if (item != first) joined += factory.lineEnding();
    joined += own;
  }
  text = std::move(joined);
  return {};
}

CommandPtr makeCommand(KeywordId token, const std::string& first, const std::string& second, const std::string& third) {
  Arguments arguments = {first, second, third};
  arguments.erase(std::ranges::find(arguments, std::string()), arguments.end());
  return std::make_shared<CommandImpl>("", token, std::move(arguments));
}

CommandPtr makeAssignment(const std::string& text, const std::string& name, const std::string& value) {
  const auto command = std::make_shared<CommandImpl>(text, name, Arguments{value});
  command->isAssignment = true;
  return command;
}

std::shared_ptr<MenuEntry> makeMenuEntry(const std::string& title, const std::string& quote,
                                         const std::string& options) {
  return std::make_shared<MenuEntryImpl>(
      std::make_shared<CommandImpl>("", KeywordTitle, Arguments{title, quote, options}));
}

std::shared_ptr<MenuEntry> makeQuotedMenuEntry(const std::string& title) { return makeMenuEntry(title, "\"", ""); }

std::shared_ptr<MenuEntry> makeImageMenuEntry(const std::string& line, const std::string& image) {
  return std::make_shared<MenuEntryImpl>(std::make_shared<CommandImpl>(line, KeywordKernel, Arguments{image}));
}

}  // namespace Grub
