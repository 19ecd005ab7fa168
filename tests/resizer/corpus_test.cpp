/*
 * Feeds each saved fuzzer input to the recogniser that its folder is named after and expects that
 * none throws.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>
#include <map>

#include "fuzz/sparse_volume.h"

namespace {

using namespace resizer::FSType;

// The keys have to match the folder names of the corpus.
const std::map<std::string, std::uint32_t> types = {
    {"reiserFs", reiserFs},   {"ext4", ext4}, {"ext3", ext3},           {"ext2", ext2},   {"ntfs", ntfs},
    {"refs", refs},           {"hpfs", hpfs}, {"fat16", fat16},         {"fat32", fat32}, {"exFat", exFat},
    {"linuxSwap", linuxSwap}, {"lvm", lvm},   {"oracleAsm", oracleAsm}, {"vinum", vinum}};

/// What the fuzzers found worth keeping: it once led to new code.
TEST(Recognisers, BearTheCorpusOfTheirFuzzers) {
  std::size_t inputs = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(FUZZ_CORPUS)) {
    if (!entry.is_regular_file()) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    const std::vector<char> bytes(std::istreambuf_iterator<char>(file), {});
    const std::span list(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
    const std::string folder = entry.path().parent_path().filename();
    SparseVolume volume(list);
    // The lookup stands inside the assertion, so a folder that the map doesn't know throws and
    // fails the test too.
    EXPECT_NO_THROW(folder == "foreign" ? examineForeign(list) : examine(volume, types.at(folder))) << entry.path();
    ++inputs;
  }
  // Without this, a corpus with no files in it would pass, as the loop would check nothing.
  EXPECT_GT(inputs, types.size());
}

}  // namespace
