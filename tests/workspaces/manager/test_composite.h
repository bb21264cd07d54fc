// A composite locator that finds its participants by its properties, as real ones do.
#ifndef TESTS_WORKSPACES_MANAGER_TEST_COMPOSITE_H_
#define TESTS_WORKSPACES_MANAGER_TEST_COMPOSITE_H_

#include "interfaces/locators/composite_locator.h"
#include "locators/base/barebone_locator.h"
#include "module/com/enum_string.h"
#include "module/values/variants.h"
#include "module/workspaces/locator_connection.h"
#include "workspaces/entries/locator_enumerators.h"
#include "workspaces/folder/folder_test.h"

namespace Vrel {

// WriteComposite puts this class into the files and the fixture registers it, which is how opening
// such a file leads to a TestComposite.
inline constexpr GUID kTestCompositeClass = Uuid("5B0E5F0A-6D0B-4F5D-9E0E-6C1D0B7B4A12");

// Holds no list of participants. They are read from the properties on each call, so a changed or
// converted property takes effect at once.
class TestComposite : public WithFaces<BareboneLocator, ICompositeLocator, ICompositeLocatorImpl> {
 public:
  explicit TestComposite(IUnknown* outer = nullptr) : WithFaces(outer) {}

  HRESULT Clone(IUnknown**) override { return E_NOTIMPL; }
  HRESULT GetAddressFields(IFields** out) override { return CreateAddressFields(out); }
  // The copy is complete before the member changes, so a failure leaves the old properties in use.
  // Later changes by this class go to the copy and not to the caller's set.
  HRESULT SetProperties(IPropertySet* set) override {
    ComPtr<IPropertySet> copy;
    if (HRESULT hr = CopyPropertySet(set, copy.Out()); Failed(hr)) return hr;
    properties_ = copy;
    return BareboneLocator::SetProperties(set);
  }

  HRESULT ListParticipantNames(VARIANT* out) override {
    return StringArrayToSafeArray(Names()).CopyTo(out);
  }
  // For "Streets" the folder comes from CL.Streets.LocWks and the locator from CL.Streets.Name.
  // DefaultPath is passed along as the base for a stored path that is relative.
  HRESULT FindParticipantLocator(const char16_t* name, ILocator** out) override {
    ComPtr<ILocatorWorkspace> workspace;
    const HRESULT hr = OpenWorkspaceFromConnectionText(
        Property(name, u"LocWks"), TextOf(properties_.Get(), u"DefaultPath"), workspace.Out());
    return Failed(hr) ? hr : workspace->GetLocator(Property(name, u"Name").c_str(), out);
  }
  // Both lists follow the order of Names, so entries at the same position belong together. They
  // are handed out only when every participant could be opened; one that cannot ends the call with
  // its error.
  HRESULT GetParticipantNames(IEnumLocatorName** stored, IEnumBSTR** names) override {
    LocatorNameEnumerator::Items items;
    for (const String& name : Names()) {
      ComPtr<ILocator> participant;
      ComPtr<ILocatorName> item;
      // The locator itself is not used. Opening it shows that it is there before its name is
      // listed.
      if (HRESULT hr = FindParticipantLocator(name.c_str(), participant.Out()); Failed(hr)) {
        return hr;
      }
      ComPtr<ILocatorWorkspace> workspace;
      OpenWorkspaceFromConnectionText(Property(name, u"LocWks"),
                                      TextOf(properties_.Get(), u"DefaultPath"), workspace.Out());
      workspace->GetLocatorName(Property(name, u"Name").c_str(), item.Out());
      items.push_back(item);
    }
    *stored = MakeObject<LocatorNameEnumerator>(std::move(items)).Detach();
    *names = MakeObject<EnumString>(Names()).Detach();
    return S_OK;
  }
  // Points an existing participant to another locator: its key stays and only the place and the
  // name stored under it change. If no connection text can be made, neither is touched.
  HRESULT SetParticipantLocatorName(const char16_t* name, ILocatorName* stored) override {
    ComPtr<ILocatorWorkspaceName> workspace;
    BString text;
    String place;
    stored->GetWorkspaceName(workspace.Out());
    stored->GetName(text.Out());
    const HRESULT hr = MakeWorkspaceConnectionText(
        workspace.Get(), TextOf(properties_.Get(), u"DefaultPath"), &place);
    if (Failed(hr)) return hr;
    const String prefix = u"CL." + String(name);
    properties_->SetProperty((prefix + u".LocWks").c_str(), Variant(place));
    return properties_->SetProperty((prefix + u".Name").c_str(), Variant(text));
  }
  HRESULT SetParticipantLocator(const char16_t*, ILocator*) override { return E_NOTIMPL; }

