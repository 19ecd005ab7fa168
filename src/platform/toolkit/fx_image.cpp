/*
 * Loads pictures from vector files or pixels and gives back parts of them in a wanted size and
 * look. A picture with vectors_ is drawn by a renderer and the results are kept in drawn_, both
 * renewed when the palette changes; one with pixels_ is drawn anew for each call. Widths, heights
 * and parts are logical units, which draw() turns into pixels. Icons may hold several states as a
 * strip, from which getState() picks the part to draw.
 */
#include "platform/toolkit/fx_image.h"

#include <QGuiApplication>
#include <QIcon>
#include <QPainter>
#include <QPalette>
#include <QSvgRenderer>
#include <cmath>

#include "common/whole_file.h"
#include "platform/toolkit/fx_dc.h"
#include "platform/toolkit/fx_look.h"

namespace {

/// The colours of the pictures, as their files have them for light windows. docs/pictures.md names them.
struct PictureColor {
  const char* light;
  const char* dark;
};
constexpr PictureColor pictureColors[] = {
    {"#46536A", "#C6CEDA"}, {"#8793A5", "#8A94A3"}, {"#DDE3EB", "#454D5A"}, {"#FFFFFF", "#1A1D22"},
    {"#A9C6F2", "#34558C"}, {"#2C9A58", "#3FB574"}, {"#D23B32", "#EB5E55"}, {"#E5A50A", "#F0B73A"},
};
constexpr const char* accentColor = "#1F62C8";

QByteArray inPaletteColors(QByteArray svg) {
  if (fxLook() == FXLook::dark) {
    // The comparison is exact, so a file has to write its colours in the same capitals as the
    // table.
    for (const PictureColor& color : pictureColors) svg.replace(color.light, color.dark);
  }
  return svg.replace(accentColor, QGuiApplication::palette().color(QPalette::Highlight).name().toLatin1());
}

bool isVectorFile(std::span<const char> file) {
  const std::string_view start(file.data(), std::min<std::size_t>(file.size(), 256));
  return start.starts_with("<svg") || (start.starts_with("<?xml") && start.find("<svg") != start.npos);
}

void shade(QImage& pixels, FXImageLook look) {
  if (look == FXImageLook::disabled) {
    // Grey, and more than half transparent. On dark windows the colours are nearer to the paper than on light ones and
    // would vanish, so they are set further off from it.
    constexpr int darkPaper = 29;
    const bool dark = fxLook() == FXLook::dark;
    for (int y = 0; y < pixels.height(); ++y) {
      auto* line = reinterpret_cast<QRgb*>(pixels.scanLine(y));
      for (int x = 0; x < pixels.width(); ++x) {
        const int alpha = qAlpha(line[x]);
        int grey = qGray(line[x]);
        // An opaque grey of 100 becomes 100 + 71 * 7 / 10 = 149. The upper bound is alpha because
        // no colour of a premultiplied pixel may exceed it.
        if (dark) grey = std::clamp(grey + (grey - alpha * darkPaper / 255) * 7 / 10, 0, alpha);
        grey = grey * 2 / 5;
        // Colour and alpha shrink by the same 2/5, as premultiplied pixels require.
        line[x] = qRgba(grey, grey, grey, alpha * 2 / 5);
      }
    }
  } else if (look == FXImageLook::hovered) {
    QPainter painter(&pixels);
    // Keeps the picture's own alpha, so the glow doesn't fill the transparent places around it.
    painter.setCompositionMode(QPainter::CompositionMode_SourceAtop);
    QColor glow = fxLook() == FXLook::dark ? Qt::white : Qt::black;
    glow.setAlpha(24);
    painter.fillRect(pixels.rect(), glow);
  }
}

}  // namespace

FXImage::FXImage(std::span<const char> file, std::uint32_t options) : options_(options) {
  const QByteArray bytes(file.data(), static_cast<qsizetype>(file.size()));
  if (isVectorFile(file)) {
    const QSize size = QSvgRenderer(bytes).defaultSize();
    // Width and height stay 0, for which getPixels() returns an empty image.
    if (size.isEmpty()) return;
    vectors_ = bytes;
    width_ = size.width();
    height_ = size.height();
  } else {
    pixels_ = QImage::fromData(bytes).convertToFormat(QImage::Format_ARGB32_Premultiplied);
    width_ = pixels_.width();
    height_ = pixels_.height();
  }
}

// The size is logical: 48 pixels at a ratio of 1.5 count as 32.
FXImage::FXImage(const QImage& pixels, std::uint32_t options)
    : width_(static_cast<int>(std::lround(pixels.width() / pixels.devicePixelRatio()))),
      height_(static_cast<int>(std::lround(pixels.height() / pixels.devicePixelRatio()))),
      options_(options),
      pixels_(pixels.convertToFormat(QImage::Format_ARGB32_Premultiplied)) {}

FXImage::FXImage(const FXDC& target, int width, int height, std::uint32_t options)
    : width_(std::clamp(width, 0, 16384)), height_(std::clamp(height, 0, 16384)), options_(options) {
  if (width_ == 0 || height_ == 0) return;
  const double ratio = target.getPixelRatio();
  pixels_ = QImage(static_cast<int>(std::lround(width_ * ratio)), static_cast<int>(std::lround(height_ * ratio)),
                   QImage::Format_ARGB32_Premultiplied);
  pixels_.setDevicePixelRatio(ratio);
  // A new QImage has undefined contents, so it is filled in either case.
  pixels_.fill(options & IMAGE_ALPHA ? Qt::transparent : Qt::black);
}

FXImage::~FXImage() = default;

