/*
 * Reads the computer's disks from the engine into a tree of model objects and answers the window's
 * questions about them, such as names, icons, colours and what can be chosen. load() and update()
 * read in an engine job and bring the result to setComputer(), which marks the lost volumes,
 * replaces the model and schedules an update. Items hold counted pointers into the model they came
 * from, so they still answer after it is replaced. The colours are shared by all browsers, whose
 * count decides when they are read and written.
 */
#include "app/disks/fxq_lu_browser.h"

#include <algorithm>
#include <array>

#include "app/recovery/search_region.h"
#include "common/escape_markup.h"
#include "engine/lu_api.h"
#include "gui/frame/fx_quorvex_app.h"
#include "platform/toolkit/fx_image.h"
#include "platform/toolkit/fx_settings.h"

using Processor::CountedPtr;
using Processor::makeCounted;

constexpr FXMapEntry luBrowserMap[] = {fxMap<&FXQLuBrowser::onItemChosen>(SEL_CHANGED, 0)};
constinit const FXMetaClass FXQBrowserWrapItem::metaClass{
    "FXQBrowserWrapItem<_BrowserItem>", &FXQBrowserItem::metaClass, {}};
static const FXMetaClassEntry entryOfWrapItem(FXQBrowserWrapItem::metaClass);
FXIMPLEMENT_ABSTRACT(FXQLuBrowserItem, FXQBrowserWrapItem, {})
FXIMPLEMENT(FXQLuBrowser, FXQBrowser, luBrowserMap)

namespace {

constexpr char settingsSection[] = "SETTINGS";

struct ColorSetting {
  const char* key;
  FXColor usual;
};
// In the order of FXQLuBrowser::Color, for the same index picks the entry here and in colorTable_.
constexpr std::array<ColorSetting, FXQLuBrowser::colorCount> colorSettings = {{
    {"COLOR_PRIMARY", fxColor(255, 204, 0)},
    {"COLOR_LOGICAL", fxColor(102, 102, 204)},
    {"COLOR_UNALLOC", fxColor(102, 204, 51)},
    {"COLOR_UNSUPPORTED", fxColor(102, 102, 102)},
    {"COLOR_VOLUME", fxColor(204, 102, 51)},
}};

// By the codes that the items answer.
constexpr const char* iconNames[] = {
    "computer", "disk",           "disk_volume", "partition",       "partition_active", "partition_hidden",
    "logical",  "logical_hidden", "free_space",  "partition_table", "partition_secure", "state_error"};
// stateIcon is the last place in iconNames and noIcon the one after it, so a name added to the
// list moves noIcon.
constexpr std::uint32_t stateIcon = 11, noIcon = 12, usualIcon = 6;

FXIcon* loadIcon(std::uint32_t code, unsigned size) {
  static constexpr const char* sizes[] = {"", "_32", "_48"};
  // Codes from noIcon on get the usual icon instead of reading past the names. Code 1 in size 1
  // gives disk_32.
  return FXApp::instance()->loadIcon(std::string(iconNames[code < noIcon ? code : usualIcon]) + sizes[size]);
}

/// Cuts it out of the unallocated spaces.
void showAsTaken(std::vector<CountedPtr<LuProcessor::DiskSpace>>& spaces, const ForeignVolume& volume) {
  std::vector<CountedPtr<LuProcessor::DiskSpace>> parts;
  for (const auto& space : spaces) {
    const auto* free = dynamic_cast<const LuProcessor::FreeSpace*>(space.get());
    // Both ends are held within the space. For a space of sectors 100 to 200 and a volume of 20
    // from 150, first is 150 and next 170. A volume that lies outside gives first == next, and the
    // space stays whole.
    const std::uint64_t end = space->first + space->count, first = std::clamp(volume.start, space->first, end);
    const std::uint64_t next = std::clamp(volume.start + volume.length, first, end);
    if (!free || first == next) {
      parts.push_back(space);
      continue;
    }
    const auto add = [&](CountedPtr<LuProcessor::DiskSpace> part, std::uint64_t partFirst, std::uint64_t partEnd) {
      part->first = partFirst;
      part->count = partEnd - partFirst;
      if (part->count != 0) parts.push_back(std::move(part));
    };
    // Copied as a plain DiskSpace, which the cast above no longer takes for free: where two
    // volumes overlap, the one cut out first keeps the place.
    auto taken = makeCounted<LuProcessor::DiskSpace>(*free);
    taken->kind = LuProcessor::foreignSpace;
    taken->lostKind = volume.kind;
    add(makeCounted<LuProcessor::FreeSpace>(*free), space->first, first);
    // The table at the disk's start isn't shown: what lies over it, too, has its whole size.
    const bool isBehindTable = !parts.empty() && parts.back()->kind == LuProcessor::mbrSpace;
    // After a free part in front, parts.back() is that part. So the volume's own start is taken
    // only where the space follows right behind the table and the volume starts no later than the
    // space.
    add(std::move(taken), isBehindTable ? volume.start : first, next);
    add(makeCounted<LuProcessor::FreeSpace>(*free), next, end);
  }
  spaces = std::move(parts);
}

LuProcessor::Holder* modelOf(const FXQBrowserItem* item) {
  return static_cast<const FXQLuBrowserItem&>(*item).findModel();
}

}  // namespace

