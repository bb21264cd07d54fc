// A table of values that are computed from the rows of another one, by expressions of the classic
// locators' engine. The host's properties of the extension:
//
//   RD.Func = Soundex,lib,Soundex,"Sound"            functions that expressions may call
//   RD.IdxTable = IdxTable1,…                        this table
//   RD.IdxTable1.IdxColumn = Code,,,@Soundex($Table1.Name)
//                                                    a column, and what it holds
//   RD.Val.IdxTable1.Code = SOUNDEX                  its field
//   RD.Val.Table1.Name = STREET                      the other table's field behind "$Table1.Name"
//
// In an expression, which begins with "@", a value stands as one argument whatever it holds. Any
// other template is filled and is the value itself.
#ifndef CLASSIC_INTEGRATION_SOUNDEX_TABLE_H_
#define CLASSIC_INTEGRATION_SOUNDEX_TABLE_H_

#include <memory>
#include <vector>

#include "classic/engine/evaluator.h"
#include "classic/integration/table_extension.h"

namespace Vrel {

inline constexpr GUID kSoundexTableClassExtensionClass =
    Uuid("D876FECE-C16C-44CB-86B2-F04BB8E93D59");
class SoundexTableClassExtension final
    : public WithFaces<TableExtension, IRelatedObjectClassEvents2> {
 public:
  explicit SoundexTableClassExtension(IUnknown* outer = nullptr) : WithFaces(outer) {}
  // Fills the row anew and stores it.
  HRESULT OnRelatedObjectChanged(IRelationshipClass* relationship, IRow* changed,
                                 IRow* related) override;

 protected:
  GUID ClassIdentifier() const override { return kSoundexTableClassExtensionClass; }
  const char16_t* GetErrorSource() const override {
    return u"\"vrelLocation.SoundexTableClassExtension\"";
  }
  void ReadSettings(IPropertySet* properties) override;
  void FillRow(IRow* source, IRow* row) override;

 private:
  struct Column {
    int32_t index;
    String value;  // a template
  };
  String FillTemplate(const String& text, IRow* source) const;

  ComPtr<IPropertySet> properties_;
  std::vector<Column> columns_;
  std::unique_ptr<const Evaluator> evaluator_;  // null until all settings were read
};

}  // namespace Vrel

#endif  // CLASSIC_INTEGRATION_SOUNDEX_TABLE_H_
