/*
 * Converts records between their fields and the blocks that store them. Each kind has one transfer
 * function that lists its fields in order, and it runs with an Unpacker or a Packer, which offer
 * the same method names, so reading and writing can't disagree about the order. When unpacking,
 * the header's kind, version and flags must be in the record before the transfer, because they
 * decide which fields are read. When packing it is the reverse: the transfer raises version and
 * flags, and the header is made from them afterwards.
 */
#include "fdisk/ldm/vblk.h"

#include <bit>
#include <cstring>
#include <utility>

#include "common/byte_view.h"
#include "fdisk/ldm/layout.h"

namespace Fdisk::Ldm {

namespace {

// Only a record's first block has both headers. In later ones the data starts right behind the
// VblkHeader.
constexpr std::size_t dataStart = sizeof(VblkHeader) + sizeof(RecordHeader);
constexpr std::size_t longestGuidText = 63, longestText = 254;

/// A record's data goes on behind the header of its next block.
std::size_t positionAfter(std::size_t position) {
  return ++position % vblkSize == 0 ? position + sizeof(VblkHeader) : position;
}

class Unpacker {
 public:
  // Keeps a reference, so the record must outlive it. The fields are read into the same record
  // whose flags and version steer the reading.
  explicit Unpacker(const Vblk& record) : record_(record) {}
  bool ranPastEnd() const { return ranPastEnd_; }
  /// Of this many bytes of data, some weren't taken.
  bool hasLeft(std::uint32_t dataLength) const { return isCut_ || taken_ < dataLength; }

  template <class... Values>
  bool hasFlag(std::uint8_t flag, const Values&...) const {
    // The values are there only to match the Packer's method. Here the stored flags alone decide,
    // and a field without its flag isn't touched.
    return record_.flags & flag;
  }
  template <class Value>
  bool hasVersion(std::uint8_t version, const Value&) const {
    return record_.version >= version;
  }

  template <class Number>
  void fixed(Number& value) {
    value = static_cast<Number>(bigEndian(sizeof value));
  }
  template <std::size_t size>
  void fixed(std::array<std::uint8_t, size>& bytes) {
    for (std::uint8_t& byte : bytes) byte = next();
  }
  // A number is stored as a length byte and then that many bytes, the highest first: 02 01 00 is
  // 256, and a single 00 is 0.
  void number(std::uint64_t& value) { value = bigEndian(next()); }
  // Rid refuses assignment from a mere number, so one is built explicitly.
  void number(Rid& rid) { rid = Rid(bigEndian(next())); }
  void text(std::string& value, std::size_t longest) {
    value.resize(next());
    // All stored characters are taken, even those dropped below, or the next field would start in
    // the middle of this text.
    for (char& character : value) character = static_cast<char>(next());
    // Without a zero character find gives npos, the largest value, which then doesn't count in the
    // minimum.
    const std::size_t kept = std::min({value.size(), value.find('\0'), longest});
    // Remembered for hasLeft: packing the record again would lose the characters that are cut off
    // here.
    isCut_ = isCut_ || kept < value.size();
    value.resize(kept);
  }
  void guid(NamingGuid& value, RecordGuid& second) {
    // Version 3 fills only the text and leaves both arrays of bytes alone.
    if (record_.version == 3) return text(value.text, longestGuidText);
    ldmTrace("Version 4 structure unpack");
    fixed(value.bytes);
    fixed(second);
    value.text = guidText(value.bytes);
  }

 private:
  std::uint8_t next() {
    // Once past the end, it stays so and gives zeros. So the transfer functions need no checks,
    // and unpackVblk asks once when all is done.
    ranPastEnd_ = ranPastEnd_ || position_ >= record_.blocks.size();
    if (ranPastEnd_) return 0;
    // Counts data only, not the block headers that are skipped, so that it compares with the
    // header's dataLength.
    ++taken_;
    // The exchange moves on to the next data byte and yields the position before that.
    return std::to_integer<std::uint8_t>(record_.blocks[std::exchange(position_, positionAfter(position_))]);
  }
  std::uint64_t bigEndian(std::size_t length) {
    std::uint64_t value = 0;
    while (length-- > 0) value = value << 8 | next();
    return value;
  }

  const Vblk& record_;
  std::size_t position_ = dataStart;
  std::uint32_t taken_ = 0;
  bool ranPastEnd_ = false, isCut_ = false;
};

/// Gathers the bytes of the data, and raises the record's flags and version for each value that needs it.
class Packer {
 public:
  explicit Packer(Vblk& record) : record_(record) {}
  const std::vector<std::uint8_t>& data() const { return data_; }

