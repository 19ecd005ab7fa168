// The dialect of grub.cfg. That is a script, and only its plain lines are understood: all else stays text.
#pragma once

#include "boot/grub_config/common_factory.h"

namespace Grub {

class Grub2Factory final : public CommonFactory {
 public:
  Grub2Factory() : CommonFactory(grub2Keywords) {}

  /// Also "set name=value".
  Common::Error parseCommand(LineReader& reader, EntryPtr& entry) override;
  /// A "menuentry" with a title in quotes, whose block ends in a later line.
  Common::Error parseMenuEntry(LineReader& reader, EntryPtr& entry) override;
  Common::Error formatMenuEntry(MenuEntry& entry, std::string& text) override;
  Common::Error formatCommand(CommandImpl& command, std::string& text) override;
  /// Of assignments, only that to "root" gets an id.
  Common::Error validateCommand(CommandImpl& command) override;
  Dialect dialect() const override { return Grub2; }
  Common::Error keywordText(KeywordId id, std::string& name) const override;
};

}  // namespace Grub
