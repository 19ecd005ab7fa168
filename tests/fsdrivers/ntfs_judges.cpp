#include "fsdrivers/ntfs_judges.h"

#include "resizer/ntfs/file_record.h"
#include "resizer/ntfs/geometry.h"
#include "resizer/recognition.h"

namespace {

using namespace resizer::Ntfs;

/// None of the tools looks at the trees of directories or at the MFT's bitmap, so the resizer's check joins them.
std::string complaintsOf(const Volume& volume) {
  const std::string image = " " + volume.path() + " 2>&1";
  std::string said;
  for (const auto& [tool, verdict] : {std::pair{"ntfsresize -i -f -n -P", "Collecting resizing constraints"},
                                      {"ntfssecaudit -a", "All keys are present in all lists\nNo errors were found"}}) {
    const std::string answer = outputOf(tool + image);
    if (answer.find(verdict) == answer.npos || answer.find("rror reading") != answer.npos) said += answer;
  }
  resizer::GenericPartitionInfo partition;
  partition.drive = const_cast<Volume*>(&volume);
  partition.size = volume.sectors();
  partition.candidates = ~0u;
  if (const std::uint32_t code = resizer::CheckPartition(partition).code()) said += "check: " + std::to_string(code);
  return said;
}

bool isMarked(const Volume& volume) {
  const std::vector<std::byte> first = volume.sector(0);
  const auto boot = *Common::ByteView(first).at<BootSector>(0);
  const auto geometry = *GeometryOf(boot, volume.sectorSize());
  const std::uint64_t sectors = geometry.recordSize / geometry.sectorSize;
  std::vector<std::byte> bytes;
  for (std::uint64_t i = 0; i < sectors; ++i) {
    std::ranges::copy(volume.sector(boot.mftCluster.value() * geometry.clusterSectors + VolumeFile * sectors + i),
                      std::back_inserter(bytes));
  }
  const FileRecord record(VolumeFile, std::move(bytes));
  return record.FindAttr(AttributeType::VolumeInformation)->content.at<VolumeInformation>(0)->flags.value() & 1;
}

FileTree filesOf(const Volume& volume) {
  if (!canMountNtfs()) return MountedVolume(const_cast<Volume&>(volume)).tree();  // the other judges remain
  return treeOfFolder(Ntfs3g(volume).folder.path());
}

std::uint64_t numberBehind(const std::string& text, const std::string& label) {
  return std::stoull(text.substr(text.find('=', text.find(label)) + 1));
}

}  // namespace

const VolumeJudges ntfsJudges = {complaintsOf, isMarked, filesOf, true};

std::string symbolicLink(std::u16string_view target, bool isRelative) {
  const std::string name = wideBytes(target), place = bytesOfNumber(name.size() << 16);
  return bytesOfNumber(0xA000000C) + bytesOfNumber(12 + name.size()) + place + place + bytesOfNumber(isRelative) + name;
}

std::string securityDescriptor(std::uint32_t user) {
  using namespace std::string_literals;
  const std::string owner = "\1\5\0\0\0\0\0\5"s + bytesOfNumber(21) + std::string(12, '\7') + bytesOfNumber(user);
  const std::string rules = "\2\0\x2C\0\1\0\0\0"s + "\0\0\x24\0\xFF\1\x1F\0"s + owner;
  return "\1\0\4\x80"s + bytesOfNumber(64) + bytesOfNumber(92) + bytesOfNumber(0) + bytesOfNumber(20) + rules + owner +
         owner;
}

void putWofFile(const Ntfs3g& mount, const std::string& name, const std::string& contents, unsigned algorithm) {
  const TemporaryFolder work;
  work.put("files/file", contents);
  const unsigned chunkSize = algorithm < 2 ? 4096 : 2048u << algorithm;
  const std::string blobs =
      runTool("cd " + work.path() +
              " && wimlib-imagex capture files packed --compress=xpress --chunk-size=" + std::to_string(chunkSize) +
              " >/dev/null && wimlib-imagex info packed --blobs | grep -A2 -m1 'Uncompressed size *= " +
              std::to_string(contents.size()) + " '");
  mount.run("truncate -s " + std::to_string(contents.size()) + " " + name);
  mount.folder.put(name + ":WofCompressedData", work.contents("packed").substr(numberBehind(blobs, "Offset"),
                                                                               numberBehind(blobs, "Compressed size")));
  std::string data;
  for (const std::uint32_t word : {0x80000017u, 16u, 1u, 2u, 1u, algorithm}) data += bytesOfNumber(word);
  mount.setAttribute(name, "system.ntfs_reparse_data", data);
}
