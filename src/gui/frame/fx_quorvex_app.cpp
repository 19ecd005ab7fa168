/*
 * Takes the program from its start to its end. The constructor makes the engine's thread, init()
 * keeps the arguments, and create() either hands them to an instance that runs already and ends
 * the process, or opens a socket for later starts. The event loop catches Common::Error and shows
 * it, until exit() sets a flag that silences this and also ends waits. endWorker() closes the
 * chore queue before it stops the engine's thread, because that thread may be blocked in a call to
 * this one. The rest answers for help, derived fonts and named colours.
 */
#include "gui/frame/fx_quorvex_app.h"

#include <QGuiApplication>
#include <cstdlib>

#include "gui/dialogs/fxq_error_dialog.h"
#include "gui/dialogs/fxq_help_popup.h"
#include "gui/dialogs/fxq_messenger.h"
#include "gui/frame/engine_thread.h"
#include "gui/frame/fxq_progress_dialog.h"
#include "gui/frame/fxq_registry.h"
#include "gui/frame/instance_socket.h"
#include "platform/toolkit/fx_font.h"
#include "platform/toolkit/fx_help.h"
#include "platform/windows/layer.h"
#include "platform/windows/registry.h"
#include "processor/resource_string.h"

namespace {

// The numbers 8, 9 and 10 repeat ID_RUN_CALL, ID_SHOW_WAIT and ID_LEAVE_WAIT, which are private to
// the class and can't be named here. Change both places together.
constexpr FXMapEntry appMap[] = {
    fxMap<&FXQuorvexApp::onSwallow>(SEL_TIMEOUT, 4),
    fxMap<&FXQuorvexApp::runCall>(SEL_CHORE, 8),
    fxMap<&FXQuorvexApp::onShowWait>(SEL_TIMEOUT, 9),
    fxMap<&FXQuorvexApp::onLeaveWait>(SEL_COMMAND, 10),
};

/// Fonts made from a stock font: the size is multiplied and divided, the weight raised.
struct DerivedFont {
  int id;
  // Null for a font that is known by its number alone: the constructor registers no name for it.
  const char* name;
  int from;
  unsigned times, by;
  unsigned heavier, heaviest;
  std::uint32_t flags;
};
// As a limit of 65535 it leaves the raised weight as it is.
constexpr unsigned anyWeight = 0xFFFF;
constexpr DerivedFont derivedFonts[] = {
    {8, "helptitlefont", FXFONT_NORMAL, 2, 1, 300, 900, 0},
    {9, nullptr, FXFONT_NORMAL, 3, 2, 300, 900, 0},
    {10, "helptitle2font", FXFONT_BOLD, 5, 4, 0, anyWeight, 0},
    {11, "helpfigurefont", FXFONT_NORMAL, 5, 4, 0, anyWeight, 1},
    {12, "categorytitle", FXFONT_NORMAL, 5, 3, 100, anyWeight, 0},
    {13, "categorytitle1", FXFONT_NORMAL, 3, 2, 300, 900, 0},
    {14, "categorytitle2", FXFONT_NORMAL, 4, 3, 300, 900, 0},
    {15, "grouptitle", FXFONT_BOLD, 5, 4, 0, anyWeight, 0},
    {16, "hugetitle", FXFONT_NORMAL, 4, 1, 0, anyWeight, 0},
    {17, "smallfont", FXFONT_NORMAL, 4, 5, 0, anyWeight, 0},
    {18, "smallbodfont", FXFONT_NORMAL, 4, 5, 300, anyWeight, 0},
    {19, "headerfont", FXFONT_NORMAL, 11, 9, 0, anyWeight, 0},
};

constexpr std::pair<int, const char*> colorNames[] = {{FXCOLOR_ACCENT, "bannergradient1"},
                                                      {FXCOLOR_ACCENT_2, "bannergradient2"},
                                                      {FXCOLOR_ACCENT_TITLE, "bannertitle"},
                                                      {FXCOLOR_ACCENT_TEXT, "bannertext"},
                                                      {FXCOLOR_ACCENT_LINE, "quorblue"}};

/// Programs of the desktop can't be told a topic.
int openHelpFile(const HelpRequest& request) {
  return Windows::LayerNT::instance().ShellExecuteW((u"file://" + request.file).c_str()) == 0;
}

/// Passes reports on for as long as there is an application.
class FXQuorvexAppProgress final : public Processor::Implement<Processor::Progress> {
 public:
  bool report(const Report& report) override {
    // Looked up for each report instead of kept as a pointer: the object is counted, so a holder
    // may keep it longer than the application lives. Without an application the answer is false.
    FXQuorvexApp* app = FXQuorvexApp::instance();
    return app && app->updateModalWait(WaitUpdate(report));
  }
};

}  // namespace

