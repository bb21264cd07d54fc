// A reference record, or a candidate made from one, as the fields that the definition declares.
//
//   ComPtr<IVirtualRow> row;
//   if (HRESULT hr = definition->CreateVirtualRow(row.Out()); Failed(hr)) return hr;
//   row->Bind(record, properties);                        // for each candidate
//   ComPtr<IVirtualField> house;
//   row->GetField(14, house.Out());
//   house->GetScore(u"120", Variant(), &score);           // may write "House" and "Pct_along"
//
// Most fields are read from the record. A virtual field is a property of the candidate: its scoring
// method computes it from several fields, as a house number from the ends of a range. The shape is
// that of the record, or what a geometry method makes of it.
#ifndef ENGINE_DEFINITION_VIRTUAL_ROW_H_
#define ENGINE_DEFINITION_VIRTUAL_ROW_H_

#include "engine/definition/virtual_value.h"
#include "interfaces/engine/definition/virtual_row.h"

namespace Vrel {

class Candidate;

namespace LE {

// ---- Fields ------------------------------------------------------------------------------------

class VirtualFieldBase : public ComObject<IVirtualField>, public VirtualValueHostClient {
 public:
  void SetHost(VirtualValueHost* host) override;
  void Bind(IConfiguration* definition, const StringArray& field_names) override;

  HRESULT GetName(BSTR* out) override { return HandOut(name_, out); }
  // The symbol of the grammar that is scored against the field; null for none.
  HRESULT GetAlias(BSTR* out) override;
  // Without a scoring method S_FALSE, and the score stays as it is.
  HRESULT GetScore(const char16_t* text, const VARIANT& original, double* out) override;
  HRESULT GetScoring(FieldScoring* out) override;
  HRESULT Reset() override { return S_OK; }

  void SetNames(String name, String alias) {
    name_ = std::move(name);
    alias_ = std::move(alias);
  }
  const String& name() const { return name_; }

 protected:
  VirtualFieldBase() = default;
  VirtualFieldBase(const VirtualValueMethod* scoring, bool empty_fits)
      : scoring_(scoring ? std::make_unique<VirtualValueMethod>(*scoring) : nullptr),
        known_{.is_bounded = true, .empty_fits = empty_fits} {}

  std::unique_ptr<VirtualValueMethod> scoring_;  // null: equal texts score 1, others 0
  FieldScoring known_{.is_bounded = true};

 private:
  String name_;
  String alias_;
};

class RealField final : public VirtualFieldBase {
 public:
  explicit RealField(const VirtualValueMethod* scoring = nullptr, bool empty_fits = false)
      : VirtualFieldBase(scoring, empty_fits) {}
  void Bind(IConfiguration* definition, const StringArray& field_names) override;
  HRESULT GetText(const char16_t** out) override;
  HRESULT GetReverseValue(IPrimitiveShape* place, IPrimitiveShape** shape, VARIANT* out) override;
  HRESULT Clone(IVirtualField** out) override;

 private:
  int32_t field_ = -1;
};

// A `virtualize_field` element of a mapping schema.
class VirtualField final : public VirtualFieldBase {
 public:
  void ReadXml(IXMLDOMNode* element);
  HRESULT GetText(const char16_t** out) override;
  HRESULT GetReverseValue(IPrimitiveShape* place, IPrimitiveShape** shape, VARIANT* out) override;
  HRESULT Reset() override;
  HRESULT Clone(IVirtualField** out) override;
  ComPtr<VirtualField> Copy() const;
  const String& base_ref() const { return base_ref_; }  // the field that it computes

 private:
  String base_ref_;
  String text_;
};

// ---- Rows --------------------------------------------------------------------------------------

// As a record it gives the texts of its fields by number, and the shape that was made.
class VirtualRow final : public ComObject<IVirtualRow, IDatabaseRecord> {
 public:
  VirtualRow();

  // For building the row. Each of these hosts and binds its argument, and throws a StatusError.
  void AddField(ComPtr<VirtualFieldBase> field, IConfiguration* definition,
                const StringArray& field_names);
  void SetGeometryMethod(const VirtualValueMethod& method, IConfiguration* definition,
                         const StringArray& field_names);

  HRESULT GetFieldCount(uint32_t* out) override;
  HRESULT GetField(uint32_t index, IVirtualField** out) override;
  HRESULT Bind(IDatabaseRecord* record, IPropertySet* properties) override;
  HRESULT GetShape(IPrimitiveShape** out) override;
  HRESULT SetInputText(const char16_t* text) override;
  HRESULT SetInputShape(IUnknown* shape) override;

  HRESULT GetRecordId(uint32_t* out) override;
  HRESULT GetFieldValue(uint32_t field, const char16_t** out) override;
  HRESULT GetShape(int32_t unused, IPrimitiveShape** out) override;

 private:
  VirtualValueHost host_;
  std::vector<ComPtr<VirtualFieldBase>> fields_;
  std::unique_ptr<VirtualValueMethod> geometry_;  // null: the shape is that of the record
};

// ---- Lists of values ---------------------------------------------------------------------------

// The candidate that implements this interface; null for any other object. Adds no reference.
Candidate* CandidateBehind(IUnknown* object);

// A host with values of its own, without fields: formats and outputs.
class VirtualRecordBase : public VirtualValueHost {
 public:
  // Takes the value as it is; returns it.
  VirtualValue* AddValue(std::unique_ptr<VirtualValue> value);
  // Hosts and binds all values. Throws a StatusError.
  void BindValues(IConfiguration* definition);
  void BindValues(IConfiguration* definition, const StringArray& field_names);

 protected:
  // Lets go of the candidate at the end: the values would keep it alive.
  class Evaluation {
   public:
    explicit Evaluation(VirtualValueHost* host) : host_(host) {}
    ~Evaluation() { host_->Detach(); }
    Evaluation(const Evaluation&) = delete;
    Evaluation& operator=(const Evaluation&) = delete;

   private:
    VirtualValueHost* const host_;
  };
  // Lets the values read the candidate's source record and properties, within an Evaluation.
  void AttachCandidate(Candidate* candidate);

  std::vector<std::unique_ptr<VirtualValue>> values_;
};

}  // namespace LE

}  // namespace Vrel

#endif  // ENGINE_DEFINITION_VIRTUAL_ROW_H_
