/*
 * Opens keys in a registry kept as hive files in one folder. openKey() chooses the hive from the
 * root and, for the machine root, from the first part of the path. openHive() then returns the
 * hive if it is still open, or opens its file.
 */
#include "platform/linux/host_registry.h"

#include "common/error_codes.h"
#include "platform/linux/replace_file.h"
#include "platform/linux/state_folder.h"
#include "platform/windows/hive/key.h"
#include "platform/windows/winnt_dir.h"

using Common::WString;

std::shared_ptr<Fdisk::Hive> HostRegistry::openHive(const char16_t* name, std::weak_ptr<Fdisk::Hive>& open,
                                                    bool readOnly) {
  if (auto hive = open.lock()) return hive;
  if (folder_.empty()) folder_ = stateFolder();
  const auto folder = winnt_dir().openDir(Common::fromUtf8(folder_).c_str());
  if (!folder) return nullptr;
  Common::Error error;
  auto hive = Fdisk::Hive::open(*folder, name, false, error);
  // This hive isn't remembered in open, so a later writer tries for a writable one instead of
  // sharing it.
  if (!hive && readOnly) return Fdisk::Hive::open(*folder, name, true, error);
  // Only a missing file is replaced by an empty hive. After any other error the file stays as it
  // is.
  if (!hive && error.code() == Common::ErrorCode::fileNotFound) {
    error = replaceFile(folder_ + '/' + Common::toUtf8(name), Fdisk::Hive::makeEmpty());
    if (error.failed()) return nullptr;
    hive = Fdisk::Hive::open(*folder, name, false, error);
  }
  open = hive;
  return hive;
}

std::unique_ptr<Fdisk::RegKey> HostRegistry::openKey(std::uint32_t root, const char16_t* path, bool readOnly) {
  WString rest = path ? path : u"";
  const char16_t* name = u"user";
  std::weak_ptr<Fdisk::Hive>* open = &user_;
  if (root == Fdisk::RegRoot::machine) {
    WString first = rest.substr(0, rest.find(u'\\'));
    rest.erase(0, first.size());
    // For the machine root, "System\Setup" leads to the hive "system", and rest is then "\Setup",
    // with its backslash.
    Common::toUpper(first);
    if (first != u"SYSTEM" && first != u"SOFTWARE") return nullptr;
    name = first == u"SYSTEM" ? u"system" : u"software";
    open = first == u"SYSTEM" ? &system_ : &software_;
  } else if (root == Fdisk::RegRoot::classes) {
    name = u"software";
    open = &software_;
    rest = u"Classes\\" + rest;
  } else if (root != Fdisk::RegRoot::user) {
    return nullptr;
  }

  // Guards folder_ and the three weak pointers, so two threads can't both open the same hive.
  const Common::ScopedLock guard(lock_);
  auto hive = openHive(name, *open, readOnly);
  if (!hive) return nullptr;
  const auto key = Fdisk::HiveKey::openRoot(std::move(hive));
  return readOnly ? key->openKey(rest.c_str()) : key->createKey(rest.c_str());
}
