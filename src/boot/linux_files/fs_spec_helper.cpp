/*
 * Sorts the ways in which a Linux file can name a file system into kinds and cuts out the value,
 * such as the UUID or label. Text that fits no form keeps the kind it had before. The free
 * functions undo the quotes and escapes around such names.
 */
#include "boot/linux_files/fs_spec_helper.h"

#include <charconv>

#include "boot/linux_mapping/device_names.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Spec = FSSpecHelper;

struct Form {
  std::string_view word;
  Spec::Kind kind;
};
constexpr Form tags[] = {{"LABEL", Spec::labelTag},
                         {"UUID", Spec::uuidTag},
                         {"PARTUUID", Spec::partUuidTag},
                         {"PARTLABEL", Spec::partLabelTag}};
constexpr Form folders[] = {{"by-label", Spec::labelPath},       {"by-uuid", Spec::uuidPath},
                            {"by-path", Spec::busPath},          {"by-id", Spec::idPath},
                            {"by-partuuid", Spec::partUuidPath}, {"by-partlabel", Spec::partLabelPath}};

const std::string& valueIf(bool isOfKind, const std::string& value) {
  // Asking for a value of the wrong kind is a mistake of the caller and throws, rather than
  // passing a label off as a UUID.
  if (!isOfKind) throw makeError(RetargetError::misuse, Text::internalMisuse, {"FSSpecHelper"});
  return value;
}

}  // namespace

void FSSpecHelper::classify() {
  if (spec.empty()) return;
  if (spec.front() == '/') return classifyPath();
  const std::vector<std::string> sides = splitAt(spec, '='), hostAndPath = splitAt(spec, ':');
  const Form* tag = std::ranges::find(tags, sides.front(), &Form::word);
  // Tags are tried before hosts, so LABEL=a:b is a label and not a network path. LABEL=a=b has
  // three sides and gets no kind.
  if (sides.size() == 2 && tag != std::end(tags)) {
    kind = tag->kind;
    value = stripQuotes(sides.back());
  } else if (hostAndPath.size() == 2) {
    kind = network;
    value = hostAndPath.back();
  } else if (sides.size() <= 2 && hostAndPath.size() == 1) {
    // Takes plain words such as "proc", and pairs with an unknown word before the "=".
    kind = other;
  }
}

void FSSpecHelper::classifyPath() {
  const std::vector<std::string> names = splitAt(spec, '/');
  if (names.size() < 3 || names[1] != "dev") return;
  if (names[2] != "disk") kind = devicePath;
  // The leading slash gives an empty first name, so /dev/disk/by-uuid/X has five. Anything shorter
  // or longer below /dev/disk gets no kind.
  if (names[2] != "disk" || names.size() != 5) return;
  const Form* folder = std::ranges::find(folders, names[3], &Form::word);
  if (folder == std::end(folders)) return;
  kind = folder->kind;
  value = names.back();
}

const std::string& FSSpecHelper::uuid() const { return valueIf(isUuid(), value); }
const std::string& FSSpecHelper::label() const { return valueIf(isLabel(), value); }

std::string FSSpecHelper::withValue(const std::string& replacement) const {
  // Searches from the end, because the value may also occur in the tag: in LABEL=LABEL only the
  // second word is exchanged. Quotes aren't part of the value and stay.
  return std::string(spec).replace(spec.rfind(value), value.size(), replacement);
}

std::string stripQuotes(const std::string& text) {
  // The length is checked so that a single quote sign isn't taken for both ends.
  const bool isQuoted = text.size() >= 2 && text.front() == text.back() && (text[0] == '\'' || text[0] == '"');
  return isQuoted ? text.substr(1, text.size() - 2) : text;
}

std::string unescapeName(const std::string& text) {
  constexpr std::size_t escapeLength = 4;
  std::string name;
  for (std::size_t i = 0; i < text.size(); ++i) {
    name += text[i];
    if (text[i] != '\\' || text.size() - i < escapeLength) continue;
    const bool isHex = text[i + 1] == 'x';
    const char* const end = text.data() + i + escapeLength;
    unsigned char byte = 0;
    // An escape counts only if its digits reach the end of the four characters: "\040" and "\x20"
    // both give a blank. Otherwise the backslash stays, and the characters after it are copied one
    // by one.
    if (std::from_chars(text.data() + i + 1 + isHex, end, byte, isHex ? 16 : 8).ptr != end) continue;
    name.back() = static_cast<char>(byte);
    i += escapeLength - 1;
  }
  return name;
}

}  // namespace RestoreAnywhere
