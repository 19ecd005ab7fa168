#include "engine/model_support.h"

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
