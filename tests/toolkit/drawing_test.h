// What tests of drawing share: an application without a screen, and fonts whose letters are all of one width.
#pragma once

#include <gtest/gtest.h>

#include <QApplication>

#include "platform/toolkit/fx_font.h"

class DrawingTest : public testing::Test {
 protected:
 private:
  struct Platform {
    Platform() { qputenv("QT_QPA_PLATFORM", "offscreen"); }
  } platform_;
  int argc_ = 1;
  char name_[8] = "drawing";
  char* argv_[2] = {name_, nullptr};

 protected:
  QApplication application{argc_, argv_};
};

/// Every unit is 10 pixels wide, every line 20 high.
class EvenFont : public FXFont {
 public:
  EvenFont() : FXFont(FXFontDesc{}) {}
  int getTextWidth(Common::WStringView text) const override { return static_cast<int>(text.size()) * 10; }
  int getFontHeight() const override { return 20; }
  int getFontAscent() const override { return 15; }
};