  template <class... Values>
  bool hasFlag(std::uint8_t flag, const Values&... values) {
    // One value that isn't the default is enough to store all that share the flag. A flag already
    // set stays, so a field that was stored is stored again even when it is now zero.
    if ((... || (values != Values{}))) record_.flags |= flag;
    return record_.flags & flag;
  }
  template <class Value>
  bool hasVersion(std::uint8_t version, const Value& value) {
    // A default value raises nothing but is still stored if the version has the field.
    if (value != Value{}) record_.version = std::max(record_.version, version);
    return record_.version >= version;
  }

  template <class Number>
  void fixed(Number value) {
    bigEndian(value, sizeof value);
  }
  template <std::size_t size>
  void fixed(const std::array<std::uint8_t, size>& bytes) {
    for (const std::uint8_t byte : bytes) data_.push_back(byte);
  }
  void number(std::uint64_t value) {
    // 255 has 8 bits and takes one byte, 256 has 9 and takes (9 + 7) / 8 = 2. Zero takes none,
    // just the length byte.
    const auto length = static_cast<std::uint8_t>((std::bit_width(value) + 7) / 8);
    data_.push_back(length);
    bigEndian(value, length);
  }
  void text(std::string_view value, std::size_t longest) {
    // The limits passed in are all below 256, so the length fits its byte. Longer text is cut in
    // the blocks, not in the record.
    value = value.substr(0, longest);
    data_.push_back(static_cast<std::uint8_t>(value.size()));
    for (const char character : value) data_.push_back(static_cast<std::uint8_t>(character));
  }
  void guid(const NamingGuid& value, const RecordGuid& second) {
    // Must test the same as the Unpacker. Beyond version 3 only the bytes are stored, so a new
    // text alone wouldn't reach the blocks.
    if (record_.version == 3) return text(value.text, longestGuidText);
    ldmTrace("Version 4 structure pack");
    fixed(value.bytes);
    fixed(second);
  }

 private:
  void bigEndian(std::uint64_t value, std::size_t length) {
    while (length-- > 0) data_.push_back(static_cast<std::uint8_t>(value >> 8 * length));
  }

