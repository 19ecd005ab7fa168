#include "boot/menus/bcd_store.h"

#include "boot/boot_errors.h"
#include "boot/files/files.h"
#include "boot/files/texts.h"
#include "boot/views/trace.h"
#include "common/error_codes.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;

constexpr const char16_t* storePath = u"Boot\\BCD";
constexpr const char16_t* bootManagerName = u"{9dea862c-5cdd-4e70-acc1-f32b344d4795}";
constexpr const char16_t* previousValue = u"QuorvexElement";
constexpr std::uint32_t windowsLoaderType = 0x10200003;

WString objectNameOf(const Common::Guid& guid) { return widenBytes('{' + lowerCase(guid.toString()) + '}'); }

bool hasBootManager(i_dir& directory, BcdStoreKind kind) {
  if (kind == StoreBios) return canOpenFile(directory, u"bootmgr");
  const auto boot = kind == StoreEfi ? openSubdirectory(directory, u"Boot") : nullptr;
  return boot && canOpenFile(*boot, u"bootmgfw.efi");
}

MenuPtr openStore(i_dir& directory, bool readOnly, Error& failure) {
  std::shared_ptr<vista_bmgr_parser_base> parser;
  if (canOpenFile(directory, storePath)) {
    trace("Open BCD parser using raw registry parser");
    parser = std::make_shared<vista_bmgr_parser_raw>(directory, storePath, readOnly, &failure);
  } else if (failure = directory.error(); failure.code() == Common::ErrorCode::fileSharing) {
    trace("Open BCD parser using windows registry");
    parser = std::make_shared<vista_bmgr_parser_win32>(readOnly);
  }
  return parser && parser->isOpen() ? parser : nullptr;
}

std::shared_ptr<vista_bmgr_entry_impl> createLoaderObject(Fdisk::RegKey& objects, const WString& description) {
  Common::Guid guid;
  const auto object = Common::Guid::createRandom(guid) ? objects.createKey(objectNameOf(guid).c_str()) : nullptr;
  const auto about = object ? object->createKey(u"Description") : nullptr;
  if (!about || !about->value(u"Type")->set({"DW", Fdisk::ULong(windowsLoaderType)})) return nullptr;
  if (!object->createKey(u"Elements")) return nullptr;

  const auto entry = std::make_shared<vista_bmgr_entry_impl>(*object);
  BcdElements& elements = entry->elements;
  const bool isWhole = elements.writeStringElement(BcdElement::description, description) &&
                       elements.writeStringElement(BcdElement::systemRoot, u"\\Windows") &&
                       elements.writeStringElement(BcdElement::applicationPath, u"\\Windows\\system32\\winload.efi") &&
                       entry->resetDevice(ApplicationDevice, false) && entry->resetDevice(OsDevice, false);
  return isWhole ? entry : nullptr;
}

}  // namespace

MenuPtr openBcdParser(i_dir& directory, BcdStoreKind kind, bool readOnly, Error* reason) {
  Error failure;
  const MenuPtr parser = hasBootManager(directory, kind) ? openStore(directory, readOnly, failure) : nullptr;
  const bool isUnusable = !parser && failure.failed() && failure.code() != Common::ErrorCode::fileNotFound;
  if (reason) *reason = isUnusable ? bootError(BootError::storeNotOpened, failure) : Error();
  return parser;
}

std::unique_ptr<rio_dir> openBootDirectory(partition_info& partition, BcdStoreKind kind) {
  const auto root = partition.openRootDirectory();
  if (!root) return nullptr;
  std::unique_ptr<rio_dir> folder;
  if (kind == StoreBios) folder = openSubdirectory(*root, u"Boot");
  if (kind == StoreEfi) {
    folder = openSubdirectory(*root, u"EFI");
    if (folder) folder = openSubdirectory(*folder, u"Microsoft");
    if (folder) folder = openSubdirectory(*folder, u"Boot");
  }
  traceFailure(writeBack(*root));
  return folder;
}

std::shared_ptr<vista_bmgr_entry_impl> vista_bmgr_parser_base::findEntry(const WString& name) {
  const auto objects = openObjects();
  const bool isName = name.find(u'\\') == WString::npos && !name.empty();
  const auto object = objects && isName ? objects->openKey(name.c_str()) : nullptr;
  return object ? std::make_shared<vista_bmgr_entry_impl>(*object) : nullptr;
}

