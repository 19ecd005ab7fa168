// Directories and files on a ReFS volume that is built byte by byte. It shares no structure with the driver.
#pragma once

#include <map>

#include "support/refs_volume.h"

namespace rare {

// Builds the volume from the leaves up: run stores data and answers a row, rows make up files and
// directories, and addDirectory notes the reference to each table in objects. As finish turns that
// map into the table of objects, it has to come last.
class RefsFiles : public RefsVolume {
 public:
  using Rows = std::vector<Row>;
  static constexpr std::uint64_t root = 0x600;
  static constexpr std::uint32_t symbolicLink = 0xA000000C, mountPoint = 0xA0000003;
  static constexpr std::uint64_t created = 1'500'000'000'000;  // the other times follow, a second apart

  // Keeps the cluster at 65,536 bytes whatever the sector: 128 sectors of 512 bytes, or 16 of
  // 4096.
  explicit RefsFiles(std::uint32_t sector = 512) : RefsVolume(65536 / sector, bytes, sector) {}

  static std::string word(std::uint32_t value) { return number(value).substr(0, 4); }
  static std::string entryKey(std::u16string_view name, std::uint32_t type) {
    // The type goes into the upper half, so a file's key begins with 0x00010030 and a
    // subdirectory's with 0x00020030.
    return word(0x30 | type << 16) + utf16(name);
  }

  /// Stores pages of a file, somewhere, and answers the row that maps them.
  Row run(std::uint64_t firstInFile, std::string data, bool isChecked) {
    const std::uint64_t count = (data.size() + pageSize - 1) / pageSize;
    // The rest of the last page is filled with question marks and not zeros, so a reader that goes
    // past the file's size gives itself away.
    data.resize(count * pageSize, '?');
    addPages(nextPage, data);
    const std::string key = number(firstInFile) + number(count);
    std::string sums;
    // One sum for each page, taken over the whole page with its filling. Without checks the list
    // stays empty and its length is 0.
    for (std::uint64_t i = 0; isChecked && i < count; ++i) sums += number(crc64(data.substr(i * pageSize, pageSize)));
    const std::string value = key + number(nextPage) + word(isChecked ? 0x08020001 : 0x08000000) +
                              word(static_cast<std::uint32_t>(sums.size())) + sums;
    // Leaves a page unused between runs, so no two of them adjoin on the volume.
    nextPage += count + 1;
    return {key, value};
  }

  static Row stream(std::uint64_t size, std::uint64_t validSize, const Rows& runs, bool isBranch = false) {
    std::string information(44, '\0');
    putNumber(information, 0x14, size);
    putNumber(information, 0x1C, validSize);
    return {number(0x160) + word(0x80) + "\0\0"s, node(runs, information, isBranch)};
  }

  static Row link(std::uint32_t tag, std::u16string_view target, bool isRelative = false) {
    // The length in bytes goes into the upper 16 bits: "..\a" has 4 units, which makes 8 << 16.
    // Only a symbolic link has the further word that tells whether it is relative.
    const std::string data = word(tag) + word(0) + word(static_cast<std::uint32_t>(2 * target.size()) << 16) + word(0) +
                             (tag == symbolicLink ? word(isRelative) : "") + utf16(target);
    return {number(tag == symbolicLink ? 0x44 : 0xE4) + word(0xC0) + "\0\0"s,
            word(0) + word(static_cast<std::uint32_t>(data.size())) + word(12) + data};
  }

  /// Hidden, and with the identity 0x600 and 7.
  static Row file(std::u16string_view name, std::uint64_t size, const Rows& attributes, std::uint32_t tag = 0) {
    std::string metadata = times() + std::string(84, '\0');
    putNumber<std::uint32_t>(metadata, 0x20, tag ? 0x402 : 0x2);
    putNumber(metadata, 0x28, root);
    putNumber<std::uint64_t>(metadata, 0x30, 7);
    putNumber(metadata, 0x40, size);
    // Rounded up to whole clusters: 40,000 bytes take 65,536, and an empty file takes none.
    putNumber(metadata, 0x48, (size + 65535) / 65536 * 65536);
    putNumber(metadata, 0x64, tag);
    return {entryKey(name, 1), node(attributes, metadata)};
  }
  Row file(std::u16string_view name, const std::string& data) {
    return file(name, data.size(),
                {stream(data.size(), data.size(), data.empty() ? Rows{} : Rows{run(0, data, true)})});
  }

  static Row subdirectory(std::u16string_view name, std::uint64_t object, std::uint32_t tag = 0) {
    return {entryKey(name, 2), number(object) + number(0) + times() + std::string(16, '\0') +
                                   word(tag ? 0x10000400 : 0x10000000) + word(tag)};
  }

  /// The rows, which are in order, three to a page and in as many levels as that takes. Answers the root's reference.
  std::string addTable(std::uint64_t object, const Rows& rows, bool isBranch = false) {
    if (rows.size() <= 3) return addNode(nextPage++, object, rows, isBranch);
    Rows above;
    for (auto first = rows.begin(); first != rows.end();) {
      const auto end = first + std::min<std::ptrdiff_t>(3, rows.end() - first);
      // Each page is listed under the key of its last row, and the last page under an empty key,
      // as it has no upper end. Ten rows give four pages, then two branches of three and one, and
      // a root above these.
      above.push_back({end == rows.end() ? "" : end[-1].key, addTable(object, {first, end}, isBranch)});
      first = end;
    }
    return addTable(object, above, true);
  }