 protected:
  // Rewrites only the places. The names of the participants and of their locators do not depend on
  // the folder.
  HRESULT ConvertStoredPaths(bool relative, const String& folder) override {
    for (const String& name : Names()) {
      String place = Property(name, u"LocWks");
      MakeLocatorConnectionText(relative, folder, &place);
      properties_->SetProperty((u"CL." + name + u".LocWks").c_str(), Variant(place));
    }
    return S_OK;
  }

 private:
  // CL.Locator stands in the file once for each participant, and the values come back as an array
  // in that order.
  StringArray Names() const {
    Variant value;
    StringArray names;
    properties_->GetProperty(u"CL.Locator", value.Out());
    GetBstrArrayFromVariant(value, &names);
    return names;
  }
  String Property(const String& name, const char16_t* key) const {
    return TextOf(properties_.Get(), (u"CL." + name + u"." + key).c_str());
  }
};

// Files are written as plain text and opened through the workspace, so the tests take the same way
// as a stored composite.
class CompositeTest : public FolderTest {
 protected:
  // Participants are named by their locators: "Town" in the folder "/data/town".
  static void WriteComposite(const String& in, const char16_t* name,
                             const std::vector<std::pair<String, String>>& participants,
                             const std::string& settings = "UseRelativePaths = False\n") {
    // The settings replace the default, so a caller that passes its own has to repeat
    // UseRelativePaths if it wants it, and has to end with a line break: the CLSID follows
    // directly.
    std::string text = "Category = Address\n" + settings +
                       "CLSID = " + ToUtf8(GuidToText(kTestCompositeClass)) + "\n";
    for (const auto& [locator, place] : participants) {
      const std::string key = "CL." + ToUtf8(locator);
      // For "Town" in "/data/town" this writes CL.Locator = Town, CL.Town.Name = Town,
      // CL.Town.Enabled = True and CL.Town.LocWks = Type=Local;Path="/data/town".
      text += "CL.Locator = " + ToUtf8(locator) + "\n" + key + ".Name = " + ToUtf8(locator) + "\n" +
              key + ".Enabled = True\n" + key + ".LocWks = Type=Local;Path=\"" + ToUtf8(place) +
              "\"\n";
    }
    EXPECT_TRUE(WriteWholeFile(JoinPath(in, String(name) + u".loc"), text));
  }
  static ComPtr<ILocatorName> NameIn(ILocatorWorkspace* from, const char16_t* name) {
    ComPtr<ILocatorName> found;
    EXPECT_EQ(S_OK, from->GetLocatorName(name, found.Out())) << ToUtf8(name);
    return found;
  }
  // Of the participants that can be opened.
  static std::string Participants(const String& in, const char16_t* name) {
    ComPtr<ICompositeLocator> composite;
    EXPECT_EQ(S_OK,
              OpenName(NameIn(LocatorWorkspace::Open(in).Get(), name).Get(), composite.Out()));
    if (!composite) return "";
    Variant list;
    StringArray names;
    composite->ListParticipantNames(list.Out());
    GetBstrArrayFromVariant(list, &names);
    std::string joined;
    for (const String& each : names) {
      ComPtr<ILocator> participant;
      const HRESULT hr = composite->FindParticipantLocator(each.c_str(), participant.Out());
      // Names are joined by blanks, and one that cannot be opened gets a question mark: "Streets
      // Inner?" means that only Inner is missing.
      joined += (joined.empty() ? "" : " ") + ToUtf8(each) + (hr == S_OK ? "" : "?");
    }
    return joined;
  }

  // A member, so that the class is there for as long as a test may open composites.
  ClassForTest<TestComposite, kTestCompositeClass> composites_;
  const ComPtr<LocatorManager> manager = MakeObject<LocatorManager>();
};

}  // namespace Vrel

#endif  // TESTS_WORKSPACES_MANAGER_TEST_COMPOSITE_H_
