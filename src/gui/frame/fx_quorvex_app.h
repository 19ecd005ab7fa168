// The application behind every window: one running instance, calls from other threads, the thread that owns the engine
// and the wait window over its jobs.
#pragma once

#include <functional>
#include <list>
#include <mutex>
#include <optional>
#include <thread>
#include <type_traits>

#include "gui/frame/fxq_resource_manager.h"
#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_stock_color.h"
#include "platform/windows/directory.h"
#include "processor/messenger.h"
#include "processor/progress.h"

class EngineThread;
class FXQProgressBase;
class FXQProgressDialog;
class InstanceSocket;
struct EngineJob;

/// A change of the wait window. Only the fields that the flags name count.
struct WaitUpdate : Processor::Progress::Report {
  enum WaitFlag : std::uint32_t {
    keepsBar = 0x40,      // else a change without a percentage takes the bar away
    showsNothing = 0x80,  // further windows that are not in view stay so
    waitWindowOnly = 0x1000,
    hasIcon = 0x10000,
    hasAnimation = 0x20000,
    hasFrameCount = 0x40000,
    hasInterval = 0x80000
  };

  WaitUpdate() = default;
  explicit WaitUpdate(const Report& report) : Report(report) {}

  // The application owns neither; without a picture it shows its own
  FXIcon* icon = nullptr;
  FXImage* animation = nullptr;
  unsigned frameCount = 0, interval = 0;
};

class FXQuorvexApp : public FXApp {
  FXDECLARE(FXQuorvexApp)

 public:
  /// What a chore carries: it belongs to the queue until its target has handled it.
  struct choreParam {
    virtual ~choreParam() = default;
  };

  /// Without an instance name the program may run as often as the user starts it.
  FXQuorvexApp(Common::WStringView name, Common::WStringView vendor, std::string instanceName = {});
  ~FXQuorvexApp() override;
  static FXQuorvexApp* instance() { return static_cast<FXQuorvexApp*>(FXApp::instance()); }

  void init(int argc, char** argv) override;
  /// Ends the process when the program runs already: that instance has come to the front.
  void create() override;
  void destroy() override;
  int run() override;
  void exit(int code) override;
  /// Whether the program has come so far that it shows windows of its own. Until then a wait has the start picture.
  virtual bool isRunning() const { return running_; }
  virtual void setRunning() { running_ = true; }

  /// The folder that an installation has set for the program's files; empty when it hasn't.
  virtual Common::WString getWorkingDir() const;
  virtual FXColor getBannerColor() const;

  FXQResourceManager& getResourceManager() { return resourceManager_; }

  // The loop
  bool peekEvent() override;
  /// Shows what a handler threw; other errors than Common::Error leave it.
  bool runOneEvent(bool wait = true) override;
  /// Whether the program goes on after an error that nobody has handled.
  virtual bool handleError(const Common::Error& error);
  /// Runs a job on a thread of its own and answers its result. The windows stay live meanwhile. An error is thrown
  /// here. It is not for the engine, which has runEngineJob().
  template <class F>
  auto runInWorkerThread(const F& job) {
    std::optional<std::invoke_result_t<const F&>> result;
    runWorker([&] { result = job(); });
    return std::move(*result);
  }
  /// Waits until something can be read from a file descriptor, such as that of a process that has ended, or the time is
  /// over. The windows stay live.
  virtual int waitForHandle(int handle, unsigned milliseconds);

