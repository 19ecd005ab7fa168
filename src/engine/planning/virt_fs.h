// What a partition becomes when the queue is carried out, where that differs from what its disk holds.
#pragma once

#include <boost/smart_ptr/make_shared.hpp>

#include "engine/model/holder.h"
#include "engine/model/user_holder_data.h"
#include "resizer/partition_info.h"

/// Hangs on partitions of the current layout alone, so that every replay begins without it.
class virt_fs : public user_holder_data, public PartitionParameters {
 public:
  explicit virt_fs(const PartitionParameters& onDisk) : PartitionParameters(onDisk) {}
  boost::shared_ptr<user_holder_data> clone() const override { return boost::make_shared<virt_fs>(*this); }

  bool isEmpty = false;  // what lies there is of no use to anybody
};

/// Empty for a partition that stays as it is.
inline boost::shared_ptr<virt_fs> getHolderVirtFs(const holder& partition) {
  return boost::dynamic_pointer_cast<virt_fs>(partition.getUserData());
}
