/*
 * Keeps a Linux boot menu as parsed commands beside the text that it was read from, and writes it
 * back when the two differ. LinuxBootImpl loads the text, parses it into config_ and then collects
 * the "device" lines, because the entry lists and the splash and gfxmenu locations use that map to
 * understand device names. The entries work on the commands of config_, so what their setters
 * change shows in isChanged() and is written by save(). Errors from create() and the entry lists
 * are wrapped as menuNotRead, those from save() as menuNotSaved.
 */
#include "boot/linux_menus/linux_boot.h"

#include "boot/grub/device_names.h"
#include "boot/grub/grub_messages.h"
#include "boot/grub_config/entry_impls.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using Grub::CommandPtr;
using kel::throwOnFailure;

Error failure(std::uint32_t code, const Error& cause) {
  return makeError(code, Text::linuxMenuNotChanged).setCause(cause);
}

class LinuxBootImpl final : public LinuxBoot {
 public:
  explicit LinuxBootImpl(std::unique_ptr<EditedFile> file) : file_(std::move(file)) {
    throwOnFailure(file_->read(savedText_));
    throwOnFailure(Grub::Config::loadFromText(savedText_, config_));
    readDeviceLines();
  }

  Grub::Dialect dialect() const override { return config_->dialect(); }

  std::shared_ptr<ValuesIterator> bootEntries() override try {
    return std::make_shared<BootEntriesIteratorImpl>(*createBootEntriesList(*config_, parser_, uefiDiskMap_));
  } catch (const Error& error) {
    throw failure(RetargetError::menuNotRead, error);
  }

  std::vector<BootEntryPtr> otherEntries() override try {
    return createBootEntriesList(*config_, parser_, uefiDiskMap_)->others;
  } catch (const Error& error) {
    throw failure(RetargetError::menuNotRead, error);
  }

  Location splashImageLocation() override { return locationOf(Grub::KeywordSplashImage); }
  void setSplashImageLocation(const Location& location) override {
    setCommandLocation(Grub::KeywordSplashImage, location);
  }
  Location gfxmenuLocation() override { return locationOf(Grub::KeywordGfxMenu); }
  void setGfxmenuLocation(const Location& location) override { setCommandLocation(Grub::KeywordGfxMenu, location); }
  std::string splashImagePath() override { return pathOf(Grub::KeywordSplashImage); }
  std::string gfxmenuPath() override { return pathOf(Grub::KeywordGfxMenu); }

  bool remapUefiDevice(const Location& old, const Location& location) override {
    UefiLocationParameters node;
    if (old.kind != Location::uefiNode || location.kind != Location::uefiNode) return false;
    // The lines stay filed under the node that they named when the menu was read, also after a
    // change. So when two nodes trade places, the second call finds its own lines and not those
    // that the first has just rewritten.
    if (!firstUefiLocation(old.uefi, node) || !deviceLines_.contains(node)) return false;
    if (std::string text; firstUefiLocationText(location.uefi, text)) {
      for (const CommandPtr& line : deviceLines_[node]) line->editArguments({locationGrubDiskText(location), text});
    }
    return true;
  }

  void followInDefaults(const std::string& old, const std::string& text) override {
    for (const Grub::EntryPtr& item : *config_) {
      std::string line;
      auto* comment = dynamic_cast<Grub::StringEntryImpl*>(item.get());
      if (!comment || comment->getText(line).failed()) continue;
      // The prefix without "=" also takes lines such as "# kopt_2_6=".
      const bool isDefault = line.starts_with("# kopt") || line.starts_with("# groot=");
      const std::size_t place = line.find(old), end = place + old.size();
      // The order matters: place is tested for npos before line[end] is read. The match must end
      // at a space or at the end of the line, so "root=/dev/sda1" leaves "root=/dev/sda10" alone.
      if (!isDefault || old == text || place == line.npos || (end < line.size() && line[end] != ' ')) continue;
      comment->setText(line.replace(place, old.size(), text));
    }
  }

  bool isChanged() override {
    std::string text;
    // A menu that can't be written as text counts as changed; save() then returns the reason.
    return config_->toSource(text).failed() || text != savedText_;
  }

  Error save() override {
    std::string text;
    Error error = config_->toSource(text);
    if (error.ok() && text != savedText_) error = file_->replace(text);
    if (error.failed()) return failure(RetargetError::menuNotSaved, error);
    // Replaced only after success, so after a failed save the menu still counts as changed.
    savedText_ = std::move(text);
    return {};
  }

  void setDeviceMap(std::unique_ptr<ri_file> file) override {
    if (file && !file->hasError()) parser_ = GrubLocationParser::create(std::move(file));
  }

 private:
  void readDeviceLines() {
    for (const CommandPtr& command : config_->commands()) {
      std::uint32_t disk = 0;
      UefiLocationParameters node;
      if (!readDeviceLine(*command, disk, node)) continue;
      // emplace() keeps the first node given for a disk number, while deviceLines_ collects each
      // line, so that remapUefiDevice() can rewrite them all.
      uefiDiskMap_.emplace(disk, node);
      deviceLines_[node].push_back(command);
    }
  }

  CommandPtr find(Grub::KeywordId token) const {
    Grub::Config::iterator found;
    // Null when the menu has no such command; argumentsOf() and firstArgumentOf() read that as no
    // arguments.
    return config_->findCommandById(token, found).ok() ? std::static_pointer_cast<Grub::Command>(*found) : nullptr;
  }

  std::string pathOf(Grub::KeywordId token) const {
    return kel::stripLeadingSlash(kel::grubPathOf(firstArgumentOf(find(token))));
  }

  Location locationOf(Grub::KeywordId token) const {
    Location location;
    const std::string device = kel::grubDeviceOf(firstArgumentOf(find(token)));
    if (!device.empty()) parser_->parseWithUefiMap(device, location, uefiDiskMap_);
    return location;
  }

  void setCommandLocation(Grub::KeywordId token, const Location& location) {
    const CommandPtr command = find(token);
    Grub::Arguments arguments = argumentsOf(command);
    const std::string path = arguments.empty() ? "" : kel::grubPathOf(arguments.front());
    // A missing command also ends here, before it is used. Otherwise the text from the first "/"
    // on is kept: "(hd0,0)/grub/splash.xpm.gz" gets a new device in front of
    // "/grub/splash.xpm.gz".
    if (path.find('/') == path.npos) return;
    arguments.front() = locationGrubDeviceText(location) + path.substr(path.find('/'));
    command->editArguments(arguments);
  }

  std::unique_ptr<EditedFile> file_;
  std::string savedText_;
  Grub::ConfigPtr config_;
  ParserPtr parser_ = GrubLocationParser::create();
  UefiDiskMap uefiDiskMap_;
  std::map<UefiLocationParameters, std::vector<CommandPtr>> deviceLines_;
};

}  // namespace

std::unique_ptr<LinuxBoot> LinuxBoot::create(std::unique_ptr<EditedFile> file) try {
  return std::make_unique<LinuxBootImpl>(std::move(file));
} catch (const Error& error) {
  throw failure(RetargetError::menuNotRead, error);
}

}  // namespace RestoreAnywhere