FXIMPLEMENT_ABSTRACT(FXQuorvexApp, FXApp, appMap)

FXQuorvexApp::FXQuorvexApp(Common::WStringView name, Common::WStringView vendor, std::string instanceName)
    : FXApp(name, vendor),
      instanceName_(std::move(instanceName)),
      engine_(std::make_unique<EngineThread>()),
      progress_(Processor::CountedPtr<Processor::Progress>::adopt(new FXQuorvexAppProgress)) {
  FXQuorvexApp::setMessenger({});
  for (const DerivedFont& font : derivedFonts) {
    if (font.name) registerSystemAtom(0, font.id, font.name);
  }
  for (const auto& [id, color] : colorNames) registerSystemAtom(1, id, color);
}

// The folders' callback goes first, so that no new question for a password comes in while the
// engine's thread is being ended. A derived class that has called endWorker() already loses
// nothing: the second call returns at once.
FXQuorvexApp::~FXQuorvexApp() {
  FXQuorvexApp::detachGlobal();
  endWorker();
}

void FXQuorvexApp::atEngineEnd(std::function<void()> function) { engine_->atEnd(std::move(function)); }

void FXQuorvexApp::endWorker() {
  if (closed_) return;
  {
    // Threads that wait for a call wait in vain from now on.
    const std::lock_guard lock(choreLock_);
    // Set under the lock that queue() holds while it adds. A chore is thus either in the list by
    // now and dropped below, or refused.
    closed_ = true;
  }
  // Dropping a call destroys it, which wakes the thread that waits for it with an error. This must
  // come before stop(): the engine's thread may be the one that waits, and would not end
  // otherwise.
  dropChores([](const ChoreEntry&) { return true; });
  instanceSocket_.reset();
  if (engine_->stop(0)) return;
  // For the user the program has ended.
  FXApp::destroy();
  // Lets the window system catch up, so that the windows are gone from the screen before the
  // longer wait for the thread.
  if (initialized()) QGuiApplication::sync();
  if (engine_->stop(1000)) return;
  // A disk that hangs holds the thread in the kernel. Only a commit writes, and while it does the program can't be
  // quit: nothing is lost.
  static_cast<void>(reg().write());
  // Neither destructors nor exit handlers run from here, which is why the registry had to be
  // written by hand. The code is the one that exit() was given.
  std::_Exit(exitCode_);
}

void FXQuorvexApp::init(int argc, char** argv) {
  arguments_.assign(argv, argv + argc);
  FXApp::init(argc, argv);
  setHelp({});
}

void FXQuorvexApp::create() {
  // A second create() finds the socket and keeps it.
  if (!instanceSocket_ && !instanceName_.empty()) {
    if (passToRunningInstance()) std::_Exit(1);
    instanceSocket_ =
        InstanceSocket::open(instanceName_, arguments_, [this](const std::vector<std::string>& arguments) {
          // The arguments are handled on the GUI thread, whichever thread the socket calls from.
          // Capturing them by reference works because executeChore() comes back only after the
          // function has run or been dropped.
          executeChore([&] {
            try {
              onOtherInstanceArgs(arguments);
            } catch (const Common::Error&) {
              // The user has started the program to see it, whatever else was asked for.
            }
            // Asked for after the arguments have been handled, so that a window they opened can be
            // the one that comes to the front.
            FXWindow* window = getActivationWindow();
            auto* top = window ? dynamic_cast<FXTopWindow*>(window->getShell()) : nullptr;
            if (top) top->restore();
          });
        });
    // Two starts at the same moment may both find nobody running. The one that gets no socket ends
    // here instead of running as a second instance.
    if (!instanceSocket_) std::_Exit(1);
  }
  attachGlobal();
  FXApp::create();
}

void FXQuorvexApp::destroy() {
  FXApp::destroy();
  detachGlobal();
}

int FXQuorvexApp::run() {
  setRunning();
  return FXApp::run();
}

