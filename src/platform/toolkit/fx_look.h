// Light or dark: the style of Qt's controls and the palette that all colours come from.
#pragma once

#include <QPalette>

enum class FXLook { light, dark };

/// Sets style and palette of the QApplication, which must be there. SALVADEX_LOOK=light or dark chooses; without it the
/// desktop's choice holds, with the desktop's own colours where it has some.
void fxApplyLook();

/// What fxApplyLook() would choose, for whoever has no QApplication yet and won't have one of this desktop.
FXLook fxDesktopLook();

/// The look in force, by the brightness of its windows.
FXLook fxLook();

/// Our own colours, for desktops that say at most whether they are light or dark.
QPalette fxPalette(FXLook look);

/// Whether the palette is one of high contrast: pictures and shades then give way to its colours.
bool fxHighContrast();

/// The accent as a ground for small text. Some desktops select in a colour that is too pale for it.
QColor fxBannerColor();