Common::WString FXQBrowserWrapItem::getText(std::uint32_t column) const {
  Processor::String text;
  return findModel() && findModel()->getText(column, text, 0) ? text.toWString() : Common::WString();
}

FXQBrowserItem::Relation FXQBrowserWrapItem::compare(const FXQBrowserItem& other) const {
  LuProcessor::Holder* const theirs = static_cast<const FXQBrowserWrapItem&>(other).findModel();
  // compareTree() is asked only when both sides have an object; the other cases are settled here.
  // Its answer is cast as it is, so its numbers must stay those of Relation.
  if (!findModel()) return theirs ? Relation::inside : Relation::same;
  return theirs ? static_cast<Relation>(findModel()->compareTree(theirs)) : Relation::unrelated;
}

FXQBrowserItemPtr FXQLuBrowserItem::getParent() const {
  const Model parent = browser_->getParent(findModel());
  return parent ? makeCounted<FXQLuBrowserItem>(browser_, parent) : nullptr;
}

FXQLuBrowser::FXQLuBrowser() {
  if (browserCount_++ == 0) readColors();
}

FXQLuBrowser::~FXQLuBrowser() {
  // writeColors() uses the application without asking, so nothing is written once that is gone.
  if (--browserCount_ == 0 && FXApp::instance()) writeColors();
}

FXQLuBrowserItem::Computer FXQLuBrowser::readComputer() {
  lu_api_set(EngineCommand::selectLocalComputer, 0);
  return makeCounted<LuProcessor::Computer>();
}

bool FXQLuBrowser::load(Common::WStringView waitText) {
  auto computer = FXQuorvexApp::instance()->runEngineJob<FXQLuBrowserItem::Computer>(waitText, readComputer, true);
  if (computer) setComputer(std::move(*computer));
  return computer.has_value();
}

void FXQLuBrowser::setComputer(FXQLuBrowserItem::Computer computer) {
  // The marks go into the computer just read, before it is shown, so each reading needs them
  // again. A disk that is gone is passed over.
  for (const ForeignVolume& volume : lostVolumes_) {
    if (const auto disk = computer->findDisk(static_cast<std::uint32_t>(volume.disk)))
      showAsTaken(disk->spaces, volume);
  }
  setModel(makeCounted<LuProcessor::LuBrowser>(computer), computer);
  scheduleUpdate(itemsListed | itemsGone);
}

void FXQLuBrowser::update(std::uint32_t updates) {
  FXQBrowserWrap::update(updates);
  // Only the exact value starts a reading: setComputer() schedules an update itself, and with a
  // looser test each reading could start the next.
  if (updates != everything || !getComputer()) return;
  FXQuorvexApp* app = FXQuorvexApp::instance();
  // The windows' thread lets go of it last: it may be the end of the browser.
  app->runEngineJob({}, [app, browser = CountedPtr<FXQLuBrowser>::share(this)]() mutable {
    readTablesAnew();
    // The capture is filled within the job, so the reading happens here, after that of the tables.
    // Moving the browser leaves the job without a pointer to it.
    app->postCall([computer = readComputer(), browser = std::move(browser)] { browser->setComputer(computer); });
  });
}

FXQBrowserItemPtr FXQLuBrowser::findSpace(std::uint64_t disk, std::uint64_t first) const {
  const auto computer = getComputer();
  const auto found = computer ? computer->findDisk(static_cast<std::uint32_t>(disk)) : nullptr;
  if (!found) return nullptr;
  // Only an exact start counts: for a space that begins at 2048, asking for 2049 finds nothing.
  const auto space = std::ranges::find(found->spaces, first, [](const auto& each) { return each->first; });
  return space == found->spaces.end() ? nullptr : makeCounted<FXQLuBrowserItem>(getModel(), *space);
}

void FXQLuBrowser::setKindSelectable(std::uint32_t kind, bool selectable, bool notify) {
  // foreignSpace stands for a run of kinds up to mbrSpace, so their numbers must stay together in
  // ItemKind; any other kind is a run of one.
  const std::uint32_t last = kind == LuProcessor::foreignSpace ? std::uint32_t{LuProcessor::mbrSpace} : kind;
  for (; kind <= last; ++kind) {
    selectable ? void(unselectableKinds_.erase(kind)) : void(unselectableKinds_.insert(kind));
  }
  if (notify) scheduleUpdate(itemsChanged);
}