void FXQuorvexApp::exit(int code) {
  // Ends the loop in runEngineJob() and keeps runOneEvent() from showing further errors.
  exitRequested_ = true;
  exitCode_ = code;
  FXApp::exit(code);
}

bool FXQuorvexApp::passToRunningInstance() {
  return !instanceName_.empty() && InstanceSocket::tellRunning(instanceName_, arguments_);
}

FXWindow* FXQuorvexApp::getActivationWindow() const {
  FXWindow* front = getShownModalWindow();
  return front ? front : getMainWindow();
}

bool FXQuorvexApp::runOneEvent(bool wait) {
  // What an event does has nothing to do with the call that the engine's thread may be waiting for.
  const struct Turn {
    bool& turn;
    // Initialised after turn, on which the exchange depends: keep the order of the two members.
    const bool before = std::exchange(turn, false);
    ~Turn() { turn = before; }
  } turn{engineTurn_};
  try {
    return FXApp::runOneEvent(wait);
  } catch (const Common::Error& error) {
    // An error still counts as an event that was handled. When handleError() answers false the
    // program ends with code 0.
    if (!exitRequested_ && !handleError(error)) exit(0);
    return true;
  }
}

void FXQuorvexApp::setMessenger(Processor::CountedPtr<Processor::Messenger> messenger) {
  messenger_ = messenger ? std::move(messenger) : Processor::makeCounted<FXQMessenger>(this);
}

bool FXQuorvexApp::handleError(const Common::Error& error) { return showErrorDialog(error, this); }

Common::WString FXQuorvexApp::getWorkingDir() const {
  const char16_t* key = Processor::loadResourceString("registry_settings");
  Common::WString folder = readRegistryString({Fdisk::RegRoot::machine, key ? key : u""}, {}, u"WorkingDir", {});
  if (folder.ends_with(u'\\') || folder.ends_with(u'/')) folder.pop_back();
  return folder;
}

FXColor FXQuorvexApp::getBannerColor() const { return getStockColor(FXCOLOR_ACCENT); }

void FXQuorvexApp::setHelp(Common::WStringView file, HelpHandler handler) {
  // Reads the registry, so it has to be there already: init() calls this after FXApp::init().
  helpFile_ = file.empty() ? reg().readStringEntry("SETTINGS", "HelpFile") : FXWString(file);
  helpHandler_ = std::move(handler);
}

int FXQuorvexApp::showHelp(const HelpRequest& request) {
  if (request.text) {
    FXQHelpPopup popup(request.owner ? request.owner : getRootWindow());
    popup.setText(*request.text);
    popup.popup(request.x, request.y);
    // The popup lives on the stack, so this must not return before it has been closed.
    runModalWhileShown(&popup);
    return 1;
  }
  HelpRequest whole = request;
  // The handler gets the default file filled in, and is asked even when there is none. Only the
  // way through the desktop needs a name.
  if (whole.file.empty()) whole.file = helpFile_;
  if (helpHandler_) return helpHandler_(whole);
  return whole.file.empty() ? 0 : openHelpFile(whole);
}

bool FXQuorvexApp::getSystemDefaultColor(int id, std::uint32_t& color) const {
  return FXApp::getSystemDefaultColor(id, color);
}

bool FXQuorvexApp::getSystemDefaultFont(int id, FXFontDesc& font) const {
  const auto derived = std::ranges::find(derivedFonts, id, &DerivedFont::id);
  if (derived == std::end(derivedFonts)) return FXApp::getSystemDefaultFont(id, font);
  font = getStockFont(derived->from)->getFontDesc();
  // Multiplied first, because both factors are whole numbers: 5 / 4 would be cut to 1 and 4 / 5 to
  // 0. A size of 80 with 5 and 4 gives 80 * 5 / 4 = 100.
  font.size = font.size * derived->times / derived->by;
  // With 300 and a limit of 900, a weight of 400 becomes 700, and one of 700 stops at 900 instead
  // of 1000.
  font.weight = std::min(font.weight + derived->heavier, derived->heaviest);
  font.flags |= derived->flags;
  return true;
}

std::unique_ptr<FXRegistry> FXQuorvexApp::createRegistry() {
  return std::make_unique<FXQRegistry>(getAppName(), getVendorName());
}

Processor::CountedPtr<Processor::Progress> FXQuorvexApp::getProgress() { return progress_; }
