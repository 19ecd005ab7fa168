// A target of messages that belongs to an application.
#pragma once

#include "platform/toolkit/fx_object.h"

class FXApp;

class FXId : public FXObject {
  FXDECLARE(FXId)

 public:
  FXId() = default;
  explicit FXId(FXApp* app) : app_(app) {}

  FXApp* getApp() const { return app_; }
  void* getUserData() const { return userData_; }
  void setUserData(void* data) { userData_ = data; }

 private:
  FXApp* app_ = nullptr;
  void* userData_ = nullptr;
};
