/*
 * Rewrites the partitions that one boot menu names, so that each entry finds its root, resume and
 * loading places again. retargetMenuFile makes sure that the menu exists and was neither saved
 * before nor is a backup; then a MenuRetargeting resolves the references once, edits the open menu
 * entry by entry and saves it if anything changed. The references keep the old names while the
 * entries take the new ones, and later steps compare the two. Only after a successful save do the
 * first entry's changes go into the files that the next menu is made from. The shared FileRepair
 * does the writing and collects what the user has to be told.
 */
#include "boot/linux/menu_retargeting.h"

#include <algorithm>
#include <cctype>

#include "boot/grub/grub_messages.h"
#include "boot/grub/partition_root.h"
#include "boot/linux/location_remapping.h"
#include "boot/linux/os_meta_provider.h"
#include "boot/linux_files/fs_spec_helper.h"
#include "boot/linux_mapping/retarget_errors.h"
#include "boot/linux_menus/kernel_version.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"
#include "texts/boot_repair.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using Entry = MenuReferences::Entry;

/// The same text with another option wherever it stands as a word of its own, but not in comments.
std::string withOption(std::string text, const std::string& old, const std::string& option) {
  constexpr std::string_view borders = " \t\r\n'\"";
  // After a replacement the search goes on behind the new option, so one that contains the old
  // text isn't replaced again. With "root=/dev/sda1" as the old option, "root=/dev/sda10" stays,
  // since "0" is no border, while a "=" in front is allowed for lines such as NAME=root=/dev/sda1.
  for (std::size_t at = 0; old != option && (at = text.find(old, at)) != text.npos;) {
    const std::size_t end = at + old.size(), line = at == 0 ? 0 : text.rfind('\n', at - 1) + 1;
    const bool isWord = (at == 0 || text[at - 1] == '=' || borders.find(text[at - 1]) != borders.npos) &&
                        (end == text.size() || borders.find(text[end]) != borders.npos);
    // The match itself lies at or behind the start of the line, so a character that isn't blank is
    // found there.
    const bool isComment = text[text.find_first_not_of(" \t", line)] == '#';
    if (isWord && !isComment) text.replace(at, old.size(), option);
    at += isWord && !isComment ? option.size() : 1;
  }
  return text;
}

/// Whether each loader hands the word on to the kernel as it is: others are for its own language, or end the option.
bool standsForItself(const std::string& word) {
  // Bytes from 0x80 on pass, so a name in UTF-8 is kept; a blank, a quote or "$" makes the word
  // fail. An empty word passes too. The unsigned type keeps std::isalnum from getting a negative
  // value.
  return std::ranges::all_of(word, [](unsigned char each) {
    constexpr std::string_view signs = "=/_-.:,+@%";
    return each >= 0x80 || std::isalnum(each) || signs.find(static_cast<char>(each)) != signs.npos;
  });
}

/// The system takes the options of the kernels that it will install from these.
const std::string kernelCmdlinePath = "/etc/kernel/cmdline", grubDefaultsPath = "/etc/default/grub";

class MenuRetargeting {
 public:
  // The references are read from the open menu, so menu_ has to stay declared before references_.
  MenuRetargeting(FileRepair& repair, const MenuFile& file)
      : repair_(repair), file_(file), menu_(openMenuFile(file)), references_(repair.systems, file.partition, *menu_) {}

  Error run() {
    const LocationContext context{repair_.mapping, file_.partition, menu_->dialect() == Grub::Legacy};
    remapSplashImageLocation(*menu_, menu_->splashImageLocation(), references_.splashImage, context);
    remapGfxmenuLocation(*menu_, menu_->gfxmenuLocation(), references_.gfxmenu, context);
    for (const Entry& each : references_.entries) {
      traceStep(Text::retargetingBootEntry, {Common::toUtf8(each.entry->title())});
      // A kernel doesn't start with an old root, and half an entry no longer tells by which numbers it was written.
      if (each.rootVerdict.isDead) continue;
      remapEntryRootLocation(*menu_, *each.entry, each.locationVerdict, context);
      remapKernelDeviceParameter(each, Parameter::root);
      remapKernelDeviceParameter(each, Parameter::resume);
    }
    // This may change the menu as well, so it stands after the loop, which gives the entry its new
    // values, and before the question whether anything changed.
    if (!references_.entries.empty()) followInDefaults(references_.entries.front());
    if (isResumeChanged_) traceStep(Text::resumeDeviceChanged);
    reportDeadEntries(context);
    // A menu that was read only in part is reported, but what did change in it is still saved.
    if (const Error cause = menu_->readError(); cause.failed())
      repair_.reportUnreadable(file_.partition,
                               makeError(RetargetError::menuNotRead, Text::linuxMenuNotChanged).setCause(cause));
    // An unchanged menu isn't noted as saved, and the files for the next menu stay untouched as
    // well.
    if (!menu_->isChanged()) return {};
    const Error error = repair_.change(file_.partition, Text::changedLinuxMenu, [&] { return menu_->save(); });
    if (error.failed()) return error;
    repair_.noteSaved(file_.partition, file_.path);
    if (!references_.entries.empty()) followInNextMenu(references_.entries.front());
    return {};
  }

