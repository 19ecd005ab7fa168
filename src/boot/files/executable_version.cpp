#include "boot/files/executable_version.h"

#include <boost/endian/buffers.hpp>

#include "boot/files/files.h"
#include "boot/files/texts.h"

namespace kel {
namespace {

using boost::endian::little_uint16_buf_t;
using boost::endian::little_uint32_buf_t;

/// With the first field of the optional header. The sections' headers follow that one.
struct PeHeader {
  little_uint16_buf_t signature;  // "PE"
  little_uint16_buf_t zero;
  little_uint16_buf_t machine;
  little_uint16_buf_t sectionCount;
  std::array<little_uint32_buf_t, 3> timeAndSymbols;
  little_uint16_buf_t optionalHeaderSize;
  little_uint16_buf_t characteristics;
  little_uint16_buf_t magic;
};
static_assert(sizeof(PeHeader) == 26);

struct SectionHeader {
  std::array<char, 8> name;
  little_uint32_buf_t virtualSize;
  little_uint32_buf_t virtualAddress;
  little_uint32_buf_t rawSize;
  little_uint32_buf_t rawOffset;
  std::array<little_uint32_buf_t, 4> relocationsAndFlags;
};
static_assert(sizeof(SectionHeader) == 40);

/// Its entries follow it, the named ones first.
struct ResourceDirectory {
  std::array<little_uint32_buf_t, 3> flagsTimeAndVersion;
  little_uint16_buf_t namedCount;
  little_uint16_buf_t idCount;
};
static_assert(sizeof(ResourceDirectory) == 16);

struct ResourceEntry {
  little_uint32_buf_t id;
  little_uint32_buf_t offset;  // from the root; with the highest bit, of a further directory
};
static_assert(sizeof(ResourceEntry) == 8);

struct FixedFileInfo {
  little_uint32_buf_t signature;
  little_uint32_buf_t structureVersion;
  little_uint16_buf_t minor;
  little_uint16_buf_t major;
  std::array<little_uint32_buf_t, 10> rest;
};
static_assert(sizeof(FixedFileInfo) == 52);

constexpr std::uint16_t dosSignature = 0x5A4D, peSignature = 0x4550;  // "MZ" and "PE"
constexpr std::uint32_t placeOfPeHeader = 60;
constexpr std::uint16_t magicOf32Bits = 0x10B, magicOf64Bits = 0x20B;
constexpr std::uint32_t resourcesAtIn32Bits = 136, resourcesAtIn64Bits = 152;  // from the PE header
constexpr std::uint32_t checksumAt = 88;                                       // likewise
constexpr std::uint32_t highestBit = 0x80000000;
constexpr std::uint32_t anyResource = 0, versionResource = 16;
constexpr std::uint32_t fixedInfoSignature = 0xFEEF04BD;
constexpr std::uint32_t fixedInfoWithin = 200;  // bytes of the resource

struct Sections {
  ImageWindow file;
  std::uint64_t table;
  std::uint32_t count;

  std::optional<SectionHeader> header(std::uint64_t index) const {
    return file.at<SectionHeader>(table + index * sizeof(SectionHeader));
  }

