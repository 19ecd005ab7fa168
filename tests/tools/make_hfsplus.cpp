// make_hfsplus [-j|-a|-x] BLOCKSIZE IMAGE: lays out an empty HFS+ volume named "Empty". Debian has no tool for it. Its
// trees are as small as can be, so that they soon have to grow. For -j it has a journal, for -x it is an HFSX in which
// case counts, its root folder without the flag for a count of folders, as mkfs.hfsplus makes it, and for -a it has the
// file "tagged": its attribute "short" says "value", and "long" lies in a fork of ten extents, the bytes of each its
// own letter.
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

namespace {

using Bytes = std::string;

// The date fits 32 unsigned bits, the width in which it is stored. taggedFile may equal the id of
// the journal's info file, because one run makes either the journal or the attributes.
constexpr std::uint64_t nodeSize = 4096, firstNodes = 4, journalSize = 512 << 10, date = 3'800'000'000, taggedFile = 17;

// Puts the highest byte first, as HFS+ stores its numbers: 0x1234 in two bytes gives 12 34. Bits
// above the width are dropped silently.
Bytes big(std::uint64_t value, unsigned width) {
  Bytes bytes;
  while (width-- != 0) bytes += static_cast<char>(value >> 8 * width);
  return bytes;
}

// The size must not be below that of the bytes: the difference would wrap around and append()
// would throw.
Bytes padded(Bytes bytes, std::size_t size) { return bytes.append(size - bytes.size(), '\0'); }

// The length in front counts 16-bit units, not bytes, so "Empty" takes 2 + 10 bytes. Each char
// becomes one unit, which is right for ASCII only.
Bytes name(const std::string& text) {
  Bytes bytes = big(text.size(), 2);
  for (const char letter : text) bytes += big(static_cast<unsigned char>(letter), 2);
  return bytes;
}

// A descriptor of 14 bytes, the records, free space, and at the node's very end the table of
// offsets. That table runs backwards: the last two bytes locate the first record, and the
// frontmost entry tells where the free space starts. Records that don't fit make padded() throw.
Bytes node(int kind, unsigned height, const std::vector<Bytes>& records) {
  Bytes front =
            big(0, 8) + big(static_cast<std::uint8_t>(kind), 1) + big(height, 1) + big(records.size(), 2) + big(0, 2),
        offsets;
  for (const Bytes& record : records) {
    offsets = big(front.size(), 2) + offsets;
    front += record;
  }
  offsets = big(front.size(), 2) + offsets;
  return padded(front, nodeSize - offsets.size()) + offsets;
}

/// With records, they make its only leaf.
Bytes tree(unsigned longestKey, unsigned attributes, const std::vector<Bytes>& records, unsigned compareType = 0) {
  // Also serves as a number: the depth, the root, the first leaf and the last leaf are all 1 with
  // records and 0 without, since node 0 is the header.
  const unsigned leaf = !records.empty();
  const Bytes header = big(leaf, 2) + big(leaf, 4) + big(records.size(), 4) + big(leaf, 4) + big(leaf, 4) +
                       big(nodeSize, 2) + big(longestKey, 2) + big(firstNodes, 4) + big(firstNodes - 1 - leaf, 4) +
                       big(0, 2) + big(firstNodes * nodeSize, 4) + big(compareType, 2) + big(attributes, 4);
  // One bit for each node, the highest first: 0xC0 marks header and leaf as used, 0x80 the header
  // alone. The size makes the header node exactly full: 14 + 106 + 128 + 3840 bytes and four
  // offsets of two bytes are 4096.
  const Bytes map = padded(big(leaf ? 0xC0 : 0x80, 1), nodeSize - 256);
  return padded(node(1, 0, {padded(header, 106), Bytes(128, '\0'), map}) + (leaf ? node(-1, 1, records) : ""),
                firstNodes * nodeSize);
}

// The key's length leaves out its own two bytes: 16 for "Empty", 6 for the empty name of a thread
// record. Nothing sorts the records later, so callers add them by rising parent, then name.
Bytes catalogRecord(unsigned parent, const std::string& itemName, const Bytes& data) {
  return big(4 + name(itemName).size(), 2) + big(parent, 4) + name(itemName) + data;
}

// The 88 bytes that folder and file records have in common. A file's record goes on with two forks
// of 80 bytes, hence the 248 to which callers pad it.
Bytes item(unsigned type, unsigned flags, unsigned valence, unsigned id, unsigned mode) {
  return padded(big(type, 2) + big(flags, 2) + big(valence, 4) + big(id, 4) + big(date, 4) + big(date, 4) +
                    Bytes(22, '\0') + big(mode, 2),
                88);
}

Bytes attributeRecord(const std::string& attribute, std::uint64_t startBlock, unsigned type, const Bytes& data) {
  const Bytes key = big(0, 2) + big(taggedFile, 4) + big(startBlock, 4) + name(attribute);
  return big(key.size(), 2) + key + big(type, 4) + big(0, 4) + data;
}

// Blocks are handed out from the front and never given back: next_ only grows, so every structure
// lies in one piece behind the one before. The image must exist already, and its size becomes the
// volume's.
class Maker {
 public:
  Maker(const char* path, std::uint64_t blockSize)
      : image_(path, std::ios::in | std::ios::out | std::ios::binary),
        bytes_(std::filesystem::file_size(path)),
        blockSize_(blockSize),
        next_(blocksFor(1536)) {}

