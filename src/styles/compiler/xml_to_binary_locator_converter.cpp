#include "styles/compiler/xml_to_binary_locator_converter.h"

#include "interfaces/workspaces/manager/locator_manager_impl.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "interfaces/workspaces/names/locator_workspace_name.h"
#include "module/xml/xml.h"
#include "platform/core/path.h"
#include "platform/core/values.h"
#include "platform/system/files.h"
#include "platform/system/privacy.h"
#include "styles/compiler/rules_compiler.h"

namespace Vrel {

namespace {

// Texts of the message table.
enum Message : uint32_t {
  kNoMessage = 0,
  kNotLoaded = 1174,
  kNoDefinition = 1175,
  kNotOpened = 1177,
  kNotWritten = 1179,
};

Message Compile(const String& path) {
  const AsPrivateAs definition({path + u".loc", path + u".loc.xml"});
  if (FileExists(path + u".loc.xml")) DeleteFile(path + u".locb");
  const ComPtr<IXMLDOMDocument> document = NewXmlDocument();
  VARIANT_BOOL loaded = VARIANT_FALSE;
  Check(document->putPreserveWhiteSpace(VARIANT_TRUE));
  if (Failed(document->load((path + u".loc.xml").c_str(), &loaded)) || !loaded ||
      Failed(ResolveXmlIncludes(document.Get()))) {
    return kNotLoaded;
  }
  RulesCompiler compiler(document.Get());
  if (!compiler.HasLocator()) return kNoDefinition;
  if (!CanWriteWholeFile(path + u".locb")) return kNotOpened;
  std::string rules;
  if (!Try([&] { rules = compiler.Compile(); })) return kNotWritten;
  return WriteWholeFile(path + u".locb", rules) ? kNoMessage : kNotWritten;
}

}  // namespace

HRESULT XMLToBinaryLocatorConverter::Convert(ILocatorName* locator) {
  if (!locator) return E_INVALIDARG;
  Message message = kNoMessage;
  const HRESULT hr = Guard([&] {
    ComPtr<ILocatorWorkspaceName> workspace;
    if (locator->GetWorkspaceName(workspace.Out()); !workspace) {
      message = kNoDefinition;
      return S_OK;
    }
    int32_t kind = ILocatorWorkspaceName::kNothing;
    workspace->GetKind(&kind);
    if (kind == ILocatorWorkspaceName::kServer) return S_OK;
    BString name, folder;
    Check(locator->GetName(name.Out()));
    if (kind == ILocatorWorkspaceName::kFolder) Check(workspace->GetPath(folder.Out()));
    message = folder.IsEmpty() || !FileSystemPath::IsPlainName(name.View())
                  ? kNoDefinition
                  : Compile(JoinPath(folder.View(), name.View()));
    return S_OK;
  });
  if (Failed(hr) && hr != E_OUTOFMEMORY) message = kNoDefinition;
  return message == kNoMessage ? hr : SetError(kNotConverted, message, ILocatorManagerImpl::kIid);
}

}  // namespace Vrel