  /// From where the address lies in the file to the end of its section.
  std::optional<ImageWindow> find(std::uint32_t address) const {
    for (std::uint64_t i = 0; i < count; ++i) {
      const auto section = header(i);
      if (!section) break;
      if (address < section->virtualAddress.value()) continue;
      const std::uint64_t offset = address - section->virtualAddress.value();
      if (offset >= section->virtualSize.value() || offset >= section->rawSize.value()) continue;
      return ImageWindow{file.file, section->rawOffset.value() + offset, section->rawSize.value() - offset};
    }
    return std::nullopt;
  }
};

/// Where the first entry of this kind and id leads.
std::optional<std::uint32_t> findResourceEntry(const ImageWindow& resources, std::uint64_t place, bool wantsDirectory,
                                               std::uint32_t id) {
  const auto directory = resources.at<ResourceDirectory>(place);
  if (!directory) return std::nullopt;
  const std::uint32_t named = directory->namedCount.value();
  for (std::uint64_t i = id == anyResource ? 0 : named; i < named + directory->idCount.value(); ++i) {
    const auto entry = resources.at<ResourceEntry>(place + sizeof *directory + i * sizeof(ResourceEntry));
    if (!entry) break;
    if (id != anyResource && (entry->id.value() & ~highestBit) != id) continue;
    if (((entry->offset.value() & highestBit) != 0) == wantsDirectory) return entry->offset.value() & ~highestBit;
  }
  return std::nullopt;
}

/// The tree's levels are type, resource and language. A leaf begins with the address of its data.
std::optional<std::uint32_t> findVersionAddress(const ImageWindow& resources) {
  auto place = findResourceEntry(resources, 0, true, versionResource);
  if (place) place = findResourceEntry(resources, *place, true, anyResource);
  if (place) place = findResourceEntry(resources, *place, false, anyResource);
  std::uint32_t address = 0;
  return place && resources.readImageU32(*place, address) ? std::optional(address) : std::nullopt;
}

struct Image {
  std::uint64_t headerAt;
  bool is64Bit;
  Sections sections;
};

std::optional<Image> readHeaders(const ImageWindow& file) {
  std::uint16_t signature = 0;
  std::uint32_t headerAt = 0;
  if (!file.readImageU16(0, signature) || signature != dosSignature) return std::nullopt;
  if (!file.readImageU32(placeOfPeHeader, headerAt)) return std::nullopt;
  const auto header = file.at<PeHeader>(headerAt);
  if (!header || header->signature.value() != peSignature) return std::nullopt;
  const std::uint16_t magic = header->magic.value();
  if (magic != magicOf32Bits && magic != magicOf64Bits) return std::nullopt;
  const std::uint64_t table = std::uint64_t{headerAt} + offsetof(PeHeader, magic) + header->optionalHeaderSize.value();
  return Image{headerAt, magic == magicOf64Bits, {file, table, header->sectionCount.value()}};
}

std::optional<ImageWindow> findVersionResource(const Image& image) {
  const Sections& sections = image.sections;
  std::uint32_t root = 0;
  if (!sections.file.readImageU32(image.headerAt + (image.is64Bit ? resourcesAtIn64Bits : resourcesAtIn32Bits), root))
    return std::nullopt;
  const auto resources = root != 0 ? sections.find(root) : std::nullopt;
  const auto address = resources ? findVersionAddress(*resources) : std::nullopt;
  return address ? sections.find(*address) : std::nullopt;
}

/// The sum of all 16-bit words but its own, with the carries added in, and the length.
std::uint32_t computeChecksum(std::string_view image, std::uint64_t ownPlace) {
  std::uint64_t sum = 0;
  for (std::size_t place = 0; place < image.size(); ++place) {
    const bool isOwn = place - ownPlace < sizeof(std::uint32_t);
    if (!isOwn) sum += std::uint32_t{static_cast<std::uint8_t>(image[place])} << place % 2 * 8;
  }
  while (sum >> 16) sum = (sum & 0xFFFF) + (sum >> 16);
  return static_cast<std::uint32_t>(sum + image.size());
}

}  // namespace

bool ImageWindow::readImageU16(std::uint64_t offset, std::uint16_t& value) const {
  const auto stored = at<little_uint16_buf_t>(offset);
  if (stored) value = stored->value();
  return stored.has_value();
}

bool ImageWindow::readImageU32(std::uint64_t offset, std::uint32_t& value) const {
  const auto stored = at<little_uint32_buf_t>(offset);
  if (stored) value = stored->value();
  return stored.has_value();
}

std::optional<ExecutableVersion> probeExecutableImage(i_dir& directory, const char16_t* name) {
  const auto file = directory.openRead(name, true);
  const auto image = file ? readHeaders(ImageWindow{*file}) : std::nullopt;
  const auto resource = image ? findVersionResource(*image) : std::nullopt;
  for (std::uint32_t place = 0; resource && place < fixedInfoWithin; place += 4) {
    const auto info = resource->at<FixedFileInfo>(place);
    if (!info) break;
    if (info->signature.value() == fixedInfoSignature)
      return ExecutableVersion{info->major.value(), info->minor.value()};
  }
  return std::nullopt;
}

bool isWholeImage(std::string_view bytes) {
  const auto contents = makeBufferFile(bytes.data(), bytes.size());
  const ImageWindow file{*contents, 0, bytes.size()};
  const auto image = readHeaders(file);
  if (!image || image->sections.count == 0) return false;
  for (std::uint32_t i = 0; i < image->sections.count; ++i) {
    const auto section = image->sections.header(i);
    if (!section || std::uint64_t{section->rawOffset.value()} + section->rawSize.value() > bytes.size()) return false;
  }
  std::uint32_t checksum = 0;
  return file.readImageU32(image->headerAt + checksumAt, checksum) &&
         (checksum == 0 || !findVersionResource(*image) ||
          checksum == computeChecksum(bytes, image->headerAt + checksumAt));
}

std::optional<int> compareExecutableVersions(i_dir& firstDirectory, const char16_t* firstName, i_dir& secondDirectory,
                                             const char16_t* secondName) {
  const auto first = probeExecutableImage(firstDirectory, firstName);
  const auto second = probeExecutableImage(secondDirectory, secondName);
  if (!first || !second) return std::nullopt;
  return (*first > *second) - (*first < *second);
}

std::optional<ExecutableVersion> probeNtKernel(i_dir& root, const Common::WString& systemRoot) {
  const auto windows = root.openDir(systemRoot.c_str());
  return windows ? probeExecutableImage(*windows, u"system32\\ntoskrnl.exe") : std::nullopt;
}

char ntldrVersionChar(i_dir& directory) {
  constexpr std::string_view mark = "OS Loader V";
  std::string loader;
  if (readFile(directory, u"ntldr", largestBootFile, loader).failed()) return 0;
  const std::int32_t place = findText(loader, mark);
  return place < 0 ? '\0' : loader[static_cast<std::size_t>(place) + mark.size()];
}

}  // namespace kel
