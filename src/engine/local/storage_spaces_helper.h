// Asks the system about disks that it makes from a pool of others.
#pragma once

#include <memory>

#include "common/error.h"
#include "common/guid.h"
#include "common/text.h"

class StorageSpacesHelperImpl {
 public:
  virtual ~StorageSpacesHelperImpl() = default;
  [[nodiscard]] virtual Common::Error refresh() = 0;
  virtual bool isStorageSpace(const Common::Guid& id) const = 0;
  [[nodiscard]] virtual Common::Error getSpaceName(const Common::Guid& id, Common::WString& name) = 0;
};

/// Short-lived: each one reads the pools anew.
class StorageSpacesHelper {
 public:
  StorageSpacesHelper();

  /// Reads them at the first call.
  [[nodiscard]] Common::Error refresh() { return impl_->refresh(); }
  bool isStorageSpace(const Common::Guid& id) const { return impl_->isStorageSpace(id); }
  /// Empty for a disk that is none.
  [[nodiscard]] Common::Error getSpaceName(const Common::Guid& id, Common::WString& name) {
    return impl_->getSpaceName(id, name);
  }

 private:
  std::unique_ptr<StorageSpacesHelperImpl> impl_;
};