  void addDirectory(std::uint64_t object, Rows entries, const Rows& attributes = {}) {
    // These keys are smaller than those of the entries, which begin with 0x30, so the rows stay in
    // order. The entries themselves must already be sorted by name without regard to case.
    entries.insert(entries.begin(), {{word(0x10), node(attributes)}, {word(0x20) + number(1), "of another kind"}});
    objects[object] = addTable(object, entries);
  }

  /// The volume's information and its table of objects. Answers the reference to that.
  std::string addObjectTable(std::u16string_view label) {
    std::u16string upcase(0x10000, u'\0');  // mostly zeros, which a fuzzer leaves alone
    // Covers 0x60 to 0x7F and 0xE0 to 0xFF, so a becomes A and ä (0xE4) becomes Ä (0xC4).
    for (char16_t unit = 0; unit < 0x100; ++unit) upcase[unit] = (unit & 0x60) == 0x60 ? unit - 0x20 : unit;
    upcase[u'ａ'] = upcase[u'Ａ'] = u'Ａ';
    Rows information = {{number(0x500), "x"}, {number(0x530), node({run(0, utf16(upcase), true)})}};
    // Goes between 0x500 and 0x530 to keep the keys in order.
    if (!label.empty()) information.insert(information.begin() + 1, {number(0x510), utf16(label)});
    objects[0x500] = addTable(0x500, information);
    Rows rows;
    for (const auto& [object, table] : objects) rows.push_back({number(0) + number(object), table});
    return addTable(2, rows);
  }

  void finish(std::u16string_view label = u"Label") {
    const std::string table = addObjectTable(label);
    addCheckpoint(10, 1, table, table);
    addSuperblock(superblock, {10, 11});
  }

  /// Answers them as a FileTree.
  std::map<std::string, std::string> addUsualFiles() {
    const auto pages = [](char letter, std::size_t count) {
      std::string made(count * pageSize, '\0');
      // Marks page i at its byte i and at its last byte, so a page that is swapped, shifted or cut
      // short shows in a comparison.
      for (std::size_t i = 0; i < count; ++i) made[i * pageSize + i] = made[(i + 1) * pageSize - 1] = letter;
      return made;
    };
    Rows runs;
    std::string pieces;
    // Five runs of 1 to 5 pages, 15 in all, of which the first, third and fifth have sums. Five
    // rows are more than a page takes, so their table gets a second level.
    for (std::size_t i = 1; i <= 5; ++i) {
      runs.push_back(run(pieces.size() / pageSize, pages(static_cast<char>('a' + i), i), i % 2));
      pieces += pages(static_cast<char>('a' + i), i);
    }
    // Lets the file end within its last page, whose closing letter then lies beyond the size and
    // must not be read.
    pieces.resize(pieces.size() - 100);
    addDirectory(0x701, {subdirectory(u"empty", 0x702), file(u"ä", "umlaut"), file(u"ａ", "wide")});
    addDirectory(0x702, {});
    addDirectory(0x703, {}, {link(mountPoint, u"\\??\\Volume{1}\\")});
    addDirectory(0x704, {}, {link(symbolicLink, u"\\??\\D:")});
    addDirectory(root, {file(u"a", "first"), file(u"AB", ""), subdirectory(u"drive", 0x704, symbolicLink),
                        subdirectory(u"Folder", 0x701), subdirectory(u"junction", 0x703, mountPoint),
                        file(u"link", 0, {link(symbolicLink, u"..\\a", true)}, symbolicLink),
                        file(u"link 2", 0, {link(symbolicLink, u"\\??\\C:\\a")}, symbolicLink),
                        file(u"pieces", pieces.size(),
                             {{number(8) + word(0x80) + "\0\0"s, "another stream"},
                              stream(pieces.size(), pieces.size(), {{"", addTable(root, runs)}}, true)}),
                        file(u"Tail", 40'000, {stream(40'000, 4096, {run(0, std::string(5000, 'v'), false)})})});
    finish();
    return {{"/a", "ffirst"},          {"/AB", "f"},
            {"/drive", "lD:\\"},       {"/Folder", "d"},
            {"/Folder/empty", "d"},    {"/Folder/ä", "fumlaut"},
            {"/Folder/ａ", "fwide"},   {"/junction", "l\\\\?\\Volume{1}\\"},
            {"/link", "l..\\a"},       {"/link 2", "lC:\\a"},
            {"/pieces", "f" + pieces}, {"/Tail", "f" + std::string(4096, 'v') + std::string(40'000 - 4096, '\0')}};
  }

  std::uint64_t nextPage = 100;
  // From the number of an object to the reference to its table. The map's order is also the order
  // in which the table of objects needs its rows.
  std::map<std::uint64_t, std::string> objects;

 private:
  static std::string times() {
    std::string all;
    // Turns milliseconds since 1970 into units of 100 nanoseconds since 1601.
    for (std::uint64_t i = 0; i < 4; ++i) all += number((created + 1000 * i) * 10'000 + 116'444'736'000'000'000);
    return all;
  }
};

}  // namespace rare
