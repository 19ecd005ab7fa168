/*
 * Reads and changes an ELILO entry through the commands that were collected for it. The
 * constructor refuses an entry without a title or a kernel, or with an optional line that has no
 * value, so the getters and setters don't check for that again. The kernel's options sit in one
 * quoted argument of the append line: appendParameters() splits it for reading, setOption() edits
 * its text in place, and removeParameter() puts it together anew.
 */
#include "boot/linux_menus/elilo_boot_entry.h"

#include <algorithm>

#include "boot/grub_config/line_tokenizer.h"
#include "boot/linux_files/fs_spec_helper.h"

namespace RestoreAnywhere {

using Grub::Arguments;

constexpr std::string_view appendSeparators = " '\"";

Arguments splitAppendValue(std::string_view value) {
  Arguments parameters;
  for (std::size_t at = 0; (at = value.find_first_not_of(appendSeparators, at)) != value.npos;) {
    // Where no separator follows, find_first_of() gives npos and substr() stops at the end of the
    // value. "root=/dev/sda2 quiet" gives two parameters, with or without quotes around it.
    parameters.emplace_back(value.substr(at, value.find_first_of(appendSeparators, at) - at));
    at += parameters.back().size();
  }
  return parameters;
}

std::string quoteAppendValue(const Arguments& parameters) {
  std::string value;
  for (const std::string& parameter : parameters) value += (value.empty() ? "" : " ") + parameter;
  return '"' + value + '"';
}

ELiloBootEntry::ELiloBootEntry(EntryCommands commands) : commands_(std::move(commands)) {
  const auto hasValue = [](const Grub::CommandPtr& command) { return !firstArgumentOf(command).empty(); };
  requirePart(!commands_.append || !argumentsOf(commands_.append).empty(), commands_, "Append");
  requirePart(hasValue(commands_.title), commands_, "Title");
  requirePart(hasValue(commands_.kernel), commands_, "Kernel");
  requirePart(!commands_.root || (hasValue(commands_.root) && argumentsOf(commands_.root).size() == 1), commands_,
              "Root");
  requirePart(!commands_.initrd || hasValue(commands_.initrd), commands_, "Initrd");
}

Arguments ELiloBootEntry::appendParameters() const { return splitAppendValue(firstArgumentOf(commands_.append)); }

std::string ELiloBootEntry::rootParameter() const {
  if (!commands_.root) return findOptionValue(appendParameters(), rootOption);
  std::string word;  // a comment may follow
  Grub::LineTokenizer(firstArgumentOf(commands_.root)).nextToken(Grub::blanks, word);
  return stripQuotes(word);
}

bool ELiloBootEntry::hasParameter(const std::string& prefix) const {
  return rootOption.starts_with(prefix) ||
         std::ranges::any_of(appendParameters(), [&](const std::string& each) { return each.starts_with(prefix); });
}

void ELiloBootEntry::setRootParameter(const std::string& value) {
  const std::string old = rootParameter();
  if (commands_.root) {
    std::string line = firstArgumentOf(commands_.root);
    commands_.root->editArguments({line.replace(line.find(old), old.size(), value)});
  }
  setOption(rootOption, old, value);  // the kernel takes the last that it is given
}

// Changes the first whole match of the option with its old value. Without an append line the text
// is empty, and the loop ends before the missing command is used.
void ELiloBootEntry::setOption(std::string_view option, const std::string& old, const std::string& value) {
  const std::string parameter = std::string(option) + old;
  std::string text = firstArgumentOf(commands_.append);
  const auto isBorder = [&](std::size_t at) {
    // For a match at the very start, at - 1 wraps around to the largest number, lies beyond the
    // end and so counts as a border. The borders keep "root=/dev/sda1" from matching the beginning
    // of "root=/dev/sda10".
    return at >= text.size() || appendSeparators.find(text[at]) != text.npos;
  };
  for (std::size_t at = 0; (at = text.find(parameter, at)) != text.npos; ++at) {
    if (!isBorder(at - 1) || !isBorder(at + parameter.size())) continue;
    return commands_.append->editArguments({text.replace(at + option.size(), old.size(), value)});
  }
}

void ELiloBootEntry::removeParameter(const std::string& prefix) {
  Arguments parameters = appendParameters();
  // Nothing is written unless something was removed: the value keeps its own spacing then, and a
  // missing append line isn't touched.
  if (std::erase_if(parameters, [&](const std::string& each) { return each.starts_with(prefix); })) {
    commands_.append->editArguments({quoteAppendValue(parameters)});
  }
}

}  // namespace RestoreAnywhere
