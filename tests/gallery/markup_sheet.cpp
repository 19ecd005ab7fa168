// Marked-up texts with every tag that changes how they look.
#include "gallery/gallery.h"
#include "gui/text/fxq_text_layout.h"
#include "gui/text/fxq_text_view.h"
#include "platform/toolkit/fx_dialog_box.h"

namespace {

// Shows two marked-up texts in a text view, each on a sheet of its own. The first has what changes
// letters and lines: styles, colours, links, alignment, indents, icons and controls within the
// text. The second has blocks: rules, tables, named styles, paragraphs, layers and pictures behind
// cells. makeText puts either of them into a dialog and then marks one frame as if the pointer
// were over it, because no pointer moves while the sheets are painted.
constexpr Common::WStringView letters =
    u"<b>Bold</b>, <i>italic</i>, <u>underlined</u>, <shadow>with a shadow</shadow>, <font size=\"-1\">small</font>, "
    u"<font size=\"+1\">large</font>, <font size=\"+3\">larger</font>, <textcolor value=\"#D24A3A\">red</textcolor>, "
    u"<textcolor value=\"quorblue\">the accent's colour</textcolor>. <hotkey>T</hotkey>his text has an access key.\n"
    u"<a href=\"#one\">A link</a>, <a href=\"#two\" style=\"flat\">a flat one</a>, "
    u"<a href=\"#three\" style=\"flatex\">one without a line</a>, <a href=\"#four\" enabled=\"no\">a disabled one</a>, "
    u"and <a href=\"#five\">one that is so long that it can't stand in a line and goes on in the next</a>.\n"
    u"<center>In the middle\n</center><right>At the right\n</right>"
    u"<justify>A justified text has both of its sides straight: the gaps between its words grow until each line is as "
    u"long as the block it stands in. Only the last line of it ends where it ends.\n</justify>"
    u"<indent value=\"4\"><b>1.</b> An indented text goes on below its own beginning when it has to be wrapped, as the "
    u"points of a list do that are longer than a line.</indent>\n"
    u"One\ttwo\tthree\n"
    u"<icon src=\"message_warning\"/> <icon src=\"disk_32\"/> <icon src=\"disk_32\" enabled=\"no\"/> Icons, "
    u"<control class=\"checkbox\" title=\"a box to check\"/> and <control class=\"button\" title=\"a button\"/>";

// Some parts depend on each other. The cell "sda" spans two rows, so the next row has two cells
// instead of three, and the last row fills the three columns with one cell. The styles "one" and
// "other" are defined once and then used by the cells of the div, and "one" by a paragraph too.
// The id "pointed" is the name makeText looks for, and its cell has the hover colours that show
// the result; rename it in both places.
constexpr Common::WStringView blocks =
    u"<hr/><vpad/><hr style=\"gradient\" height=\"3\"/><vpad/><hr style=\"cyclegradient\" height=\"3\" "
    u"color=\"quorblue\"/><vpad/><hr style=\"sunken\"/><vpad/>"
    u"<table width=\"100%\" cellspacing=\"1\" cellpadding=\"1\">"
    u"<tr bgcolor=\"bannergradient1\" font-color=\"bannertext\"><td><b>Disk</b></td><td "
    u"align=\"right\"><b>Size</b></td><td>"
    u"<b>What is wrong with it</b></td></tr>"
    u"<tr><td rowspan=\"2\" valign=\"center\" bgcolor=\"#8090A0\" font-color=\"#101820\">sda</td><td "
    u"align=\"right\"><nobr>120 "
    u"GB</nobr></td><td>Its "
    u"partition table was overwritten, and its first sectors can't be read</td></tr>"
    u"<tr><td align=\"right\">8 GB</td><td>Nothing</td></tr>"
    u"<tr><td colspan=\"3\" align=\"center\" font-color=\"bannertext\" "
    u"bgcolor-gradient-1=\"bannergradient1\" bgcolor-gradient-2=\"#604090\">Three columns "
    u"in one</td></tr></table><vpad/>"
    u"<style name=\"one\" bgcolor=\"#8090A0\" font-color=\"#101820\"/>"
    u"<style name=\"other\" bgcolor=\"#A0B0C0\" font-color=\"#101820\"/>"
    u"<div uniform_width=\"true\"><td class=\"one\">Beside</td><td class=\"other\">each other,</td>"
    u"<td class=\"one\">of one width,</td><td class=\"other\">as many as fit\u00A0</td>"
    u"<td class=\"one\">into one line</td></div>"
    u"<p>A paragraph</p><p class=\"one\">Another one</p>"
    u"<layer align=\"right\"><b>Over the rest</b></layer>The rest<vpad/>"
    u"<table width=\"100%\" cellpadding=\"1\"><tr><a href=\"#\" style=\"flat\"><td id=\"pointed\" "
    u"bgcolor-hover=\"bannergradient1\" font-color-hover=\"bannertext\"><icon src=\"disk_32\"/> A link under the "
    u"pointer takes in whole blocks</td></a><td>Not this one</td></tr></table><vpad/>"
    u"<table width=\"100%\" cellpadding=\"1\" bgimage=\"disk_32\" bgimage-valign=\"center\"><tr>"
    u"<td bgimage=\"message_warning\" bgimage-align=\"center\">A picture behind a cell</td>"
    u"<td bgcolor=\"#8090A0\" font-color=\"#101820\">One behind the whole table, to be seen through the colour of its "
    u"cells</td></tr></table><vpad/>"
    u"<table width=\"100%\" cellpadding=\"1\" bgimage=\"partition\" bgimage-align=\"tile\"><tr><td> </td></tr></table>";

// Serves both texts, so what it does for one of them must do no harm to the other. The dialog is
// returned unopened, and main shows it.
std::unique_ptr<FXTopWindow> makeText(FXApp& app, Common::WStringView text) {
  auto dialog = std::make_unique<FXDialogBox>(&app, u"Text", DECOR_TITLE | DECOR_CLOSE);
  // The size is fixed at 520 by 460, so lines wrap at the same width in each look. The dialog is
  // given no rectangle and leaves the size to the view. A text that grows has to fit into this
  // height to be seen whole.
  auto* view = new FXQTextView(dialog.get(), nullptr, 0, LAYOUT_FIX_WIDTH | LAYOUT_FIX_HEIGHT, 0, 0, 520, 460);
  view->setText(text);
  // Taken after setText, since the frame searched for belongs to the layout of that text.
  FXQTextLayout& shown = *view->textLayout();
  // Only the second text has a frame of this name. For the first one the search finds nothing, and
  // setHoverFrame has to accept that result as no frame.
  shown.setHoverFrame(shown.findFrame(u"pointed"));
  return dialog;
}

// Captures nothing, as the texts are constants of this source. The dialog is built anew for each
// look, after its colours and font have been set.
const Sheet lettersSheet("markup_letters", [](FXApp& app) { return makeText(app, letters); });
const Sheet blocksSheet("markup_blocks", [](FXApp& app) { return makeText(app, blocks); });

}  // namespace
