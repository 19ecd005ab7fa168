/*
 * Lets the application's Qt style measure and paint check boxes, so both functions need a
 * QApplication that exists.
 */
#include "gui/views/check_box.h"

#include <QApplication>
#include <QStyleOption>

#include "platform/toolkit/fx_dc.h"

int checkBoxSize() { return QApplication::style()->pixelMetric(QStyle::PM_IndicatorWidth); }

void drawCheckBox(FXDC& dc, const FXRectangle& place, FXQBrowser::CheckState state, bool isEnabled,
                  bool isOnSelection) {
  QStyleOptionButton box;
  box.rect = place.toQRect();
  box.palette = QApplication::palette();
  // A state that is neither checked nor unchecked, such as partlyChecked, becomes NoChange, for
  // which Qt styles have a third look.
  box.state = state == FXQBrowser::checked     ? QStyle::State_On
              : state == FXQBrowser::unchecked ? QStyle::State_Off
                                               : QStyle::State_NoChange;
  if (isEnabled) box.state |= QStyle::State_Enabled;
  if (isOnSelection) box.state |= QStyle::State_Selected;
  QApplication::style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, &dc.painter());
}
