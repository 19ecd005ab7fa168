/*
 * Runs the application on top of Qt's event loop and keeps what its windows share in state_:
 * timeouts, chores, settings, images and pending errors. Chores and updates don't run where they
 * are asked for: addChore() and refresh() post an event to the FXPump, which comes back through
 * guard() into doWork(), and scheduleLayout() reaches layoutShells() the same way. run() repeats
 * runOneEvent() until exit() is called. init() has to come first, since wakeEventLoop() and
 * scheduleLayout() post nothing until then.
 */
#include "platform/toolkit/fx_app.h"

#include <QAbstractEventDispatcher>
#include <QThread>
#include <QTimerEvent>

#include "common/threads.h"
#include "platform/toolkit/fx_accessible.h"
#include "platform/toolkit/fx_app_state.h"
#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_root_window.h"
#include "platform/toolkit/fx_settings.h"
#include "platform/toolkit/fx_widget.h"

namespace {

FXApp* theApp = nullptr;

const QEvent::Type layoutEvent = static_cast<QEvent::Type>(QEvent::registerEventType());
const QEvent::Type workEvent = static_cast<QEvent::Type>(QEvent::registerEventType());

/// Chores that never end must not keep the windows from following them.
constexpr std::uint64_t longestWithoutUpdate = 50;

}  // namespace

FXIMPLEMENT_ABSTRACT(FXApp, FXObject, {})

void FXPump::postLayout() {
  // exchange() returns the former value, so a hundred requests before the next round post one
  // event.
  if (!layoutPosted_.exchange(true)) QCoreApplication::postEvent(this, new QEvent(layoutEvent));
}

void FXPump::postWork() {
  // Low priority lets Qt deliver the layout event and other posted events of normal priority
  // before the next chore or update.
  if (!workPosted_.exchange(true)) QCoreApplication::postEvent(this, new QEvent(workEvent), Qt::LowEventPriority);
}

bool FXPump::event(QEvent* event) {
  if (event->type() == layoutEvent) {
    // Cleared before the work, so that a layout asked for meanwhile posts a new event instead of
    // being lost.
    layoutPosted_ = false;
    app_->guard([this] { app_->layoutShells(); });
    return true;
  }
  if (event->type() == workEvent) {
    workPosted_ = false;
    app_->guard([this] { app_->doWork(); });
    return true;
  }
  return QObject::event(event);
}

void FXPump::timerEvent(QTimerEvent* event) {
  // Qt's timers repeat, but a timeout fires once. Killing it first also keeps it quiet if the
  // handler runs an event loop of its own.
  killTimer(event->timerId());
  app_->guard([&] { app_->dispatchTimeout(event->timerId()); });
}

bool FXPump::eventFilter(QObject* receiver, QEvent* event) { return app_->dispatchEvent(receiver, event); }

FXApp::FXApp(Common::WStringView name, Common::WStringView vendor) : state_(std::make_unique<State>()) {
  state_->name = name;
  state_->vendor = vendor;
  state_->pump = std::make_unique<FXPump>(this);
  state_->stock =
      std::make_unique<FXStock>([this](int index, FXColor& color) { return getSystemDefaultColor(index, color); },
                                [this](int index, FXFontDesc& font) { return getSystemDefaultFont(index, font); });
  state_->root = std::make_unique<FXRootWindow>(this);
  theApp = this;
}

// The order counts. Shells go first, while the pump and the root window are still there, and each
// has to take itself off the list as it is destroyed, or the loop would not end. Deferred
// deletions are flushed while Qt's application object still exists.
FXApp::~FXApp() {
  endWaitCursor(2);
  // Whoever made these windows is gone by now; a window without its application could do nothing any more.
  while (!state_->shells.empty()) delete state_->shells.back();
  state_->root.reset();
  // Settings that can't be kept are no reason to hold up the end.
  if (state_->registry) static_cast<void>(state_->registry->write());
  // Widgets that were destroyed by their own events are still waiting for their end.
  if (state_->initialized) QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
  // If a newer application has taken the place, it keeps it.
  if (theApp == this) theApp = nullptr;
}

FXApp* FXApp::instance() { return theApp; }

const Common::WString& FXApp::getAppName() const { return state_->name; }
const Common::WString& FXApp::getVendorName() const { return state_->vendor; }