  // Other threads reach windows only through these
  /// Sends the target SEL_CHORE with this number, later. The data is what the handler gets; a handler that answers 0
  /// gets it again after all others. With replace, earlier ones of the same target and number are dropped, for number 0
  /// all of the target. False when the program is ending and nobody runs it any more.
  bool postChore(FXObject* target, unsigned message, std::unique_ptr<choreParam> data, bool replace = false);
  bool postChore(FXObject* target, unsigned message, std::intptr_t word = 0, bool replace = false);
  void removeChores(FXObject* target, unsigned message,
                    const std::function<bool(const choreParam*)>& predicate = nullptr);
  /// Runs a function on the GUI thread and waits for its result. An error that it throws is shown there, and the result
  /// is T(). Throws when the program ends before the function has run.
  template <class F>
  auto executeChore(const F& function) {
    using Result = std::invoke_result_t<const F&>;
    if constexpr (std::is_void_v<Result>) {
      execute(function);
    } else {
      Result result{};
      execute([&] { result = function(); });
      return result;
    }
  }
  /// For what the engine asks and tells: the function may call the engine, which waits for it with the thread that
  /// calls this, whichever of its threads that is.
  void executeForEngine(const std::function<void()>& function) { execute(function, true); }
  /// The same without waiting.
  void postCall(std::function<void()> function);
  bool isGuiThread() const { return std::this_thread::get_id() == guiThread_; }

  // The engine belongs to one thread: whoever calls it does so in a job of its queue
  /// With a text, the job is waited for. The windows take no input meanwhile; after 2.5 seconds they say why. A job
  /// that may be left goes on by itself when the user cancels: it must own everything it touches. Whether it has ended;
  /// its error is thrown here.
  ///
  /// Without a text it comes back at once and the windows stay live; any thread may call it.
  bool runEngineJob(Common::WStringView text, std::function<void()> job, bool mayLeave = false);
  /// The same for a job with a result; nothing when the user left it.
  template <class T>
  std::optional<T> runEngineJob(Common::WStringView text, std::function<T()> job, bool mayLeave) {
    const auto result = std::make_shared<std::optional<T>>();
    if (!runEngineJob(text, std::function<void()>([=] { *result = job(); }), mayLeave)) return std::nullopt;
    return std::move(*result);
  }
  /// Whether this thread may call the engine now: its own, or the GUI thread while a job waits for it.
  bool mayCallEngine() const;
  /// What the next wait says while a job that was left still hangs: which disk doesn't answer.
  virtual Common::WString describeLeftJob() const;
  /// Changes the wait window, if there is one, and the windows that follow it. Any thread.
  virtual bool updateModalWait(const WaitUpdate& update);
  /// Another window that shows the updates, also while nobody waits: it comes into view with the first one, and goes
  /// with a wait or when a dialog opens. It belongs to the caller, who takes it away before its end.
  void addProgressWindow(FXQProgressBase* window) { progressWindows_.push_back(window); }
  void removeProgressWindow(FXQProgressBase* window) { std::erase(progressWindows_, window); }
  /// Reports to the wait window.
  Processor::CountedPtr<Processor::Progress> getProgress();

  Processor::CountedPtr<Processor::Messenger> getMessenger() const { return messenger_; }
  /// Null stands for the one that asks in message boxes.
  virtual void setMessenger(Processor::CountedPtr<Processor::Messenger> messenger);

  /// Hands this start's arguments to an instance that runs already, and brings its window to the front. False when
  /// there is none.
  virtual bool passToRunningInstance();
  /// What a second start brings to the front.
  virtual FXWindow* getActivationWindow() const;
  /// The arguments of a second start, without empty ones.
  virtual void onOtherInstanceArgs(const std::vector<std::string>&) {}

  /// Shows a topic of a help file. 0 when it can't.
  using HelpHandler = std::function<int(const HelpRequest&)>;
  /// An empty name stands for the one in the settings. Without a handler, the desktop's program for the file shows it.
  void setHelp(Common::WStringView file, HelpHandler handler = {});
  bool isHelpAvailable() const override { return !helpFile_.empty(); }
  /// A text is shown beside its place, everything else by the handler.
  int showHelp(const HelpRequest& request) override;

  // Network folders that refuse access
  /// From create() to destroy() they ask through this application.
  virtual void attachGlobal();
  virtual void detachGlobal();
  /// Hears what the user has entered for a share.
  class CredentialsListener {
   public:
    virtual void onCredentials(const Common::WString& share, const Common::WString& userName,
                               const Common::WString& password) = 0;