 private:
  enum class Parameter { root, resume };

  void remapKernelDeviceParameter(const Entry& each, Parameter kind) {
    const bool isRoot = kind == Parameter::root;
    const std::string& written = isRoot ? each.root : each.resume;
    const std::string old = stripQuotes(written);
    const Verdict& verdict = isRoot ? each.rootVerdict : each.resumeVerdict;
    if (verdict.isDead)
      kel::traceFailure(makeError(RetargetError::noPartitionForName, Text::noPartitionForName, {old}));

    // Set when follow asks for a name made from the partition itself. Only then do the dracut
    // options of the old root have to go.
    bool hasLeftVolume = false;
    const std::string value = repair_.follow(old, verdict, file_.partition, [&](PartitionInfo& info) {
      hasLeftVolume = true;
      const std::string name = isRoot ? nameRoot(each, info) : repair_.nameByContents(info);
      // A blank or a quote in the name would break the kernel's command line, so such a name is
      // given up for the empty one.
      return standsForItself(name) ? name : "";
    });
    if (value == old) return;
    // Only the part between the quotes is exchanged: '/dev/sda1' in quotes becomes 'UUID=...' in
    // the same quotes. The search can't fail, because the old value was cut out of this very text.
    const std::string text = std::string(written).replace(written.find(old), old.size(), value);
    try {
      isRoot ? each.entry->setRootParameter(text) : each.entry->setResumeParameter(text);
    } catch (const Error& error) {
      kel::traceFailure(error);
      // Leaves before the dracut options are removed, since they still fit the old root that stays
      // in the entry.
      return repair_.reportDanger(file_.partition, Text::menuHasNoRoomForName, old);
    }
    if (isRoot && hasLeftVolume) removeObsoleteOptions(*each.entry);
    isResumeChanged_ |= !isRoot;
  }

  /// In a form that the entry's kernel and initrd can follow. Empty: by its PARTUUID.
  std::string nameRoot(const Entry& each, PartitionInfo& root) {
    const std::uint32_t flags = provider_.bootabilityRestoreFlags(root);
    // Only of this computer's own disks do we know what a Linux calls them.
    const bool byDevice =
        flags == (RestoreFlag::byDevice | RestoreFlag::noLabel) && root.view()->getDisk()->isBuiltIn();
    if (each.entry->initrdPath().empty() && !byDevice) return {};  // the kernel itself finds no UUID
    // The kernel image is opened only if the flags allow a label at all. For Debian 4 they don't,
    // and the label stays empty.
    const bool byLabel = !(flags & RestoreFlag::noLabel) && hasOldKernel(each);
    const Common::WString label = byLabel ? repair_.ensureLabel(root) : Common::WString();
    // A label that a loader would take apart is dropped here, and the root gets a name without it.
    return makeFstabSpec(root, standsForItself(Common::toUtf8(label)) ? label : Common::WString(), byDevice);
  }

  bool hasOldKernel(const Entry& each) const {
    const std::string path = each.entry->kernelPath();
    // An entry without a kernel partition of its own is taken to load from the partition of the
    // menu.
    kel::PartitionRoot files(each.kernelPartition ? each.kernelPartition : file_.partition);
    try {
      if (const auto image = kel::openPartitionPath(files, path))
        return isOldKernel(readKernelVersion(*image, each.entry->isModuleKernel() ? path : ""));
    } catch (const Error& error) {  // an update leaves it empty where the volume is full
      kel::traceFailure(error);
    }
    traceStep(Text::kernelImageNotOpened, {path});
    return false;
  }

  static void removeObsoleteOptions(BootEntry& entry) {
    for (const char* option : obsoleteDracutOptions) {
      if (!entry.hasParameter(option)) continue;
      entry.removeParameter(option);
      traceStep(Text::kernelOptionRemoved, {option, Common::toUtf8(entry.title())});
    }
  }

  /// The first entry is the one that an update of the menu makes from them.
  void followInDefaults(const Entry& first) {
    const BootEntry& entry = *first.entry;
    if (menu_->dialect() != Grub::Legacy || entry.isChainloader()) return;
    const std::string root(rootOption), resume(resumeOption);
    // The entry already holds the new values and `first` still the old ones, so each call passes
    // an old and a new text. Where the root was dead the entry wasn't touched, and the two are
    // equal.
    menu_->followInDefaults(locationGrubDeviceText(first.location), locationGrubDeviceText(entry.rootLocation()));
    menu_->followInDefaults(root + first.root, root + entry.rootParameter());
    menu_->followInDefaults(resume + first.resume, resume + entry.resumeParameter());
  }

