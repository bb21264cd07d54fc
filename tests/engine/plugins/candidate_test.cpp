/*
 * Checks how a Candidate finds the values it is asked for: in its own property set, its scores,
 * its source record, the parse, or a virtual row that computes them. For such a read the candidate
 * binds the row to itself, and the row may ask the candidate for further properties before it
 * answers. TestRow stands in for that row and records whether it is bound and how many shapes it
 * made. The fixture uses a single TestRow for both fields and shape, so one read can happen inside
 * another on the same object.
 */
#include "engine/plugins/candidate.h"

#include <gtest/gtest.h>

#include <functional>

#include "module/shapes/test_shape.h"
#include "module/values/variants.h"

namespace Vrel {

namespace {

// A virtual row with one field, the property "City" of whatever it is bound to. Its shape can be
// anything, as that of a method of a definition.
class TestRow final : public ComObject<IVirtualRow, IDatabaseRecord> {
 public:
  HRESULT GetFieldCount(uint32_t*) override { return E_NOTIMPL; }
  HRESULT GetField(uint32_t, IVirtualField**) override { return E_NOTIMPL; }
  // The candidate holds the row, and a bound row holds what it is bound to. A row left bound would
  // close a circle of references, which is why the tests look at IsBound after each read.
  HRESULT Bind(IDatabaseRecord* record, IPropertySet* properties) override {
    record_ = ComPtr(record);
    properties_ = ComPtr(properties);
    return S_OK;
  }
  HRESULT GetShape(IPrimitiveShape** out) override { return GetShape(0, out); }
  HRESULT SetInputText(const char16_t*) override { return E_NOTIMPL; }
  HRESULT SetInputShape(IUnknown*) override { return E_NOTIMPL; }

  HRESULT GetRecordId(uint32_t* out) override {
    *out = 17;
    return S_OK;
  }
  // The pointer given out belongs to `text_` and holds until the next read of a field.
  HRESULT GetFieldValue(uint32_t field, const char16_t** out) override {
    if (field > 0 || !properties_) return E_INVALIDARG;
    Variant x, city;
    properties_->GetProperty(u"X", x.Out());  // a read inside the read
    // Asking for X makes the candidate compute its shape with this same row, binding it a second
    // time. When that inner read is over, the outer binding has to be in place again, or the field
    // can't be finished.
    if (!properties_) return E_UNEXPECTED;
    if (HRESULT hr = properties_->GetProperty(u"City", city.Out()); Failed(hr)) return hr;
    text_ = ToText(city) + u" " + ToText(x);
    *out = text_.c_str();
    return S_OK;
  }
  HRESULT GetShape(int32_t, IPrimitiveShape** out) override {
    *out = nullptr;
    if (!properties_) return E_UNEXPECTED;
    // Counted before the shape is made, so a failed attempt counts as well.
    ++shapes_made;
    return make_shape(properties_.Get(), out);
  }

  bool IsBound() const { return record_ || properties_; }

  int shapes_made = 0;
  // Tests replace this to get other shapes. The single point of the default is where X = 3 and Y =
  // 4 come from.
  std::function<HRESULT(IPropertySet*, IPrimitiveShape**)> make_shape = [](IPropertySet*,
                                                                           IPrimitiveShape** out) {
    return TestShape::Make({{{3, 4}}}).CopyTo(out);
  };

 private:
  ComPtr<IDatabaseRecord> record_;
  ComPtr<IPropertySet> properties_;
  String text_;
};

class CandidateTest : public testing::Test {
 protected:
  CandidateTest() {
    // Both roles go to one object, which makes reads within reads possible.
    candidate->virtual_row = row;
    candidate->computed_row = row;
  }
  // The value, or the failure as a number.
  Variant Get(const char16_t* name) {
    Variant value;
    const HRESULT hr = candidate->GetProperty(name, value.Out());
    return Failed(hr) ? Variant(static_cast<uint32_t>(hr)) : value;
  }
  static Variant Failure(HRESULT hr) { return static_cast<uint32_t>(hr); }

