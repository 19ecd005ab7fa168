// Whether an ext volume's bitmaps can be relied on after a system that had no time to write them.
#pragma once

namespace extfs {

class ExtfsDriver;

/// Throws FileCorrupt unless each inode that is in use or has a name is marked as taken, and so are all its blocks. It
/// reads the inode tables as far as they were ever written, the maps of all files, and all directories.
void requireAllMarked(ExtfsDriver& driver);

}  // namespace extfs
