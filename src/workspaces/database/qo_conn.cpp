/*
 * Ties a database workspace to its client handle, turns the client's error codes into thrown
 * StatusErrors, and converts property sets into the paired name and value lists of a locator
 * record and back. The handle stays null until SetConnection has got one, so that call comes
 * first.
 */
#include "workspaces/database/qo_conn.h"

#include "interfaces/workspaces/entries/locator_workspace.h"
#include "module/com/error_records.h"
#include "module/values/properties.h"
#include "module/values/secrets.h"
#include "platform/com/com_object.h"
#include "platform/data/property_set.h"

namespace Vrel {

void QoConn::SetConnection(IWorkspace* workspace) {
  if (!workspace) throw StatusError{E_INVALIDARG};
  workspace_ = QueryFor<IClientConnection>(workspace);
  if (!workspace_) throw StatusError{E_NOINTERFACE};
  // Qualified, since the bare name would find the member below, which takes a client code and not
  // an HRESULT.
  Vrel::Check(workspace_->GetClientHandle(&handle_));
  Check(QO_connection_test(handle_));
}

void QoConn::Check(int32_t error) const {
  if (error) throw StatusError{SetQoErrorInfo(handle_, error, ILocatorWorkspace::kIid)};
}

void SetLocatorInfoProperties(IPropertySet* properties, QO_LocatorInfo* record) {
  constexpr size_t kLongestName = 31, kLongestValue = 254;
  ComPtr<IPropertySet> stored;
  std::vector<NameValuePair> pairs;
  Check(CopyPropertySet(properties, stored.Out()));
  Check(EncryptSecrets(stored.Get()));
  Check(PropertySetToNameValuePairs(stored.Get(), &pairs));
  record->names.clear();
  record->values.clear();
  for (const auto& [name, value] : pairs) {
    // Skipped before either list grows, so names[i] and values[i] stay a pair; 31 units pass, 32
    // do not.
    if (name.size() > kLongestName) continue;
    record->names.push_back(name);
    record->values.push_back(value.substr(0, kLongestValue));
  }
}

void GetLocatorInfoProperties(const QO_LocatorInfo& record, IPropertySet* properties) {
  std::vector<NameValuePair> pairs;
  for (size_t i = 0; i < record.names.size(); ++i) {
    pairs.emplace_back(record.names[i], record.values[i]);
  }
  Check(PropertySetFromNameValuePairs(pairs, properties));
  Check(DecryptSecrets(properties));
}

}  // namespace Vrel
