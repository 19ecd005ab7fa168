/*
 * Reads and changes the install partition, the prefix and the sizes in the header of a GRUB 2 core
 * image, for three layouts behind one interface. createBootInformation() picks the layout by the
 * header's first bytes. Where the prefix lies in the packed part, the caller asks for
 * compressedPart(), unpacks it and hands it over with setUncompressedPart(); until then prefix()
 * is empty and setPrefix() refuses. All changes are made in the object's own copies, and the
 * caller has to pack the part again, report its new size and write both back.
 */
#include "boot/grub/grub2/boot_information.h"

#include "boot/grub/grub2/module_list.h"
#include "boot/grub/grub2/volume_names.h"
#include "boot/grub/grub_messages.h"
#include "texts/grub.h"

namespace kel::Grub2 {
namespace {

// Of the two older generations.
constexpr std::size_t installPartitionAt = 20, bsdPartitionAt = 24, prefixField = 64;

// Resizing pads a short text with zeros up to the field's size, so nothing of a longer old text
// remains, and the bytes behind the field keep their places.
void fill(std::string& bytes, std::size_t offset, std::size_t size, std::string text) {
  text.resize(size);
  bytes.replace(offset, size, text);
}

// The sizes come from the disk and decide how much memory is allocated for unpacking, so a part
// above 32 MiB, an empty one, or one that would grow by packing is turned down here.
std::optional<CompressedPart> ifPlausible(const CompressedPart& part) {
  constexpr std::uint64_t largest = 32 << 20;
  const bool isPlausible =
      part.compressedSize != 0 && part.compressedSize <= part.uncompressedSize && part.uncompressedSize <= largest;
  return isPlausible ? std::optional(part) : std::nullopt;
}

/// All stands in the header.
class BootInformationVer1 final : public BootInformation {
 public:
  // The fields end at 28 + 64 = 92 bytes; a shorter header throws in the base class, so that later
  // reads and writes stay inside it.
  explicit BootInformationVer1(std::string_view header) : BootInformation(header, prefixAt + prefixField) {}

  std::uint32_t installPartition() const override { return word(installPartitionAt); }
  void setInstallPartition(std::uint32_t partition) override {
    setWord(installPartitionAt, partition);
    // This word belonged to the partition that was set before, so it is reset along with it.
    setWord(bsdPartitionAt, noInstallPartition);
  }
  std::string prefix() const override { return textIn(partOf(header_, prefixAt, prefixField)); }
  bool setPrefix(const std::string& text) override {
    // At most 63 characters fit, because a zero must stay behind the text to end it.
    if (text.size() < prefixField) fill(header_, prefixAt, prefixField, text);
    return text.size() < prefixField;
  }

 private:
  static constexpr std::size_t prefixAt = 28;
};

/// The packed part begins with the prefix.
class BootInformationVer2 final : public BootInformation {
 public:
  explicit BootInformationVer2(std::string_view header) : BootInformation(header, redundancyAt + sizeof(le32)) {}

  std::uint32_t installPartition() const override { return word(installPartitionAt); }
  void setInstallPartition(std::uint32_t partition) override {
    setWord(installPartitionAt, partition);
    setWord(bsdPartitionAt, noInstallPartition);
    setWord(redundancyAt, 0);
  }
  std::string prefix() const override { return textIn(partOf(part_, 0, prefixField)); }
  bool setPrefix(const std::string& text) override {
    if (part_.empty() || text.size() > prefixField) return false;
    // An equal text is not written again, which keeps the bytes behind its end as they were, and
    // so an unchanged part stays identical.
    if (text != prefix()) fill(part_, 0, prefixField, text);
    return true;
  }

  std::optional<CompressedPart> compressedPart() const override {
    // Added in 64 bits, since two 32-bit words from the disk could wrap round and pass the next
    // test. The first 3280 bytes are stored unpacked: sizes that add up to 30,000 leave 26,720 for
    // the packed part.
    const std::uint64_t size = std::uint64_t{word(modulesSizeAt)} + word(kernelSizeAt);
    if (size < rawSize) return std::nullopt;
    return ifPlausible({rawSize, rawSize, word(compressedSizeAt), size - rawSize});
  }
  bool setUncompressedPart(std::string part) override {
    part_ = std::move(part);
    // A part too short for the prefix field is dropped, so that an empty part_ is the one sign for
    // "not unpacked" that the other methods need to test.
    if (part_.size() < prefixField) part_.clear();
    return !part_.empty();
  }
  void setCompressedSize(std::uint32_t size) override { setWord(compressedSizeAt, size); }

 private:
  static constexpr std::size_t modulesSizeAt = 8, kernelSizeAt = 12, compressedSizeAt = 16, redundancyAt = 28;
  static constexpr std::uint64_t rawSize = 3280;
};

/// The prefix is an entry of the list of modules.
class BootInformationVer3 final : public BootInformation {
 public:
  explicit BootInformationVer3(std::string_view header) : BootInformation(header, 28) {}

