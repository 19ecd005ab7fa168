/*
 * Turns a partition spec as written in a boot file into a PartitionName, and writes a spec back
 * for a given partition. parsePartitionName lets FSSpecHelper sort the text by kind, then splits
 * it into a disk part and a number, a GUID or a label; what doesn't fit comes back with form none.
 * renameSpec parses the same text again, compares it with the partition's present values, and
 * returns it untouched if it still holds.
 */
#include "boot/linux_files/partition_name.h"

#include <algorithm>
#include <charconv>
#include <cstdio>

#include "boot/files/texts.h"
#include "boot/linux_files/fs_spec_helper.h"

namespace RestoreAnywhere {
namespace {

constexpr std::string_view digits = "0123456789";
constexpr std::uint32_t highestNumber = 255;

// The whole text must be a number: empty text, a trailing character or an overflow gives nullopt.
std::optional<std::uint32_t> numberOf(std::string_view text, int radix) {
  std::uint32_t number = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), number, radix);
  return result.ec == std::errc() && result.ptr == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

/// Arrays, logical volumes, loop devices and whole disks end in digits too.
bool isDiskWithPartitions(std::string_view name) {
  for (const std::string_view driver : {"/dev/sd", "/dev/hd", "/dev/vd", "/dev/xvd"}) {
    const auto isLetter = [](char c) { return c >= 'a' && c <= 'z'; };
    // Without the size check, "/dev/sd1" would pass, as all_of is true for the empty rest.
    if (name.starts_with(driver))
      return name.size() > driver.size() && std::ranges::all_of(name.substr(driver.size()), isLetter);
  }
  const auto isOfDriver = [&](std::string_view driver) { return name.starts_with(driver); };
  // The name comes without its last digits, so "/dev/nvme0n1p5" arrives as "/dev/nvme0n1p" and
  // passes, while the whole disk "/dev/nvme0n1" arrives as "/dev/nvme0n" and fails.
  return (isOfDriver("/dev/nvme") || isOfDriver("/dev/mmcblk") || isOfDriver("/dev/cciss/")) && name.ends_with('p');
}

// "/dev/sda5" gives disk "/dev/sda" and number 5. A link keeps "-part" in its disk, so that disk
// plus a number is a full spec again.
PartitionName parseNumbered(const std::string& spec, PartitionName::Form form) {
  const std::string disk = spec.substr(0, spec.find_last_not_of(digits) + 1);
  // Without digits at the end the number is 0, which the range check below rejects.
  const std::uint32_t number = numberOf(std::string_view(spec).substr(disk.size()), 10).value_or(0);
  const bool isPartition = form == PartitionName::device ? isDiskWithPartitions(disk) : disk.ends_with("-part");
  return isPartition && number >= 1 && number <= highestNumber ? PartitionName{form, disk, number} : PartitionName();
}

PartitionName parsePartUuid(const std::string& value) {
  constexpr std::size_t guidLength = 36, signatureLength = 8, mbrLength = 11;
  if (Common::Guid guid; value.size() == guidLength && Common::Guid::fromString(guid, value.c_str())) {
    return guid.isZero() ? PartitionName() : PartitionName{.form = PartitionName::gptGuid, .guid = guid};
  }
  // Eight digits of signature, a dash and two of number.
  if (value.size() != mbrLength || value[signatureLength] != '-') return {};
  const std::string disk = kel::lowerCase(value.substr(0, signatureLength));
  // Both parts are hexadecimal: "1234ABCD-0a" gives disk "1234abcd" and number 10.
  const auto signature = numberOf(disk, 16), number = numberOf(value.substr(signatureLength + 1), 16);
  // An empty optional compares less than any value, so this rejects an unreadable number as well
  // as 0.
  return signature && number > 0u ? PartitionName{PartitionName::mbrId, disk, *number, signature} : PartitionName();
}

}  // namespace

bool PartitionName::suggestsFirstDisk() const {
  constexpr std::string_view firstDisks[] = {"/dev/sda",      "/dev/hda",      "/dev/vda",         "/dev/xvda",
                                             "/dev/nvme0n1p", "/dev/mmcblk0p", "/dev/cciss/c0d0p", "(hd0)"};
  if (form == diskLink) return disk.find("usb-") == disk.npos;
  return std::ranges::count(firstDisks, disk) != 0;
}

PartitionName parsePartitionName(const std::string& spec) {
  switch (const FSSpecHelper helper(spec); helper.kind) {
    case FSSpecHelper::devicePath:
      return parseNumbered(spec, PartitionName::device);
    case FSSpecHelper::idPath:
    case FSSpecHelper::busPath:
      return parseNumbered(spec, PartitionName::diskLink);
    case FSSpecHelper::partUuidPath:
    case FSSpecHelper::partUuidTag:
      return parsePartUuid(helper.value);
    case FSSpecHelper::partLabelPath:
    case FSSpecHelper::partLabelTag:
      return helper.value.empty() ? PartitionName() : PartitionName{PartitionName::gptName, unescapeName(helper.value)};
    default:
      return {};
  }
}

std::string partUuidOf(const kel::partition_info& partition) {
  const kel::DiskPtr disk = partition.getDisk();
  const std::uint32_t scheme = disk ? disk->getEngineValue266() : 0;
  if (scheme == kel::Scheme::gpt) return kel::lowerCase(partition.getPartitionGuid().toString());
  if (scheme != kel::Scheme::mbr) return {};
  char text[24];
  // Padded to the form that parsePartUuid reads: partition 10 becomes "-0a".
  std::snprintf(text, sizeof text, "%08x-%02x", disk->getEngineValue261(), partition.getNumber(0));
  return text;
}

std::string renameSpec(const std::string& spec, const kel::partition_info& partition) {
  const PartitionName name = parsePartitionName(spec);
  if (name.form == PartitionName::device || name.form == PartitionName::diskLink) {
    // Only the number is replaced: "/dev/sda5" becomes "/dev/sda7" for partition 7. An equal
    // number returns the spec as written, even with a leading zero.
    return name.number == partition.getNumber(0) ? spec : name.disk + std::to_string(partition.getNumber(0));
  }
  const FSSpecHelper helper(spec);
  const std::string partUuid = partUuidOf(partition);
  if (name.form == PartitionName::none || partUuid.empty()) return spec;
  if (name.form != PartitionName::gptName) {
    // Case is ignored so that a GUID in capitals that still fits isn't rewritten.
    return kel::equalsIgnoreCase(helper.value, partUuid) ? spec : helper.withValue(partUuid);
  }
  // The name was lost with the table. Like it, a PARTUUID needs no initrd.
  return name.disk == Common::toUtf8(partition.getPartitionName()) ? spec : "PARTUUID=" + partUuid;
}

}  // namespace RestoreAnywhere
