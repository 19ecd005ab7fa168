// Computers and disks of the model over disks in memory or in files.
#pragma once

#include <memory>
#include <vector>

#include "engine/model/layout.h"
#include "engine/model/model.h"
#include "engine/model/partition_holder.h"
#include "support/memory_disk.h"

/// A disk of the model whose sectors are another's.
class ModelDisk : public plain_disk {
 public:
  ModelDisk(lu_computer* computer, std::uint32_t systemNumber, Fdisk::SimpleDisk& medium)
      : plain_disk(computer), medium_(medium), systemNumber_(systemNumber) {
    sectorSize_ = medium.sectorSize();
    lastSector_ = medium.lastSector();
    geometry_ = Fdisk::AdvancedLocus(63, 254, lastSector_);
    open = true;
  }

  std::uint32_t getSystemNumber() const override { return systemNumber_; }
  std::uint64_t getIdentity() const override { return identity; }
  bool isUnavailable() override { return isGone; }
  bool getDeviceName(Common::WString& name) const override {
    name = u"sd" + Common::WString(1, static_cast<char16_t>(u'a' + systemNumber_ - 1));
    return true;
  }
  [[nodiscard]] Common::Error transfer(IoOp operation, std::uint64_t first, void* buffer,
                                       std::uint64_t count) override {
    return medium_.io(operation, first, buffer, count);
  }
  [[nodiscard]] Common::Error lock(Common::WString& owner) override {
    if (!lockRefusal.failed()) return ++locks, Common::Error();
    owner = u"another program";
    return lockRefusal;
  }
  [[nodiscard]] Common::Error unlock() override {
    --locks;
    return {};
  }

  std::uint64_t identity = 0;
  bool isGone = false;
  int locks = 0;
  Common::Error lockRefusal;

 private:
  Fdisk::SimpleDisk& medium_;
  std::uint32_t systemNumber_;
};

/// The local computer of a test. Its drives are the media, numbered from 1; null: no such drive any more.
class ModelComputer : public local_computer {
 public:
  [[nodiscard]] Common::Error getDriveCount(std::uint32_t& count) override {
    count = static_cast<std::uint32_t>(media.size());
    return {};
  }
  [[nodiscard]] Common::Error openDrive(std::uint32_t drive, std::unique_ptr<stddisk>& disk) override {
    Fdisk::SimpleDisk* medium = media[drive - 1];
    if (!medium) return Common::ErrorRecord::createSystemStatus(21);
    disk = std::make_unique<ModelDisk>(this, drive, *medium);
    return {};
  }

  bool refreshVolumes() override {
    if (onRefreshVolumes) onRefreshVolumes();
    return false;
  }

  std::vector<Fdisk::SimpleDisk*> media;
  std::function<void()> onRefreshVolumes;
};

/// An empty model with the local computer over these media. It goes with the object.
class TestModel {
 public:
  explicit TestModel(std::vector<Fdisk::SimpleDisk*> media = {});
  ~TestModel();
  TestModel(const TestModel&) = delete;
  TestModel& operator=(const TestModel&) = delete;

  ModelComputer& computer;
  ModelDisk& disk(std::uint32_t systemNumber) const;
};

/// The engine on a local computer with these media. The system shows the volume for the first partition.
class ModelEngine {
 public:
  static constexpr std::uint32_t shownId = 220;  // of that partition

  ModelEngine(const std::vector<Fdisk::SimpleDisk*>& media, const VolHandlerPtr& shown, std::uint32_t capability = 0);
  ~ModelEngine();
  ModelEngine(const ModelEngine&) = delete;
  ModelEngine& operator=(const ModelEngine&) = delete;

  ModelComputer& computer() const { return static_cast<ModelComputer&>(*getLocalComputer()); }
};
