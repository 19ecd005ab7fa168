/*
 * Draws a rounded bar for the part of a total that is done, and reports it as a percentage for
 * accessibility. The setters keep progress_ from exceeding total_, and painting, getPercent() and
 * increment() rely on that. Targets can read and write the value by message, and writing takes the
 * same path as setProgress().
 */
#include "platform/toolkit/fx_progress_bar.h"

#include <QPainter>

#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_wstring.h"

namespace {

constexpr int thickness = 8;

constexpr FXMapEntry progressMap[] = {
    fxMap<&FXProgressBar::onCmdSetValue>(SEL_COMMAND, ID_SETINTVALUE),
    fxMap<&FXProgressBar::onCmdGetValue>(SEL_COMMAND, ID_GETINTVALUE),
};

}  // namespace

FXIMPLEMENT(FXProgressBar, FXFrame, progressMap)

FXProgressBar::FXProgressBar(FXComposite* parent, FXObject* target, unsigned selector, std::uint32_t options,
                             FXPadding padding, const FXRectangle& place)
    : FXFrame(parent, options, place, padding) {
  setTarget(target);
  setSelector(selector);
}

void FXProgressBar::setTotal(std::uint32_t total) {
  if (total == total_) return;
  total_ = total;
  // A smaller total pulls the progress down with it.
  progress_ = std::min(progress_, total_);
  update();
}

void FXProgressBar::setProgress(std::uint32_t progress) {
  progress = std::min(progress, total_);
  if (progress == progress_) return;
  const int before = getPercent();
  progress_ = progress;
  update();
  // Told only when the whole percentage changes: of a total of 1000, going from 10 to 19 stays at
  // 1% and repaints without a notice.
  if (getPercent() != before) accessibleValueChanged();
}

// The amount is cut to what is left before adding, so the unsigned sum can't wrap.
void FXProgressBar::increment(std::uint32_t amount) { setProgress(progress_ + std::min(amount, total_ - progress_)); }

int FXProgressBar::getPercent() const {
  // In 32 bits the product would overflow from a progress of about 43 million.
  return total_ == 0 ? 0 : static_cast<int>(std::uint64_t{progress_} * 100 / total_);
}

int FXProgressBar::getDefaultHeight(int) { return thickness + FXFrame::getDefaultHeight(); }

void FXProgressBar::paint(FXDC& dc, const FXRectangle& area) {
  FXWindow::paint(dc, area);
  const FXRectangle room = inner();
  const int height = std::min(thickness, room.h);
  const QRectF track(room.x, room.y + (room.h - height) / 2.0, room.w, height);
  const double radius = height / 2.0;
  QPainter& painter = dc.painter();
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(toQColor(fxMix(getBackColor(), FXStockColor::follow(FXCOLOR_TEXT), 50)));
  painter.drawRoundedRect(track, radius, radius);
  if (progress_ > 0) {
    QRectF done = track;
    // At least as wide as it is high, so that the round ends keep their shape: 3% of a track of
    // 100 by 8 is drawn 8 wide. Progress above 0 implies a total above 0, so the division holds.
    done.setWidth(std::max(track.width() * progress_ / total_, double(height)));
    painter.setBrush(toQColor(FXStockColor::follow(FXCOLOR_SELECTION_BACK)));
    painter.drawRoundedRect(done, radius, radius);
  }
  painter.restore();
}

Common::WString FXProgressBar::accessibleValue() const { return FXWString::format(u"%d%%", getPercent()); }

long FXProgressBar::onCmdSetValue(FXObject*, FXSelector, void* data) {
  setProgress(*static_cast<const std::uint32_t*>(data));
  return 1;
}

long FXProgressBar::onCmdGetValue(FXObject*, FXSelector, void* data) {
  *static_cast<std::uint32_t*>(data) = progress_;
  return 1;
}
