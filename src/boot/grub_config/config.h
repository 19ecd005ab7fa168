// A whole boot menu of GRUB legacy, GRUB 2 or ELILO, as a list of items that can be searched, changed and written.
#pragma once

#include "boot/grub_config/entries.h"
#include "common/file_object.h"

namespace Grub {

class Config;
using ConfigPtr = std::shared_ptr<Config>;

class Config : public EntryList {
 public:
  // Both find the dialect themselves. After a failure the configuration holds what was read up to there.
  static Common::Error load(ri_file& file, ConfigPtr& config);
  static Common::Error loadFromText(const std::string& text, ConfigPtr& config);

  Common::Error findCommandById(KeywordId token, iterator& found) { return findCommand(token, found); }

  /// GRUB legacy until one is set.
  virtual Dialect dialect() const = 0;
  /// Items that it has already stay with their factory.
  virtual Common::Error setDialect(Dialect dialect) = 0;
  /// With one kind of line ending, none behind the last line, and every menu entry closed.
  virtual Common::Error toText(std::string& text) = 0;
  /// For the file that it was read from: all that wasn't changed comes back byte for byte.
  virtual Common::Error toSource(std::string& source) = 0;
};

class ConfigImpl final : public Config {
 public:
  Dialect dialect() const override;
  Common::Error setDialect(Dialect dialect) override;
  Common::Error toText(std::string& text) override;
  Common::Error toSource(std::string& source) override;

  const FactoryPtr& factoryOfItems() const override { return factory_; }

 private:
  FactoryPtr factory_;
};

Common::Error loadConfig(ri_file& file, ConfigImpl& config);
/// The first that finds a menu entry, else the one that understands most lines.
Common::Error detectDialect(ri_file& file, Dialect& dialect);
/// The lines within a menu entry don't count.
Common::Error countLines(ri_file& file, Dialect dialect, std::uint32_t& unrecognised, std::uint32_t& menuEntries);
Common::Error loadLines(ri_file& file, Dialect dialect, ConfigImpl& config);

}  // namespace Grub
