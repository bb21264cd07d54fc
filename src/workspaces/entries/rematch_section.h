// The record of the locator that a table was matched with. It stands in the table's metadata, one
// element for each property of the locator and several of one name for a list:
//
//   <Vrel><RematchLocator>
//     <Name Locator="Review">Streets</Name>
//     <InColumns Locator="Review">Address</InColumns>
//     <InColumns Locator="Review">Town</InColumns>
//   </RematchLocator></Vrel>
//
//   RematchSection section(metadata.Get());
//   section.Clear();
//   section.PutText(u"Name", name);
//   section.PutTexts(u"InColumns", columns);
//   …
//   section.CopyTo(properties.Get());                                      // in another process
//
// Every text comes back as it was: one that is empty, has a blank at an end or a colon at both is
// stored within two colons. So does every name: what an element's name cannot hold is written
// "_x0020_".
// Members throw a StatusError when they fail, and may then have written a part.
#ifndef WORKSPACES_ENTRIES_REMATCH_SECTION_H_
#define WORKSPACES_ENTRIES_REMATCH_SECTION_H_

#include "platform/core/text.h"
#include "platform/data/metadata.h"

namespace Vrel {

class RematchSection {
 public:
  // `metadata` is the document of a table. Any other property set gives E_NOINTERFACE.
  explicit RematchSection(IPropertySet* metadata);

  bool Exists() const;
  // Sets a property for each that the section holds, a list as an array of texts.
  void CopyTo(IPropertySet* target) const;

  void Clear();
  void PutText(std::u16string_view name, std::u16string_view text);
  // All texts of an array, or the one that any other value converts to. Nothing for an empty value
  // or null; E_FAIL for what has no text.
  void PutTexts(std::u16string_view name, const VARIANT& value);

 private:
  void PutElement(const String& path, std::u16string_view text);

  ComPtr<IPropertySet> properties_;
  ComPtr<IXmlPropertySetTags> tags_;
};

}  // namespace Vrel

#endif  // WORKSPACES_ENTRIES_REMATCH_SECTION_H_
