/*
 * Builds a wizard page from a linked list of items and routes the messages of their controls.
 * init() creates the controls, gives them selectors and records them in a table; a message brings
 * its selector back, and the table yields the item and its group. The group decides whether
 * something changed, and notify() passes it on. The table lasts until the contents are destroyed.
 */
#include "gui/wizard/fxq_wizard_choose_page.h"

#include <algorithm>

#include "gui/wizard/fxq_wizard_dialog.h"

// The ranges have to agree with firstSelector and lastSelector, or controls would get selectors
// that no entry catches.
constexpr FXMapEntry choosePageMap[] = {
    fxMap<&FXQWizardChoosePage::onRefresh>(SEL_CHANGED, 0),
    fxMap<&FXQWizardChoosePage::onControl>(SEL_COMMAND, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControl>(SEL_CHANGED, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControlUpdate>(SEL_UPDATE, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControlSelected>(SEL_SELECTED, 10000, 40000),
    fxMap<&FXQWizardChoosePage::onControlSelected>(SEL_DESELECTED, 10000, 40000),
};
FXIMPLEMENT(FXQWizardChoosePage, FXQWizardPage, choosePageMap)

bool FXQWizardChoosePage::init(const Creation& creation) {
  if (!FXQWizardPage::init(creation)) return false;
  FXComposite* const top = creation.flags & WIZARDPAGE_FRAME
                               ? static_cast<FXComposite*>(new FXVerticalFrame(creation.parent, LAYOUT_FILL, 0, 4))
                               : new FXMatrix(creation.parent, 1, MATRIX_BY_COLUMNS | LAYOUT_FILL, 0, 4);
  FXComposite* parent = top;
  for (FXQWizardBaseItem* item = first_; item; item = item->getNext()) {
    // Checked before building, while holdsNext counts after it: the items that follow such a frame
    // lie in it until one is marked as outside.
    if (item->getPlace() == FXQWizardBaseItem::outside) parent = top;
    build(*item, item, groups_, parent, *creation.parent);
    if (item->getPlace() == FXQWizardBaseItem::holdsNext) parent = item->getFrame();
  }
  return true;
}

unsigned FXQWizardChoosePage::chooseSelector(std::uint32_t id, unsigned place) const {
  // Id 3 in group 2 gives 10000 + 768 + 2 = 10770. 64 bits keep a large id from wrapping back into
  // the range.
  const std::uint64_t own = firstSelector + std::uint64_t{id} * 256 + place;
  if (own <= lastSelector && !findPart(static_cast<unsigned>(own))) return static_cast<unsigned>(own);
  // Searches down from the top, away from the computed selectors, which grow from the bottom.
  unsigned free = lastSelector;
  while (findPart(free)) --free;
  return free;
}

void FXQWizardChoosePage::build(FXQWizardBaseSubitem& item, FXQWizardBaseItem* group, unsigned place,
                                FXComposite* parent, FXPagePacker& page) {
  const unsigned selector = chooseSelector(item.getId(), place);
  auto* const inner = dynamic_cast<FXQWizardBaseItem*>(&item);
  item.createControl(item.createLabel(parent), this, selector);
  // Recorded before the parts are built, because chooseSelector() looks here for what is taken.
  parts_.push_back({group, &item, selector});
  if (FXWindow* control = item.getControl()) {
    if (item.isInitial()) page.setInitialWindow(control);
    // The group's number isn't taken yet, so the third group gets 10002.
    const unsigned help = inner ? firstSelector + groups_ : selector;  // groups are counted
    if (!item.getHelpText().empty()) appendHelpAssoc(help, control, item.getHelpText());
  }
  if (!inner) return;
  // init() passed this same number as the group's place, so a group and its parts share it in
  // their selectors.
  const unsigned own = groups_++;
  for (FXQWizardBaseSubitem* part : inner->parts()) build(*part, inner, own, inner->getFrame(), page);
  inner->adjustFrame(inner->getFrame());
}

void FXQWizardChoosePage::onDestroyContents() {
  for (const Part& part : parts_) part.item->release();
  parts_.clear();
  // Numbers start over, so a page that is built again gets the same selectors.
  groups_ = 0;
}

bool FXQWizardChoosePage::onNext() {
  for (FXQWizardBaseItem* item = first_; item; item = item->getNext()) {
    // Stops at the first item that refuses; later ones aren't asked.
    if (!item->validate()) return false;
  }
  return true;
}

void FXQWizardChoosePage::onActivate() {
  for (FXQWizardBaseItem* item = first_; item; item = item->getNext()) item->refreshControls();
}

void FXQWizardChoosePage::updateControls() {
  for (FXQWizardBaseItem* item = first_; item; item = item->getNext()) item->updateControls();
}

void FXQWizardChoosePage::onDeactivate() {
  for (const Part& part : parts_) part.item->onDeactivate();
}

const FXQWizardChoosePage::Part* FXQWizardChoosePage::findPart(unsigned selector) const {
  const auto found = std::ranges::find(parts_, selector, &Part::selector);
  return found == parts_.end() ? nullptr : &*found;
}

long FXQWizardChoosePage::onRefresh(FXObject*, FXSelector, void*) {
  onActivate();
  return 1;
}

// The wizard hears first that something was touched, then what follows from it: another value, or a command of a
// control that has none.
long FXQWizardChoosePage::onControl(FXObject* sender, FXSelector selector, void* data) {
  const Part* found = findPart(fxSelectorId(selector));
  if (!found) return 0;
  const Part part = *found;  // whoever hears of it may leave the page
  notify(SEL_CHANGED, sender, part.group);
  const bool changes = part.group->onControlCommand(*part.item);
  // An unchanged value ends here. A control without data goes on, since its touch is a command in
  // itself.
  if (!changes && part.item->getData()) return 0;
  // When the wizard returns 0, the controls aren't updated either.
  if (!notify(SEL_COMMAND, sender, data)) return 0;
  if (changes) updateControls();
  return 1;
}

long FXQWizardChoosePage::onControlSelected(FXObject* sender, FXSelector selector, void* data) {
  const Part* found = findPart(fxSelectorId(selector));
  if (!found) return 1;
  const Part part = *found;
  const unsigned type = fxSelectorType(selector);
  notify(SEL_CHANGED, sender, part.group);
  const bool changes =
      type == SEL_SELECTED ? part.group->onControlSelected(*part.item) : part.group->onControlDeselected(*part.item);
  if (changes) notify(type, sender, data);
  // Unlike in onControl(), this is sent in addition to the selection message, and the answers
  // don't hold back the update.
  if (!part.item->getData()) notify(SEL_COMMAND, sender, data);
  if (changes) updateControls();
  return 1;
}

long FXQWizardChoosePage::onControlUpdate(FXObject* sender, FXSelector selector, void*) {
  const Part* part = findPart(fxSelectorId(selector));
  // An unknown selector counts as handled here, whereas onControl() returns 0 for it.
  return part ? notify(SEL_UPDATE, sender, part->item) : 1;
}
