// gallery FOLDER [SHEET]: paints every sheet, or one, light and dark, at 100, 150 and 200 %.
#include "gallery/gallery.h"

#include <QApplication>
#include <QDir>
#include <iostream>

#include "platform/toolkit/fx_look.h"
#include "platform/toolkit/fx_options.h"
#include "platform/toolkit/fx_stock.h"

Sheet::Sheet(std::string sheetName, int sheetWidth, int sheetHeight, Paint sheetPaint)
    : name(std::move(sheetName)), width(sheetWidth), height(sheetHeight), paint(sheetPaint) {
  all().push_back(this);
}

std::vector<const Sheet*>& Sheet::all() {
  static std::vector<const Sheet*> sheets;
  return sheets;
}

int main(int argc, char** argv) {
  if (argc < 2) {
    std::cerr << "gallery FOLDER [SHEET]\n";
    return 1;
  }
  qputenv("QT_QPA_PLATFORM", "offscreen");
  const QApplication application(argc, argv);
  FXStock stock;
  const QDir folder(argv[1]);
  folder.mkpath(".");
  for (const char* look : {"light", "dark"}) {
    qputenv("SALVADEX_LOOK", look);
    fxApplyLook();
    for (const Sheet* sheet : Sheet::all()) {
      if (argc > 2 && sheet->name != argv[2]) continue;
      for (const int percent : {100, 150, 200}) {
        QImage image(QSize(sheet->width, sheet->height) * percent / 100, QImage::Format_ARGB32_Premultiplied);
        image.setDevicePixelRatio(percent / 100.0);
        {
          FXDC dc(image, FXRectangle{0, 0, sheet->width, sheet->height});
          dc.setForeground(FXStockColor::follow(FXCOLOR_FACE));
          dc.fillRectangle(0, 0, sheet->width, sheet->height);
          dc.setForeground(FXStockColor::follow(FXCOLOR_TEXT));
          dc.setFont(stock.getFont(FXFONT_NORMAL));
          sheet->paint(dc, sheet->width, sheet->height);
        }
        const QString file = QString("%1_%2_%3.png").arg(sheet->name.c_str(), look).arg(percent);
        if (!image.save(folder.filePath(file))) {
          std::cerr << "cannot write " << folder.filePath(file).toStdString() << '\n';
          return 1;
        }
      }
    }
  }
}
