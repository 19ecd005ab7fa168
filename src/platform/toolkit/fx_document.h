// What several views show.
#pragma once

#include "platform/toolkit/fx_object.h"

class FXDocument : public FXObject {
  FXDECLARE(FXDocument)
};
