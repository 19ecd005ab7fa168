/*
 * Draws buttons, indicators, fields, frames, arrows and scroll bars flat in palette colours, and
 * leaves the rest to Fusion through QProxyStyle. Qt enters by the virtual methods: drawPrimitive
 * picks one of the local painting functions, which take what they need from the style option.
 * Scroll bars go another way: drawComplexControl paints the background and asks subControlRect for
 * the handle, which in turn gets its smallest length from pixelMetric. Nothing is kept between
 * calls, since the option brings the state of the control with it.
 */
#include "platform/toolkit/fx_style.h"

#include <QPainter>
#include <QStyleOption>
#include <algorithm>

#include "platform/toolkit/fx_stock_color.h"

namespace {

constexpr double corner = 4;

// An invalid colour leaves out the fill or the line, which is why callers pass {} for the part
// they don't want. The painter is saved and restored, so its pen, brush and hints don't leak into
// what is drawn next.
void drawBox(QPainter& painter, const QRect& rect, const QColor& fill, const QColor& line, double radius = corner) {
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setBrush(fill.isValid() ? QBrush(fill) : QBrush(Qt::NoBrush));
  painter.setPen(line.isValid() ? QPen(line) : QPen(Qt::NoPen));
  // The pen is one pixel wide and centred on the path. Half a pixel of inset keeps it sharp and
  // inside the rectangle: for a width of 10 the path runs from 0.5 to 9.5 and the line covers 0 to
  // 10.
  const double inset = line.isValid() ? 0.5 : 0;
  painter.drawRoundedRect(QRectF(rect).adjusted(inset, inset, -inset, -inset), radius, radius);
  painter.restore();
}

// Reduces the option's flags to what the painting functions test. A disabled control counts as
// neither hovered, pressed nor focused, whatever its other flags say.
struct ControlState {
  explicit ControlState(const QStyleOption& option)
      : enabled(option.state & QStyle::State_Enabled),
        hovered(enabled && option.state & QStyle::State_MouseOver),
        pressed(enabled && option.state & QStyle::State_Sunken),
        focused(enabled && option.state & QStyle::State_HasFocus) {}
  // The order matters: enabled must be declared first, because the other three are initialised
  // from it.
  bool enabled, hovered, pressed, focused;
};

bool isDefault(const QStyleOption& option) {
  // The cast gives null when the option is not that of a button, and the answer is then no.
  const auto* button = qstyleoption_cast<const QStyleOptionButton*>(&option);
  return button && button->features & QStyleOptionButton::DefaultButton && option.state & QStyle::State_Enabled;
}

void drawButton(QPainter& painter, const QStyleOption& option) {
  const ControlState state(option);
  const QPalette& colors = option.palette;
  const bool on = option.state & QStyle::State_On;
  QColor fill = colors.color(QPalette::Button), line = colors.color(QPalette::Mid);
  // Pressed and switched on come before the other cases, so a button that is on keeps this fill
  // under the pointer and also when it is disabled.
  if (state.pressed || on) {
    fill = colors.color(QPalette::Mid);
  } else if (state.hovered) {
    fill = colors.color(QPalette::Midlight);
  } else if (!state.enabled) {
    fill = colors.color(QPalette::Window);
  }
  if (isDefault(option) || state.focused) line = colors.color(QPalette::Highlight);
  drawBox(painter, option.rect, fill, line);
  // A second outline one pixel further in makes the focus line two pixels thick. Its radius is one
  // smaller so that both curves run parallel, and line is already the highlight colour here.
  if (state.focused) drawBox(painter, option.rect.adjusted(1, 1, -1, -1), {}, line, corner - 1);
}

/// The box of a check button or the circle of a radio button, with its sign.
void drawIndicator(QPainter& painter, const QStyleOption& option, bool round) {
  const ControlState state(option);
  const QPalette& colors = option.palette;
  // The undecided state counts as on for the colours; only the sign drawn at the end tells the two
  // apart.
  const bool on = option.state & (QStyle::State_On | QStyle::State_NoChange);
  // The largest square that fits, centred: in an area of 20 by 16 the side is 16 and the box
  // starts 2 to the right.
  const int side = std::min(option.rect.width(), option.rect.height());
  const QRect box(option.rect.x() + (option.rect.width() - side) / 2,
                  option.rect.y() + (option.rect.height() - side) / 2, side, side);
  const double radius = round ? side / 2.0 : 3;

  QColor fill = colors.color(QPalette::Base), line = colors.color(QPalette::Dark);
  if (!state.enabled) {
    fill = colors.color(QPalette::Midlight);
    line = colors.color(QPalette::Mid);
  } else if (on) {
    fill = colors.color(QPalette::Highlight);
    if (state.pressed) fill = fill.darker(120);
    line = fill;
  } else if (state.pressed) {
    fill = colors.color(QPalette::Midlight);
  }
  // Comes after the choice of the fill, so that it replaces the edge of both a filled and an empty
  // box.
  if (state.enabled && (state.hovered || state.focused)) line = colors.color(QPalette::Highlight);
  // On a selected row, which has the colour of the box itself, only its edge shows that there is one.
  if (on && state.enabled && option.state & QStyle::State_Selected) line = colors.color(QPalette::HighlightedText);
  drawBox(painter, box, fill, line, radius);
  if (!on) return;

  const QColor sign =
      state.enabled ? colors.color(QPalette::HighlightedText) : colors.color(QPalette::Disabled, QPalette::Text);
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.translate(box.topLeft());
  // The signs are laid out on a grid of 16 by 16 and scaled to the real side, pen width included.
  // With a side of 8 the factor is 0.5, and the dot of radius 3 gets a radius of 1.5.
  painter.scale(side / 16.0, side / 16.0);
  if (round) {
    painter.setPen(Qt::NoPen);
    painter.setBrush(sign);
    painter.drawEllipse(QPointF(8, 8), 3, 3);
  } else {
    painter.setPen(QPen(sign, 2, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    if (option.state & QStyle::State_NoChange) {
      painter.drawLine(QPointF(4.5, 8), QPointF(11.5, 8));
    } else {
      painter.drawPolyline(QPolygonF({{4, 8.3}, {6.8, 11}, {12, 5.2}}));
    }
  }
  painter.restore();
}

void drawField(QPainter& painter, const QStyleOption& option) {
  const ControlState state(option);
  const QPalette& colors = option.palette;
  drawBox(painter, option.rect, colors.color(state.enabled ? QPalette::Base : QPalette::Window),
          colors.color(state.focused ? QPalette::Highlight : QPalette::Mid));
}

// The shape points down, and the painter turns it clockwise about the centre of the rectangle: 90
// is left, 180 up, 270 right.
void drawArrow(QPainter& painter, const QStyleOption& option, int degrees,
               QPalette::ColorRole color = QPalette::ButtonText) {
  // A quarter of the shorter side, counted as 12 at most: 16 by 16 gives 3, an arrow 6 wide and 3
  // high. Larger areas don't make it grow.
  const double side = std::min({option.rect.width(), option.rect.height(), 12}) / 4.0;
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(QPen(option.palette.color(color), 1.5, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
  painter.translate(QRectF(option.rect).center());
  painter.rotate(degrees);
  painter.drawPolyline(QPolygonF({{-side, -side / 2}, {0, side / 2}, {side, -side / 2}}));
  painter.restore();
}

}  // namespace

void FXStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                            const QWidget* widget) const {
  switch (element) {
    case PE_PanelButtonCommand:
      return drawButton(*painter, *option);
    case PE_IndicatorCheckBox:
    case PE_IndicatorItemViewItemCheck:
      return drawIndicator(*painter, *option, false);
    case PE_IndicatorRadioButton:
      return drawIndicator(*painter, *option, true);
    case PE_IndicatorArrowDown:
      return drawArrow(*painter, *option, 0);
    case PE_IndicatorArrowLeft:
      return drawArrow(*painter, *option, 90);
    case PE_IndicatorArrowUp:
      return drawArrow(*painter, *option, 180);
    case PE_IndicatorArrowRight:
      return drawArrow(*painter, *option, 270);
    case PE_IndicatorBranch:
      // A row without children gets no arrow, and nothing is passed on to Fusion for it either.
      if (!(option->state & State_Children)) return;
      return drawArrow(*painter, *option, option->state & State_Open ? 0 : 270,
                       option->state & State_Selected ? QPalette::HighlightedText : QPalette::ButtonText);
    case PE_PanelLineEdit: {
      const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
      // Only a line edit with a frame of its own gets our field. One without a line width goes on
      // to the base style below.
      if (frame && frame->lineWidth > 0) return drawField(*painter, *option);
      break;
    }
    case PE_Frame:
    case PE_FrameMenu:
      return drawBox(*painter, option->rect, {}, option->palette.color(QPalette::Mid), 0);
    case PE_FrameFocusRect:
      return drawBox(*painter, option->rect, {}, option->palette.color(QPalette::Highlight), 2);
    default:
      break;
  }
  QProxyStyle::drawPrimitive(element, option, painter, widget);
}

// Scroll bars are a slim handle without arrows

void FXStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                                 const QWidget* widget) const {
  const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
  if (control != CC_ScrollBar || !bar) return QProxyStyle::drawComplexControl(control, option, painter, widget);
  const QPalette& colors = bar->palette;
  const FXColor window = fxColor(colors.color(QPalette::Window)), mid = fxColor(colors.color(QPalette::Mid));
  // 40 of 255 is about 16 percent of the middle colour, enough to set the bar off from the window.
  painter->fillRect(bar->rect, toQColor(fxMix(window, mid, 40)));
  // With nothing to scroll, only the background is painted.
  if (bar->minimum >= bar->maximum) return;
  const ControlState state(*bar);
  const bool grabbed = state.pressed && bar->activeSubControls & SC_ScrollBarSlider;
  // Three pixels of air on each side: a bar of 14 leaves a handle 8 thick, whose radius of 4 below
  // rounds its ends completely.
  const QRect handle = subControlRect(control, option, SC_ScrollBarSlider, widget).adjusted(3, 3, -3, -3);
  drawBox(*painter, handle, colors.color(grabbed || state.hovered ? QPalette::Dark : QPalette::Mid), {},
          std::min(handle.width(), handle.height()) / 2.0);
}

// Computes the parts of a scroll bar along its length and leaves other controls to the base style.
// The groove spans everything, since there are no arrow buttons; handle and page areas divide it
// without gaps.
QRect FXStyle::subControlRect(ComplexControl control, const QStyleOptionComplex* option, SubControl part,
                              const QWidget* widget) const {
  const auto* bar = qstyleoption_cast<const QStyleOptionSlider*>(option);
  if (control != CC_ScrollBar || !bar) return QProxyStyle::subControlRect(control, option, part, widget);
  const bool flat = bar->orientation == Qt::Horizontal;
  const int length = flat ? bar->rect.width() : bar->rect.height();
  // Taken in 64 bits, because the distance between two int ends may not fit into an int.
  const std::int64_t range = std::int64_t{bar->maximum} - bar->minimum;
  // Never more than the bar itself, since std::clamp needs its lower bound not to exceed the
  // upper: a bar of 20 gets a limit of 20 instead of 28.
  const int smallest = std::min(length, pixelMetric(PM_ScrollBarSliderMin, option, widget));
  // The handle has the share of the bar that a page has of the whole: length 200, range 300 and
  // page 100 give 200 * 100 / 400 = 50. An empty range fills the bar.
  const int handle = range <= 0
                         ? length
                         : std::clamp(static_cast<int>(length * std::int64_t{bar->pageStep} / (range + bar->pageStep)),
                                      smallest, length);
  // Only the room beside the handle is spread over the values. In the example above 150 pixels
  // remain, so a position halfway through the range starts the handle at 75.
  const int start =
      sliderPositionFromValue(bar->minimum, bar->maximum, bar->sliderPosition, length - handle, bar->upsideDown);
  const auto piece = [&](int from, int to) {
    const QRect rect =
        flat ? QRect(from, 0, to - from, bar->rect.height()) : QRect(0, from, bar->rect.width(), to - from);
    // The parts are computed from zero, then moved to the place of the bar and mirrored when the
    // layout runs from right to left.
    return visualRect(bar->direction, bar->rect, rect.translated(bar->rect.topLeft()));
  };
  switch (part) {
    case SC_ScrollBarGroove:
      return piece(0, length);
    case SC_ScrollBarSlider:
      return piece(start, start + handle);
    case SC_ScrollBarSubPage:
      return piece(0, start);
    case SC_ScrollBarAddPage:
      return piece(start + handle, length);
    default:
      // Other parts, the arrow buttons among them, get an empty rectangle and so take no room.
      return {};
  }
}

/// Rows without a picture are as high as the others.
QSize FXStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                                const QWidget* widget) const {
  QSize out = QProxyStyle::sizeFromContents(type, option, size, widget);
  // A lower limit only: a font 17 high makes the row at least 21, and a row that is already higher
  // keeps its height.
  if (type == CT_ItemViewItem) out.setHeight(std::max(out.height(), option->fontMetrics.height() + 4));
  return out;
}

int FXStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
  switch (metric) {
    case PM_IndicatorWidth:
    case PM_IndicatorHeight:
    case PM_ExclusiveIndicatorWidth:
    case PM_ExclusiveIndicatorHeight:
      // The same 16 as the grid in drawIndicator, so that a sign at this size is drawn unscaled.
      return 16;
    case PM_ScrollBarExtent:
      return 14;
    case PM_ScrollBarSliderMin:
      return 28;
    case PM_ButtonShiftHorizontal:
    case PM_ButtonShiftVertical:
      // The label of a pressed button stays in place; the fill alone shows the press.
      return 0;
    default:
      return QProxyStyle::pixelMetric(metric, option, widget);
  }
}
