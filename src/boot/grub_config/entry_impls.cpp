#include "boot/grub_config/entry_impls.h"

#include "boot/grub_config/common_factory.h"

namespace Grub {

using Common::Error;

Error FactorySetter::setFactory(const FactoryPtr& factory) {
  factory_ = factory;
  return {};
}

Error FactorySetter::appendLine(StringEntry& line, std::string& source) const {
  if (!factory_) return configError(ConfigError::noFactory);
  std::string text;
  if (const Error error = line.getText(text); error.failed()) return error;
  const bool followsLastLine = !source.empty() && !source.ends_with('\n');
  if (followsLastLine) source += factory_->lineEnding();
  source += text + tail.value_or(factory_->lineEnding());
  return {};
}

Error StringEntryImpl::getText(std::string& text) {
  text = text_;
  return {};
}

// Commands

Error CommandImpl::getText(std::string& out) {
  if (!factory_) return configError(ConfigError::noFactory);
  out = text;
  return text.empty() ? factory_->formatCommand(*this, out) : Error();
}

Error CommandImpl::getName(std::string& out) const {
  if (name.empty()) return factory_ ? factory_->keywordText(id, out) : configError(ConfigError::noFactory);
  out = name;
  return {};
}

Error CommandImpl::getArgument(std::string& value) const {
  if (arguments.size() != 1) return configError(ConfigError::notOneArgument);
  value = arguments.front();
  return {};
}

Error CommandImpl::getArguments(Arguments& out) const {
  out = arguments;
  return {};
}

Error CommandImpl::setArguments(const Arguments& values) {
  text.clear();
  arguments = values;
  return {};
}

/// From the line's end, where the last argument stands: from its start, one might be found within the keyword.
static std::optional<std::string> spliceArguments(std::string_view line, const Arguments& before,
                                                  const Arguments& after) {
  std::string reversed;
  const auto prepend = [&](std::string_view piece) { reversed.append(piece.rbegin(), piece.rend()); };
  auto wanted = after.rbegin();
  for (auto old = before.rbegin(); old != before.rend(); ++old) {
    const std::size_t place = line.rfind(*old);
    if (place == line.npos) return std::nullopt;
    prepend(line.substr(place + old->size()));
    line = line.substr(0, place);
    if (wanted != after.rend() && (before.size() == after.size() || *wanted == *old)) {
      prepend(*wanted++);
    } else {
      line = line.substr(0, line.find_last_not_of(blanks) + 1);
    }
  }
  if (wanted != after.rend()) return std::nullopt;
  return std::string(line).append(reversed.rbegin(), reversed.rend());
}

void CommandImpl::editArguments(const Arguments& values) {
  if (!text.empty()) text = spliceArguments(text, arguments, values).value_or("");
  arguments = values;
}

// Menu entries

static bool isEntryEnd(const StringEntry& item) {
  return item.type() == KindCommand && static_cast<const Command&>(item).token() == KeywordEntryEnd;
}

void MenuEntryImpl::close() {
  if (!items_.empty() && isEntryEnd(*items_.back())) return;
  const auto end = std::make_shared<CommandImpl>("", KeywordEntryEnd, Arguments());
  end->setFactory(factory_);
  add(end);
}

Error MenuEntryImpl::getText(std::string& text) {
  if (!factory_) return configError(ConfigError::noFactory);
  close();
  text.clear();
  return factory_->formatMenuEntry(*this, text);
}

EntryPtr MenuEntryImpl::clone() const {
  const auto copy = std::make_shared<MenuEntryImpl>(*this);
  for (EntryPtr& item : copy->items_) {
    if (const auto* source = dynamic_cast<const FactorySetter*>(item.get())) item = source->clone();
  }
  return copy;
}

Error MenuEntryImpl::setFactory(const FactoryPtr& factory) {
  factory_ = factory;
  for (const EntryPtr& item : items_) {
    auto* setter = dynamic_cast<FactorySetter*>(item.get());
    const Error error = setter ? setter->setFactory(factory) : configError(ConfigError::otherKind);
    if (error.failed()) return error;
  }
  return {};
}

Error MenuEntryImpl::appendSource(std::string& source) {
  const auto* head = items_.empty() ? nullptr : dynamic_cast<const CommandImpl*>(items_.front().get());
  return head && head->tail && !head->text.empty() ? appendSources(*this, source) : appendLine(*this, source);
}

Error appendSources(EntryList& list, std::string& source) {
  for (const EntryPtr& item : list) {
    auto* setter = dynamic_cast<FactorySetter*>(item.get());
    if (!setter) return configError(ConfigError::otherKind);
    if (isEntryEnd(*item) && !setter->tail) continue;
    if (const Error error = setter->appendSource(source); error.failed()) return error;
  }
  return {};
}

}  // namespace Grub
