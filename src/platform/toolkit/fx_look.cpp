/*
 * Settles on light or dark colours for the QApplication, then answers questions about the palette
 * in force. fxApplyLook() installs the style first and then the palette: the environment variable
 * wins, then colours the desktop brought, then our own palette in the shade the desktop asks for.
 * Look, high contrast and banner colour are worked out from the application's palette at each
 * call, so they follow later changes of it.
 */
#include "platform/toolkit/fx_look.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QStyle>
#include <cmath>

#include "platform/toolkit/fx_style.h"

namespace {

/// What GNOME and others set as "dark style". Qt 6.4 doesn't ask for it itself.
bool desktopPrefersDark() {
  // Without an address Qt would start a bus of its own.
  if (qEnvironmentVariableIsEmpty("DBUS_SESSION_BUS_ADDRESS")) return false;
  QDBusMessage question = QDBusMessage::createMethodCall(
      "org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "Read");
  question << "org.freedesktop.appearance"
           << "color-scheme";
  // Waits half a second at most. A timeout comes back as an error message and so counts as light.
  const QDBusMessage answer = QDBusConnection::sessionBus().call(question, QDBus::Block, 500);
  if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return false;
  // Read packs the number in a variant within a variant, so the loop peels off layers until a
  // plain value is left.
  QVariant value = answer.arguments().first();
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  constexpr unsigned preferDark = 1;
  return value.toUInt() == preferDark;
}

/// The contrast of two colours as accessibility guides count it: 1 to 21.
double contrast(const QColor& a, const QColor& b) {
  const auto luminance = [](const QColor& color) {
    const auto linear = [](double c) { return c <= 0.03928 ? c / 12.92 : std::pow((c + 0.055) / 1.055, 2.4); };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
  };
  const double la = luminance(a), lb = luminance(b);
  // The order of a and b doesn't matter. Black and white give 1.05 / 0.05 = 21, equal colours 1,
  // and the 0.05 keeps black from dividing by zero.
  return (std::max(la, lb) + 0.05) / (std::min(la, lb) + 0.05);
}

}  // namespace

QPalette fxPalette(FXLook look) {
  struct Role {
    QPalette::ColorRole role;
    QRgb light, dark;
  };
  static constexpr Role roles[] = {
      {QPalette::Window, 0xF2F4F7, 0x22252B},
      {QPalette::WindowText, 0x1C2430, 0xE4E7EC},
      {QPalette::Base, 0xFFFFFF, 0x1A1D22},
      {QPalette::AlternateBase, 0xF7F8FA, 0x20242A},
      {QPalette::Text, 0x1C2430, 0xE4E7EC},
      {QPalette::Button, 0xF7F8FA, 0x30353D},
      {QPalette::ButtonText, 0x1C2430, 0xE4E7EC},
      {QPalette::BrightText, 0xFFFFFF, 0xFFFFFF},
      {QPalette::Light, 0xFFFFFF, 0x434953},
      {QPalette::Midlight, 0xE6E9EE, 0x383D46},
      {QPalette::Mid, 0xC3CAD4, 0x4B525E},
      {QPalette::Dark, 0x98A2B0, 0x6A7280},
      {QPalette::Shadow, 0x5F6B7A, 0x0E1013},
      {QPalette::Highlight, 0x1F62C8, 0x2F6FD0},
      {QPalette::HighlightedText, 0xFFFFFF, 0xFFFFFF},
      {QPalette::Link, 0x1A56B4, 0x82B1FF},
      {QPalette::LinkVisited, 0x1A56B4, 0x82B1FF},
      {QPalette::ToolTipBase, 0xFFFFFF, 0x383D46},
      {QPalette::ToolTipText, 0x1C2430, 0xE4E7EC},
      {QPalette::PlaceholderText, 0x6B7684, 0x949CA8},
  };
  const bool dark = look == FXLook::dark;
  QPalette palette;
  // Without a group setColor() fills all the groups, so the disabled colours have to be set after
  // this loop.
  for (const Role& role : roles) palette.setColor(role.role, QColor(dark ? role.dark : role.light));
  const QColor disabled(dark ? 0x7B838F : 0x848E9B);
  for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText, QPalette::Link})
    palette.setColor(QPalette::Disabled, role, disabled);
  palette.setColor(QPalette::Disabled, QPalette::Highlight, QColor(dark ? 0x4B525E : 0xC3CAD4));
  return palette;
}

void fxApplyLook() {
  // The style comes before the palette, which is compared with this style's standard one below.
  QApplication::setStyle(new FXStyle);  // the application deletes it
  const QByteArray chosen = qgetenv("SALVADEX_LOOK");
  if (chosen == "dark" || chosen == "light") {
    QApplication::setPalette(fxPalette(chosen == "dark" ? FXLook::dark : FXLook::light));
  } else if (QApplication::palette() == QApplication::style()->standardPalette()) {
    QApplication::setPalette(fxPalette(desktopPrefersDark() ? FXLook::dark : FXLook::light));
  }
}

// The QApplication lives only for this call, so there must be none yet. It keeps references to
// count and arguments, which therefore have to outlive it.
FXLook fxDesktopLook() {
  char name[] = "";
  char* arguments[] = {name, nullptr};
  int count = 1;
  const QApplication application(count, arguments);
  fxApplyLook();
  return fxLook();
}

FXLook fxLook() {
  // On a scale to 255 our own window colours lie far from the limit: about 244 for light and 38
  // for dark.
  return QGuiApplication::palette().color(QPalette::Window).lightness() < 128 ? FXLook::dark : FXLook::light;
}

bool fxHighContrast() {
  const QPalette palette = QGuiApplication::palette();
  // Black text on Qt's usual grey reaches 18, pure black and white 21.
  return contrast(palette.color(QPalette::Window), palette.color(QPalette::WindowText)) >= 20;
}

QColor fxBannerColor() {
  const QPalette palette = QGuiApplication::palette();
  const QColor text = palette.color(QPalette::HighlightedText);
  QColor ground = palette.color(QPalette::Highlight);
  const bool mustDarken = text.lightness() > ground.lightness();
  constexpr double readable = 4.5;
  // Each step changes the brightness by about 5 %. The limit ends the loop where the ratio can't
  // be reached: lighter() leaves a black ground black.
  for (int step = 0; step < 30 && contrast(ground, text) < readable; ++step)
    ground = mustDarken ? ground.darker(105) : ground.lighter(105);
  return ground;
}
