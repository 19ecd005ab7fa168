// The files of a Windows that lies in an archive, which wimlib makes.
#pragma once

#include "boot/made_views.h"
#include "boot/wim/wimboot_resolver.h"

/// WimOverlay.dat for an archive on that partition.
std::string overlayFor(const MadePartition& partition, std::u16string_view path = u"\\install.wim");

/// With one file, and the reparse data that leads to it.
struct Archive {
  explicit Archive(const std::string& contents, const std::string& options = "--wimboot --config=/dev/null");
  std::string bytes, pointer;
};

/// A system's volume, and one for its archive.
struct WimbootVolumes {
  WimbootVolumes() { disk->signature = 1; }  // so that one overlay file fits all of them

  struct Parts {
    std::string overlay, archive, pointer;
  };
  /// The system's root, in which every file whose name begins with "p" is the pointer file.
  std::unique_ptr<rio_dir> open(const Parts& parts);

  MadeWorkspace workspace;
  const std::shared_ptr<MadeDisk> disk = workspace.add()->add();
  const std::shared_ptr<MadePartition> system = disk->add(2048, 2048), images = disk->add(4096, 2048);
};
