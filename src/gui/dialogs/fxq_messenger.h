// Shows the engine's messages to the user and brings back the answers.
#pragma once

#include <map>

#include "platform/toolkit/fx_id.h"
#include "processor/messenger.h"

class FXQMessageBoxImpl;
class FXQuorvexApp;
class FXWindow;

class FXQMessenger final : public Processor::Implement<Processor::Messenger> {
 public:
  class Core;

  /// Without an owner the boxes belong to the main window. With the icon, their frames show that of the boot medium.
  explicit FXQMessenger(FXQuorvexApp* app, FXWindow* owner = nullptr, bool hasMediumIcon = false);
  ~FXQMessenger() override;

  // Any thread. The texts of messages are plain.
  std::uint32_t askUser(const Message& message) override;
  void cancel(std::uint32_t identifier) override;
  void cancelAll() override;

 private:
  std::uint32_t showBox(const Message& message);
  /// Whoever was given the messenger may keep it longer than the application lives.
  bool hasApp() const;

  FXQuorvexApp* const app_;
  FXWindow* const owner_;
  const bool hasMediumIcon_;
  std::unique_ptr<Core> core_;
  std::multimap<std::uint32_t, FXQMessageBoxImpl*> open_;  // GUI thread only
};

/// Hears on the GUI thread which boxes are to be closed.
class FXQMessenger::Core : public FXId {
  FXDECLARE(Core)

 public:
  enum : unsigned { ID_CLOSE = 0, ID_CLOSE_ALL = 1 };

  explicit Core(FXQMessenger& messenger);
  long onClose(FXObject*, FXSelector, void*);
  long onCloseAll(FXObject*, FXSelector, void*);

 private:
  FXQMessenger& messenger_;
};
