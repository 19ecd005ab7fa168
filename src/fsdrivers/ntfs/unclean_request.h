// Asks a directory of an NTFS volume how its system has left it.
#pragma once

#include "common/control_requests.h"

struct UncleanVolumeRequest : RequestNamed<controlCode("UNCL")> {
  /// Its log holds something to replay, or it was marked for a check. The mark of our own changes doesn't count.
  bool isUnclean = false;
};
