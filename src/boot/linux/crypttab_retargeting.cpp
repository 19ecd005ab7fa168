/*
 * Rewrites the partition names in crypttab when their partitions have got others. readLines notes
 * each name and its offset, judge decides together with the references of fstab which partition is
 * meant, and FileRepair::follow turns that into the name to write. The replacements are made in a
 * copy of the text, which is written once, through FileRepair::change. Lines with a random key
 * need the most care: their partition is overwritten at each start, so a wrong name there destroys
 * data.
 */
#include "boot/linux/crypttab_retargeting.h"

#include <algorithm>

#include "boot/linux_mapping/retarget_errors.h"
#include "fdisk/buffer.h"
#include "resizer/foreign/signatures.h"
#include "texts/linux_files.h"

namespace RestoreAnywhere {
namespace {

using Common::Error;
using kel::PartitionPtr;

/// The fields are the volume's name, its partition, its key and its options.
struct CryptLine {
  std::size_t place;  // of the partition's name, in the text
  std::string device;
  bool isMadeAnew;  // at each start, over whatever lies there
};

// Takes lines of at least two fields that aren't comments, up to mostReferences of them. For "swap
// /dev/sda2 /dev/urandom swap" at the start of the text, the place is 5, and the key's ending
// "random" sets isMadeAnew.
std::vector<CryptLine> readLines(const std::string& text) {
  constexpr std::string_view blanks = " \t\r";
  std::vector<CryptLine> lines;
  for (std::size_t line = 0; line < text.size() && lines.size() < mostReferences;) {
    const std::size_t end = std::min(text.find('\n', line), text.size());
    std::vector<std::pair<std::size_t, std::string>> fields;
    for (std::size_t at = line; (at = text.find_first_not_of(blanks, at)) < end && fields.size() < 4;) {
      // This search can run into the next line, as LF isn't among the blanks.
      const std::size_t stop = std::min(text.find_first_of(blanks, at), end);
      fields.emplace_back(at, text.substr(at, stop - at));
      at = stop;
    }
    line = end + 1;
    if (fields.size() < 2 || fields[0].second.starts_with('#')) continue;
    const bool hasRandomKey = fields.size() > 2 && fields[2].second.ends_with("random");
    lines.push_back({fields[1].first, fields[1].second, hasRandomKey});
  }
  return lines;
}

/// An encrypted volume looks like nothing at all, unless it says what it is. With a random key it never does.
bool mayBeVolumeOf(const CryptLine& line, const PartitionPtr& partition) {
  const auto sectors = partition->getSectorAccess();
  const std::uint64_t count = std::min<std::uint64_t>(partition->getSectorCount(), 256);  // most signatures lie there
  Fdisk::AlignedBuffer start(count * partition->getDisk()->getSectorSize());
  // The bytes themselves aren't used. The read only settles the case of a partition that can't be
  // read, which stays possible for a lasting key but not for a random one.
  if (!sectors || sectors->io(IoOp::Read, 0, start.data(), count).failed()) return !line.isMadeAnew;
  const std::vector<std::string> signatures =
      resizer::findSignatures(*sectors, 0, partition->getSectorCount(), resizer::LookAt::startAndEnd);
  const auto isEncrypted = [](const std::string& each) { return each == "crypto_LUKS" || each == "BitLocker"; };
  return signatures.empty() || (!line.isMadeAnew && std::ranges::any_of(signatures, isEncrypted));
}

class CrypttabRetargeting {
 public:
  CrypttabRetargeting(const FileRepair& repair, const LinuxSystem& system)
      : repair_(repair), system_(system), file_(system.root, crypttabPath) {}