void FXApp::init(int argc, char** argv) {
  if (state_->initialized) return;
  // QApplication holds a reference to the count, so it needs one that lives longer than the
  // parameter.
  state_->argumentCount = argc;
  // An application object made elsewhere is used as it is, and the look is then not applied.
  if (!QCoreApplication::instance()) {
    state_->qt = std::make_unique<QApplication>(state_->argumentCount, argv);
    fxApplyLook();
  }
  fxInstallAccessibility();
  // Closing the last window doesn't end the program; run() goes on until exit().
  QGuiApplication::setQuitOnLastWindowClosed(false);
  QCoreApplication::instance()->installEventFilter(state_->pump.get());
  state_->initialized = true;
}

void FXApp::create() {
  // The size is read anew each round, so shells that a create() adds to the end are created too.
  for (std::size_t i = 0; i < state_->shells.size(); ++i) state_->shells[i]->create();
}

void FXApp::destroy() {
  for (std::size_t i = state_->shells.size(); i > 0; --i) state_->shells[i - 1]->destroy();
}

bool FXApp::initialized() const { return state_->initialized; }

int FXApp::run() {
  // Cleared here, so an exit() from before run() doesn't stop the loop.
  state_->exiting = false;
  while (!state_->exiting) runOneEvent();
  return state_->exitCode;
}

void FXApp::exit(int code) {
  state_->exiting = true;
  state_->exitCode = code;
  // A modal that has its result already keeps it; the others get 0.
  for (State::Modal& modal : state_->modals) {
    if (modal.result && !*modal.result) *modal.result = 0;
  }
  // Without an event, a loop waiting in processEvents() would sleep on and not notice exiting.
  wakeEventLoop();
}

// Tells of the toolkit's own work, not of events waiting in Qt.
bool FXApp::peekEvent() { return !state_->chores.empty() || state_->updateDue; }

// Lets Qt handle one round of events and returns whether there were any. Errors put aside by
// keepError() are thrown from here, outside Qt's event handling, the oldest first and at most one
// per call.
bool FXApp::runOneEvent(bool wait) {
  const auto rethrow = [this] {
    if (state_->errors.empty()) return;
    const std::exception_ptr error = state_->errors.front();
    // Taken out before it is thrown, or the next call would throw the same error again.
    state_->errors.pop_front();
    std::rethrow_exception(error);
  };
  rethrow();
  // An update noted before init() has posted no event, and a waiting loop would sleep over it.
  if (peekEvent()) state_->pump->postWork();
  const bool handled = QThread::currentThread()->eventDispatcher()->processEvents(wait ? QEventLoop::WaitForMoreEvents
                                                                                       : QEventLoop::AllEvents);
  rethrow();
  return handled;
}

// Returns 1 whether the events ran out or the 1000 rounds were used up.
int FXApp::runWhileEventsStub(FXWindow*) {
  // Two windows that keep making events for each other must not hold the caller.
  for (int i = 0; i < 1000 && runOneEvent(false); ++i) {
  }
  return 1;
}

bool FXApp::wakeEventLoop() {
  if (!state_->initialized) return false;
  state_->pump->postWork();
  return true;
}

void FXApp::refresh() {
  // Posts when the mark changes from unset to set; further calls before the next update cost
  // nothing more.
  if (!state_->updateDue.exchange(true) && state_->initialized) state_->pump->postWork();
}

void FXApp::forceRefresh() {
  // Cleared first, so that a refresh() during the pass counts towards another one.
  state_->updateDue = false;
  state_->lastUpdate = Common::currentTimeMillis();
  // A handler may make and destroy windows.
  const std::vector<FXWindow*> shells = state_->shells;
  for (FXWindow* shell : shells) {
    // The copy may still name a shell destroyed by an earlier one's handler. Searching the live
    // list compares the pointer without following it.
    if (std::ranges::find(state_->shells, shell) != state_->shells.end()) shell->updatePass();
  }
}

