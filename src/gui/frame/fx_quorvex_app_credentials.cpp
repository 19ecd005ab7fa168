// The question for a user name and a password, where a network folder refuses access.

#include "common/secret.h"
#include "gui/dialogs/fxq_password_dialog.h"
#include "gui/frame/fx_quorvex_app.h"
#include "processor/message_format.h"
#include "texts/dialogs.h"

namespace {

/// Files call it on whatever thread reads them.
bool askForFolder(file_object& path, const char16_t* userName) {
  FXQuorvexApp* app = FXQuorvexApp::instance();
  if (!app) Processor::throwNullReference();
  // The reading thread stands still until the user has answered, which keeps the reference to its
  // path valid.
  return app->executeChore([&] { return app->askCredentials(path, userName ? userName : u""); });
}

}  // namespace

void FXQuorvexApp::attachGlobal() {
  // A second call must not store this application's own callback as the one to put back.
  if (!callbackBefore_) callbackBefore_ = setNetworkCredentialsCallback(askForFolder, true);
}

void FXQuorvexApp::detachGlobal() {
  if (callbackBefore_) setNetworkCredentialsCallback(*callbackBefore_, true);
  // Makes a further call do nothing: both destroy() and the destructor come here.
  callbackBefore_.reset();
}

void FXQuorvexApp::addCredentialsListener(CredentialsListener* listener) {
  // A listener added twice still hears each entry once.
  removeCredentialsListener(listener);
  credentialsListeners_.push_back(listener);
}

void FXQuorvexApp::removeCredentialsListener(CredentialsListener* listener) {
  std::erase(credentialsListeners_, listener);
}

bool FXQuorvexApp::askCredentials(file_object& path, Common::WStringView userName) {
  // The dialog runs an event loop, in which another thread's refused folder may ask as well. That
  // one is turned down at once.
  if (asksCredentials_) return false;
  const struct Asking {
    FXQuorvexApp& app;
    explicit Asking(FXQuorvexApp& owner) : app(owner) {
      app.asksCredentials_ = true;
      app.beginSuperMode();
    }
    // Undoes the constructor in reverse, on every way out: cancel, success or an error.
    ~Asking() {
      app.endSuperMode();
      app.asksCredentials_ = false;
    }
  } asking(*this);

  NetworkPathRequest place;
  path.control(place);
  FXQPasswordDialog dialog(
      getRootWindow(), catalogueTexts[Text::credentialsTitle],
      Processor::formatMessageArg(catalogueTexts[Text::credentialsQuestion], place.path).toWString(),
      FXQPasswordDialog::asksUserName);
  dialog.setUserName(userName);
  if (dialog.execute() != 1) return false;

  const Common::WString name = dialog.getUserName();
  // Wipes this copy of the password at the end of the function, also when the folder or a listener
  // throws. The request below holds a pointer into it, so it must be declared first.
  struct Secret {
    Common::WString text;
    ~Secret() { Common::wipe(text); }
  } const password{dialog.getPassword()};
  CredentialsRequest entered(name.c_str(), password.text.c_str());
  path.control(entered);
  if (place.share.empty()) return true;
  // Goes through a copy of the list, because a listener may add or remove listeners while it is
  // being told.
  for (CredentialsListener* listener : std::vector(credentialsListeners_)) {
    listener->onCredentials(place.share, name, password.text);
  }
  return true;
}
