/*
 * Checks which messages the analysis of a locator gives before it is shared. Each test sets up a
 * fake locator with its name, workspace, alias table and result, then calls the analysis with the
 * locator itself or with only its name. The codes collected in the message list are compared in
 * order, so the sequence of the findings is part of what is checked.
 */
#include "module/workspaces/sharing_analyzer.h"

#include <gmock/gmock.h>

#include "analyzer_messages.h"
#include "interfaces/locators/analyze_locator.h"
#include "interfaces/locators/composite_locator.h"
#include "interfaces/locators/locator_dataset.h"
#include "interfaces/locators/place_name_alias.h"
#include "platform/data/arrays.h"
#include "platform/data/class_extensions.h"
#include "platform/data/tables.h"
#include "test_locators.h"

namespace Vrel {

namespace {

using testing::ElementsAre;

// A locator that may be a composite and may have a table of place names.
class Locator final : public PlainLocator<ILocatorDataset, IAnalyzeLocator, IPlaceNameAlias,
                                          OnDemand<ICompositeLocator>> {
 public:
  HRESULT GetLocatorName(ILocatorName** out) override {
    return ComPtr<ILocatorName>(name).CopyTo(out);
  }
  HRESULT GetLocatorWorkspace(ILocatorWorkspace**) override { return E_NOTIMPL; }
  // Adds its message first and then returns the result that the test chose, so a failing analysis
  // leaves a finding too. Flag and extra object are passed on into the message.
  HRESULT AnalyzeForServerSharing(IMessageCollection* messages, int32_t flag,
                                  IUnknown* extra) override {
    AddAnalyzerMessage(messages, kCustomPlugins, name.Get(), static_cast<uint32_t>(flag), extra);
    return result;
  }
  HRESULT AnalyzeForStandaloneSharing(IMessageCollection* messages) override {
    AddAnalyzerMessage(messages, kLocatorTooOld, name.Get());
    return result;
  }
  HRESULT GetAliasTable(ITableName** out) override { return alias.CopyTo(out); }
  HRESULT SetAliasTable(ITableName*) override { return E_NOTIMPL; }
  HRESULT GetAliasColumn(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetAliasColumn(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetAddressColumns(BSTR*) override { return E_NOTIMPL; }
  HRESULT SetAddressColumns(const char16_t*) override { return E_NOTIMPL; }
  HRESULT GetDefaultFieldNames(VARIANT*) override { return E_NOTIMPL; }
  HRESULT SetDefaultFieldNames(const VARIANT&) override { return E_NOTIMPL; }
  HRESULT ListParticipantNames(VARIANT*) override { return E_NOTIMPL; }
  HRESULT FindParticipantLocator(const char16_t*, ILocator**) override { return E_NOTIMPL; }

  ComPtr<TestLocatorName> name;
  ComPtr<ITableName> alias;
  HRESULT result = S_OK;
  bool is_composite = false;

 protected:
  // Offers the composite interface only while the flag is set, so that one class can play both
  // kinds of locator.
  void* QueryMore(const GUID& iid) override {
    return is_composite && iid == ICompositeLocator::kIid ? static_cast<ICompositeLocator*>(this)
                                                          : nullptr;
  }
};

class SharingAnalyzer : public testing::Test {
 protected:
  // Links workspace, name and locator by pointer. A test can therefore change the workspace
  // between two analyses without linking them again.
  SharingAnalyzer() {
    workspace_->SetPath(u"/data/loc");
    name_->SetWorkspaceName(workspace_.Get());
    locator_->name = name_;
  }
  std::vector<int32_t> Analyze(uint32_t flag = 0) {
    // A new list for each run keeps the codes of earlier runs out of the result.
    auto messages = MakeObject<Messages>();
    EXPECT_EQ(AnalyzeLocator(messages.Get(), flag, locator_.Get(), nullptr), S_OK);
    return messages->Codes();
  }

  ComPtr<TestWorkspaceName> workspace_ = MakeObject<TestWorkspaceName>();
  ComPtr<TestLocatorName> name_ = MakeObject<TestLocatorName>();
  ComPtr<Locator> locator_ = MakeObject<Locator>();
};

TEST_F(SharingAnalyzer, MessageSaysWhatItIsAbout) {
  auto messages = MakeObject<Messages>();
  ComPtr<IUnknown> extra = NewArray();
  ASSERT_EQ(AddAnalyzerMessage(messages.Get(), kCompositeWillBeCopied, name_.Get(), 7, extra.Get()),
            S_OK);
  ASSERT_EQ(messages->list.size(), 1u);
  IAnalyzerMessage& message = *messages->list[0];
  int32_t category = 0, severity = 0;
  uint32_t flag = 0;
  BString text;
  ComPtr<IArray> objects;
  message.GetCategory(&category);
  message.GetSeverity(&severity);
  message.GetFlag(&flag);
  message.GetText(text.Out());
  message.GetObjects(objects.Out());
  EXPECT_EQ(category, 3);
  EXPECT_EQ(severity, 2);
  EXPECT_EQ(flag, 7u);
  EXPECT_EQ(text, u"Composite locator will be copied to the server");
  // The name is listed twice, followed by the extra object.
  ASSERT_EQ(CountOf(objects.Get()), 3);
  ILocatorName* const name = name_.Get();
  IUnknown* const expected[] = {name, name, extra.Get()};
  for (int i = 0; i < 3; ++i) {
    ComPtr<IUnknown> object;
    objects->Element(i, object.Out());
    // Pointers to different interfaces of one object may differ, so the identity of the objects is
    // compared and not the addresses.
    EXPECT_TRUE(IsSameObject(object.Get(), expected[i]));
  }

  // Code 97 adds nothing and still succeeds, whereas a missing name or list is an error.
  EXPECT_EQ(AddAnalyzerMessage(messages.Get(), 97, name_.Get()), S_OK);
  EXPECT_EQ(messages->list.size(), 1u);
  EXPECT_EQ(AddAnalyzerMessage(messages.Get(), 96, nullptr), E_INVALIDARG);
  EXPECT_EQ(AddAnalyzerMessage(nullptr, 96, name_.Get()), E_INVALIDARG);
}

TEST_F(SharingAnalyzer, TellsWhatWillBeCopied) {
  // Kept in order to put the folder back after the test with the personal database.
  const ComPtr<IWorkspaceName> folder = workspace_->workspace;
  const ComPtr<IWorkspaceName> personal =
      NewWorkspaceName(kPersonalWorkspaceFactoryClass, u"/data/a.mdb");
  // A plain folder with no server context registered: the data will be copied. Once the workspace
  // itself is on a server, there is nothing to report.
  EXPECT_THAT(Analyze(), ElementsAre(24044));
  workspace_->kind = ILocatorWorkspaceName::kServer;
  EXPECT_THAT(Analyze(), ElementsAre());
  workspace_->kind = ILocatorWorkspaceName::kFolder;

  // From here to the end of the test a server context can be created, and the folder no longer
  // gives a message.
  ClassForTest<TestServer, kServerContextClass> registered;
  EXPECT_THAT(Analyze(), ElementsAre());
  workspace_->workspace = personal;
  EXPECT_THAT(Analyze(), ElementsAre(24053));  // even so
  locator_->is_composite = true;
  // The composite's own code takes the place of the one for the workspace, whether that is a
  // database or a folder.
  EXPECT_THAT(Analyze(), ElementsAre(30009));
  workspace_->workspace = folder;
  EXPECT_THAT(Analyze(), ElementsAre(30009));

  locator_->alias = CreateObject<ITableName>(kTableNameClass);
  // The alias table is a finding of its own and comes after the one about copying. With the flag 1
  // only the copying is left out.
  EXPECT_THAT(Analyze(), ElementsAre(30009, 156));
  EXPECT_THAT(Analyze(1), ElementsAre(156));
}

TEST_F(SharingAnalyzer, FromTheName) {
  auto messages = MakeObject<Messages>();
  // A locator that cannot be opened is one finding.
  EXPECT_EQ(AnalyzeLocatorFromName(name_.Get(), 0, messages.Get(), nullptr), S_OK);
  EXPECT_EQ(AnalyzeLocatorFromNameB(name_.Get(), messages.Get()), S_OK);
  EXPECT_THAT(messages->Codes(), ElementsAre(96, 96));
  EXPECT_EQ(AnalyzeLocatorFromName(nullptr, 0, messages.Get(), nullptr), E_INVALIDARG);
  EXPECT_EQ(AnalyzeLocatorFromNameB(nullptr, messages.Get()), E_INVALIDARG);
  EXPECT_EQ(AnalyzeLocatorFromName(name_.Get(), 0, nullptr, nullptr), E_INVALIDARG);

  messages = MakeObject<Messages>();
  locator_->alias = CreateObject<ITableName>(kTableNameClass);
  // From here name and locator hold each other, so the test has to undo this link before it ends.
  name_->locator = ComPtr<ILocator>(locator_);
  EXPECT_EQ(AnalyzeLocatorFromName(name_.Get(), 0, messages.Get(), nullptr), S_OK);
  EXPECT_EQ(AnalyzeLocatorFromNameB(name_.Get(), messages.Get()), S_OK);
  // The two calls together report the alias table, code 156, only once.
  EXPECT_THAT(messages->Codes(), ElementsAre(95, 198, 156));
  // An analysis that broke off is no clean one.
  locator_->result = E_ACCESSDENIED;
  // The locator's error reaches the caller unchanged from both functions, even though the locator
  // has added its message by then.
  EXPECT_EQ(AnalyzeLocatorFromName(name_.Get(), 0, messages.Get(), nullptr), E_ACCESSDENIED);
  EXPECT_EQ(AnalyzeLocatorFromNameB(name_.Get(), messages.Get()), E_ACCESSDENIED);
  name_->locator.Reset();  // each holds the other
}

}  // namespace

}  // namespace Vrel
