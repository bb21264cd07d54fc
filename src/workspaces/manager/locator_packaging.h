// Copies a locator into a folder that can be handed on, whole or only what lies in an area.
//
//   package/v101/Town.loc …                  a plain locator
//   package/v101/City.loc …                  a composite, with its participants below it, each in a
//   package/v101/00/Streets.loc …            folder that is named by its place among them
//   package/v101/01/Places.loc …
//
// Participants that can be reached from where the package will be used stay where they are. A
// locator that lies outside the area is left out, and so is a composite without any of its
// participants.
#ifndef WORKSPACES_MANAGER_LOCATOR_PACKAGING_H_
#define WORKSPACES_MANAGER_LOCATOR_PACKAGING_H_

#include <vector>

#include "interfaces/workspaces/names/locator_name.h"
#include "platform/core/text.h"

namespace Vrel {

struct IGeometry;
struct IServerContext;
struct ITrackCancel;

struct PackageOptions {
  bool version_folder = true;        // into "v101" in the folder
  bool copy_from_databases = false;  // participants in enterprise databases too
  IServerContext* server = nullptr;  // knows what can be reached in place; null: nothing
  IGeometry* area = nullptr;         // null: the whole locators
  ITrackCancel* tracker = nullptr;
};

// The packaged copies, participants first; empty when the locator was left out. What was left out
// or could not be cut stands in the thread's error information. Throws a StatusError after a
// failure, a cancel included; then nothing that was written stays.
std::vector<ComPtr<ILocatorName>> PackageLocator(ILocatorName* name, std::u16string_view folder,
                                                 const PackageOptions& options);

// The locators that a package would copy, each once.
std::vector<ComPtr<ILocatorName>> ListLocatorsToPackage(ILocatorName* name, IServerContext* server);

}  // namespace Vrel

#endif  // WORKSPACES_MANAGER_LOCATOR_PACKAGING_H_