// Runs one chore and posts the next round, so Qt's events get in between. The update waits until
// no chore is left or 50 ms have passed since the last one: after an update at 1000, with chores
// still waiting, 1030 puts it off and 1050 does it.
void FXApp::doWork() {
  if (dispatchChores() || peekEvent()) state_->pump->postWork();
  if (!state_->updateDue) return;
  const std::uint64_t now = Common::currentTimeMillis();
  if (state_->chores.empty() || now - state_->lastUpdate >= longestWithoutUpdate) forceRefresh();
}

void FXApp::keepError(std::exception_ptr error) { state_->errors.push_back(std::move(error)); }

void FXApp::scheduleLayout() {
  if (state_->initialized) state_->pump->postLayout();
}

void FXApp::layoutShells() {
  for (std::size_t i = 0; i < state_->shells.size(); ++i) {
    FXWindow* shell = state_->shells[i];
    if (shell->created() && shell->hasFlag(FLAG_DIRTY)) shell->layout();
  }
}

FXTimeout FXApp::addTimeout(FXObject* target, unsigned id, unsigned milliseconds, void* data) {
  // startTimer() takes an int, so longer waits are cut to its maximum; 0xFFFFFFFF would otherwise
  // arrive as -1.
  const int timer = state_->pump->startTimer(static_cast<int>(std::min(milliseconds, 0x7FFFFFFFu)));
  if (timer == 0) return 0;
  target->awaited_ = true;
  // Callers get this number and not Qt's timer id, because Qt gives ids out again and an old one
  // could then remove someone else's timeout.
  const FXTimeout number = ++state_->lastNumber;
  state_->timeouts[timer] = {number, target, id, data};
  return number;
}

// 0 means no timeout and is passed over. The 0 that comes back lets a caller clear its variable in
// the same statement.
FXTimeout FXApp::removeTimeout(FXTimeout timeout) {
  for (auto i = state_->timeouts.begin(); timeout && i != state_->timeouts.end(); ++i) {
    if (i->second.number != timeout) continue;
    state_->pump->killTimer(i->first);
    state_->timeouts.erase(i);
    break;
  }
  return 0;
}

void FXApp::removeTimeouts(FXObject* target, unsigned id) {
  std::erase_if(state_->timeouts, [&](const auto& entry) {
    if (entry.second.target != target || entry.second.id != id) return false;
    state_->pump->killTimer(entry.first);
    return true;
  });
}

void FXApp::dispatchTimeout(int timer) {
  const auto found = state_->timeouts.find(timer);
  if (found == state_->timeouts.end()) return;
  // Copied and erased before the call, since the handler may add a timeout for which Qt uses this
  // id again.
  const State::Timeout timeout = found->second;
  state_->timeouts.erase(found);
  refresh();
  timeout.target->handle(this, fxSelector(SEL_TIMEOUT, timeout.id), timeout.data);
}

FXChore FXApp::addChore(FXObject* target, unsigned id, void* data) {
  target->awaited_ = true;
  state_->chores.push_back({++state_->lastNumber, target, id, data});
  wakeEventLoop();
  return state_->lastNumber;
}

FXChore FXApp::removeChore(FXChore chore) {
  std::erase_if(state_->chores, [&](const State::Chore& entry) { return entry.number == chore; });
  return 0;
}

void FXApp::removeChores(FXObject* target, unsigned id) {
  std::erase_if(state_->chores, [&](const State::Chore& entry) { return entry.target == target && entry.id == id; });
}

bool FXApp::dispatchChores() {
  if (state_->chores.empty()) return false;
  const State::Chore chore = state_->chores.front();
  // Taken off the queue first, so a handler may add itself again and then stands behind the chores
  // already waiting.
  state_->chores.pop_front();
  refresh();
  chore.target->handle(this, fxSelector(SEL_CHORE, chore.id), chore.data);
  return true;
}

// Timeouts and chores hold bare pointers, so a target has to be taken out before it is destroyed,
// or a later dispatch would call an object that is gone.
void FXApp::removeTarget(FXObject* target) {
  std::erase_if(state_->chores, [&](const State::Chore& entry) { return entry.target == target; });
  std::erase_if(state_->timeouts, [&](const auto& entry) {
    if (entry.second.target != target) return false;
    state_->pump->killTimer(entry.first);
    return true;
  });
}