  std::uint32_t installPartition() const override { return noInstallPartition; }
  void setInstallPartition(std::uint32_t) override {}
  std::string prefix() const override { return textOf(ModuleType::prefix); }
  bool setPrefix(const std::string& text) override {
    auto field = find(ModuleType::prefix);
    // Without such an entry there is no place for the text, and the answer is false. An equal text
    // is a success that changes nothing, so the redundancy word keeps its value too.
    if (!field || text == prefix()) return field.has_value();
    // The text needs one byte more for its closing zero. This must come before fill(), which uses
    // the new size that grow() puts into the field.
    if (text.size() >= field->size) grow(*field, text.size() + 1);
    fill(part_, field->offset, field->size, text);
    setWord(redundancyAt, 0);
    return true;
  }
  std::string builtInCommands() const override { return textOf(ModuleType::commands); }

  std::optional<CompressedPart> compressedPart() const override {
    return ifPlausible({2048, 4096, word(compressedSizeAt), word(uncompressedSizeAt)});
  }
  bool setUncompressedPart(std::string part) override {
    // The list is looked up before the part is moved away. What is kept is an offset, so it stays
    // right when part_ gets a new buffer. When no list is found, both members are emptied
    // together.
    list_ = findModuleList(part);
    part_ = list_ ? std::move(part) : std::string();
    return list_.has_value();
  }
  void setCompressedSize(std::uint32_t size) override {
    setWord(compressedSizeAt, size);
    setWord(redundancyAt, 0);
  }

  bool deviceInPrefix() const override { return true; }
  std::uint32_t deviceNameFlags() const override { return DeviceNames::all; }
  bool lacksRedundancy() const override { return word(redundancyAt) == 0; }

 private:
  static constexpr std::size_t compressedSizeAt = 8, uncompressedSizeAt = 12;
  /// The length of the error-correcting data that the installer adds. With it, GRUB would undo every change at its
  /// start.
  static constexpr std::size_t redundancyAt = 16;

  // The list's end is counted from the list's own start, so both bounds are made relative to the
  // part before the search.
  std::optional<ModulePayload> find(std::uint32_t type) const {
    if (!list_) return std::nullopt;
    const auto list = fieldAt<ModuleList32>(part_, *list_);
    return findModule(part_, *list_ + sizeof list, *list_ + list.end.value(), type);
  }

  std::string textOf(std::uint32_t type) const {
    const auto field = find(type);
    return field ? textIn(partOf(part_, field->offset, field->size)) : "";
  }

  // Makes room in whole steps of 4 bytes: from 12 to 15 bytes takes one step, and the field
  // becomes 16. The entry's size, the list's end and the header's uncompressed size must all grow
  // by the same amount, or the entries behind this one could not be found. Both headers lie in
  // front of the insertion, so their offsets hold. The zeros go in at the field's start and push
  // the old text back; the caller then overwrites the whole field.
  void grow(ModulePayload& field, std::size_t size) {
    const auto more = static_cast<std::uint32_t>(sectorsFor(size - field.size, sizeof(le32)) * sizeof(le32));
    auto list = fieldAt<ModuleList32>(part_, *list_);
    auto header = fieldAt<ModuleHeader>(part_, field.offset - sizeof(ModuleHeader));
    list.end = list.end.value() + more;
    header.size = header.size.value() + more;
    storeAt(part_, *list_, list);
    storeAt(part_, field.offset - sizeof header, header);
    part_.insert(field.offset, more, '\0');
    field.size += more;
    setWord(uncompressedSizeAt, part_.size());
  }

  std::optional<std::size_t> list_;
};

}  // namespace

BootInformation::BootInformation(std::string_view header, std::size_t shortest) : header_(header) {
  if (header.size() < shortest) throw grubError(Text::coreImageDamaged);
}

std::uint32_t BootInformation::deviceNameFlags() const { return DeviceNames::lvm | DeviceNames::md; }

std::uint32_t BootInformation::word(std::size_t offset) const { return fieldAt<le32>(header_, offset).value(); }

void BootInformation::setWord(std::size_t offset, std::uint64_t value) {
  storeAt(header_, offset, le32(static_cast<std::uint32_t>(value)));
}

std::unique_ptr<BootInformation> createBootInformation(std::string_view header) {
  // It begins with a far jump over its fields, whose length tells the generation.
  constexpr std::uint8_t shortestOfVer1 = 0x5C, shortestOfVer2 = 0x20;
  // Either mark is enough: the opcode of a far jump in the first byte, or 0x82 in the third. The
  // length test comes first, as all three bytes are read.
  if (header.size() < 3 || (header[0] != '\xEA' && header[2] != '\x82')) throw grubError(Text::coreImageDamaged);
  const auto length = static_cast<std::uint8_t>(header[1]);
  // The limits are where the fields of a generation end: 28 + 64 = 0x5C for the first and 28 + 4 =
  // 0x20 for the second. They are tested from the largest down, since the first generation passes
  // the second test as well.
  if (length >= shortestOfVer1) return std::make_unique<BootInformationVer1>(header);
  if (length >= shortestOfVer2) return std::make_unique<BootInformationVer2>(header);
  return std::make_unique<BootInformationVer3>(header);
}

}  // namespace kel::Grub2