  // The order matters: the journal and the attributes add catalog records, so they come before the
  // catalog's tree, and the bitmap and the headers need the final next_, so they come last.
  bool make(char option) {
    const bool isJournaled = option == 'j', hasAttributes = option == 'a', isExtended = option == 'x';
    constexpr unsigned exactNames = 0xBC;
    // The block in which the second header begins, 1024 bytes before the end. For 1 MiB in blocks
    // of 4096 it is 255 of 256; in blocks of 512 it is 2046 of 2048, and two blocks are kept.
    const std::uint64_t total = bytes_ / blockSize_, firstOfEnd = std::min(total, (bytes_ - 1024) / blockSize_);
    const std::uint64_t bitmapBlock = next_;
    const unsigned fileCount = isJournaled ? 2 : hasAttributes;
    // Only reserves the place, filled with zeros. The real bits are written once all the other
    // forks have their blocks.
    const Bytes bitmapFork = addFork(Bytes(blocksFor((total + 7) / 8) * blockSize_, '\0'));
    std::vector<Bytes> records{catalogRecord(1, "Empty", item(1, 0, fileCount, 2, 040755)),
                               catalogRecord(2, "", big(3, 2) + big(1, 6) + name("Empty"))};
    const std::uint64_t infoBlock = isJournaled ? addJournal(records) : 0;
    const Bytes attributesFork = hasAttributes ? addAttributes(records) : "";
    const Bytes extentsFork = addFork(tree(10, 2, {})),
                catalogFork = addFork(tree(516, 6, records, isExtended ? exactNames : 0));

    Bytes bitmap((total + 7) / 8, '\0');
    // Used are all blocks below next_ and those from firstOfEnd on. The highest bit stands for the
    // lowest block: block 10 is 0x20 in byte 1.
    for (std::uint64_t block = 0; block < total; ++block) {
      if (block < next_ || block >= firstOfEnd)
        bitmap[block / 8] = static_cast<char>(bitmap[block / 8] | 0x80 >> block % 8);
    }
    write(bitmapBlock * blockSize_, bitmap);
    // The attributes' fork may be an empty string, because only the unused startup fork follows it
    // and padded() fills both with zeros.
    const Bytes header = (isExtended ? "HX" + big(5, 2) : "H+" + big(4, 2)) + big(isJournaled ? 0x2100 : 0x100, 4) +
                         (isJournaled ? "HFSJ" : "10.0") + big(infoBlock, 4) + big(date, 4) + big(date, 4) + big(0, 8) +
                         big(fileCount, 4) + big(0, 4) + big(blockSize_, 4) + big(total, 4) +
                         big(firstOfEnd - next_, 4) + big(next_, 4) + big(65536, 4) + big(65536, 4) + big(18, 4) +
                         big(0, 4) + big(1, 8) + Bytes(32, '\0') + bitmapFork + extentsFork + catalogFork +
                         attributesFork;
    for (const std::uint64_t place : {std::uint64_t{1024}, bytes_ - 1024}) write(place, padded(header, 512));
    // A stream that has failed stays failed, so this one test also covers the opening and all
    // earlier writes.
    return static_cast<bool>(image_.flush());
  }

