// $LogFile. We write no log of our own, so Windows must find nothing in its log that it would apply to our changes.
#pragma once

#include "fsdrivers/ntfs/attributes/attribute.h"
#include "resizer/ntfs/restart_page.h"

namespace ntfs {

class LogFile {
 public:
  explicit LogFile(NTFSDriver& driver);

  bool IsClean() const;
  /// Takes the restart point of the file system out of both restart pages.
  void Reset();

 private:
  disk::LogSource source() const;
  void writeRestartPage(disk::RestartPage page);

  const AttributeRef data_;
};

}  // namespace ntfs
