// Where the maker's recovery loader lies on a partition. It is noted before a commit, to be activated again afterwards.
#pragma once

#include "boot/views/views.h"

namespace kel {

/// Empty when no loader was found.
struct LoaderFileLocation {
  PartitionId partition;
  Common::WString directory;  // in the letter case that the file system has stored
  Common::WString file;
};

/// Null unless the loader in it can be opened.
std::unique_ptr<rio_dir> openLoaderDirectory(const PartitionPtr& partition, Common::WString& fileName);

LoaderFileLocation findLoaderFileOn(const PartitionPtr& partition);

/// Whether the computer starts by the loader. What can't be read doesn't.
bool isLoaderActive(const ComputerPtr& computer);
/// Of the active loader.
LoaderFileLocation findLoaderFile(const ComputerPtr& computer);
/// Makes the loader in the noted file start again, unless one starts already.
[[nodiscard]] Common::Error recoverLoaderActivation(const ComputerPtr& computer, const PartitionPtr& partition,
                                                    const LoaderFileLocation& location);

/// Opens the noted file for reading and writing, as its activation needs it.
[[nodiscard]] Common::Error openLoaderFile(const PartitionPtr& partition, const LoaderFileLocation& location,
                                           std::unique_ptr<rio_dir>& directory, std::unique_ptr<rio_file>& file);

}  // namespace kel