   protected:
    ~CredentialsListener() = default;
  };
  void addCredentialsListener(CredentialsListener* listener);
  void removeCredentialsListener(CredentialsListener* listener);
  /// Asks for a user name and a password, and gives them to the folder. False when the user cancels, or is being asked
  /// already.
  virtual bool askCredentials(file_object& path, Common::WStringView userName);

  bool getSystemDefaultColor(int id, std::uint32_t& color) const override;
  bool getSystemDefaultFont(int id, FXFontDesc& font) const override;

  long runCall(FXObject*, FXSelector, void*);
  long onShowWait(FXObject*, FXSelector, void*);
  long onLeaveWait(FXObject*, FXSelector, void*);

 protected:
  bool dispatchChores() override;
  int runWhileEventsStub(FXWindow* window) override;
  int runModalForStub(FXWindow* window) override;
  void beginSuperModeStub() override;
  void endSuperModeStub() override;
  void destroyWindow(FXWindow* window) override;
  void removeTarget(FXObject* target) override;
  std::unique_ptr<FXRegistry> createRegistry() override;
  /// Another window may show the same picture: all of them stay as long as the application.
  void freeImageStub(FXImage*) override {}

  // The window over a wait; the second for as long as the program has no other
  virtual std::unique_ptr<FXQProgressDialog> createWaitDialog();
  virtual std::unique_ptr<FXQProgressDialog> createSplashDialog();

  /// Runs on the engine's thread when that ends.
  void atEngineEnd(std::function<void()> function);
  /// Ends the engine's thread. For the destructors of classes whose members its jobs use.
  void endWorker();

  /// Shorter waits show no window: it would only flash up. In milliseconds; tests have less patience.
  unsigned waitDelay_ = 2500;

 private:
  enum { ID_RUN_CALL = 8, ID_SHOW_WAIT = 9, ID_LEAVE_WAIT = 10 };
  struct ChoreEntry {
    FXObject* target;
    unsigned message;
    std::unique_ptr<choreParam> data;
    std::intptr_t word;
  };
  struct Call;
  struct Wait;

  void execute(const std::function<void()>& function, bool forEngine = false);
  void runWorker(const std::function<void()>& job);
  bool queue(ChoreEntry entry, bool replace);
  void dropChores(const std::function<bool(const ChoreEntry&)>& which);
  void delayWaitWindow();
  void showWait();
  void hideProgressWindows();

  const std::thread::id guiThread_ = std::this_thread::get_id();
  const std::string instanceName_;
  std::vector<std::string> arguments_;
  std::unique_ptr<InstanceSocket> instanceSocket_;
  int exitCode_ = 0;
  bool running_ = false, exitRequested_ = false;

  mutable std::mutex choreLock_;
  std::list<ChoreEntry> chores_;
  std::list<ChoreEntry> parked_;    // from before the super mode
  std::vector<FXObject*> handled_;  // whose chores are being handled; null for one that is gone
  int superModes_ = 0;
  bool closed_ = false;  // nobody runs chores any more

  std::unique_ptr<EngineThread> engine_;
  bool engineTurn_ = false;  // the engine's thread waits for what the GUI thread does
  std::vector<Wait*> waits_;
  std::unique_ptr<FXQProgressDialog> waitWindow_;
  std::vector<FXQProgressBase*> progressWindows_;
  FXTimeout waitTimer_ = 0;
  int dialogs_ = 0;  // modal ones that are open

  std::optional<CredentialsCallback> callbackBefore_;  // while this application's own is in use
  std::vector<CredentialsListener*> credentialsListeners_;
  bool asksCredentials_ = false;

  FXQResourceManagerImpl resourceManager_{this};
  Common::WString helpFile_;
  HelpHandler helpHandler_;
  Processor::CountedPtr<Processor::Messenger> messenger_;
  Processor::CountedPtr<Processor::Progress> progress_;
};
