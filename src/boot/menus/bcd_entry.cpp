#include "boot/menus/bcd_entry.h"

#include "boot/boot_errors.h"
#include "boot/files/texts.h"

namespace kel {
namespace {

using Common::Error;
using Common::WString;
using Common::WStringView;

/// By DeviceSelector.
constexpr std::array deviceElements = {BcdElement::osDevice, BcdElement::applicationDevice, BcdElement::extraDevice};
constexpr std::array pathElements = {BcdElement::secondApplicationPath, BcdElement::applicationPath};

WString withoutLeadingBackslash(const WString& path) { return path.substr(path.starts_with(u'\\') ? 1 : 0); }

std::optional<WString> extensionOf(const WString& path) {
  const std::size_t dot = path.rfind(u'.');
  return dot == WString::npos ? std::nullopt : std::optional(path.substr(dot + 1));
}

bool replaceExtension(WString& path, WStringView extension) {
  const auto old = extensionOf(path);
  if (old) path.replace(path.size() - old->size(), old->size(), extension);
  return old.has_value();
}

}  // namespace

DeviceData vista_bmgr_entry_impl::readDevice(DeviceSelector which) const {
  return which < deviceElements.size() ? elements.readBinaryElement(deviceElements[which]) : DeviceData();
}

bool vista_bmgr_entry_impl::resetDevice(DeviceSelector which, bool mbrStyle) {
  DeviceData data = readDevice(which);
  resetPartitionDevice(data, mbrStyle ? DeviceStyle::mbr : DeviceStyle::gpt);
  return which < deviceElements.size() && elements.writeBinaryElement(deviceElements[which], data);
}

Error vista_bmgr_entry_impl::setDeviceLocation(DeviceSelector which, const nt_boot_device_location& location) {
  DeviceData data = readDevice(which);
  if (!isValidDevice(data)) return bootError(BootError::deviceNotUpdated);
  if (Error error = encodeDevice(data, location); error.failed()) return error;
  return elements.writeBinaryElement(deviceElements[which], data) ? Error() : bootError(BootError::deviceNotUpdated);
}

bool vista_bmgr_entry_impl::hasDevice() const {
  return std::ranges::any_of(deviceElements,
                             [this](std::uint32_t id) { return isValidDevice(elements.readBinaryElement(id)); });
}

std::optional<LoaderKind> vista_bmgr_entry_impl::loaderKind() const {
  std::optional<WString> extension;
  for (const std::uint32_t id : pathElements) {
    const WString path = elements.readStringElement(id);
    if (path.empty()) continue;
    extension = extensionOf(path);
    if (!extension) break;
  }
  if (extension == u"exe") return LoaderBios;
  if (extension == u"efi") return LoaderEfi;
  return std::nullopt;
}

bool vista_bmgr_entry_impl::setLoaderKind(LoaderKind kind) {
  return (kind == LoaderBios || kind == LoaderEfi) && changeLoaderExtension(kind == LoaderBios ? u"exe" : u"efi");
}

bool vista_bmgr_entry_impl::changeLoaderExtension(WStringView extension) {
  return std::ranges::all_of(pathElements, [&](std::uint32_t id) {
    WString path = elements.readStringElement(id);
    return path.empty() || (replaceExtension(path, extension) && elements.writeStringElement(id, path));
  });
}

std::string vista_bmgr_entry_impl::identityText() const {
  const DeviceData device = readDevice(OsDevice);
  const std::string root = narrowBytes(elements.readStringElement(BcdElement::systemRoot));
  if (!isValidDevice(device) || root.empty()) return {};
  constexpr std::string_view digits = "0123456789abcdef";
  std::string text;
  for (const unsigned char byte : device) text += {digits[byte / 16], digits[byte % 16]};
  return text + root;
}

WString vista_bmgr_entry_impl::systemRoot() const {
  return withoutLeadingBackslash(elements.readStringElement(BcdElement::systemRoot));
}

bool vista_bmgr_entry_impl::applicationPathEndsWith(WStringView suffix) const {
  const WString second = withoutLeadingBackslash(elements.readStringElement(BcdElement::secondApplicationPath));
  if (!second.empty()) return equalsIgnoreCaseWide(second, suffix);
  const WString path = loaderPath();
  return path.size() >= suffix.size() && equalsIgnoreCaseWide(path.substr(path.size() - suffix.size()), suffix);
}

bool vista_bmgr_entry_impl::isWindowsLoader() const {
  const DeviceClass device = deviceClass(ApplicationDevice);
  if (device.isWrapped || device.isLongLocate) return false;
  return applicationPathEndsWith(u"system32\\winload.exe") || applicationPathEndsWith(u"system32\\winload.efi");
}

bool vista_bmgr_entry_impl::isLegacyLoaderChain() const {
  return equalsIgnoreCaseWide(withoutLeadingBackslash(loaderPath()), u"ntldr");
}

}  // namespace kel
