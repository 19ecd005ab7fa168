/*
 * Plays a strip of frames by a timeout that is set anew after each frame, and drives the text, bar
 * and animation of a progress display. startTimer() sets a timeout while the picture runs, has at
 * least two frames and is visible. FXQProgressBase works on widgets that a derived class has put
 * into label_, bar_ and animation_; while one is null, the calls for it do nothing. What changes
 * the room needed ends in recalc().
 */
#include "gui/frame/fxq_progress_base.h"

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_label.h"
#include "platform/toolkit/fx_progress_bar.h"

namespace {

enum { ID_FRAME = 63 };
constexpr unsigned defaultInterval = 200;

constexpr FXMapEntry animationMap[] = {
    fxMap<&FXQIconAnimation::onTimer>(SEL_TIMEOUT, ID_FRAME),
    fxMap<&FXQIconAnimation::onParentShown>(SEL_COMMAND, ID_PARENTSHOWN),
};

}  // namespace

FXIMPLEMENT(FXQIconAnimation, FXWindow, animationMap)

FXQIconAnimation::~FXQIconAnimation() {
  if (getOptions() & OWNS_IMAGES) delete image_;
}

void FXQIconAnimation::setImage(FXImage* image, unsigned frameCount) {
  if (image == image_) return;
  if (getOptions() & OWNS_IMAGES) delete image_;
  image_ = image;
  frame_ = 0;
  stopTimer();
  update();
  if (!image_) {
    running_ = false;
    return;
  }
  const int height = std::max(image_->getHeight(), 1);
  // A picture of 128 by 16 without a count has 8 frames. The count is at least 1 whenever there is
  // a picture, which getDefaultWidth() needs for its division.
  frameCount_ = frameCount > 0 ? frameCount : std::max(image_->getWidth() / height, 1);
  running_ = true;
  startTimer();
}

void FXQIconAnimation::setInterval(unsigned milliseconds) {
  if (milliseconds == 0) milliseconds = defaultInterval;
  if (milliseconds == interval_) return;
  interval_ = milliseconds;
  stopTimer();
  startTimer();
}

void FXQIconAnimation::start() {
  if (!image_) return;
  frame_ = 0;
  running_ = true;
  startTimer();
}

void FXQIconAnimation::startTimer() {
  // One that nobody sees must not wake the program.
  if (timer_ || !running_ || frameCount_ < 2 || !isVisible()) return;
  timer_ = getApp()->addTimeout(this, ID_FRAME, interval_);
}

void FXQIconAnimation::stopTimer() {
  if (timer_) timer_ = getApp()->removeTimeout(timer_);
}

void FXQIconAnimation::show() {
  FXWindow::show();
  startTimer();
}

void FXQIconAnimation::hide() {
  if (shown()) {
    stopTimer();
    running_ = false;
  }
  FXWindow::hide();
}

int FXQIconAnimation::getDefaultWidth() { return image_ ? image_->getWidth() / static_cast<int>(frameCount_) : 0; }
int FXQIconAnimation::getDefaultHeight(int) { return image_ ? image_->getHeight() : 0; }

void FXQIconAnimation::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  if (!image_) return;
  const int width = getDefaultWidth();
  dc.drawArea(*image_, {static_cast<int>(frame_) * width, 0, width, image_->getHeight()}, 0, 0);
}

long FXQIconAnimation::onTimer(FXObject*, FXSelector, void*) {
  // The timeout that has just fired is used up. While timer_ still named it, startTimer() would
  // set no other and the picture would stand still.
  timer_ = 0;
  frame_ = (frame_ + 1) % std::max(frameCount_, 1u);
  startTimer();
  update();
  return 1;
}

long FXQIconAnimation::onParentShown(FXObject* sender, FXSelector selector, void* data) {
  // running_ stays as it is, so that the animation can go on when the parent is back.
  if (!data) {
    stopTimer();
  } else if (shown()) {
    startTimer();
  }
  return FXWindow::onParentShown(sender, selector, data);
}

// The window that shows the animation goes after this.
FXQProgressBase::~FXQProgressBase() {
  if (ownAnimation_) animation_->setImage(nullptr);
}

void FXQProgressBase::setProgress(std::uint32_t value) {
  if (!bar_) return;
  bar_->setProgress(value);
  showProgress();
}

void FXQProgressBase::showProgress() {
  if (!bar_ || bar_->shown()) return;
  bar_->show();
  recalc();
}

void FXQProgressBase::hideProgress() {
  if (!bar_ || !bar_->shown()) return;
  bar_->hide();
  recalc();
}

void FXQProgressBase::setText(Common::WStringView text) {
  if (!label_) return;
  label_->setText(text);
  recalc();
}

void FXQProgressBase::setAnimation(FXImage* image, unsigned frameCount, unsigned interval) {
  if (!animation_) return;
  FXImage* standard = createDefaultAnimation();
  if (!image) image = standard;
  if (!image || image == animation_->getImage()) return;
  animation_->show();
  animation_->setImage(image, frameCount);
  animation_->setInterval(interval);
  // The picture replaced is deleted here, after setImage() has taken the new one, so the animation
  // isn't left with a deleted picture. The program's own is not taken over, whatever the options
  // say.
  ownAnimation_.reset(image != standard && options_ & OWNS_ANIMATIONS ? image : nullptr);
  recalc();
}
