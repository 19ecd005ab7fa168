// What screen readers are told about the windows that paint themselves. Qt's own controls speak for themselves.
#pragma once

/// Once, when the QApplication is there.
void fxInstallAccessibility();