  void followInNextMenu(const Entry& first) {
    const std::string root = stripQuotes(first.root);
    TextsToWrite options;
    for (const auto& [option, old, now] : {std::tuple(rootOption, root, first.entry->rootParameter()),
                                           {resumeOption, stripQuotes(first.resume), first.entry->resumeParameter()}}) {
      const std::string name(option);
      // Each pair holds the new text first and the old one second. An option that was missing or
      // stayed the same makes no pair, and without pairs no file is opened.
      if (!old.empty() && old != stripQuotes(now)) options.emplace_back(name + stripQuotes(now), name + old);
    }
    if (options.empty()) return;

    const auto leaveToUser = [&](const std::string& files) {
      const std::string list = listTextsToWrite(options);
      repair_.note(file_.partition, formatMessage(catalogueTexts[Text::nextMenuHasOldNames], {files, list}));
    };
    // The files belong to the system on the root partition, which need not be the one that holds
    // the menu.
    const kel::PartitionPtr home = first.rootVerdict.partition
                                       ? first.rootVerdict.partition
                                       : repair_.systems.findByContents(root, file_.partition->getDisk());
    // Its root may lie on a logical volume, or in a file system that we can't read.
    if (!home || !repair_.systems.on(home)) {
      const auto both = formatMessage(catalogueTexts[Text::andTheLast], {kernelCmdlinePath, grubDefaultsPath});
      return leaveToUser(Common::toUtf8(both));
    }
    for (const auto& [path, change] :
         {std::pair(kernelCmdlinePath, Text::changedKernelCmdline), {grubDefaultsPath, Text::changedGrubDefaults}}) {
      // The same object has to read and replace, because it refuses to write over contents that
      // differ from what it read.
      PartitionFile file(home, path);
      std::string text;
      Error error = file.read(text);
      if (error.code() == Common::ErrorCode::fileNotFound) continue;  // no system needs both
      std::string followed = text;
      for (const auto& [now, old] : options) followed = withOption(followed, old, now);
      // After a failed read both texts are empty, so nothing is written and the error of the read
      // leads to the note. A file without the old options isn't written either.
      if (followed != text) error = repair_.tryToChange(home, change, [&] { return file.replace(followed); });
      if (error.failed()) leaveToUser(path);
    }
  }

  /// Menus keep entries of systems that are long gone. The first is the one that starts.
  void reportDeadEntries(const LocationContext& context) const {
    if (references_.entries.empty()) return;
    const Entry& first = references_.entries.front();
    if (first.rootVerdict.isDead || first.rootVerdict.isGuess)
      repair_.reportDeadName(file_.partition, file_.path, first.root);
    for (const Entry& each : references_.entries) {
      const Verdict& verdict = each.locationVerdict;
      const bool isOfLinux = !each.entry->isChainloader(), isLost = hasLostPlace(each.location, verdict, context);
      // A lost disk is a danger for every Linux entry, but among the chainloaders only for the
      // first. If that one is lost, it gets the note below too.
      if (isLost && (isOfLinux || &each == &first))
        repair_.reportDanger(file_.partition, Text::menuDiskIsUnknown, locationGrubDiskText(each.location));
      if (isOfLinux || !(verdict.isDead || isLost)) continue;
      const std::string title = Common::toUtf8(each.entry->title());
      repair_.note(file_.partition, formatMessage(catalogueTexts[Text::otherSystemLeadsNowhere], {title}));
    }
  }

  FileRepair& repair_;
  // Kept by reference, so the caller's MenuFile has to outlive this object.
  const MenuFile& file_;
  const std::unique_ptr<LinuxBoot> menu_;
  const MenuReferences references_;
  // One for the whole menu, so entries that share a known old system as their root read its
  // version file once.
  OSMetaProvider provider_;
  bool isResumeChanged_ = false;
};

}  // namespace

// The handler at the end also catches what opening the menu or resolving its references throws. An
// error that run returns, such as that of a failed save, passes by it and isn't reported as
// unreadable.
Error retargetMenuFile(FileRepair& repair, const MenuFile& file) try {
  traceStep(Text::retargetingLinuxMenu);
  traceStep(Text::loaderFirmwareIs, {startsByUefi(*file.partition->getDisk()) ? "UEFI" : "BIOS"});
  const Common::WString path = Common::fromUtf8(file.path);
  const auto root = file.partition->openRootDirectory();
  if (!root || !kel::resolvePath(*root, path)) {
    // A folder that couldn't be read is told apart from a menu that isn't there: the first is
    // reported to the user, the second ends as fileWrongKind, which the handler below leaves out.
    if (root) kel::throwOnFailure(kel::findUnreadFolder(*root, path));
    throw makeError(Common::ErrorCode::fileWrongKind, Text::linuxMenuNotOpened);
  }
  // The names in a saved menu are new already. Followed again, they could move twice, as when sda1
  // has become sda2 and sda2 has become sda3.
  if (repair.systems.isBackup(file.partition) || repair.wasSaved(file.partition, file.path)) return {};
  return MenuRetargeting(repair, file).run();
} catch (const Error& cause) {
  const Error error = makeError(RetargetError::retargetingFailed, Text::linuxMenuNotChanged).setCause(cause);
  // Of a loader without its menu, the walk over the loaders tells.
  if (cause.code() != Common::ErrorCode::fileWrongKind) repair.reportUnreadable(file.partition, error);
  return error;
}

}  // namespace RestoreAnywhere