  Error run() {
    const std::vector<CryptLine> lines = readLines(system_.crypttab);
    if (lines.empty()) return {};
    std::string text;
    if (const Error error = file_.read(text); error.failed()) return error;
    // The places were counted in system_.crypttab, so they fit the file only while both texts are
    // equal.
    if (text != system_.crypttab) return {};  // it has followed already

    std::string followed = text;
    TextsToWrite changes;
    const std::vector<Verdict> verdicts = judge(lines);
    for (std::size_t i = lines.size(); i-- > 0;) {  // so that the places before stay right
      const CryptLine& line = lines[i];
      // nameByContents may give a swap partition a label, so a disk can change here before the
      // file does.
      const auto nameAnew = [&](PartitionInfo& info) { return repair_.nameByContents(info); };
      const std::string device = repair_.follow(line.device, verdicts[i], system_.root, nameAnew);
      // A name of 9 characters that becomes "UUID=" and 36 more moves all that stands behind it by
      // 32.
      followed.replace(line.place, line.device.size(), device);
      if (device != line.device) changes.emplace_back(device, line.device);
      reportIfLost(line, verdicts[i]);
    }
    if (followed == text) return {};
    return repair_.change(system_.root, Text::changedCrypttab, [&] {
      const Error cause = file_.replace(followed);
      if (cause.ok()) return cause;
      return makeError(RetargetError::retargetingFailed, Text::crypttabNotChanged)
          .setCause(repair_.adviseToWrite(system_.root, changes, cause));
    });
  }

 private:
  Partitions plausibleFor(const CryptLine& line) const {
    Partitions partitions =
        filter(repair_.systems.ofType("unknown"), [&](const PartitionPtr& each) { return mayBeVolumeOf(line, each); });
    if (!line.isMadeAnew) return partitions;
    // Plain swap partitions count only for a random key, where the contents are lost at the next
    // start anyway.
    const Partitions swaps = repair_.systems.ofType("swap");
    partitions.insert(partitions.end(), swaps.begin(), swaps.end());
    return partitions;
  }

  /// Together with those of fstab, which tell what numbers the system knows.
  std::vector<Verdict> judge(const std::vector<CryptLine>& lines) const {
    std::vector<Reference> references = repair_.systems.referencesOf(system_);
    const auto ownFirst = static_cast<std::ptrdiff_t>(references.size());
    for (const CryptLine& line : lines)
      references.push_back(
          {.name = parsePartitionName(line.device), .plausible = plausibleFor(line), .meansOther = true});
    // The verdicts keep the order of the references: after 5 from fstab, those for crypttab begin
    // at index 5. Cut off there, verdicts[i] belongs to lines[i].
    const std::vector<Verdict> verdicts =
        References(repair_.systems.commit(), system_.root, std::move(references)).judge();
    return {verdicts.begin() + ownFirst, verdicts.end()};
  }

  void reportIfLost(const CryptLine& line, const Verdict& verdict) const {
    const PartitionName name = parsePartitionName(line.device);
    // Finds a changed partition that now bears the number in the file but can't be the volume. The
    // next start would write over it.
    const auto wouldBeErased = [&](const PartitionPtr& each) {
      return isOnDisk(each, system_.root->getDisk()) && each->getNumber(0) == name.number &&
             repair_.systems.commit().hasChanged(each) && !contains(plausibleFor(line), each);
    };
    const bool isLost = name.number && !verdict.partition;
    // With a random key, even a verdict that found a partition is reported if it was a guess or
    // inherited.
    if (line.isMadeAnew && (verdict.isGuess || verdict.isInherited ||
                            (isLost && std::ranges::any_of(repair_.systems.commit().all, wouldBeErased)))) {
      repair_.reportDanger(system_.root, Text::swapWouldErase, line.device);
    } else if (verdict.isDead) {
      repair_.reportDeadName(system_.root, crypttabPath, line.device);
    }
  }

  const FileRepair& repair_;
  const LinuxSystem& system_;
  PartitionFile file_;
};

}  // namespace

Error retargetCrypttabOn(const FileRepair& repair, const LinuxSystem& system) try {
  return CrypttabRetargeting(repair, system).run();
} catch (const Error& cause) {
  // Only what was thrown is reported here. A failure within change has already been reported
  // there.
  const Error error = makeError(RetargetError::retargetingFailed, Text::crypttabNotChanged).setCause(cause);
  repair.reportUnreadable(system.root, error);
  return error;
}

}  // namespace RestoreAnywhere
