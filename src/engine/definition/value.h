// The values of the reference data while an index is built: a row of them for each record.
//
//   <value>L</value>                              a constant
//   <field_value ref="L1"/>                       another value of the row
//   <method ref="join"> … </method>               what a plug-in method makes of other values
//
//   std::unique_ptr<LE::Value> value = LE::Value::Read(element);
//   value->Bind(definition, &row);
//   while (row.Next() == S_OK) {                  // refreshes the values of the row
//     if (HRESULT hr = value->Refresh(); Failed(hr)) return hr;
//     … value->GetValueRef() …
//   }
//
// A row may draw its records from another one. What reads the reference data is a chain of them:
//
//   MultiQuery ──> OneToMultipleRow ──> OneToMultipleRow ──> TransformedRDQuery, an IQuery
//   the tables     of "two_sides"       of "one_side"
//
// Reading and binding throw a StatusError, the rest returns status codes. The values of a candidate
// are another family (virtual_value.h).
#ifndef ENGINE_DEFINITION_VALUE_H_
#define ENGINE_DEFINITION_VALUE_H_

#include <memory>
#include <vector>

#include "engine/definition/plugin_call.h"
#include "interfaces/engine/definition/query.h"
#include "interfaces/index/structures/extent.h"

namespace Vrel {

namespace LE {

class ConversionRow;

class Value {
 public:
  virtual ~Value() = default;
  // The value that an element describes; refuses elements that are none.
  static std::unique_ptr<Value> Read(IXMLDOMNode* element);
  // The same for the first child of an element whose `base_ref` names the value.
  static std::unique_ptr<Value> ReadNamed(IXMLDOMNode* element);

  // The current value. The reference is valid until the next Refresh.
  virtual const VARIANT& GetValueRef() const { return value_; }
  HRESULT GetValue(VARIANT* out);          // a copy
  HRESULT GetOriginalValue(VARIANT* out);  // S_FALSE and empty
  virtual void Bind(IConfiguration* definition, const ConversionRow* row) {
    (void)definition, (void)row;
  }
  virtual HRESULT Refresh() { return S_OK; }
  virtual void ReadXml(IXMLDOMNode* element) { (void)element; }
  // Not bound. Null for a value that belongs to its row.
  virtual std::unique_ptr<Value> Clone() const { return nullptr; }

  const String& name() const { return name_; }
  void SetName(String name) { name_ = std::move(name); }
  const String& type() const { return type_; }  // as IQuery::GetFieldTypeName has it
  void SetType(String type) { type_ = std::move(type); }

 protected:
  Value() = default;
  Value(const Value&) = default;
  Value& operator=(const Value&) = delete;

  Variant value_;

 private:
  String name_;
  String type_ = u"string";
};

// A constant, or what the owner of a row writes into it for each record.
class SimpleValue final : public Cloneable<Value, SimpleValue> {
 public:
  void ReadXml(IXMLDOMNode* element) override;
  void Set(Variant value) { value_ = std::move(value); }
};

// Stands for another value of the row.
class FieldValue final : public Cloneable<Value, FieldValue> {
 public:
  void ReadXml(IXMLDOMNode* element) override;
  void Bind(IConfiguration* definition, const ConversionRow* row) override;
  const VARIANT& GetValueRef() const override;

 private:
  String field_;
  const Value* source_ = nullptr;
};

class MethodValue final : public Cloneable<Value, MethodValue> {
 public:
  void ReadXml(IXMLDOMNode* element) override { call_.Read(element); }
  void Bind(IConfiguration* definition, const ConversionRow* row) override;
  HRESULT Refresh() override;

 private:
  PluginCall<Value> call_;
};

// ---- Rows --------------------------------------------------------------------------------------

class ConversionRow {
 public:
  explicit ConversionRow(std::unique_ptr<ConversionRow> source = nullptr)
      : source_(std::move(source)) {}
  virtual ~ConversionRow() = default;
  ConversionRow(const ConversionRow&) = delete;
  ConversionRow& operator=(const ConversionRow&) = delete;

  // The next record: S_OK, S_FALSE at the end, or a failure.
  virtual HRESULT Next();
  // Starts over, as IQuery::Execute. Afterwards there is no record before Next.
  virtual HRESULT Execute(const char16_t* condition, IRealRecordsProgressor* progressor);
  virtual HRESULT GetCoordref(ICoordref** out);
  virtual HRESULT GetExtent(ShapeExtent* out);

  const std::vector<Value*>& values() const { return values_; }
  Value* FindField(std::u16string_view name) const;  // letter case aside; null: none
  // The row's own, or one of its source.
  Value* AddOwned(std::unique_ptr<Value> value);
  void AddShared(Value* value) { values_.push_back(value); }
  void SetValues(std::vector<Value*> values) { values_ = std::move(values); }  // some of these

 protected:
  std::unique_ptr<ConversionRow> source_;

 private:
  std::vector<Value*> values_;
  std::vector<std::unique_ptr<Value>> owned_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_VALUE_H_
