// Shows the engine's messages to the user and brings back the answers.
#pragma once

#include <map>

#include "processor/messenger.h"

class FXQMessageBoxImpl;
class FXQuorvexApp;

class FXQMessenger final : public Processor::Implement<Processor::Messenger> {
 public:
  explicit FXQMessenger(FXQuorvexApp* app) : app_(app) {}

  // Any thread. The texts of messages are plain.
  std::uint32_t askUser(const Message& message) override;
  void cancel(std::uint32_t identifier) override;
  void cancelAll() override;

 private:
  std::uint32_t showBox(const Message& message);

  FXQuorvexApp* const app_;
  std::multimap<std::uint32_t, FXQMessageBoxImpl*> open_;  // GUI thread only
};
