#include "boot/grub_config/config.h"

#include <algorithm>
#include <functional>

#include "boot/files/files.h"
#include "boot/grub_config/common_factory.h"
#include "common/error_codes.h"

namespace Grub {
namespace {

using Common::Error;

/// An item takes a few hundred bytes, also for an empty line.
constexpr std::ptrdiff_t mostLines = 100'000;

Error forEachItem(ri_file& file, Dialect dialect, const std::function<Error(const EntryPtr&)>& take) {
  FactoryPtr factory;
  if (const Error error = createFactory(dialect, factory); error.failed()) {
    return configError(ConfigError::factoryNotMade, error);
  }
  for (LineReader reader(file); reader.readNextLine();) {
    EntryPtr item;
    Error error = parseOneLine(reader, *factory, item);
    if (error.ok() || error.code() == ConfigError::otherKind) error = take(item);
    if (error.failed()) return error;
  }
  return file.error();
}

}  // namespace

Dialect ConfigImpl::dialect() const { return factory_ ? factory_->dialect() : Legacy; }
Error ConfigImpl::setDialect(Dialect dialect) { return createFactory(dialect, factory_); }

Error ConfigImpl::toText(std::string& text) {
  return factory_ ? writeEntries(*factory_, begin(), end(), text) : configError(ConfigError::noFactory);
}

Error ConfigImpl::toSource(std::string& source) {
  source.clear();
  return factory_ ? appendSources(*this, source) : configError(ConfigError::noFactory);
}

Error Config::load(ri_file& file, ConfigPtr& config) {
  const auto made = std::make_shared<ConfigImpl>();
  config = made;
  return loadConfig(file, *made);
}

Error Config::loadFromText(const std::string& text, ConfigPtr& config) {
  return load(*makeBufferFile(text.data(), text.size()), config);
}

Error loadConfig(ri_file& file, ConfigImpl& config) {
  const std::uint64_t size = file.getSize();
  std::string text(size <= kel::largestBootFile ? size : 0, '\0');
  file.rewind();
  file.readAll(text.data(), text.size());
  if (file.hasError()) return file.error();
  if (size != text.size() || std::ranges::count(text, '\n') > mostLines) {
    return Common::ErrorRecord::create(Common::ErrorCode::fileCorrupt);
  }

  const auto copy = makeBufferFile(text.data(), text.size());  // it is read four times
  Dialect dialect = Legacy;
  const Error error = detectDialect(*copy, dialect);
  return error.failed() ? error : loadLines(*copy, dialect, config);
}

Error countLines(ri_file& file, Dialect dialect, std::uint32_t& unrecognised, std::uint32_t& menuEntries) {
  unrecognised = menuEntries = 0;
  return forEachItem(file, dialect, [&](const EntryPtr& item) {
    unrecognised += item->type() == KindText;
    menuEntries += item->type() == KindMenuEntry;
    return Error();
  });
}

Error detectDialect(ri_file& file, Dialect& dialect) {
  std::uint32_t unrecognised[Elilo + 1] = {}, menuEntries = 0;
  for (const Dialect each : {Grub2, Legacy, Elilo}) {
    if (const Error error = countLines(file, each, unrecognised[each], menuEntries); error.failed()) return error;
    dialect = each;
    if (menuEntries != 0) return {};
  }
  dialect = static_cast<Dialect>(std::ranges::min_element(unrecognised) - unrecognised);
  return {};
}

Error loadLines(ri_file& file, Dialect dialect, ConfigImpl& config) {
  if (const Error error = config.setDialect(dialect); error.failed()) {
    return configError(ConfigError::factoryNotMade, error);
  }
  LineReader reader(file);
  config.factoryOfItems()->adoptLineEnding(reader);
  return forEachItem(file, dialect, [&](const EntryPtr& item) { return appendEntry(config, item); });
}

}  // namespace Grub
