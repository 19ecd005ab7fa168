/*
 * Mounts a volume's image on a temporary folder through ntfs-3g, and reaches NTFS metadata there
 * as extended attributes. The constructor mounts, and the destructor unmounts and waits for the
 * driver. The folder is a member, so it is deleted after the destructor's body, when the volume no
 * longer lies in it.
 */
#include "support/ntfs_3g.h"

#include <fcntl.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "support/foreign_files.h"

bool canMountNtfs() { return geteuid() == 0 && access("/dev/fuse", R_OK | W_OK) == 0; }

Ntfs3g::Ntfs3g(const Volume& volume, const std::string& options) : image_(volume.path()) {
  volume.run("LC_ALL=C.UTF-8 ntfs-3g -o streams_interface=windows,big_writes," + options + " {} " + folder.path());
}

/// ntfs-3g goes on writing after umount has ended, and keeps the image locked until it is done.
Ntfs3g::~Ntfs3g() {
  outputOf("umount " + folder.path());
  const int image = open(image_.c_str(), O_RDWR | O_CLOEXEC);
  // Start and length stay zero, which covers the whole file. F_SETLKW then blocks until ntfs-3g
  // gives up its own lock.
  struct flock whole = {.l_type = F_WRLCK};
  fcntl(image, F_SETLKW, &whole);
  close(image);
}

std::string Ntfs3g::attribute(const std::string& file, const std::string& name) const {
  std::string value(1 << 16, '\0');
  // A failure gives -1, which becomes length 0 and so an empty string.
  value.resize(std::max<ssize_t>(lgetxattr((folder / file).c_str(), name.c_str(), value.data(), value.size()), 0));
  return value;
}

void Ntfs3g::setAttribute(const std::string& file, const std::string& name, const std::string& value) const {
  if (lsetxattr((folder / file).c_str(), name.c_str(), value.data(), value.size(), 0) != 0) {
    throw std::runtime_error("ntfs-3g refuses " + name + " for " + file);
  }
}

bool unpackSample(const std::string& name, std::optional<Volume>& volume) {
  const auto packed = findSample("volumes/" + name + ".img.xz");
  if (!packed) return false;
  // The fifth field of the totals is the unpacked size, which the image must have.
  volume.emplace(std::stoull(runTool("xz --robot -l " + packed->string() + " | grep ^totals | cut -f5")));
  // A pipe can deliver short blocks, hence fullblock; sparse leaves zeros unwritten.
  volume->run("xz -dc " + packed->string() + " | dd of={} bs=64k conv=sparse,notrunc iflag=fullblock status=none");
  return true;
}

std::string bytesOfNumber(std::uint64_t value, std::size_t size) {
  return {reinterpret_cast<const char*>(&value), size};
}

std::string wideBytes(std::u16string_view text) {
  return {reinterpret_cast<const char*>(text.data()), 2 * text.size()};
}
