#include "platform/windows/windows_dir.h"

#include "common/error_codes.h"

namespace {

using Common::WString;
using Common::WStringView;

constexpr WStringView separators = u"/\\";

bool isSeparatorUnit(char16_t unit) { return separators.find(unit) != WStringView::npos; }
bool isForbidden(char16_t unit) { return unit < 32 || WStringView(u"\"*<>?|").find(unit) != WStringView::npos; }

char16_t driveLetter(WStringView text) {
  if (text.size() < 2 || text[1] != u':') return 0;
  const char16_t letter = text[0] >= u'a' && text[0] <= u'z' ? text[0] - u'a' + u'A' : text[0];
  return letter >= u'A' && letter <= u'Z' ? letter : 0;
}

/// Takes the text up to the next separator off the front, with all separators that follow it.
WStringView takeComponent(WStringView& rest) {
  const WStringView component = rest.substr(0, rest.find_first_of(separators));
  rest.remove_prefix(component.size());
  rest.remove_prefix(std::min(rest.find_first_not_of(separators), rest.size()));
  return component;
}

/// The length of "X:\" or "\\server\share\" in front of a resolved path.
std::size_t rootLength(WStringView path) {
  if (driveLetter(path)) return 3;
  std::size_t end = 1;
  for (int i = 0; i < 2; ++i) end = path.find(u'\\', end + 1);
  return end + 1;
}

/// A component as it is stored; empty when it can't be a name. Blanks and dots at its end don't count for Windows.
WStringView cleanComponent(WStringView component, bool stream) {
  const std::size_t last = component.find_last_not_of(u" .");
  component = component.substr(0, last + 1);  // npos + 1 is 0
  if (component.size() > 255) return {};
  for (const char16_t unit : component) {
    if (isForbidden(unit) || (unit == u':' && !stream)) return {};
  }
  return component;
}

/// Takes "\\server\share" off the front and answers it as a root; empty when it is none.
WString takeShare(WStringView& rest) {
  const WStringView server = cleanComponent(takeComponent(rest), false);
  const WStringView share = cleanComponent(takeComponent(rest), false);
  if (server.empty() || share.empty()) return {};
  return WString(u"\\\\").append(server).append(u"\\").append(share).append(u"\\");
}

}  // namespace

bool windows_dir::fullPath(WString& out, const char16_t* name, bool stream) const {
  if (!name) return false;
  WStringView rest = name;
  WString path;
  const bool isExtended = rest.starts_with(u"\\\\?\\");
  if (isExtended) rest.remove_prefix(4);

  if (const char16_t drive = driveLetter(rest)) {
    rest.remove_prefix(2);
    const bool isRelative = (rest.empty() || !isSeparatorUnit(rest[0])) && !isExtended;
    path = isRelative && driveLetter(path_) == drive ? path_ : WString{drive, u':', u'\\'};
  } else if (isExtended) {
    if (!rest.starts_with(u"UNC\\")) return false;
    rest.remove_prefix(4);
    path = takeShare(rest);
  } else if (rest.size() >= 2 && isSeparatorUnit(rest[0]) && isSeparatorUnit(rest[1])) {
    rest.remove_prefix(2);
    path = takeShare(rest);
  } else if (!path_.empty()) {
    path = rest.empty() || !isSeparatorUnit(rest[0]) ? path_ : path_.substr(0, rootLength(path_));
  }
  if (path.empty()) return false;

  const std::size_t root = rootLength(path);
  rest.remove_prefix(std::min(rest.find_first_not_of(separators), rest.size()));
  while (!rest.empty()) {
    const WStringView component = takeComponent(rest);
    if (component == u".") continue;
    if (component == u"..") {
      if (path.size() > root) path.resize(path.rfind(u'\\', path.size() - 2) + 1);
      continue;
    }
    const WStringView clean = cleanComponent(component, stream);
    if (clean.empty()) return false;
    path.append(clean).append(u"\\");
  }
  out = std::move(path);
  return true;
}

i_dir::Dir windows_dir::openDirById(const file_identifier* id) {
  if (const auto* known = dynamic_cast<const the_identifier*>(id)) return openDir(known->name());
  setError(Common::ErrorRecord::create(Common::ErrorCode::fileWrongKind));
  return nullptr;
}

i_dir::Dir windows_dir::openParentDir(const char16_t*& path) {
  const std::size_t last = WStringView(path).find_last_of(u"/\\:");
  if (last == WStringView::npos) return openDir(u".");
  Dir parent = openDir(WString(path, last + 1).c_str());
  if (parent) path += last + 1;
  return parent;
}

bool isValidFileName(const char16_t* name, bool drive) {
  const WStringView text = name ? WStringView(name) : WStringView();
  if (drive) return text.size() == 2 && driveLetter(text);
  if (text.find_first_not_of(u" .") == WStringView::npos) return false;
  for (const char16_t unit : text) {
    if (isForbidden(unit) || isSeparatorUnit(unit) || unit == u':') return false;
  }
  return true;
}
