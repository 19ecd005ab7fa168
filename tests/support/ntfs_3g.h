// NTFS volumes mounted by ntfs-3g, and the bytes that its attributes take.
#pragma once

#include <optional>

#include "support/temporary_folder.h"
#include "support/volume.h"

inline const std::string mkntfs = "mkntfs -FQq ";

/// Only root can mount, and only with FUSE.
bool canMountNtfs();
#define SKIP_WITHOUT_NTFS_3G() \
  if (!canMountNtfs()) GTEST_SKIP() << "ntfs-3g can't mount here"

/// The volume as ntfs-3g shows it, while the object lives. Streams are "FILE:NAME".
class Ntfs3g {
 public:
  explicit Ntfs3g(const Volume& volume, const std::string& options = "ro");
  ~Ntfs3g();

  const TemporaryFolder folder;

  /// A script of the shell, in the volume's root.
  std::string run(const std::string& script) const { return runTool("set -e; cd " + folder.path() + "; " + script); }
  /// Such as "system.ntfs_acl". Empty when the file has none.
  std::string attribute(const std::string& file, const std::string& name) const;
  void setAttribute(const std::string& file, const std::string& name, const std::string& value) const;

 private:
  const std::string image_;
};

/// A volume that Windows has made. False without the samples.
bool unpackSample(const std::string& name, std::optional<Volume>& volume);

/// Little-endian.
std::string bytesOfNumber(std::uint64_t value, std::size_t size = 4);
std::string wideBytes(std::u16string_view text);
