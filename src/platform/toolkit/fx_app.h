// The application: its event loop, chores and time-outs, the update pass, modality, the wait cursor, colours and fonts.
#pragma once

#include <unicode/uversion.h>

#include <cstdint>
#include <exception>
#include <memory>
#include <string_view>

#include "common/text.h"
#include "platform/toolkit/fx_object.h"

U_NAMESPACE_BEGIN
class BreakIterator;
U_NAMESPACE_END
class FXFont;
class FXIcon;
class FXImage;
class FXRegistry;
class FXStockColor;
class FXWindow;
class QEvent;
class QObject;
struct FXFontDesc;
struct HelpRequest;

/// Numbers of a chore and of a time-out. One that has run or was removed is as good as 0, and stays so.
using FXChore = std::uint64_t;
using FXTimeout = std::uint64_t;

class FXApp : public FXObject {
  FXDECLARE(FXApp)

 public:
  FXApp(Common::WStringView name, Common::WStringView vendor);
  ~FXApp() override;
  /// The application that was made last; null before there is one.
  static FXApp* instance();

  const Common::WString& getAppName() const;
  const Common::WString& getVendorName() const;

  // Life: init() once, then create() for the windows that exist
  virtual void init(int argc, char** argv);
  virtual void create();
  virtual void destroy();
  bool initialized() const;

  // The loop. Everything that waits runs runOneEvent() until it has what it waits for.
  virtual int run();
  virtual void exit(int code);
  /// Whether runOneEvent() would find something to do at once.
  virtual bool peekEvent();
  /// Handles what is there, and waits for something when nothing is. What a handler throws leaves it.
  virtual bool runOneEvent(bool wait = true);
  /// Handles what is there and doesn't wait.
  int runWhileEvents(FXWindow* window = nullptr) { return runWhileEventsStub(window); }
  /// Ends a wait in runOneEvent(). Any thread.
  virtual bool wakeEventLoop();
  /// Asks for an update pass after the events that are there; forceRefresh() runs it now.
  void refresh();
  void forceRefresh();

  // Time-outs and chores reach their target once, as SEL_TIMEOUT and SEL_CHORE, and end with it
  FXTimeout addTimeout(FXObject* target, unsigned id, unsigned milliseconds, void* data = nullptr);
  /// Answers 0, the number of no time-out.
  FXTimeout removeTimeout(FXTimeout timeout);
  void removeTimeouts(FXObject* target, unsigned id);
  FXChore addChore(FXObject* target, unsigned id, void* data = nullptr);
  FXChore removeChore(FXChore chore);
  void removeChores(FXObject* target, unsigned id);

  // Modality: mouse, keys and closing reach only the window on top of the stack and what belongs to it, from
  // makeModal() on, shown or not
  void makeModal(FXWindow* window);
  void doneModal(FXWindow* window);
  FXWindow* getModalWindow() const;
  bool isHeldBack(const FXWindow& window) const;
  /// The frontmost of the modal windows that are in view: new dialogs belong to it.
  FXWindow* getShownModalWindow() const;
  /// Runs the loop until stopModal() is called for the window.
  int runModalFor(FXWindow* window) { return runModalForStub(window); }
  int runModalWhileShown(FXWindow* window);
  void stopModal(FXWindow* window, int result);
  void beginSuperMode() { beginSuperModeStub(); }
  void endSuperMode() { endSuperModeStub(); }

  // The wait cursor counts: endWaitCursor(0) takes one off, (2) all. Both answer the count before.
  int beginWaitCursor(int count = 1);
  int endWaitCursor(int mode = 0);

  FXWindow* getMainWindow() const;
  void setMainWindow(FXWindow* window);
  /// The screen: owner of windows that have no other, and the size that placing needs.
  FXWindow* getRootWindow() const;
  /// The one under the pointer, if it is one of ours.
  FXWindow* getCursorWindow() const;
  virtual void destroyWindow(FXWindow* window);