 private:
  std::uint64_t blocksFor(std::uint64_t bytes) const { return (bytes + blockSize_ - 1) / blockSize_; }
  void write(std::uint64_t place, const Bytes& bytes) { image_.seekp(static_cast<std::streamoff>(place)) << bytes; }

  // Writes the contents to the next free blocks and answers the 80 bytes that describe them: size,
  // clump size, block count and one extent, the other seven being zero.
  Bytes addFork(const Bytes& contents) {
    const std::uint64_t first = next_, count = blocksFor(contents.size());
    write(first * blockSize_, contents);
    next_ += count;
    return padded(big(contents.size(), 8) + big(contents.size(), 4) + big(count, 4) + big(first, 4) + big(count, 4),
                  80);
  }

  /// Answers its info block. Whoever changes the volume first sets the journal up.
  std::uint64_t addJournal(std::vector<Bytes>& records) {
    const std::uint64_t infoBlock = next_;
    // Padded to exactly one block, so that the journal, which is added next, really starts at
    // infoBlock + 1, the place given here.
    const Bytes info =
        addFork(padded(padded(big(5, 4), 36) + big((infoBlock + 1) * blockSize_, 8) + big(journalSize, 8), blockSize_));
    const Bytes journal = addFork(Bytes(journalSize, '\0'));
    records.push_back(catalogRecord(2, ".journal", padded(item(2, 2, 0, 16, 0100000) + journal, 248)));
    records.push_back(catalogRecord(2, ".journal_info_block", padded(item(2, 2, 0, 17, 0100000) + info, 248)));
    records.push_back(catalogRecord(16, "", big(4, 2) + big(2, 6) + name(".journal")));
    records.push_back(catalogRecord(17, "", big(4, 2) + big(2, 6) + name(".journal_info_block")));
    return infoBlock;
  }

  /// In falling order, so that no extent joins the next.
  Bytes addAttributes(std::vector<Bytes>& records) {
    constexpr unsigned extents = 10, inRecord = 8;
    Bytes value, places[2];
    // Each letter goes in front of those before it, so the disk holds "j" first and "a" last.
    for (unsigned i = 0; i < extents; ++i) value.insert(0, blockSize_, static_cast<char>('a' + i));
    const std::uint64_t first = next_;
    addFork(value);
    // Extent 0 is the last block, with the letter "a", and extent 9 the first, with "j". Read in
    // the order of the extents, the value runs from "a" to "j". Eight extents go to places[0], two
    // to places[1].
    for (unsigned i = 0; i < extents; ++i) places[i / inRecord] += big(first + extents - 1 - i, 4) + big(1, 4);
    // One byte less than the ten blocks hold, so that the value's size and the space it takes
    // differ.
    const Bytes fork = big(value.size() - 1, 8) + big(0, 4) + big(extents, 4) + places[0];

    constexpr unsigned hasThread = 2, hasAttributes = 4;
    records.push_back(
        catalogRecord(2, "tagged", padded(item(2, hasThread | hasAttributes, 0, taggedFile, 0100644), 248)));
    records.push_back(catalogRecord(taggedFile, "", big(4, 2) + big(2, 6) + name("tagged")));
    // In key order: by name, then by start block. The second "long" record starts at block 8,
    // because the eight extents before it have one block each. "value" is padded to six bytes to
    // keep the record's length even.
    return addFork(
        tree(266, 6,
             {attributeRecord("long", 0, 0x20, fork), attributeRecord("long", inRecord, 0x30, padded(places[1], 64)),
              attributeRecord("short", 0, 0x10, big(0, 4) + big(5, 4) + padded("value", 6))}));
  }

  std::fstream image_;
  const std::uint64_t bytes_, blockSize_;
  std::uint64_t next_;  // the first free block
};

}  // namespace

int main(int count, char** arguments) {
  // Block size and image are counted from the end, so they are found with and without an option.
  // Without one, make() gets a blank, which matches no option.
  const std::string option = count == 4 ? arguments[1] : "";
  if (count != 3 && option != "-j" && option != "-a" && option != "-x")
    return std::fputs("usage: make_hfsplus [-j|-a|-x] BLOCKSIZE IMAGE\n", stderr), 2;
  return Maker(arguments[count - 1], std::stoull(arguments[count - 2])).make(option.empty() ? ' ' : option[1]) ? 0 : 1;
}
