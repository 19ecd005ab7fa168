// Real windows under the application frame, which keeps its settings in a folder of the test's own.
#pragma once

#include <QTemporaryDir>

#include "gui/frame/fx_quorvex_app.h"
#include "toolkit/window_test.h"

class OwnStateFolder {
 public:
  OwnStateFolder() { qputenv("SALVADEX_STATE", folder_.path().toUtf8()); }

 private:
  QTemporaryDir folder_;
};
inline const OwnStateFolder ownStateFolder;

template <class App>
using AppTestOf = WindowTestOf<App>;
