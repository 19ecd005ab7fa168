// What a display of progress can show, and the picture that moves while something is done.
#pragma once

#include <memory>

#include "platform/toolkit/fx_app.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_window.h"

class FXLabel;
class FXProgressBar;

/// Plays the frames of a picture, which stand beside each other in it.
class FXQIconAnimation : public FXWindow {
  FXDECLARE(FXQIconAnimation)

 public:
  enum { OWNS_IMAGES = 0x1000000 };

  FXQIconAnimation() = default;
  FXQIconAnimation(FXComposite* parent, std::uint32_t options) : FXWindow(parent, options) {}
  ~FXQIconAnimation() override;

  FXImage* getImage() const { return image_; }
  /// Without a count the frames are squares.
  void setImage(FXImage* image, unsigned frameCount = 0);
  /// In milliseconds; 0 stands for 200.
  void setInterval(unsigned milliseconds);
  void start();
  bool isRunning() const { return running_; }
  unsigned getFrame() const { return frame_; }

  void show() override;
  void hide() override;
  int getDefaultWidth() override;
  int getDefaultHeight(int width = 0) override;
  void paint(FXDC& dc, const FXRectangle& area) override;

  long onTimer(FXObject*, FXSelector, void*);
  long onParentShown(FXObject*, FXSelector, void*);

 private:
  void startTimer();
  void stopTimer();

  FXImage* image_ = nullptr;
  unsigned frame_ = 0, frameCount_ = 0;
  unsigned interval_ = 200;
  FXTimeout timer_ = 0;
  bool running_ = false;
};

/// Dialogs that follow something long derive from it beside their window, and give it their widgets.
class FXQProgressBase {
 public:
  enum { OWNS_ANIMATIONS = 0x20000000 };  // those given to setAnimation() become its own

  FXQProgressBase(FXApp* app, std::uint32_t options) : app_(app), options_(options) {}
  virtual ~FXQProgressBase();

  virtual void setProgress(std::uint32_t value);
  virtual void showProgress();
  virtual void hideProgress();
  virtual void setTitle(Common::WStringView) {}
  virtual void setText(Common::WStringView text);
  virtual void setIcon(FXIcon* icon) { setWindowIcon(icon); }
  /// Without a picture, the program's own.
  virtual void setAnimation(FXImage* image, unsigned frameCount = 0, unsigned interval = 0);
  /// The program's own picture; null for a display that has none. The application keeps it.
  virtual FXImage* createDefaultAnimation() { return app_->loadImage("busy"); }

  virtual void recalc() = 0;
  virtual void create() = 0;
  virtual void show() = 0;
  virtual void hide() = 0;
  virtual bool isShown() const = 0;
  virtual bool isEnabled() const = 0;
  virtual void setWindowIcon(FXIcon* icon) = 0;

 protected:
  FXLabel* label_ = nullptr;
  FXProgressBar* bar_ = nullptr;
  FXQIconAnimation* animation_ = nullptr;

 private:
  FXApp* app_;
  std::uint32_t options_;
  std::unique_ptr<FXImage> ownAnimation_;
};
