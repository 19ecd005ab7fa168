/*
 * Gives one partition its names, location and role, and makes its entry for fstab. The names come
 * from a helper made with the object, except for the label, which setLabel() replaces by its own
 * copy once the change has been read back. What concerns the disk is looked up anew on each call.
 */
#include "boot/linux_mapping/partition_info.h"

#include <boost/algorithm/string/replace.hpp>

#include "boot/views/errors.h"
#include "boot/views/finders.h"

namespace RestoreAnywhere {

using Common::WString;

// names_ is made from the member, as the parameter has been moved from by then. So partition_ has
// to stay declared before names_.
PartitionInfoImpl::PartitionInfoImpl(kel::PartitionPtr partition, Location location, LinuxRole role)
    : partition_(std::move(partition)),
      names_(kel::PartitionHelper::create(partition_)),
      location_(std::move(location)),
      role_(role) {}

std::shared_ptr<rio_dir> PartitionInfoImpl::fileSystem() const {
  auto root = partition_->openRootDirectory();
  if (!root) throw kel::unsupportedError();
  return root;
}

WString PartitionInfoImpl::diskId() const {
  const kel::DiskPtr disk = partition_->getDisk();
  return disk ? disk->getStrId() : WString();
}

std::uint32_t PartitionInfoImpl::diskKind() const {
  const kel::DiskPtr disk = partition_->getDisk();
  return disk ? disk->getEngineValue266() : 0;
}

std::string PartitionInfoImpl::diskText() const {
  const kel::DiskPtr disk = partition_->getDisk();
  return disk ? disk->getEngineText240() : std::string();
}

Common::Error PartitionInfoImpl::setLabel(const WString& label) {
  // A view writes the label only when it is destroyed, and keeps a failure to itself.
  const auto newView = [&] { return kel::findPartitionOnDisk(partition_->getDisk(), partition_->getIdentifier()); };
  // This view is released at the end of the block, which is what writes the label. The check below
  // needs a second view, made after that.
  if (const kel::PartitionPtr view = newView()) {
    if (const Common::Error error = view->setLabel(label); error.failed()) return error;
  }
  const kel::PartitionPtr view = newView();
  if (!view || view->getLabel() != label) return Common::ErrorRecord::create(kel::DetectionError::labelNotApplied);
  label_ = label;
  return {};
}

/// A blank would end the field of fstab, and a line feed the line.
static std::string escapeLabel(const WString& label) {
  std::string text = Common::toUtf8(label);
  // The backslash has to come first. "a b" becomes "a\040b"; if backslashes were replaced later,
  // the new one would be escaped as well, giving "a\134040b".
  for (const auto& [sign, code] : {std::pair("\\", "\\134"), {" ", "\\040"}, {"\t", "\\011"}, {"\n", "\\012"}})
    boost::replace_all(text, sign, code);
  return text;
}

std::string makeFstabSpec(const PartitionInfo& info, const WString& labelHint, bool preferDeviceName) {
  const std::string device = info.deviceName(), uuid = info.uuid();
  // A logical volume goes by its device name even if that isn't preferred. After that a hint beats
  // the UUID, and only a swap area falls back on its own label.
  if (!device.empty() && (preferDeviceName || info.diskKind() == kel::Scheme::lvm)) return "/dev/" + device;
  if (!labelHint.empty()) return "LABEL=" + escapeLabel(labelHint);
  if (!isNullUuid(uuid)) return "UUID=" + uuid;
  return info.role() == LinuxRole::Swap && !info.label().empty() ? "LABEL=" + escapeLabel(info.label()) : "";
}

WString makeSwapLabel() {
  constexpr std::size_t length = 15;
  Common::Guid guid;
  return Common::Guid::createRandom(guid) ? Common::fromUtf8(guid.toString().substr(0, length)) : WString();
}

// An empty text counts as null too, as does "0000-0000".
bool isNullUuid(std::string_view uuid) { return uuid.find_first_not_of("0-") == uuid.npos; }

}  // namespace RestoreAnywhere