  Vblk& record_;
  std::vector<std::uint8_t> data_;
};

// The fields of each kind in their order, for both directions.

template <class Stream>
void transfer(Stream& stream, VolumeFields& volume) {
  stream.text(volume.VolTypeName, longestName);
  stream.text(volume.Comment, 16);
  stream.fixed(volume.VolState);
  stream.fixed(volume.VolType);
  stream.number(volume.VolNum);
  stream.fixed(volume.VolFlags);
  stream.number(volume.NumChild);
  stream.fixed(volume.LogComId);
  stream.fixed(volume.Id);
  stream.number(volume.VolSize);
  stream.number(volume.DrlSize);
  // Asked before PartType although it is stored behind it. In a version 3 record with a GUID and a
  // PartType of 0, this raises the version to 5, and the next line then stores the PartType that
  // such a version must have. The other way round it would be left out.
  const bool hasGuid = stream.hasVersion(5, volume.GUID);
  if (stream.hasVersion(4, volume.PartType)) stream.fixed(volume.PartType);
  if (hasGuid) stream.fixed(volume.GUID);
  // The optional fields follow in the order of storage, which isn't that of their bits. Sorting
  // them by flag would break the format.
  if (stream.hasFlag(0x08, volume.Prefer)) stream.number(volume.Prefer);
  if (stream.hasFlag(0x20, volume.LogRid)) stream.number(volume.LogRid);
  if (stream.hasFlag(0x40, volume.SubVolSiz)) stream.number(volume.SubVolSiz);
  if (stream.hasFlag(0x80, volume.Checkpnt)) stream.number(volume.Checkpnt);
  if (stream.hasFlag(0x10, volume.RecverSeq)) stream.fixed(volume.RecverSeq);
  if (stream.hasFlag(0x02, volume.NtMntName)) stream.text(volume.NtMntName, longestText);
  if (stream.hasFlag(0x01, volume.ExtraGuid)) stream.fixed(volume.ExtraGuid);
}

template <class Stream>
void transfer(Stream& stream, PlexFields& plex) {
  stream.text(plex.PlxState, 14);
  stream.fixed(plex.Layout);
  stream.fixed(plex.PlxFlags);
  stream.number(plex.NumChild);
  stream.fixed(plex.LogComId);
  stream.fixed(plex.Unknown);
  stream.number(plex.Parent);
  stream.number(plex.LogPart);
  // Both numbers are stored if either is set, because reading takes both when it finds the flag.
  if (stream.hasFlag(0x10, plex.StripeSiz, plex.NumCol)) {
    stream.number(plex.StripeSiz);
    stream.number(plex.NumCol);
  }
  if (stream.hasFlag(0x20, plex.SnapId)) stream.number(plex.SnapId);
  if (stream.hasFlag(0x40, plex.PlexGuid)) stream.fixed(plex.PlexGuid);
  if (stream.hasFlag(0x80, plex.DcoPlex)) stream.number(plex.DcoPlex);
}

constexpr std::uint8_t plexIndexFlag = 0x08;

template <class Stream>
void transfer(Stream& stream, SubdiskFields& subdisk) {
  stream.fixed(subdisk.Flags);
  stream.fixed(subdisk.LogComId);
  stream.fixed(subdisk.Start);
  stream.fixed(subdisk.VolOff);
  stream.number(subdisk.Size);
  stream.number(subdisk.PlexRID);
  stream.number(subdisk.DiskRID);
  // Column 0 doesn't raise the flag by itself, so the first column may have no stored index.
  if (stream.hasFlag(plexIndexFlag, subdisk.PlexIdx)) stream.number(subdisk.PlexIdx);
  if (stream.hasFlag(0x10, subdisk.Deatach)) stream.fixed(subdisk.Deatach);
  if (stream.hasFlag(0x20, subdisk.Detach)) stream.fixed(subdisk.Detach);
  if (stream.hasFlag(0x40, subdisk.Minor)) stream.number(subdisk.Minor);
  if (stream.hasFlag(0x02, subdisk.HidSec)) stream.number(subdisk.HidSec);
  if (stream.hasFlag(0x80, subdisk.OrigRid, subdisk.OrigPar)) {
    stream.number(subdisk.OrigRid);
    stream.fixed(subdisk.OrigPar);
  }
}

template <class Stream>
void transfer(Stream& stream, DiskFields& disk) {
  // Nothing here raises the version, so the one that the record has decides between text and
  // bytes.
  stream.guid(disk.DiskGuid, disk.SecondGuid);
  stream.text(disk.AltName, longestText);
  stream.fixed(disk.Flags);
  stream.fixed(disk.LogId);
}

template <class Stream>
void transfer(Stream& stream, DgFields& group) {
  stream.guid(group.DgGUID, group.SecondGuid);
  stream.fixed(group.DgFlags);
  stream.fixed(group.LogId);
  if (stream.hasFlag(0x08, group.Ncopy1, group.Ncopy2)) {
    stream.number(group.Ncopy1);
    stream.number(group.Ncopy2);
  }
  if (stream.hasFlag(0x20, group.DgVer)) stream.fixed(group.DgVer);
  if (stream.hasFlag(0x01, group.DgBaseMn)) stream.fixed(group.DgBaseMn);
}

template <class Stream>
void transferRecord(Stream& stream, Vblk& record) {
  stream.number(record.rid);
  stream.text(record.name, longestName);
  // The visit picks the transfer function by the alternative that the variant holds at that
  // moment.
  std::visit([&](auto& fields) { transfer(stream, fields); }, record.fields);
}

struct KindOfRecord {
  const char* name;
  std::uint8_t newestVersion;
  decltype(Vblk::fields) emptyFields;
};

/// Null for a kind that isn't known.
const KindOfRecord* findKind(unsigned kind) {
  // The order must be that of VblkKind and of the variant's alternatives: kind 2 is kinds[1],
  // whose fields have index 1, and Vblk::kind() adds the 1 again.
  static const KindOfRecord kinds[] = {{"Volume", 5, VolumeFields{}},
                                       {"Plex", 3, PlexFields{}},
                                       {"Subdisk", 3, SubdiskFields{}},
                                       {"Disk", 4, DiskFields{}},
                                       {"Dg", 4, DgFields{}}};
  return kind >= 1 && kind <= std::size(kinds) ? &kinds[kind - 1] : nullptr;
}

void traceSubdisk(const SubdiskFields& subdisk, bool hasPlexIndex) {
  // The format %x takes an unsigned int, so only the low 32 bits of each number are shown.
  const auto low = [](std::uint64_t value) { return static_cast<unsigned>(value); };
  ldmTrace("    Unpack: sd flags       = %x", subdisk.Flags);
  ldmTrace("    Unpack: log commit id  = %x", low(subdisk.LogComId));
  ldmTrace("    Unpack: subdisk start  = %x", low(subdisk.Start));
  ldmTrace("    Unpack: volume offset  = %x", low(subdisk.VolOff));
  ldmTrace("    Unpack: size           = %x", low(subdisk.Size));
  ldmTrace("    Unpack: parent RID     = %x", low(subdisk.PlexRID));
  ldmTrace("    Unpack: disk   RID     = %x", low(subdisk.DiskRID));
  ldmTrace(hasPlexIndex ? "    Unpack:   plex index    = %x" : "    NoUnpack: plex index    = %x",
           low(subdisk.PlexIdx));
}

/// Data that fills its last block to the end gets one more, with nothing but a header.
std::uint32_t blocksFor(std::size_t dataLength) {
  return static_cast<std::uint32_t>((sizeof(RecordHeader) + dataLength) / (vblkSize - sizeof(VblkHeader)) + 1);
}

}  // namespace

bool unpackVblk(Vblk& record) {
  ldmTrace("  Unpack Record");
  const auto header = Common::ByteView(record.blocks).at<RecordHeader>(sizeof(VblkHeader));
  if (!header) return false;
  // The low four bits are the kind, the high four the version: 0x35 is a Dg of version 3.
  const unsigned number = header->versionAndKind & 0x0F;
  ldmTrace("  Record type = %d", number);
  const KindOfRecord* kind = findKind(number);
  if (!kind) return false;
  ldmTrace("  Unpack %s", kind->name);
  record.version = header->versionAndKind >> 4;
  // A newer version may have fields that the transfer functions don't know, so it is refused
  // rather than misread.
  if (record.version < 3 || record.version > kind->newestVersion) return false;
  record.flags = header->flags;
  // The variant must hold the header's kind before the transfer, which goes by its alternative.
  if (record.fields.index() != kind->emptyFields.index()) record.fields = kind->emptyFields;

  Unpacker stream(record);
  transferRecord(stream, record);
  if (const auto* subdisk = record.as<SubdiskFields>()) traceSubdisk(*subdisk, record.flags & plexIndexFlag);
  // If the header says 60 bytes and the fields took 52, the other 8 are unknown data. A text that
  // was cut counts too.
  record.holdsMore = stream.hasLeft(header->dataLength.value());
  // After false the fields may be partly filled, with zeros for what lay past the end.
  return !stream.ranPastEnd();
}

// Packs the whole record just to learn its length, for the length depends on the flags and the
// version that packing raises.
std::uint32_t vblkBlockCount(Vblk& record) {
  Packer stream(record);
  transferRecord(stream, record);
  return blocksFor(stream.data().size());
}

void packVblk(Vblk& record) {
  Packer stream(record);
  transferRecord(stream, record);
  const std::size_t size = blocksFor(stream.data().size()) * vblkSize;
  // If the number of blocks stays the same, their headers and the bytes behind the data stay too.
  // Otherwise everything starts as zeros, headers included.
  if (record.blocks.size() != size) record.blocks.assign(size, std::byte{});

  RecordHeader header{};
  header.flags = record.flags;
  // Comes after the transfer, which may have raised flags and version. A volume of version 5 gives
  // 0x51.
  header.versionAndKind = static_cast<std::uint8_t>(record.version << 4 | static_cast<std::uint8_t>(record.kind()));
  header.dataLength = static_cast<std::uint32_t>(stream.data().size());
  std::memcpy(&record.blocks[sizeof(VblkHeader)], &header, sizeof header);
  std::size_t position = dataStart;
  for (const std::uint8_t byte : stream.data()) {
    record.blocks[position] = std::byte{byte};
    position = positionAfter(position);
  }
}

std::string guidText(const RecordGuid& guid) {
  constexpr char digits[] = "0123456789abcdef";
  std::string text;
  for (std::size_t i = 0; i < guid.size(); ++i) {
    // Gives groups of 8, 4, 4, 4 and 12 digits, with the bytes in their stored order.
    if (i == 4 || i == 6 || i == 8 || i == 10) text += '-';
    text += {digits[guid[i] >> 4], digits[guid[i] & 15]};
  }
  return text;
}

RecordGuid guidOfText(const std::string& text) {
  RecordGuid guid{};
  std::size_t digits = 0;
  for (const char character : text) {
    if (character == '-') continue;
    // Setting this bit turns 'A' into 'a' and leaves lower case as it is. Digits are tested on the
    // character itself.
    const char lower = static_cast<char>(character | 0x20);
    const bool isDigit = character >= '0' && character <= '9', isLetter = lower >= 'a' && lower <= 'f';
    // The count is tested before guid is indexed, so a 33rd digit can't write behind its end.
    if (digits == 2 * guid.size() || (!isDigit && !isLetter)) return {};
    std::uint8_t& byte = guid[digits++ / 2];
    // Two digits share a byte: '4' makes it 0x04, then 'a' shifts that up and gives 0x4A.
    byte = static_cast<std::uint8_t>(byte << 4 | (isDigit ? character - '0' : lower - 'a' + 10));
  }
  // Dashes may be anywhere or missing, but there must be exactly 32 digits.
  return digits == 2 * guid.size() ? guid : RecordGuid{};
}

}  // namespace Fdisk::Ldm
