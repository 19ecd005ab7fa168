// What an application keeps while it runs. For the toolkit's own sources.
#pragma once

#include <unicode/brkiter.h>

#include <QApplication>
#include <QObject>
#include <atomic>
#include <deque>
#include <exception>
#include <map>
#include <vector>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_event.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_root_window.h"
#include "platform/toolkit/fx_settings.h"
#include "platform/toolkit/fx_stock.h"

/// The one object through which Qt's loop reaches the application: posted work, time-outs, and a look at each event
/// before its widget gets it.
class FXPump : public QObject {
 public:
  explicit FXPump(FXApp* app) : app_(app) {}
  /// Any thread.
  void postLayout();
  void postWork();
  bool eventFilter(QObject* receiver, QEvent* event) override;

 protected:
  bool event(QEvent* event) override;
  void timerEvent(QTimerEvent* event) override;

 private:
  FXApp* app_;
  std::atomic<bool> layoutPosted_ = false, workPosted_ = false;
};

/// The last press of a mouse button.
struct FXClick {
  const void* window = nullptr;
  int button = -1;
  std::uint32_t time = 0, count = 0;
  int x = 0, y = 0, rootX = 0, rootY = 0;
  bool moved = false;
};

struct FXApp::State {
  struct Timeout {
    FXTimeout number;
    FXObject* target;
    unsigned id;
    void* data;
  };
  struct Chore {
    FXChore number;
    FXObject* target;
    unsigned id;
    void* data;
  };
  /// A modal window, and the loop that runs for it if there is one.
  struct Modal {
    FXWindow* window;
    std::shared_ptr<std::optional<int>> result;
  };

  Common::WString name, vendor;
  int argumentCount = 0;
  std::unique_ptr<QApplication> qt;
  std::unique_ptr<FXPump> pump;
  std::unique_ptr<FXStock> stock;
  std::unique_ptr<FXRegistry> registry;  // read when it is first asked for
  std::map<std::pair<std::string, std::uint32_t>, std::unique_ptr<FXImage>> images;
  std::map<std::pair<std::string, std::uint32_t>, std::unique_ptr<FXIcon>> icons;
  std::unique_ptr<FXRootWindow> root;
  std::unique_ptr<icu::BreakIterator> lineBreaks;

  std::deque<std::exception_ptr> errors;
  std::map<int, Timeout> timeouts;  // by Qt's number of the timer
  std::deque<Chore> chores;
  std::uint64_t lastNumber = 0;
  std::atomic<bool> updateDue = false;
  std::uint64_t lastUpdate = 0;
  bool initialized = false, exiting = false;
  int exitCode = 0;

  struct HotKey {
    FXWindow* window;
    std::uint32_t code;
  };
  std::vector<HotKey> hotKeys;
  FXWindow* hotKeyWindow = nullptr;  // pressed, and not yet released

  std::vector<FXWindow*> shells;  // in the order in which they were made
  std::vector<Modal> modals;      // the last one has the input
  FXWindow* mainWindow = nullptr;
  FXWindow* grabWindow = nullptr;
  FXWindow* pointerWindow = nullptr;  // the one under the pointer
  FXClick click;
  std::pair<int, std::uint64_t> releasedKey;  // the last one, and when
  FXWindow* clipboardOwner[2] = {};           // of the clipboard and of the selection
  Common::WString clipboardText;
  int waitCursors = 0;
};
