// What a classic locator says of itself and its reference data, and its copies.
#include "classic/engine/address_locator.h"
#include "interfaces/styles/reference_data_table.h"
#include "interfaces/workspaces/names/locator_name.h"
#include "module/shapes/geometry_fields.h"
#include "module/values/properties.h"
#include "module/values/texts.h"
#include "module/workspaces/sharing_analyzer.h"
#include "module/workspaces/workspace_description.h"
#include "module/xml/xml.h"
#include "platform/data/fields.h"
#include "platform/data/metadata.h"

namespace Vrel {

// ---- Copies ------------------------------------------------------------------------------------

HRESULT AddressLocator::Clone(IUnknown** out) {
  return InTurn(out, [&] {
    const auto copy = ComPtr<AddressLocator>::Attach(new AddressLocator(*this));
    Check(copy->SetProperties(properties_.Get()));
    ComPtr<IWorkspace> database;
    if (LiesInDatabase() && Succeeded(GetDatabaseWorkspace(database.Out()))) {
      Check(copy->SetDatabaseWorkspace(database.Get()));
    }
    return copy->QueryInterface(IClone::kIid, reinterpret_cast<void**>(out));
  });
}

HRESULT AddressLocator::Assign(IUnknown* source) {
  if (!source) return Refused(E_POINTER);
  const auto implementation = QueryFor<ILocatorImpl>(source);
  const auto owner = QueryFor<IRulLocator>(source);
  const auto database = QueryFor<IRulLocatorImpl>(source);
  if (!implementation || (LiesInDatabase() && !(owner && database))) return Refused(E_INVALIDARG);
  return Guard([&] {
    ComPtr<IPropertySet> properties;
    GUID clsid;
    Check(implementation->GetProperties(properties.Out()));
    if (Failed(GetPropertyClsid(properties.Get(), u"CLSID", &clsid)) ||
        (clsid != kLocalAddressLocatorClass && clsid != kRulAddressLocatorClass)) {
      return E_INVALIDARG;
    }
    Check(WithFaces::Assign(source));
    if (!LiesInDatabase() || !owner || !database) return S_OK;
    BString name;
    ComPtr<IWorkspace> workspace;
    Check(owner->GetOwnerName(name.Out()));
    Check(SetOwnerName(name.c_str()));
    return Succeeded(database->GetDatabaseWorkspace(workspace.Out())) && workspace
               ? SetDatabaseWorkspace(workspace.Get())
               : S_OK;
  });
}

HRESULT AddressLocator::IsEqual(IUnknown* other, VARIANT_BOOL* out) {
  if (!other || !out) return E_POINTER;
  *out = VARIANT_FALSE;
  if (LiesInDatabase()) {
    const auto locator = QueryFor<IRulLocator>(other);
    const auto store = QueryFor<IRulLocatorImpl>(other);
    if (!locator || !store) return E_INVALIDARG;
    BString own, others;
    GetOwnerName(own.Out());
    locator->GetOwnerName(others.Out());
    ComPtr<IWorkspace> own_workspace, other_workspace;
    GetDatabaseWorkspace(own_workspace.Out());
    store->GetDatabaseWorkspace(other_workspace.Out());
    if (own != others || !IsSameObject(own_workspace.Get(), other_workspace.Get())) return S_OK;
  }
  return WithFaces::IsEqual(other, out);
}

HRESULT AddressLocator::GetLocatorName(ILocatorName** out) {
  const Turn turn(lock_);
  HRESULT hr = WithFaces::GetLocatorName(out);
  BString owner;
  if (Failed(hr) || !LiesInDatabase() || Failed(GetOwnerName(owner.Out())) || owner.IsEmpty()) {
    return hr;
  }
  hr = Guard([&] { return (*out)->SetName((owner.Str() + u"." + name_).c_str()); });
  if (Failed(hr)) ComPtr<ILocatorName>::Attach(std::exchange(*out, nullptr));
  return hr;
}

// ---- Place names -------------------------------------------------------------------------------

// Without a stored workspace, the table of a database locator lies in the locator's own database.
HRESULT AddressLocator::GetPlaceNameAliasWorkspaceName(IWorkspaceName** out) {
  const Turn turn(lock_);
  const HRESULT hr = WithFaces::GetPlaceNameAliasWorkspaceName(out);
  ComPtr<IWorkspace> database;
  Variant description;
  if (Failed(hr) || *out || Failed(GetDatabaseWorkspace(database.Out())) ||
      properties_->GetProperty(u"PlacenameAlias.WorkspaceString", description.Out()) == S_OK) {
    return hr;
  }
  return database->GetWorkspaceName(out);
}

HRESULT AddressLocator::SetAliasTable(ITableName* table) {
  const Turn turn(lock_);
  ComPtr<IWorkspace> database;
  if (!table || !LiesInDatabase() || Failed(GetDatabaseWorkspace(database.Out()))) {
    return WithFaces::SetAliasTable(table);
  }
  return Guard([&] {
    ComPtr<IWorkspaceName> own, other;
    String own_place, other_place;
    Check(database->GetWorkspaceName(own.Out()));
    if (Failed(table->GetWorkspaceName(other.Out())) || !other) return E_FAIL;
    Check(GetWorkspaceDescription(own.Get(), {}, &own_place));
    Check(GetWorkspaceDescription(other.Get(), {}, &other_place));
    return own_place == other_place ? WithFaces::SetAliasTable(table) : E_FAIL;
  });
}

// ---- Metadata ----------------------------------------------------------------------------------

namespace {

ComPtr<IXMLDOMNode> RootOf(IUnknown* metadata) {
  const auto document = QueryFor<IXmlPropertySet>(metadata);
  if (!document) throw StatusError{E_NOINTERFACE};
  ComPtr<IXMLDOMNode> root;
  Check(document->GetRoot(root.Out()));
  if (!root) throw StatusError{E_FAIL};
  return root;
}

// Moves the metadata of a dataset into the locator's document.
void MoveMetadata(IUnknown* dataset, IXMLDOMNode* to) {
  const auto described = QueryFor<IMetadata>(dataset);
  if (!described) throw StatusError{E_NOINTERFACE};
  ComPtr<IPropertySet> metadata;
  Check(described->GetMetadata(metadata.Out()));
  const ComPtr<IXMLDOMNode> root = RootOf(metadata.Get());
  ComPtr<IXMLDOMNode> child;
  while (root->firstChild(child.Out()) == S_OK && child) {
    Check(to->insertBefore(child.Get(), nullptr));
  }
}

}  // namespace

HRESULT AddressLocator::WriteReferenceMetadata(IPropertySet* metadata,
                                               VARIANT_BOOL with_reference_data) {
  if (!with_reference_data) return S_OK;
  if (!metadata) return E_INVALIDARG;
  return Guard([&] {
    const auto document = QueryFor<IXmlPropertySetText>(metadata);
    if (!document) return E_NOINTERFACE;
    Check(document->SetElement(u"Vrel/Locator/ReferenceData", Variant(),
                               IXmlPropertySetText::kReplace));
    ComPtr<IXMLDOMNode> section;
    Check(RootOf(metadata)->selectSingleNode(u"Vrel/Locator/ReferenceData", section.Out()));
    ComPtr<IEnumReferenceDataTable> tables;
    if (!section || Failed(GetTables(tables.Out()))) return S_OK;  // the data are a file
    Check(tables->Reset());
    for (ComPtr<IReferenceDataTable> table; IsThere(tables->Next(table.Out()));) {
      BString name;
      ComPtr<IUnknown> dataset;
      ComPtr<IXMLDOMNode> element;
      Check(table->DisplayName(name.Out()));
      Check(table->Dataset(dataset.Out()));
      Check(CreateXmlElement(section.Get(), MakeValidName(name).c_str(), element.Out()));
      MoveMetadata(dataset.Get(), element.Get());
    }
    return S_OK;
  });
}

// ---- Sharing -----------------------------------------------------------------------------------

HRESULT AddressLocator::AnalyzeForServerSharing(IMessageCollection* messages, int32_t flags,
                                                IUnknown* options) {
  if (!messages) return E_INVALIDARG;
  return Guard([&] {
    const auto add = [&](int32_t code) {
      ComPtr<ILocatorName> name;
      Check(GetLocatorName(name.Out()));
      AddAnalyzerMessage(messages, code, name.Get(), flags, options);
    };
    if (Failed(CheckLocatorValid())) add(kLocatorIsInvalid);
    ComPtr<IFields> fields;
    ComPtr<ISpatialReference> reference;
    int32_t kind = ISpatialReference::kUnknown;
    if (Succeeded(GetMatchFields(fields.Out()))) {
      GetGeometryFieldDefinition(fields.Get(), reference.Out());
    }
    if (reference) reference->GetKind(&kind, nullptr);
    if (kind == ISpatialReference::kUnknown) add(kUnknownSpatialReference);
    return AnalyzeLocator(messages, flags, static_cast<ILocator2*>(this), options);
  });
}

HRESULT AddressLocator::AnalyzeForStandaloneSharing(IMessageCollection* messages) {
  if (!messages) return E_INVALIDARG;
  ComPtr<ILocatorName> name;
  if (HRESULT hr = GetLocatorName(name.Out()); Failed(hr)) return hr;
  return AddAnalyzerMessage(messages, kLocatorTooOld, name.Get());
}

}  // namespace Vrel
