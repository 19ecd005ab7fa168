// gallery FOLDER [SHEET]: paints every sheet, or one, light, dark and with long texts, at 100, 150 and 200 %.
#include "gallery/gallery.h"

#include <QApplication>
#include <QDir>
#include <QWidget>
#include <iostream>

#include "gui/frame/fx_quorvex_app.h"
#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"

// Keeps the list of sheets and writes each as PNG files, in three looks and at three scales. A
// sheet enters its own address when it is constructed, so it has to stay where it is until the
// program ends, as the constants in the sources do. main goes through looks, then sheets, then
// scales. A window is made once for a look and rendered at each scale, while other sheets are
// painted anew each time. The long texts come last because their font stays set.
Sheet::Sheet(std::string sheetName, int sheetWidth, int sheetHeight, Paint sheetPaint)
    : name(std::move(sheetName)), width(sheetWidth), height(sheetHeight), paint(std::move(sheetPaint)) {
  all().push_back(this);
}

// Leaves paint empty and both sizes at 0. main tells the two kinds of sheets apart by whether make
// is set.
Sheet::Sheet(std::string sheetName, Make sheetMake) : name(std::move(sheetName)), make(std::move(sheetMake)) {
  all().push_back(this);
}

std::vector<const Sheet*>& Sheet::all() {
  // Sheets of other sources are constructed before main in no fixed order, so the list is made at
  // the first call, whoever comes first.
  static std::vector<const Sheet*> sheets;
  return sheets;
}

void showForPicture(FXTopWindow& window) {
  FXApp* app = FXApp::instance();
  window.show(PLACEMENT_SCREEN);
  while (!window.widget()->isActiveWindow()) app->runOneEvent();
  // The window is active now, but events that came with it may still wait and change its look.
  app->runWhileEvents();
}

namespace {

/// Texts of other languages are longer: nothing may be cut when all of them have twice the length.
void useLongTexts() {
  QFont font = QApplication::font();
  font.setLetterSpacing(QFont::PercentageSpacing, 200);
  QApplication::setFont(font);
}

QImage makeImage(int width, int height, double scaling) {
  QImage image((QSizeF(width, height) * scaling).toSize(), QImage::Format_ARGB32_Premultiplied);
  // The image has the scaled number of pixels but is painted in unscaled coordinates: 700 by 330
  // at 1.5 has 1050 by 495 pixels, and its right edge is still 700.
  image.setDevicePixelRatio(scaling);
  return image;
}

QImage paintSheet(const Sheet& sheet, int height, const FXApp& app, double scaling) {
  QImage image = makeImage(sheet.width, height, scaling);
  FXDC dc(image, FXRectangle{0, 0, sheet.width, height});
  dc.setForeground(FXStockColor::follow(FXCOLOR_FACE));
  dc.fillRectangle(0, 0, sheet.width, height);
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  dc.setFont(app.getStockFont(FXFONT_NORMAL));
  sheet.paint(dc, sheet.width, height);
  return image;
}

QImage paintWindow(FXTopWindow& window, double scaling) {
  QImage image = makeImage(window.getWidth(), window.getHeight(), scaling);
  window.widget()->render(&image);
  return image;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::cerr << "gallery FOLDER [SHEET]\n";
    return 1;
  }
  // Qt reads this when the application is created, so it must come before init.
  qputenv("QT_QPA_PLATFORM", "offscreen");
  FXQuorvexApp app(u"Salvadex", u"Quorvex");
  app.init(argc, argv);
  const QDir folder(argv[1]);
  folder.mkpath(".");
  for (const std::string look : {"light", "dark", "long"}) {
    qputenv("SALVADEX_LOOK", look == "dark" ? "dark" : "light");
    fxApplyLook();
    if (look == "long") useLongTexts();
    for (const Sheet* sheet : Sheet::all()) {
      if (argc > 2 && sheet->name != argv[2]) continue;
      std::unique_ptr<FXTopWindow> window;
      if (sheet->make) {
        window = sheet->make(app);
        showForPicture(*window);
      }
      for (const int percent : {100, 150, 200}) {
        // Doubled texts make controls wrap into more rows. This helps painted sheets; a window has
        // its own size.
        const int height = look == "long" ? 2 * sheet->height : sheet->height;
        const QImage image =
            window ? paintWindow(*window, percent / 100.0) : paintSheet(*sheet, height, app, percent / 100.0);
        // Gives names like wizard_dark_150.png.
        const QString file = QString("%1_%2_%3.png").arg(sheet->name.c_str(), look.c_str()).arg(percent);
        if (!image.save(folder.filePath(file))) {
          std::cerr << "cannot write " << folder.filePath(file).toStdString() << '\n';
          return 1;
        }
      }
    }
  }
}
