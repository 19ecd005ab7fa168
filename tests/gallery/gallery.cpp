// gallery FOLDER [SHEET]: paints every sheet, or one, light and dark, at 100, 150 and 200 %.
#include "gallery/gallery.h"

#include <QDir>
#include <QWidget>
#include <iostream>

#include "gui/frame/fx_quorvex_app.h"
#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"

Sheet::Sheet(std::string sheetName, int sheetWidth, int sheetHeight, Paint sheetPaint)
    : name(std::move(sheetName)), width(sheetWidth), height(sheetHeight), paint(std::move(sheetPaint)) {
  all().push_back(this);
}

Sheet::Sheet(std::string sheetName, Make sheetMake) : name(std::move(sheetName)), make(std::move(sheetMake)) {
  all().push_back(this);
}

std::vector<const Sheet*>& Sheet::all() {
  static std::vector<const Sheet*> sheets;
  return sheets;
}

namespace {

QImage makeImage(int width, int height, double scaling) {
  QImage image((QSizeF(width, height) * scaling).toSize(), QImage::Format_ARGB32_Premultiplied);
  image.setDevicePixelRatio(scaling);
  return image;
}

QImage paintSheet(const Sheet& sheet, const FXApp& app, double scaling) {
  QImage image = makeImage(sheet.width, sheet.height, scaling);
  FXDC dc(image, FXRectangle{0, 0, sheet.width, sheet.height});
  dc.setForeground(FXStockColor::follow(FXCOLOR_FACE));
  dc.fillRectangle(0, 0, sheet.width, sheet.height);
  dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
  dc.setFont(app.getStockFont(FXFONT_NORMAL));
  sheet.paint(dc, sheet.width, sheet.height);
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
  qputenv("QT_QPA_PLATFORM", "offscreen");
  FXQuorvexApp app(u"Salvadex", u"Quorvex");
  app.init(argc, argv);
  const QDir folder(argv[1]);
  folder.mkpath(".");
  for (const char* look : {"light", "dark"}) {
    qputenv("SALVADEX_LOOK", look);
    fxApplyLook();
    for (const Sheet* sheet : Sheet::all()) {
      if (argc > 2 && sheet->name != argv[2]) continue;
      std::unique_ptr<FXTopWindow> window;
      if (sheet->make) {
        window = sheet->make(app);
        window->create();
        window->show(PLACEMENT_SCREEN);
        app.runWhileEvents();
      }
      for (const int percent : {100, 150, 200}) {
        const QImage image = window ? paintWindow(*window, percent / 100.0) : paintSheet(*sheet, app, percent / 100.0);
        const QString file = QString("%1_%2_%3.png").arg(sheet->name.c_str(), look).arg(percent);
        if (!image.save(folder.filePath(file))) {
          std::cerr << "cannot write " << folder.filePath(file).toStdString() << '\n';
          return 1;
        }
      }
    }
  }
}
