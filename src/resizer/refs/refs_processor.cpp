#include "resizer/refs/refs_processor.h"

#include "resizer/framework/checksums.h"

namespace resizer {

using namespace Refs;

namespace {

struct BootSector {
  std::array<std::uint8_t, 3> jump;
  std::array<char, 8> system;
  std::array<std::byte, 5> unused1;
  std::array<char, 4> identifier;
  u16 size;  // of what the checksum covers
  u16 checksum;
  u64 sectorCount;
  u32 sectorSize, clusterSectors;
  std::uint8_t version, minorVersion;
  std::array<std::byte, 14> unused2;
  u64 volumeId;
  std::array<std::byte, 448> unused3;
};
static_assert(sizeof(BootSector) == 512 && offsetof(BootSector, sectorCount) == 24);
static_assert(offsetof(BootSector, volumeId) == 56);

constexpr std::uint64_t smallestVolume = 512 << 20, volumeUnit = 64 << 20;
constexpr std::uint64_t knownClusterSize = 64 << 10, clusterPages = knownClusterSize / pageSize;

/// Of all but the jump and the checksum itself.
std::uint16_t checksumOf(std::span<const std::uint8_t> boot) {
  std::uint16_t sum = 0;
  for (std::size_t i = offsetof(BootSector, system); i < boot.size(); ++i) {
    if (i == offsetof(BootSector, checksum)) i += sizeof(u16);
    sum = static_cast<std::uint16_t>((sum << 15 | sum >> 1) + boot[i]);
  }
  return sum;
}

/// A page that holds its own checksum, and says at `place` where. Nothing when it isn't what it should be.
std::optional<std::vector<std::byte>> readOwnedPage(const TreeReader& reader, std::uint64_t number, std::size_t place) {
  std::vector<std::byte> page;
  try {
    page = reader.readPage(number);
  } catch (const Common::Error& error) {
    if (error.code() != ErrorCode::readFailed) throw;
    return std::nullopt;
  }
  const Common::ByteView view(page);
  const std::uint64_t own = view.at<u32>(place)->value(), size = view.at<u32>(place + 4)->value();
  const auto reference = view.at<PageReference>(own);
  if (!reference || own < place + 8 || size != sizeof *reference || reference->page.value() != number) {
    return std::nullopt;
  }
  std::vector<std::byte> covered = page;
  std::fill_n(covered.begin() + static_cast<std::ptrdiff_t>(own), sizeof *reference, std::byte{0});
  if (!checkRefsPageReference(std::span(covered).first<pageSize>(), *reference)) return std::nullopt;
  return page;
}

}  // namespace

void ReFSProcessor::ReadSuperblock() {
  using namespace std::string_view_literals;
  const auto boot = readStructure<BootSector>(0);
  const std::uint64_t sectors = boot.sectorCount.value(), clusterSectors = boot.clusterSectors.value();
  if (std::string_view(boot.system.data(), boot.system.size()) != "ReFS\0\0\0\0"sv ||
      std::string_view(boot.identifier.data(), boot.identifier.size()) != "FSRS" ||
      boot.sectorSize.value() != sectorSize_ || sectors < smallestVolume / sectorSize_ ||
      sectors % (volumeUnit / sectorSize_) || clusterSectors == 0 || sectors % clusterSectors ||
      boot.size.value() < 88 || boot.size.value() > sectorSize_) {
    throw InvalidFileSystem();
  }
  std::vector<std::uint8_t> covered(boot.size.value());
  readBytes(0, covered.data(), covered.size());
  if (checksumsCount && checksumOf(covered) != boot.checksum.value()) throw InvalidFileSystem();

  sectorsPerBlock_ = boot.clusterSectors.value();
  blockCount_ = sectors / clusterSectors;
  fileSystemSize_ = sectors;
  version_ = boot.version;
  setVolumeId(boot.volumeId);
  checkFileSystemFits();
}

void ReFSProcessor::ReadControlStructures(CheckLevel, const GenericPartitionInfo*) {
  if (version_ > 1) throw UnsupportedFS();
  if (std::uint64_t{sectorsPerBlock_} * sectorSize_ != knownClusterSize) throw CorruptNode();
  // The superblock and its copy are the last pages but two.
  const TreeReader reader(*this, sectorSize_, blockCount_ * clusterPages - 3);
  const Roots roots = findRoots(reader);
  readLabel(reader, roots[ObjectTable]);
  countFreeClusters(reader, roots[ClusterAllocator]);
}

ReFSProcessor::Roots ReFSProcessor::findRoots(const TreeReader& reader) const {
  constexpr std::size_t superblockSelf = 88, checkpointSelf = 56;
  const std::uint64_t place = blockCount_ * clusterPages - 3;
  auto superblock = readOwnedPage(reader, place, superblockSelf);
  if (!superblock) superblock = readOwnedPage(reader, place + 1, superblockSelf);
  if (!superblock) throw CorruptNode();
  const Common::ByteView super(*superblock);
  const std::uint64_t list = super.at<u32>(80)->value(), count = super.at<u32>(84)->value();
  if (list > pageSize || count < 2 || count > (pageSize - list) / sizeof(u64)) throw CorruptNode();

  std::optional<std::vector<std::byte>> newest;
  std::uint64_t newestNumber = 0;
  for (std::uint64_t i = 0; i < count; ++i) {
    const std::uint64_t page = super.at<u64>(list + i * sizeof(u64))->value();
    if (page == 0 || page >= place) throw CorruptNode();
    auto checkpoint = readOwnedPage(reader, page, checkpointSelf);
    if (!checkpoint) continue;
    const std::uint64_t number = Common::ByteView(*checkpoint).at<u64>(64)->value();
    if (newest && number < newestNumber) continue;
    newest = std::move(checkpoint);
    newestNumber = number;
  }
  if (!newest) throw CorruptNode();

  const Common::ByteView checkpoint(*newest);
  if (checkpoint.at<u32>(88)->value() != RootCount) throw CorruptNode();
  Roots roots;
  for (std::size_t i = 0; i < roots.size(); ++i) {
    const auto reference = checkpoint.at<PageReference>(checkpoint.at<u32>(92 + i * sizeof(u32))->value());
    if (!reference || !reader.isValid(*reference)) throw CorruptNode();
    roots[i] = *reference;
  }
  return roots;
}

void ReFSProcessor::readLabel(const TreeReader& reader, const PageReference& objectTable) {
  constexpr std::uint64_t objectTableId = 2, volumeInformation = 0x500, labelKey = 0x510;
  std::optional<PageReference> information;
  reader.Traverse(objectTable, objectTableId, [&](Common::ByteView key, Common::ByteView value) {
    const auto high = key.at<u64>(0), object = key.at<u64>(8);
    const auto root = value.at<PageReference>(0);
    if (!object || !root || !reader.isValid(*root)) throw CorruptNode();
    if (high->value() == 0 && object->value() == volumeInformation) information = *root;
    return high->value() != 0 || object->value() >= volumeInformation;
  });
  if (!information) throw CorruptNode();
  reader.Traverse(*information, volumeInformation, [&](Common::ByteView key, Common::ByteView value) {
    const auto number = key.at<u64>(0);
    if (!number) throw CorruptNode();
    if (number->value() == labelKey) setLabel(value.wideText(0, value.size() / 2));
    return number->value() >= labelKey;
  });
}

void ReFSProcessor::countFreeClusters(const TreeReader& reader, const PageReference& allocator) {
  constexpr std::uint64_t allocatorId = 13;
  std::uint64_t used = 0, end = 0;
  reader.Traverse(allocator, allocatorId, [&](Common::ByteView, Common::ByteView value) {
    // A run of quarter clusters, with a bit for each whole one.
    const auto first = value.at<u64>(0), count = value.at<u64>(8);
    const auto kind = value.at<u32>(24), place = value.at<u32>(48), size = value.at<u32>(52);
    if (!size || kind->value() != 2 || first->value() < end || first->value() % clusterPages ||
        count->value() % clusterPages || first->value() > blockCount_ * clusterPages ||
        count->value() > blockCount_ * clusterPages - first->value()) {
      throw CorruptNode();
    }
    end = first->value() + count->value();
    const std::uint64_t clusters = count->value() / clusterPages;
    const Common::ByteView bits = value.part(place->value(), size->value());
    if (bits.size() != size->value() || bits.size() < (clusters + 7) / 8) throw CorruptNode();
    used += CountSetBits(bits.bytes(), clusters);
    return false;
  });
  freeBlocks_ = blockCount_ - used;
}

}  // namespace resizer
