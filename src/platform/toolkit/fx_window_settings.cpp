#include "platform/toolkit/fx_window_settings.h"

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_window.h"

FXWindowSettings::FXWindowSettings(const FXWindow* window)
    : registry(FXApp::instance() ? &FXApp::instance()->reg() : nullptr) {
  for (const FXWindow* at = window; at; at = at->getParent()) {
    if (!section.empty()) section.insert(0, "/");
    section.insert(0, at->getMetaClass()->name);
  }
}
