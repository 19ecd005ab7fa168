// Pictures and icons: read from files, or painted on.
#pragma once

#include <QImage>
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string_view>
#include <tuple>

#include "platform/toolkit/fx_rectangle.h"

class FXDC;
class QIcon;
class QSvgRenderer;

enum FXImageOption : std::uint32_t {
  IMAGE_ALPHA = 0x8,    // a picture to paint on: begins transparent, not black
  IMAGE_OPAQUE = 0x10,  // drawn on the context's background colour
  IMAGE_STATES = 0x800  // a strip of squares, one below the other: normal, hovered, disabled
};

/// How a picture shows what the pointer and the program do with it.
enum class FXImageLook { normal, hovered, disabled };

/// Sizes are logical. Files of vectors are drawn anew for every scaling, and their colours follow the look of the
/// windows: docs/pictures.md says how.
class FXImage {
 public:
  /// From the bytes of a file: SVG, PNG or another format of pixels. Bytes that make no picture give one of size 0.
  explicit FXImage(std::span<const char> file, std::uint32_t options = 0);
  explicit FXImage(const QImage& pixels, std::uint32_t options = 0);
  /// A picture to paint on, as sharp as the context that it will be drawn in.
  FXImage(const FXDC& target, int width, int height, std::uint32_t options = 0);
  virtual ~FXImage();
  FXImage(const FXImage&) = delete;
  FXImage& operator=(const FXImage&) = delete;

  /// A picture of the program by its file name, null when there is none. Names may end in ".png", ".svg" or nothing;
  /// "disk_48" is also found as "disk", 48 pixels wide.
  static std::unique_ptr<FXImage> load(std::string_view name, std::uint32_t options = 0) {
    return loadAs<FXImage>(name, options);
  }

  /// Pictures are ready at once; callers that wait for their window may ask as often as they like.
  void create() {}

  int getWidth() const { return width_; }
  int getHeight() const { return height_; }
  std::uint32_t getOptions() const { return options_; }
  void setOptions(std::uint32_t options) { options_ = options; }

  /// A part of the picture in so many real pixels.
  QImage getPixels(const FXRectangle& part, QSize size, FXImageLook look = FXImageLook::normal) const;

 protected:
  template <class T>
  static std::unique_ptr<T> loadAs(std::string_view name, std::uint32_t options) {
    int width = 0;
    const std::vector<char> file = readPicture(name, width);
    if (file.empty()) return nullptr;
    auto image = std::make_unique<T>(file, options);
    if (width > 0 && image->getWidth() > 0) image->resize(width);
    return image;
  }

 private:
  friend class FXDC;
  static std::vector<char> readPicture(std::string_view name, int& width);
  void resize(int width);
  QImage draw(const FXRectangle& part, QSize size) const;

  int width_ = 0, height_ = 0;
  std::uint32_t options_ = 0;

  QByteArray vectors_;  // the SVG file; empty for a picture of pixels
  QImage pixels_;

  // Drawing vectors is slow, and most pictures are shown again and again in the same size.
  using Key = std::tuple<int, int, int, int, int, int, FXImageLook>;
  mutable std::map<Key, QImage> drawn_;
  mutable std::unique_ptr<QSvgRenderer> renderer_;
  mutable std::int64_t palette_ = 0;  // the one that both were made for
};

class FXIcon : public FXImage {
 public:
  using FXImage::FXImage;

  static std::unique_ptr<FXIcon> load(std::string_view name, std::uint32_t options = 0) {
    return loadAs<FXIcon>(name, options);
  }

  /// The height of one state. An icon without IMAGE_STATES, or with one square only, has no strip.
  int getIconHeight() const;
  /// The part that shows a state, and what is still to be done to its pixels.
  FXRectangle getState(FXImageLook& look) const;
  /// For menus, lists and window frames that Qt draws: sharp at the usual scalings, with the disabled look.
  QIcon toQIcon() const;
};

/// The names under which files become pictures. They read SVG as well.
using FXPNGImage = FXImage;
using FXPNGIcon = FXIcon;
