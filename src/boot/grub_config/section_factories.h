// The dialects whose entries have a head and no closing line: GRUB legacy's menu.lst, and elilo.conf.
#pragma once

#include "boot/grub_config/common_factory.h"

namespace Grub {

class GrubLegacyFactory final : public CommonFactory {
 public:
  GrubLegacyFactory() : CommonFactory(legacyKeywords) {}

  /// From "title" on.
  Common::Error parseMenuEntry(LineReader& reader, EntryPtr& entry) override;
  Common::Error formatMenuEntry(MenuEntry& entry, std::string& text) override;
  Dialect dialect() const override { return Legacy; }
};

class EliloFactory final : public CommonFactory {
 public:
  EliloFactory() : CommonFactory(eliloKeywords) {}

  /// Any name with a value, which keeps its quotes and blanks.
  Common::Error parseCommand(LineReader& reader, EntryPtr& entry) override;
  /// From "image" on.
  Common::Error parseMenuEntry(LineReader& reader, EntryPtr& entry) override;
  Common::Error formatMenuEntry(MenuEntry& entry, std::string& text) override;
  Common::Error formatCommand(CommandImpl& command, std::string& text) override;
  Dialect dialect() const override { return Elilo; }
  /// KeywordCustom for what no table names.
  Common::Error keywordId(const std::string& name, KeywordId& id) const override;
};

}  // namespace Grub
