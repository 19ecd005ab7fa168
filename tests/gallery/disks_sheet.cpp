// A computer with two disks, on the map and in the lists.
#include "app/disks/fxq_lu_color_control.h"
#include "app/disks/fxq_lu_graph_view.h"
#include "app/disks/fxq_lu_list_view.h"
#include "gallery/gallery.h"
#include "operations/engine_support.h"
#include "platform/toolkit/fx_dialog_box.h"

namespace {

// Shows two sample disks in one window: a map, a legend of colours and two lists. Two disk images
// get partition tables and two file systems, and what the engine reads from them becomes the
// computer of a single browser. The map, the legend and both lists are built on that browser, so a
// selection made there counts for them together. The computer is read at the first window and kept
// for the later ones.
FXQLuBrowserItem::Computer readSampleDisks() {
  DiskImage mbr(200 << 11), gpt(100 << 11);
  mbr.sfdisk("label: dos\n2048,81920,83,*\n86016,155648,5\n88064,81920,7\n172032,40960,17\n");
  gpt.sfdisk("label: gpt\n2048,81920,L\n");
  // The last number is the start sector from the table above. The partition there has 81920
  // sectors of 512 bytes, which is 40 MiB, just the size of the volume.
  putVolume(mbr, makeVolume("mkfs.ext4 -q -L photos", 40 << 20), 2048);
  putVolume(mbr, makeVolume("mkntfs -qQF -L \"music of many years\"", 40 << 20), 88064);
  // Has a name so that it lives until the computer in the return statement is built. It is
  // declared after the images and therefore goes before them.
  const OpenEngine engine(mbr.path() + ":" + gpt.path());
  return Processor::makeCounted<LuProcessor::Computer>();
}

std::unique_ptr<FXTopWindow> makeDisks(FXApp& app) {
  static const FXQLuBrowserItem::Computer computer = readSampleDisks();
  const auto browser = Processor::makeCounted<FXQLuBrowser>();
  browser->setComputer(computer);
  // 88064 is the start of the first logical partition in the table of the first disk, and has to
  // change with it.
  const FXQBrowserItemPtr volume = browser->findSpace(computer->disks[0]->number, 88064);
  browser->selectItem(volume.get(), FXQBrowser::byClick, 0, false);
  browser->setCurrentItem(volume.get(), false);

  auto dialog = std::make_unique<FXDialogBox>(&app, u"Disks", DECOR_TITLE | DECOR_CLOSE, FXRectangle{0, 0, 760, 700});
  auto* all = new FXVerticalFrame(dialog.get(), LAYOUT_FILL, 12, 8);
  new FXQLuGraphView(all, browser, LAYOUT_FILL);
  auto* legend = new FXHorizontalFrame(all, LAYOUT_FILL_X, 0, 12);
  for (unsigned color = 0; color < FXQLuBrowser::colorCount; ++color) new FXQLuColorControl(legend, browser, color);
  const auto frame = [all](std::uint32_t options) { return new FXVerticalFrame(all, FRAME_LINE | options, 0, 0); };
  FXQIconList* lists[] = {
      new FXQLuPartitionList(frame(LAYOUT_FILL), browser, std::uint32_t{LAYOUT_FILL} | PARTITIONLIST_SHOWS_ALL),
      new FXQLuDiskList(frame(LAYOUT_FILL_X | LAYOUT_FIX_HEIGHT), browser, LAYOUT_FILL)};
  for (FXQIconList* list : lists) list->addViewStyle(FXQIconList::DETAILS);
  // This frame has a fixed height and keeps the 72, while the frame of the first list fills what
  // is left.
  lists[1]->getParent()->resize(0, 72);
  return dialog;
}

const Sheet disks("disks", makeDisks);

}  // namespace