void FXQLuBrowser::setAllKindsSelectable(bool selectable, bool notify) {
  clearSet(disabled, false);
  for (const std::uint32_t kind : {LuProcessor::computerItem, LuProcessor::plainDisk, LuProcessor::managedDisk,
                                   LuProcessor::dynamicDisk, LuProcessor::tableSpace, LuProcessor::foreignSpace}) {
    setKindSelectable(kind, selectable, notify);
  }
}

bool FXQLuBrowser::isEnabled(const FXQBrowserItem* item) const {
  // The object is tested before the kind, since getKind() uses it unchecked.
  return FXQBrowser::isEnabled(item) && modelOf(item) && !unselectableKinds_.contains(item->getKind());
}

// The first column that has anything, for the models' own words come first.
Common::WString FXQLuBrowser::getItemTip(const FXQBrowserItem* asked) const {
  const auto& item = *static_cast<const FXQLuBrowserItem*>(asked);
  if (Common::WString own = FXQBrowserWrap::getItemTip(asked); !own.empty()) return own;
  Common::WString tip = getItemName(asked);
  for (const std::uint32_t column : {LuProcessor::typeColumn, LuProcessor::modelColumn, LuProcessor::capacityColumn}) {
    const Common::WString text = item.getText(column);
    // A name that ends with the size already, such as "Disk, 500 GB", doesn't get it twice.
    if (!text.empty() && !tip.ends_with(text)) tip += u"\n" + text;
  }
  return tip;
}

Common::WString FXQLuBrowser::getItemDescription(const FXQBrowserItem* asked) const {
  const auto& item = *static_cast<const FXQLuBrowserItem*>(asked);
  if (const Common::WString own = FXQBrowserWrap::getItemDescription(asked); !own.empty()) return escapeMarkup(own);
  Common::WString about;
  for (const std::uint32_t column : {LuProcessor::typeColumn, LuProcessor::modelColumn, LuProcessor::capacityColumn}) {
    const Common::WString text = item.getText(column);
    // Compared before escaping, as the name is plain text; only what is added to the answer is
    // escaped.
    if (text.empty() || text == getItemName(asked)) continue;
    if (!about.empty()) about += u"\n";
    about += escapeMarkup(text);
  }
  return about;
}

long FXQLuBrowser::onItemChosen(FXObject*, FXSelector, void* data) {
  const auto item = FXQBrowserItemPtr::share(static_cast<FXQBrowserItem*>(data));
  // An item that is current already ends it here, so a choice that comes back isn't set again.
  if (!item || fxSameItem(getCurrentItem(), item.get())) return 1;
  setCurrentItem(item.get(), true);
  if (getMode() & (selectsItem | extends)) setInSet(selection, item.get(), true, true);
  return 1;
}

FXIcon* FXQLuBrowser::getItemIcon(const FXQBrowserItem* item, unsigned size) const {
  return loadIcon(modelOf(item) ? modelOf(item)->getIcon(0) : noIcon, size);
}

unsigned FXQLuBrowser::getItemOverlayCount(const FXQBrowserItem* item) const {
  return modelOf(item) ? modelOf(item)->getStateIcon() : 0;
}

FXIcon* FXQLuBrowser::getItemOverlayIcon(const FXQBrowserItem* item, unsigned position, unsigned size) const {
  // Icon 0 is the item's own, hence the + 1. Any code but stateIcon shows nothing.
  const bool hasState = modelOf(item) && modelOf(item)->getIcon(position + 1) == stateIcon;
  return hasState ? loadIcon(stateIcon, size) : nullptr;
}

FXColor FXQLuBrowser::getItemColor(const FXQBrowserItem* item) const {
  // An item without an object gets colorCount, for which getColor() answers 0.
  return getColor(modelOf(item) ? modelOf(item)->getColor() : std::uint32_t{colorCount});
}

void FXQLuBrowser::setColor(unsigned index, FXColor color) {
  if (color == getColor(index)) return;
  colorTable_.at(index) = color;
  scheduleUpdateAll(colorsChanged);
}

void FXQLuBrowser::readColors() {
  FXApp* const app = FXApp::instance();
  for (unsigned i = 0; i < colorCount; ++i) {
    const auto& [key, usual] = colorSettings[i];
    colorTable_[i] = app ? app->reg().readColorEntry(settingsSection, key, usual) : usual;
  }
}

void FXQLuBrowser::writeColors() {
  for (unsigned i = 0; i < colorCount; ++i) {
    FXApp::instance()->reg().writeColorEntry(settingsSection, colorSettings[i].key, colorTable_[i]);
  }
}
