// Reads the paths under which a host's catalog shows locators, and describes locators to it.
//
//   /data/town/Streets.loc                              a locator in a folder
//   /data/town.gdb/Streets, /data/office.rul/Streets    one in a database
//   /data/city/Streets                                  one on a server: city.tql, and no city
//   Ready-To-Use Services\Geocoding\World.GeocodeServer     a service of the user's portal
#ifndef WORKSPACES_NAMES_LOCATOR_CATALOG_PATH_PARSER_H_
#define WORKSPACES_NAMES_LOCATOR_CATALOG_PATH_PARSER_H_

#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/com/unknown.h"
#include "platform/core/text.h"
#include "platform/data/names.h"
#include "platform/geoprocessing/catalog.h"

namespace Vrel {

class LocatorCatalogPathParser
    : public WithFaces<Unknown, IParseNameString, IWorkspaceDataElements> {
 public:
  // Whether the path leads to a place of locators; the locator itself is not looked for.
  HRESULT CanParse(const char16_t* path, VARIANT_BOOL* out) override;
  HRESULT Parse(const char16_t* path, IName** out) override;

  HRESULT Reserved() override { return E_NOTIMPL; }
  // Of a locator, its name or an item of the portal.
  HRESULT MakeDataElement(IUnknown* object, IBrowseOptions* options, IDataElement** out) override;

 protected:
  using WithFaces::WithFaces;

  // The workspace of a connection file or database, without opening it. Null for other paths. The
  // host may know further kinds of databases.
  static ComPtr<ILocatorWorkspaceName> NameDatabaseOrServer(const String& path, bool ask_host);

 private:
  // Where a path leads: the workspace and the locator in it.
  struct Target {
    ComPtr<ILocatorWorkspaceName> workspace;
    String locator;
    String display_name;  // empty for the locator's own
  };
  static Target Read(const String& path);
  static Target ReadPortalPath(const String& path, std::u16string_view item);
  static ComPtr<IName> MakeLocatorName(const Target& target);
};

}  // namespace Vrel

#endif  // WORKSPACES_NAMES_LOCATOR_CATALOG_PATH_PARSER_H_