  // Colours (red in the low byte, alpha in the high one) and fonts by their index. Those without an own value follow
  // the desktop's palette.
  FXStockColor getStockColor(int index) const;
  FXFont* getStockFont(int index) const;
  /// Gives a stock colour (kind 1) or font (kind 0) a name, by which texts can use it.
  void registerSystemAtom(int kind, int id, std::string_view name);
  /// The index behind a name; -1 when no colour has it.
  int registerStockColor(std::string_view name) const;
  int registerStockFont(std::string_view name) const;
  virtual bool getSystemDefaultColor(int id, std::uint32_t& color) const;
  virtual bool getSystemDefaultFont(int id, FXFontDesc& font) const;

  // Pictures by their file name; null when there is none. The application keeps them, one for each name and options.
  FXImage* loadImage(std::string_view name, std::uint32_t options = 0);
  FXIcon* loadIcon(std::string_view name, std::uint32_t options = 0);
  FXIcon* loadIconByName(std::string_view name, std::uint32_t options = 0) { return loadIcon(name, options); }
  /// For one that nobody shows any more.
  void freeImage(FXImage* image) { freeImageStub(image); }

  /// The settings.
  FXRegistry& reg();
  icu::BreakIterator* getLineBreakIterator();

  virtual bool isHelpAvailable() const { return false; }
  /// 0 when nothing was shown.
  virtual int showHelp(const HelpRequest&) { return 0; }
  bool hasHelp() const { return isHelpAvailable(); }

 protected:
  /// Every event comes by here before the one that it is for. True: it gets no further, as input does that another
  /// window's modality holds back.
  virtual bool dispatchEvent(QObject* receiver, QEvent* event);
  // Each picture is loaded once; null when there is none. A program may bring its own
  virtual std::unique_ptr<FXImage> loadImageStub(std::string_view name, std::uint32_t options);
  virtual std::unique_ptr<FXIcon> loadIconStub(std::string_view name, std::uint32_t options);
  virtual void freeImageStub(FXImage* image);
  /// One chore at a time; whether there was one.
  virtual bool dispatchChores();
  virtual int runWhileEventsStub(FXWindow* window);
  virtual int runModalForStub(FXWindow* window);
  virtual void beginSuperModeStub();
  virtual void endSuperModeStub();
  virtual std::unique_ptr<FXRegistry> createRegistry();
  /// Takes every time-out and chore of an object away. It is going, and its virtual functions are gone already.
  virtual void removeTarget(FXObject* target);
  /// Makes sure that removeTarget() is called at the object's end. Any thread.
  static void expect(FXObject* target) { target->awaited_ = true; }

 private:
  friend class FXHost;
  friend class FXLazyText;
  friend class FXObject;
  friend class FXPump;
  friend class FXShell;
  friend class FXWindow;
  struct State;

  /// Runs what Qt calls. An error waits until Qt's loop has returned: none may pass through Qt's code.
  template <class F>
  void guard(const F& function) {
    try {
      function();
    } catch (...) {
      keepError(std::current_exception());
    }
  }
  void keepError(std::exception_ptr error);
  void addShell(FXWindow* shell);
  void windowGone(FXWindow* window);
  void tellAll(FXWindow& window, unsigned type);
  void clipboardLost(FXWindow* window, int origin);
  Common::WString fetchClipboard(FXWindow* window, int origin);
  /// What was copied stays when its window closes.
  void keepClipboard(FXWindow* closing);
  void doWork();
  void dispatchTimeout(int timer);
  void scheduleLayout();
  void layoutShells();
  std::unique_ptr<State> state_;
};

/// The wait cursor, for as long as this lives.
class FXWaitCursor {
 public:
  explicit FXWaitCursor(FXApp* app) : app_(app) { app_->beginWaitCursor(); }
  ~FXWaitCursor() { app_->endWaitCursor(); }
  FXWaitCursor(const FXWaitCursor&) = delete;
  FXWaitCursor& operator=(const FXWaitCursor&) = delete;

 private:
  FXApp* const app_;
};