std::shared_ptr<vista_bmgr_entry_impl> vista_bmgr_parser_base::bootManager() { return findEntry(bootManagerName); }

MenuEntryPtr vista_bmgr_parser_base::findEntryByGuid(const Common::Guid& guid) { return findEntry(objectNameOf(guid)); }

MenuEntryPtr vista_bmgr_parser_base::defaultEntry() {
  const auto manager = bootManager();
  return manager ? findEntry(manager->elements.readStringElement(BcdElement::defaultObject)) : nullptr;
}

bool vista_bmgr_parser_base::setDefaultEntry(const nt_boot_entry& entry) {
  const auto manager = bootManager();
  return manager && manager->elements.writeDefaultObject(entry.identifier());
}

bool vista_bmgr_parser_base::setDefaultEntryKeepingPrevious(const nt_boot_entry& entry) {
  return keepPrevious(BcdElement::defaultObject) && setDefaultEntry(entry);
}

bool vista_bmgr_parser_base::setBootOnce(const nt_boot_entry& entry) {
  const auto manager = bootManager();
  return manager && manager->elements.writeBootSequence(entry.identifier());
}

bool vista_bmgr_parser_base::setTimeout(std::uint32_t seconds) {
  const auto manager = bootManager();
  return manager && manager->elements.writeTimeoutValue(seconds);
}

bool vista_bmgr_parser_base::setTimeoutKeepingPrevious(std::uint32_t seconds) {
  return keepPrevious(BcdElement::timeout) && setTimeout(seconds);
}

bool vista_bmgr_parser_base::keepPrevious(std::uint32_t element) {
  const auto manager = bootManager();
  return manager && manager->elements.copyElementValue(element, BcdElements::currentValue, previousValue);
}

bool vista_bmgr_parser_base::restorePrevious(std::uint32_t element) {
  const auto manager = bootManager();
  return manager && manager->elements.copyElementValue(element, previousValue, BcdElements::currentValue) &&
         manager->elements.openElementKey(element)->deleteValue(previousValue);
}

std::unique_ptr<nt_boot_iterator> vista_bmgr_parser_base::entries() {
  if (!root_) return nullptr;
  std::vector<MenuEntryPtr> all;
  const auto objects = openObjects();
  for (const auto keys = objects ? objects->keyIterator() : nullptr; keys && keys->isValid(); keys->next()) {
    if (const auto object = keys->current()) all.push_back(std::make_shared<vista_bmgr_entry_impl>(*object));
  }
  return std::make_unique<nt_boot_iterator>(std::move(all));
}

Error vista_bmgr_parser_base::createEntry(const WString& description, MenuEntryPtr& entry) {
  const auto manager = bootManager();
  if (!manager || !manager->elements.openElementKey(BcdElement::displayOrder)) {
    return bootError(BootError::entryNotCreated);
  }
  std::shared_ptr<vista_bmgr_entry_impl> created;
  bool isListed = false;
  const Error error = writeTogether([&] {
    created = createLoaderObject(*openObjects(), description);
    isListed = created && manager->elements.appendToObjectList(BcdElement::displayOrder, created->identifier());
  });
  if (error.failed() || !isListed) return bootError(BootError::entryNotCreated, error);
  entry = created;
  return {};
}

Error vista_bmgr_parser_base::removeEntry(const nt_boot_entry& entry) {
  const WString name = entry.identifier();
  const auto manager = bootManager();
  if (!manager || !findEntry(name)) return bootError(BootError::entryNotRemoved);
  if (!manager->elements.removeFromObjectList(BcdElement::displayOrder, name)) {
    return bootError(BootError::entryNotCreated, root_->lastError());
  }
  if (!openObjects()->deleteKeyTree(name.c_str())) return bootError(BootError::entryNotRemoved, root_->lastError());
  return {};
}

Error vista_bmgr_parser_base::writeTogether(const std::function<void()>& changes) {
  return root_ ? root_->writeTogether(changes) : bootError(BootError::menuUnusable);
}

}  // namespace kel
