// Restarts the computer when a commit asks for it.
#pragma once

#include "processor/interface.h"

namespace Processor {

class RebootHandler : public DefineInterface<0x20A680F2, Interface> {
 public:
  virtual bool requestReboot() = 0;
};

}  // namespace Processor
