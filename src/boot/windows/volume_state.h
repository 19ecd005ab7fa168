// Whether a Windows has left a volume so that its files may be changed.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// Such a Windows, fast startup included, goes on with what it remembers of its volumes: a change would corrupt them.
bool isHibernated(i_dir& root);
/// Any Windows of the disk: a hibernated one remembers the volume of its boot manager too.
bool hasSleepingWindows(const DiskPtr& disk);

/// Fails with BootError::hibernated, or with leftUnclean for an NTFS that Windows has yet to check or to bring up to
/// date from its log. Of a mounted volume only the first is known.
[[nodiscard]] Common::Error checkFilesMayChange(i_dir& root);

}  // namespace kel