// The drawing made for the exact name goes first. For "open_24.png" that is open_24.svg; if
// nothing is read from it, width becomes 24 and open.svg is read. In other cases width is left as
// it was.
std::vector<char> FXImage::readPicture(std::string_view name, int& width) {
  std::string stem(name);
  if (name.ends_with(".png") || name.ends_with(".svg")) stem.resize(stem.size() - 4);
  std::vector<char> file = Common::readWholeFile((stem + ".svg").c_str());
  const std::size_t digits = stem.find_last_not_of("0123456789") + 1;
  // At most four digits are taken for a width, which also keeps std::stoi within its range.
  if (!file.empty() || digits == 0 || stem.size() - digits > 4 || digits == stem.size() || stem[digits - 1] != '_')
    return file;
  width = std::stoi(stem.substr(digits));
  return Common::readWholeFile((stem.substr(0, digits - 1) + ".svg").c_str());
}

void FXImage::resize(int width) {
  // Needs the old width, so it comes before the assignment: 24 by 48 resized to 16 becomes 16 by
  // 32. The old width must not be 0.
  height_ = height_ * width / width_;
  width_ = width;
}

QImage FXImage::getPixels(const FXRectangle& part, QSize size, FXImageLook look) const {
  if (size.isEmpty() || part.isEmpty() || width_ == 0 || height_ == 0) return {};
  if (vectors_.isEmpty()) {
    QImage image = draw(part, size);
    shade(image, look);
    return image;
  }

  const qint64 palette = QGuiApplication::palette().cacheKey();
  // The renderer has the palette's colours written into its copy of the file, so a new palette
  // outdates it and the images drawn with it.
  if (!renderer_ || palette_ != palette) {
    renderer_ = std::make_unique<QSvgRenderer>(inPaletteColors(vectors_));
    drawn_.clear();
    palette_ = palette;
  }
  const Key key(part.x, part.y, part.w, part.h, size.width(), size.height(), look);
  const auto known = drawn_.find(key);
  if (known != drawn_.end()) return known->second;
  constexpr std::size_t mostDrawn = 64;  // a frame stretched over windows of many sizes
  if (drawn_.size() == mostDrawn) drawn_.clear();
  QImage image = draw(part, size);
  shade(image, look);
  return drawn_.emplace(key, image).first->second;
}

QImage FXImage::draw(const FXRectangle& part, QSize size) const {
  QImage out(size, QImage::Format_ARGB32_Premultiplied);
  out.fill(Qt::transparent);
  if (!vectors_.isEmpty()) {
    QPainter painter(&out);
    const double sx = double(size.width()) / part.w, sy = double(size.height()) / part.h;
    // The whole picture is laid out so that the part covers the image. For the lower half of 16 by
    // 32, drawn at 32 by 32, it begins at y = -32 and is 64 high; the rest falls outside.
    renderer_->render(&painter, QRectF(-part.x * sx, -part.y * sy, width_ * sx, height_ * sy));
    return out;
  }

  const double ratio = pixels_.devicePixelRatio();
  // Edges are rounded instead of widths, so that neighbouring parts meet: at 1.25, both the end of
  // 0 to 10 and the start of 10 to 20 are at 13.
  const auto edge = [&](int logical) { return static_cast<int>(std::lround(logical * ratio)); };
  const QRect from(QPoint(edge(part.x), edge(part.y)), QPoint(edge(part.x + part.w) - 1, edge(part.y + part.h) - 1));
  QImage pixels = pixels_.copy(from);
  pixels.setDevicePixelRatio(1);
  if (std::abs(from.width() - size.width()) > 1 || std::abs(from.height() - size.height()) > 1)
    return pixels.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);

  // At 125 or 150 % the place of a picture can take one pixel more or less than it has: the last ones are repeated.
  for (int y = 0; y < size.height(); ++y) {
    const auto* source = reinterpret_cast<const QRgb*>(pixels.constScanLine(std::min(y, from.height() - 1)));
    auto* line = reinterpret_cast<QRgb*>(out.scanLine(y));
    for (int x = 0; x < size.width(); ++x) line[x] = source[std::min(x, from.width() - 1)];
  }
  return out;
}

int FXIcon::getIconHeight() const {
  // A picture of 16 by 48 holds three states of 16 by 16; a height that is no multiple of the
  // width is a single picture.
  const bool strip = getOptions() & IMAGE_STATES && getWidth() > 0 && getHeight() % getWidth() == 0;
  return strip ? getWidth() : getHeight();
}

FXRectangle FXIcon::getState(FXImageLook& look) const {
  const int height = getIconHeight(), y = static_cast<int>(look) * height;
  // Without a state of its own the look stays as it was, and getPixels() shades the first state
  // instead.
  if (look == FXImageLook::normal || y + height > getHeight()) return {0, 0, getWidth(), height};
  look = FXImageLook::normal;  // the strip has it
  return {0, y, getWidth(), height};
}

QIcon FXIcon::toQIcon() const {
  QIcon icon;
  for (const double scaling : {1.0, 1.25, 1.5, 2.0, 3.0}) {
    for (const auto& [mode, wanted] :
         {std::pair(QIcon::Normal, FXImageLook::normal), std::pair(QIcon::Disabled, FXImageLook::disabled)}) {
      // getState() may change its argument, so it gets a copy.
      FXImageLook look = wanted;
      const FXRectangle state = getState(look);
      icon.addPixmap(QPixmap::fromImage(getPixels(state, (QSizeF(state.w, state.h) * scaling).toSize(), look)), mode);
    }
  }
  return icon;
}
