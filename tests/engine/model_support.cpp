/*
 * Sets up the process-wide state of the model for a test and clears it afterwards. TestModel gets
 * a bare computer through openComputer, while ModelEngine starts the whole engine over a similar
 * factory. As the state is shared, a second TestModel destroys the computers of the first.
 */
#include "engine/model_support.h"

#include "engine/lu_api.h"
#include "engine/model/holders.h"
#include "engine/model/ids.h"
#include "engine/model/notify.h"

static ModelComputer& openComputer(std::vector<Fdisk::SimpleDisk*> media) {
  destroyComputers();
  resetIdPools();
  installDiskModelHooks();
  setLocalComputerFactory([&] {
    auto computer = std::make_unique<ModelComputer>();
    computer->media = std::move(media);
    return computer;
  });
  auto& computer = static_cast<ModelComputer&>(*getOrCreateLocalComputer());
  // The factory refers to this function's parameter and has moved its contents away, so it must be
  // gone before the function returns.
  setLocalComputerFactory({});
  return computer;
}

TestModel::TestModel(std::vector<Fdisk::SimpleDisk*> media) : computer(openComputer(std::move(media))) {}

TestModel::~TestModel() {
  setHolderFilter(nullptr);
  rebuildFilteredHolderList();
  destroyComputers();
  resetIdPools();
  clearDiskModelHooks();
}

ModelDisk& TestModel::disk(std::uint32_t systemNumber) const {
  return static_cast<ModelDisk&>(*findDiskBySystemNumber(&computer, systemNumber));
}

ModelEngine::ModelEngine(const std::vector<Fdisk::SimpleDisk*>& media, const VolHandlerPtr& shown,
                         std::uint32_t capability) {
  lu_api_startup();
  setLocalComputerFactory([=] {
    auto made = std::make_unique<ModelComputer>();
    made->media = media;
    made->capability |= capability;
    made->onRefreshVolumes = [=] {
      // Looked up anew at each refresh, because the partition may not exist yet.
      if (holder* partition = findHolderById(shownId)) partition->setVolumeHandler(shown.get());
    };
    return made;
  });
  startEngineModel(0);
}

ModelEngine::~ModelEngine() {
  shutdownEngineModel();
  setLocalComputerFactory({});
}
