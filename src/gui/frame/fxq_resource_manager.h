// Icons by their names, for whoever has no application at hand.
#pragma once

#include "platform/toolkit/fx_app.h"

class FXQResourceManager {
 public:
  virtual ~FXQResourceManager() = default;
  /// Null when there is none. It stays the manager's.
  virtual FXIcon* getIcon(std::string_view name, std::uint32_t options = 0) = 0;
};

/// Those of an application, which loads each of them once.
class FXQResourceManagerImpl final : public FXQResourceManager {
 public:
  explicit FXQResourceManagerImpl(FXApp* app) : app_(app) {}
  FXIcon* getIcon(std::string_view name, std::uint32_t options = 0) override { return app_->loadIcon(name, options); }

 private:
  FXApp* const app_;
};
