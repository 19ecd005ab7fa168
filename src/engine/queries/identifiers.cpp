#include "engine/queries/identifiers.h"

#include <algorithm>
#include <bit>
#include <boost/endian/conversion.hpp>
#include <cctype>
#include <charconv>
#include <cinttypes>
#include <cstdio>
#include <string>

#include "common/trace.h"
#include "common/widen.h"
#include "engine/model/partition_types.h"

using Bytes = std::vector<std::uint8_t>;

// The grammar.

namespace {

struct Component {
  std::string text;
  bool hasMore = false;
};

}  // namespace

/// The component of that number, counted from 1. Letters are small, except in arguments.
static std::optional<Component> extractDiskIdComponent(const char16_t* identifier, unsigned number) {
  const std::string text = Common::narrowDup(identifier);
  std::size_t begin = 0;
  for (; number > 0; --number) {
    begin = text.find('\\', begin);
    if (begin == std::string::npos) return std::nullopt;
    ++begin;
  }
  const std::size_t end = text.find('\\', begin);
  Component component{text.substr(begin, end - begin), end != std::string::npos};
  int depth = 0;
  for (char& c : component.text) {
    depth += (c == '(') - (c == ')');
    if (depth <= 0 && c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  }
  return component;
}

/// Takes "keyword(argument)" off the front of the text.
static std::optional<std::string_view> takeArgument(std::string_view& text, std::string_view keyword) {
  if (!text.starts_with(keyword) || !text.substr(keyword.size()).starts_with('(')) return std::nullopt;
  const std::size_t begin = keyword.size() + 1, end = text.find(')', begin);
  if (end == std::string_view::npos) return std::nullopt;
  const std::string_view argument = text.substr(begin, end - begin);
  text.remove_prefix(end + 1);
  return argument;
}

template <class Number>
static std::optional<Number> numberFrom(std::string_view text, int base) {
  Number number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

static std::string hex(std::uint32_t number, int digits) {
  char text[9];
  std::snprintf(text, sizeof text, "%0*" PRIX32, digits, number);
  return text;
}

constexpr std::size_t digitsOfWord = 8;

/// Words of 32 bits, each with its highest digit first.
static std::string hexWords(std::span<const std::uint8_t> bytes) {
  std::string text;
  for (std::size_t at = 0; at + 4 <= bytes.size(); at += 4) {
    text += hex(boost::endian::load_little_u32(&bytes[at]), digitsOfWord);
  }
  return text;
}

/// Of one, two or four words. Everything else gives no bytes.
static Bytes bytesFrom(std::string_view text) {
  Bytes bytes;
  const std::size_t words = text.size() / digitsOfWord;
  if (text.size() % digitsOfWord || !std::has_single_bit(words) || words > 4) return bytes;
  for (; !text.empty(); text.remove_prefix(digitsOfWord)) {
    const auto word = numberFrom<std::uint32_t>(text.substr(0, digitsOfWord), 16);
    if (!word) return {};
    bytes.resize(bytes.size() + 4);
    boost::endian::store_little_u32(&bytes[bytes.size() - 4], *word);
  }
  return bytes;
}

/// Takes "keyword(words)" off the front of the text.
static std::optional<Bytes> scanDiskIdHexArgument(std::string_view& text, std::string_view keyword) {
  const auto argument = takeArgument(text, keyword);
  return argument ? std::optional(bytesFrom(*argument)) : std::nullopt;
}

static std::string replaceAll(std::string text, std::string_view from, std::string_view to) {
  for (std::size_t at = 0; (at = text.find(from, at)) != std::string::npos; at += to.size()) {
    text.replace(at, from.size(), to);
  }
  return text;
}

static std::string escaped(char character) {
  char text[4];
  std::snprintf(text, sizeof text, "%%%02x", static_cast<unsigned char>(character));
  return text;
}

std::string escapeIdChar(std::string text, char character) {
  return replaceAll(std::move(text), {&character, 1}, escaped(character));
}

std::string unescapeIdChar(std::string text, char character) {
  return replaceAll(std::move(text), escaped(character), {&character, 1});
}

static Bytes bytesOf(const Common::Guid& guid) {
  const auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof guid>>(guid);
  return {bytes.begin(), bytes.end()};
}

// What there is to choose from.

static std::vector<stddisk*> disksOf(const lu_computer& computer, std::uint32_t pit) {
  std::vector<stddisk*> disks;
  const ArchPitIndexDiskFilter filter(pit);
  for (stddisk* disk = computer.firstDisk; disk; disk = disk->next) {
    if (filter.accept(*disk)) disks.push_back(disk);
  }
  return disks;
}

static std::vector<holder*> partitionsOf(const stddisk& disk) {
  std::vector<holder*> partitions;
  for (holder* item = disk.holders.head; item; item = item->link.next) {
    if (item->isPartition()) partitions.push_back(item);
  }
  return partitions;
}

static std::vector<holder*> partitionsOf(const lu_computer& computer, std::uint32_t pit) {
  std::vector<holder*> partitions;
  for (const stddisk* disk : disksOf(computer, pit))
    std::ranges::copy(partitionsOf(*disk), std::back_inserter(partitions));
  return partitions;
}

/// The first that fits. A second one makes it uncertain.
template <class T, class Fits>
static Identified<T> choose(const std::vector<T*>& objects, Fits fits) {
  const auto first = std::ranges::find_if(objects, fits);
  if (first == objects.end()) return {};
  return {*first, std::any_of(std::next(first), objects.end(), fits)};
}

static std::span<const std::uint8_t> serialNumberOf(const PartitionParameters* volume) {
  if (!volume) return {};
  const auto serial = std::span(volume->volumeId).first(resizer::SerialNumberLength(volume->type));
  const bool isEmpty = std::ranges::all_of(serial, [](std::uint8_t byte) { return byte == 0; });
  return isEmpty ? std::span<const std::uint8_t>() : serial;
}

bool serialNumberMatches(const PartitionParameters* volume, std::span<const std::uint8_t> bytes) {
  const auto serial = serialNumberOf(volume);
  if (bytes.empty() || bytes.size() > serial.size()) return false;
  return (bytes.size() == serial.size() || bytes.size() == 4) && std::ranges::equal(bytes, serial.first(bytes.size()));
}

// Computers.

bool findArchivePitIndexById(const lu_computer& computer, const Common::Guid& id, std::uint32_t& pit) {
  ArchiveIndex* archive = getArchiveIndexOfComputer(&computer);
  if (!archive) return false;
  pit = noArchivePit;
  for (const stddisk* disk = computer.firstDisk; disk && pit == noArchivePit; disk = disk->next) {
    const Common::Guid* own = archive->getPitId(getArchPitIndex(*disk));
    if (own && *own == id) pit = getArchPitIndex(*disk);
  }
  return true;
}

Common::WString formatComputerId(const lu_computer& computer, std::uint32_t archivePit) {
  if (ArchiveIndex* archive = getArchiveIndexOfComputer(&computer)) {
    const Common::Guid* id = archivePit == noArchivePit ? nullptr : archive->getPitId(archivePit);
    return id ? Common::widenString(("\\archpit(" + hexWords(bytesOf(*id)) + ")").c_str()) : Common::WString();
  }
  if (!computer.isEmulated()) return u"\\local";
  const std::string name = escapeIdChar(escapeIdChar(computer.getName(), '('), ')');
  return name.empty() ? Common::WString() : Common::widenString(("\\comp_emu(" + name + ")").c_str());
}

IdentifiedComputer findComputerById(lu_computer* context, const char16_t* text) {
  const auto component = extractDiskIdComponent(text, 1);
  if (!component) return {};
  if (component->text == "local") return {{context ? context : getLocalComputer(), false, component->hasMore}};
  std::string_view rest = component->text;
  if (const auto id = scanDiskIdHexArgument(rest, "archpit")) {
    IdentifiedComputer found{{context, false, component->hasMore}};
    Common::Guid guid;
    if (!context || id->size() != sizeof guid) return {};
    std::ranges::copy(*id, reinterpret_cast<std::uint8_t*>(&guid));
    // Without a pit, disks of any other one would answer.
    const bool isOfOtherArchive = findArchivePitIndexById(*context, guid, found.pit) && found.pit == noArchivePit;
    return isOfOtherArchive ? IdentifiedComputer() : found;
  }
  const auto argument = takeArgument(rest, "comp_emu");
  if (!argument) return {};
  const std::string name = unescapeIdChar(unescapeIdChar(std::string(*argument), '('), ')');
  lu_computer* computer = nextComputer(nullptr);
  while (computer && !(computer->isEmulated() && computer->getName() == name)) computer = nextComputer(computer);
  return {{computer, false, component->hasMore}};
}

// Disks.

static bool isSameName(std::string_view one, std::string_view other) {
  const auto small = [](unsigned char c) { return std::tolower(c); };
  return std::ranges::equal(one, other, {}, small, small);
}

static Identified<stddisk> findDisk(const VolumeRecords& records, lu_computer& computer, std::uint32_t pit,
                                    std::string_view text) {
  const std::vector<stddisk*> disks = disksOf(computer, pit);
  if (text == "hd_ev") {
    const auto first = std::ranges::find_if(disks, &stddisk::isDynamicVolumeDisk);
    return {first == disks.end() ? nullptr : *first};
  }
  if (const auto group = takeArgument(text, "hd_grpid")) {
    return choose(disks, [&](stddisk* disk) { return disk->isDynamicVolumeDisk() && disk->getGroupId() == *group; });
  }
  if (const auto name = takeArgument(text, "hd_emu")) {
    return choose(disks, [&](stddisk* disk) { return !name->empty() && isSameName(disk->getName(), *name); });
  }
  if (const auto guid = scanDiskIdHexArgument(text, "hd_gpt")) {
    return choose(disks, [&](stddisk* disk) { return disk->getDiskGuid() && bytesOf(*disk->getDiskGuid()) == guid; });
  }
  if (const auto argument = takeArgument(text, "hd_sign")) {
    const std::uint32_t signature = numberFrom<std::uint32_t>(*argument, 16).value_or(0);
    Identified<stddisk> found;
    if (signature == 0) return found;
    const ArchPitIndexDiskFilterForNtSign filter(pit);
    found.object = findDiskBySignature(&computer, signature, filter, found.isUncertain);
    return found;
  }
  if (const auto serial = scanDiskIdHexArgument(text, "hd_partsn")) {
    return choose(disks, [&](stddisk* disk) {
      return std::ranges::any_of(partitionsOf(*disk), [&](const holder* partition) {
        return serialNumberMatches(records.of(*partition), *serial);
      });
    });
  }
  if (const auto argument = takeArgument(text, "hd_num")) {
    const auto number = numberFrom<std::uint32_t>(*argument, 10);
    Identified<stddisk> found = choose(disks, [&](stddisk* disk) { return disk->getSystemNumber() == number; });
    found.isUncertain = true;
    return found;
  }
  return {};
}

/// All that tells the disk from others, the best first.
static std::vector<std::string> listDiskNames(const VolumeRecords& records, const stddisk& disk) {
  if (disk.isDynamicVolumeDisk()) return {"hd_grpid(" + disk.getGroupId() + ")"};
  std::vector<std::string> names;
  if (!disk.getName().empty()) names.push_back("hd_emu(" + disk.getName() + ")");
  // A table that isn't there yet gets another GUID each time.
  const bool isPlanned = disk.getLayout().state.origin == TableOrigin::planned;
  if (disk.getDiskGuid() && !isPlanned) names.push_back("hd_gpt(" + hexWords(bytesOf(*disk.getDiskGuid())) + ")");
  names.push_back("hd_sign(" + hex(disk.getSignature(), digitsOfWord) + ")");
  for (const holder* partition : partitionsOf(disk)) {
    const auto serial = serialNumberOf(records.of(*partition));
    if (!serial.empty()) names.push_back("hd_partsn(" + hexWords(serial) + ")");
  }
  names.push_back("hd_num(" + std::to_string(disk.getSystemNumber()) + ")");
  return names;
}

Common::WString formatDiskId(const VolumeRecords& records, const stddisk& disk) {
  lu_computer* computer = disk.getComputer();
  const std::uint32_t pit = isArchiveDisk(&disk) ? getArchPitIndex(disk) : noArchivePit;
  const Common::WString start = computer ? formatComputerId(*computer, pit) : Common::WString();
  if (start.empty()) return {};
  const std::vector<std::string> names = listDiskNames(records, disk);
  const auto best = std::ranges::find_if(names, [&](const std::string& name) {
    const Identified<stddisk> found = findDisk(records, *computer, pit, name);
    return found.object == &disk && !found.isUncertain;
  });
  return start + u"\\" + Common::wideDup((best == names.end() ? names.back() : *best).c_str());
}

static std::pair<lu_computer*, std::uint32_t> computerAndPitOf(lu_computer* context, const char16_t* text) {
  const IdentifiedComputer found = findComputerById(context, text);
  return {found.object, found.pit};
}

Identified<stddisk> findDiskById(const VolumeRecords& records, lu_computer* context, const char16_t* text) {
  const auto [computer, pit] = computerAndPitOf(context, text);
  const auto component = extractDiskIdComponent(text, 2);
  if (!computer || !component) return {};
  Identified<stddisk> found = findDisk(records, *computer, pit, component->text);
  found.hasMore = component->hasMore;
  return found;
}

// Partitions.

/// Empty for a partition that is no logical volume, or whose id can't be read.
static std::string lvmIdOf(const holder& partition) {
  std::string id;
  const Common::Error error = const_cast<holder&>(partition).getLvmId(id);
  traceText(3, error);
  return error.ok() ? id : std::string();
}

static Identified<holder> findByGuid(const lu_computer& computer, std::uint32_t pit, const Bytes& guid) {
  return choose(partitionsOf(computer, pit), [&](const holder* partition) {
    return partition->getGuid() && bytesOf(*partition->getGuid()) == guid;
  });
}

static Identified<holder> findBySerial(const VolumeRecords& records, const Identified<stddisk>& disk,
                                       const Bytes& serial, std::uint64_t start) {
  const auto fits = [&](const holder* partition) { return serialNumberMatches(records.of(*partition), serial); };
  const auto fitsExactly = [&](const holder* partition) { return partition->first == start && fits(partition); };
  Identified<holder> found = choose(partitionsOf(*disk.object), fitsExactly);
  if (found.object) {
    // That makes up for a doubtful disk, unless the other one is its copy.
    found.isUncertain |=
        disk.isUncertain && choose(partitionsOf(*disk.object->getComputer(), noArchivePit), fitsExactly).isUncertain;
    return found;
  }
  found = choose(partitionsOf(*disk.object), fits);
  found.isUncertain |= disk.isUncertain;
  return found;
}

/// Those up to the partition whose types are of one family with its own.
static std::vector<holder*> partitionsOfFamily(const stddisk& disk, std::uint8_t type) {
  std::vector<holder*> partitions = partitionsOf(disk);
  std::erase_if(partitions, [&](const holder* other) { return !isSameFatFamily(other->getTypeByte(), type); });
  return partitions;
}

static Identified<holder> findPartition(const VolumeRecords& records, const lu_computer& computer, std::uint32_t pit,
                                        const Identified<stddisk>& disk, std::string_view text) {
  if (const auto guid = scanDiskIdHexArgument(text, "vol_guid")) return findByGuid(computer, pit, *guid);
  if (const auto id = takeArgument(text, "vol_lvmuuid")) {
    return choose(partitionsOf(computer, pit), [&](holder* partition) {
      return partition->getDisk()->getLayoutStyle() == layoutCompositeOther && !id->empty() &&
             lvmIdOf(*partition) == *id;
    });
  }
  if (!disk.object) return {};
  if (const auto serial = scanDiskIdHexArgument(text, "part_sn")) {
    const auto start = takeArgument(text, "start");
    return findBySerial(records, disk, *serial, numberFrom<std::uint64_t>(start.value_or("0"), 10).value_or(0));
  }
  if (const auto typeText = takeArgument(text, "part_type")) {
    const auto type = numberFrom<std::uint8_t>(*typeText, 16);
    const auto number = numberFrom<std::uint32_t>(takeArgument(text, "num").value_or(""), 10);
    if (!type || !number) return {};
    const std::vector<holder*> partitions = partitionsOfFamily(*disk.object, *type);
    if (*number >= 1 && *number <= partitions.size()) return {partitions[*number - 1], disk.isUncertain};
  }
  return {};
}

Common::WString formatVolumeId(const VolumeRecords& records, const holder& partition) {
  const stddisk* disk = partition.getDisk();
  if (!partition.isPartition() || !disk || !disk->getComputer()) return {};
  const lu_computer& computer = *disk->getComputer();
  const std::uint32_t pit = isArchiveDisk(disk) ? getArchPitIndex(*disk) : noArchivePit;
  const auto onAnyDisk = [&](const std::string& name) {
    const Common::WString start = formatComputerId(computer, pit);
    return start.empty() ? start : start + u"\\hd_ev\\" + Common::widenString(name.c_str());
  };
  if (const std::string id = lvmIdOf(partition); !id.empty()) return onAnyDisk("vol_lvmuuid(" + id + ")");
  if (const Common::Guid* guid = partition.getGuid(); guid && !findByGuid(computer, pit, bytesOf(*guid)).isUncertain) {
    return onAnyDisk("vol_guid(" + hexWords(bytesOf(*guid)) + ")");
  }
  const Common::WString start = formatDiskId(records, *disk);
  if (start.empty()) return {};
  std::string name;
  if (const auto serial = serialNumberOf(records.of(partition)); !serial.empty()) {
    name = "\\part_sn(" + hexWords(serial) + ")start(" + std::to_string(partition.first) + ")";
  } else {
    const std::vector<holder*> family = partitionsOfFamily(*disk, partition.getTypeByte());
    const auto place = std::ranges::find(family, &partition);
    name =
        "\\part_type(" + hex(partition.getTypeByte(), 2) + ")num(" + std::to_string(place - family.begin() + 1) + ")";
  }
  return start + Common::wideDup(name.c_str());
}

Identified<holder> parseHolderIdentifier(const VolumeRecords& records, lu_computer* context, const char16_t* text) {
  const auto [computer, pit] = computerAndPitOf(context, text);
  const auto component = extractDiskIdComponent(text, 3);
  if (!computer || !component) return {};
  Identified<holder> found =
      findPartition(records, *computer, pit, findDiskById(records, context, text), component->text);
  found.hasMore = component->hasMore;
  return found;
}
