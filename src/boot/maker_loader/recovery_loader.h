// Whether the maker's recovery loader is there on a computer that starts through UEFI.
#pragma once

#include "boot/views/walkers.h"

namespace LoaderActivator {

class FindEfiSystemPartitionFunctorForUefiActivation final : public kel::FindEfiSystemPartitionFunctor {
 public:
  kel::Walk onFound(const kel::PartitionPtr& partition) override {
    found = partition;
    return kel::Walk::stop;
  }

  kel::PartitionPtr found;
};

/// One of the two below.
bool isRecoveryLoaderPresentUefi(const kel::ComputerPtr& computer);
/// A boot entry hands it its marker.
bool isQldrBootEntryPresent();
/// Its side file lies beside the fallback loader.
bool isQldrEspLoaderPresent(const kel::ComputerPtr& computer);

[[nodiscard]] Common::Error findEspForUefiActivation(const kel::ComputerPtr& computer, kel::PartitionPtr& esp);
/// The file's name without its folder, and with "xml" behind its last dot. Without a dot it fails, and stays.
[[nodiscard]] Common::Error sideFileName(Common::WString& name);

}  // namespace LoaderActivator