  ComPtr<TestRow> row = MakeObject<TestRow>();
  ComPtr<Candidate> candidate = MakeObject<Candidate>();
};

TEST_F(CandidateTest, ShowsItsProperties) {
  // Scores are kept as fractions and shown as percentages, so 0.85 reads as 85.
  EXPECT_EQ(Get(u"score"), Variant(-100.0));
  EXPECT_EQ(Get(u"Match_addr"), Variant(u""));
  EXPECT_EQ(Get(u"DBID"), Failure(E_UNEXPECTED));
  EXPECT_EQ(Get(u"City"), Failure(E_FAIL));
  EXPECT_EQ(Get(u"component_score.Street"), Failure(E_FAIL));

  candidate->source_record = row;
  // The share of a component is rounded to two decimals: 0.87654 gives 87.65. Once there are
  // scores, an unknown component such as "Town" gives an empty value, whereas with no scores at
  // all the read fails.
  candidate->component_scores = {{u"Street", 0.87654, 1, u""}};
  EXPECT_EQ(Get(u"DBID"), Variant(17));
  EXPECT_EQ(Get(u"COMPONENT_SCORE.street"), Variant(87.65));
  EXPECT_EQ(Get(u"component_score.Town"), Variant());

  candidate->SetProperty(u"SCORE", Variant(u"0.85"));
  candidate->SetProperty(u"match_addr", Variant(u"5 Main St"));
  EXPECT_EQ(Get(u"Score"), Variant(85.0));
  EXPECT_EQ(candidate->match_address, u"5 Main St");
  // An array can't be turned into a number, and the failure is reported.
  EXPECT_EQ(candidate->SetProperty(u"Score", Variant::Array(SafeArrayCreateVector(VT_I4, 1))),
            E_FAIL);
  candidate->SetProperty(u"City", Variant(u"Newton"));
  EXPECT_EQ(Get(u"CITY"), Variant(u"Newton"));
  candidate->values->SetProperty(u"Score", Variant(1));
  EXPECT_EQ(Get(u"Score"), Variant(1)) << "the values come first";
}

TEST_F(CandidateTest, AsksTheParseForComponents) {
  class Components final : public ComObject<IGetParseComponents> {
    HRESULT GetComponent(const char16_t* path, bool standardized, VARIANT* out) override {
      return Variant(String(standardized ? u"std " : u"") + path).CopyTo(out);
    }
  };
  // What follows the prefix is passed on whole, dots included, and the prefix decides whether the
  // standardized form is asked for. Upper and lower case count in this prefix, unlike in
  // "component_score", so "Input_component" isn't recognized.
  EXPECT_EQ(Get(u"input_component.A.B"), Failure(E_FAIL));
  candidate->parse_components = MakeObject<Components>();
  EXPECT_EQ(Get(u"input_component.A.B"), Variant(u"A.B"));
  EXPECT_EQ(Get(u"std_input_component.A"), Variant(u"std A"));
  EXPECT_EQ(Get(u"Input_component.A"), Failure(E_FAIL));
}

TEST_F(CandidateTest, BindsTheRowForEachRead) {
  candidate->SetProperty(u"City", Variant(u"Newton"));
  Variant value;
  EXPECT_EQ(candidate->GetValue(0, value.Out()), S_OK);
  // "Newton" comes from the property that was set, and 3 is the X of the shape made during the
  // read.
  EXPECT_EQ(value, Variant(u"Newton 3"));
  EXPECT_FALSE(row->IsBound());
  EXPECT_EQ(candidate->GetValue(5, value.Out()), E_INVALIDARG);
  // A failed read has to release the row too.
  EXPECT_FALSE(row->IsBound());

  // Field -1 stands for the shape.
  EXPECT_EQ(candidate->GetValue(-1, value.Out()), S_OK);
  EXPECT_TRUE(ObjectOf<IPrimitiveShape>(value));

  // The record itself as the row: nothing to bind.
  candidate->values_bound = true;
  // With `values_bound` set the candidate leaves the row unbound, and TestRow refuses to read a
  // field without properties.
  EXPECT_EQ(candidate->GetValue(0, value.Out()), E_INVALIDARG);
}

TEST_F(CandidateTest, MakesItsShapeOnce) {
  // Two reads, one shape: the first keeps it in `geometry`. The tests below have to reset that
  // field before a new `make_shape` can have any effect.
  EXPECT_EQ(Get(u"Y"), Variant(4.0));
  EXPECT_EQ(Get(u"X"), Variant(3.0));
  EXPECT_EQ(row->shapes_made, 1);
  EXPECT_FALSE(row->IsBound());

  candidate->geometry.Reset();
  row->make_shape = [](IPropertySet*, IPrimitiveShape** out) {
    return TestShape::Make({{{0, 0}, {1, 1}}}).CopyTo(out);
  };
  EXPECT_EQ(Get(u"X"), Failure(E_NOINTERFACE)) << "a line has none";

  candidate->geometry.Reset();
  // The row asks for the very shape that is being made. This has to end in a failure, not in
  // endless recursion, and leave the row unbound.
  row->make_shape = [](IPropertySet* properties, IPrimitiveShape**) {
    Variant shape;
    return properties->GetProperty(u"Shape", shape.Out());  // computed from itself
  };
  EXPECT_EQ(Get(u"Shape"), Failure(E_FAIL));
  EXPECT_FALSE(row->IsBound());

  ComPtr<IGeometry> shape;
  // No row and no shape is a success with a null pointer, so callers have to test what they get.
  EXPECT_EQ(MakeObject<Candidate>()->GetShape(shape.Out()), S_OK);
  EXPECT_FALSE(shape);
}

TEST_F(CandidateTest, AnswersAsCandidateAndAsPropertySet) {
  // COM asks that an object give the same IUnknown whichever interface it is asked through, so
  // each of the three faces is compared with this one.
  ComPtr<IUnknown> identity = candidate.As<IUnknown>();
  for (const GUID& iid : {ICandidate::kIid, ICandidateImpl::kIid, IPropertySet::kIid}) {
    ComPtr<IUnknown> face;
    EXPECT_EQ(candidate->QueryInterface(iid, reinterpret_cast<void**>(face.Out())), S_OK);
    EXPECT_TRUE(IsSameObject(face.Get(), identity.Get()));
  }
  EXPECT_FALSE(candidate.As<IRowBuffer>());
  ComPtr<IUnknown> related;
  // Null is refused and takes no place in the list: the row added next has index 0, and index 1 is
  // already past the end.
  EXPECT_EQ(candidate->AddRelated(nullptr), E_INVALIDARG);
  EXPECT_EQ(candidate->AddRelated(row.As<IVirtualRow>().Get()), S_OK);
  EXPECT_EQ(candidate->GetRelated(0, related.Out()), S_OK);
  EXPECT_EQ(static_cast<uint32_t>(candidate->GetRelated(1, related.Out())), 0x80040585u);
}

}  // namespace

}  // namespace Vrel
