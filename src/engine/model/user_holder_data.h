// What the engine hangs on a partition of the model.
#pragma once

#include <boost/shared_ptr.hpp>

class user_holder_data {
 public:
  virtual ~user_holder_data() = default;
  /// Just before the partition's volume is locked.
  virtual void onVolumeLocking() {}
  /// When an unlock left the volume unlocked.
  virtual void onVolumeUnlocked() {}
  virtual boost::shared_ptr<user_holder_data> clone() const = 0;
};
