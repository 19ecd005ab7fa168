/*
 * Keeps the process's single service context and the loader that it comes from. loadVdsService
 * asks the loader for the service, waits until it is ready and then looks for the provider of
 * dynamic disks.
 */
#include "fdisk/ldm/vds/context.h"

#include <optional>

namespace Fdisk::Vds {

namespace {

ServiceLoader systemLoader;
ServiceLoader* currentLoader = &systemLoader;
std::optional<VdsContext> context;

// Gives up at the first provider whose properties can't be read, even if others follow.
std::shared_ptr<SoftwareProvider> findDynamicProvider(Service& service) {
  const Objects<SoftwareProvider> providers = service.queryProviders();
  for (const std::shared_ptr<SoftwareProvider>& provider : providers.value) {
    if (provider->properties().failed()) break;
    if (provider->isDynamic()) return provider;
  }
  return nullptr;
}

}  // namespace

ServiceLoader& serviceLoader() { return *currentLoader; }
// The loader isn't owned, so it must outlive its use here.
void setServiceLoader(ServiceLoader* loader) { currentLoader = loader ? loader : &systemLoader; }

VdsContext& getVdsContext() {
  if (!context) context.emplace();
  return *context;
}

VdsContext* existingVdsContext() { return context ? &*context : nullptr; }
// Pointers and references to the context are invalid after this.
void releaseVdsContext() { context.reset(); }

Result loadVdsService(VdsContext& target) {
  const Answer<std::shared_ptr<Service>> loaded = serviceLoader().loadService();
  if (loaded.failed()) return loaded.result;
  target.service = loaded.value;
  Ldm::ldmTrace("Wait while VDS Service ready");
  const Result ready = target.service->waitForServiceReady();
  if (ready < 0) return ready;
  // Right after its start the service may not know its providers yet.
  for (int tries = 0; tries < 2 && !target.softwareProvider; ++tries) {
    target.softwareProvider = findDynamicProvider(*target.service);
  }
  if (target.softwareProvider) return ready;
  // Service and provider are kept together or not at all: callers can't bind groups without the
  // provider.
  target.service.reset();
  return nothing;
}

}  // namespace Fdisk::Vds
