#include "app/wizard/wizard_search.h"

#include "app/recovery/recovery_queue.h"
#include "common/threads.h"
#include "gui/frame/fx_quorvex_app.h"
#include "operations/partition_name.h"

namespace {

constexpr std::uint64_t newsInterval = 100;  // in milliseconds

}  // namespace

std::shared_ptr<WizardSearch> WizardSearch::create(FXQuorvexApp& app, std::function<void(const SearchNews&)> tell) {
  return {new WizardSearch(app, std::move(tell)),
          [&app](WizardSearch* search) { app.runEngineJob({}, [last = std::shared_ptr<WizardSearch>(search)] {}); }};
}

void WizardSearch::start(Method how, std::vector<SearchRegion> where) {
  share_ = 0;
  lastStep_ = Common::currentTimeMillis();
  app_.runEngineJob({}, [self = shared_from_this(), how, where = std::move(where)]() mutable {
    self->method = how;
    self->regions = std::move(where);
    self->startSearch();
    self->sendNews();
    self->post();
  });
}

void WizardSearch::goOn() {
  app_.runEngineJob({}, [self = shared_from_this()] {
    self->continueSearch();
    self->post();
  });
}

void WizardSearch::post() {
  app_.runEngineJob({}, [self = shared_from_this()] { self->step(); });
}

// One step of the search, behind which everything else has its turn.
void WizardSearch::step() {
  const std::size_t before = finds.size();
  const bool more = searchStep();
  const std::uint64_t total = totalSectors();
  share_ = total ? static_cast<double>(searchedSectors()) / static_cast<double>(total) : 1;
  lastStep_ = Common::currentTimeMillis();
  if (finds.size() != before) markConflicts(finds);
  if (finds.size() != before || !more || Common::currentTimeMillis() - lastNews_ >= newsInterval) sendNews();
  if (more) post();
}

SearchNews WizardSearch::getNews() const {
  std::vector<Common::WString> lost;
  for (const std::uint64_t disk : lostDisks()) {
    lost.push_back(LuProcessor::getDiskName(static_cast<std::uint32_t>(disk)).toWString());
  }
  return {finds, share_, unreadableBytes(), std::move(lost), isActive()};
}

void WizardSearch::sendNews() {
  lastNews_ = Common::currentTimeMillis();
  app_.postCall([self = shared_from_this(), news = getNews()] {
    if (self->tell_) self->tell_(news);
  });
}
