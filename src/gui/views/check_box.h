// The check boxes that lists paint in their rows, as the desktop's style has them.
#pragma once

#include "gui/views/fxq_browser.h"
#include "platform/toolkit/fx_rectangle.h"

class FXDC;

int checkBoxSize();
void drawCheckBox(FXDC& dc, const FXRectangle& place, FXQBrowser::CheckState state, bool isEnabled,
                  bool isOnSelection = false);