// Counts nested requests and returns the count before. From 0, a count of 2 sets Qt's cursor once;
// one endWaitCursor(1) leaves 1, and the next reaches 0 and restores it.
int FXApp::beginWaitCursor(int count) {
  const int before = state_->waitCursors;
  if (count <= 0) return before;
  if (before == 0 && state_->initialized) QGuiApplication::setOverrideCursor(Qt::WaitCursor);
  state_->waitCursors += count;
  return before;
}

// Mode 2 drops all levels at once, other modes take off one. Qt stacks override cursors, so the
// one that was set is restored once, at 0.
int FXApp::endWaitCursor(int mode) {
  const int before = state_->waitCursors;
  if (before == 0) return 0;
  state_->waitCursors = mode == 2 ? 0 : before - 1;
  if (state_->waitCursors == 0 && state_->initialized) QGuiApplication::restoreOverrideCursor();
  return before;
}

FXWindow* FXApp::getMainWindow() const { return state_->mainWindow; }
void FXApp::setMainWindow(FXWindow* window) { state_->mainWindow = window; }
FXWindow* FXApp::getRootWindow() const {
  state_->root->measure();
  return state_->root.get();
}

FXWindow* FXApp::getCursorWindow() const { return state_->pointerWindow; }

FXImage* FXApp::loadImage(std::string_view name, std::uint32_t options) {
  // The same name with other options is an entry of its own. If loading gives nothing, the entry
  // stays empty and the next call tries again. The application keeps ownership of what it returns.
  std::unique_ptr<FXImage>& image = state_->images[{std::string(name), options}];
  if (!image) image = loadImageStub(name, options);
  return image.get();
}

FXIcon* FXApp::loadIcon(std::string_view name, std::uint32_t options) {
  std::unique_ptr<FXIcon>& icon = state_->icons[{std::string(name), options}];
  if (!icon) icon = loadIconStub(name, options);
  return icon.get();
}

std::unique_ptr<FXImage> FXApp::loadImageStub(std::string_view name, std::uint32_t options) {
  return FXImage::load(name, options);
}
std::unique_ptr<FXIcon> FXApp::loadIconStub(std::string_view name, std::uint32_t options) {
  return FXIcon::load(name, options);
}

// Icons can be given back here too, so both lists are searched. Erasing the entry destroys the
// image, and pointers handed out for it end with it.
void FXApp::freeImageStub(FXImage* image) {
  const auto isIt = [image](const auto& kept) { return kept.second.get() == image; };
  std::erase_if(state_->images, isIt);
  std::erase_if(state_->icons, isIt);
}

FXStockColor FXApp::getStockColor(int index) const { return FXStockColor::follow(index); }
FXFont* FXApp::getStockFont(int index) const { return state_->stock->getFont(index); }
void FXApp::registerSystemAtom(int kind, int id, std::string_view name) {
  state_->stock->setName(kind == 0 ? FXStock::font : FXStock::color, id, name);
}
int FXApp::registerStockColor(std::string_view name) const { return state_->stock->find(FXStock::color, name); }
int FXApp::registerStockFont(std::string_view name) const { return state_->stock->find(FXStock::font, name); }
bool FXApp::getSystemDefaultColor(int id, std::uint32_t& color) const { return FXStock::systemColor(id, color); }
bool FXApp::getSystemDefaultFont(int id, FXFontDesc& font) const { return FXStock::systemFont(id, font); }

// Settings are made and read on first use, so the destructor has nothing to write if nobody asked
// for them.
FXRegistry& FXApp::reg() {
  if (!state_->registry) {
    state_->registry = createRegistry();
    state_->registry->read();
  }
  return *state_->registry;
}

std::unique_ptr<FXRegistry> FXApp::createRegistry() {
  return std::make_unique<FXRegistry>(state_->name, state_->vendor);
}

// One iterator, made for the default locale at the first call, serves all callers, so setting a
// new text ends an earlier caller's walk. Returns null if ICU can't make one, and the next call
// tries again.
icu::BreakIterator* FXApp::getLineBreakIterator() {
  if (!state_->lineBreaks) {
    UErrorCode status = U_ZERO_ERROR;
    state_->lineBreaks.reset(icu::BreakIterator::createLineInstance(icu::Locale::getDefault(), status));
    if (U_FAILURE(status)) state_->lineBreaks.reset();
  }
  return state_->lineBreaks.get();
}
