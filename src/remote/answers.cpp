/*
 * Turns the XML results of a web service into property sets, one for each result, and rates them
 * against each other. ReadFields walks a result and puts each leaf whose path fits into its field.
 * From the coordinates found, PositionOf and SetPoint make the shape, and TopScore gathers the
 * scores. A status depends on the highest score of all, so MarkStatus must run after the last Add.
 */
#include "remote/answers.h"

#include "module/xml/xml.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/values.h"

namespace Vrel {

namespace {

// ---- The walk ----------------------------------------------------------------------------------

class FieldWalk {
 public:
  FieldWalk(const AnswerFormat& format, IPropertySet* out) : format_(format), out_(out) {}

  // Reads a node and its later siblings. Before and after, path_ is that of their parent.
  void ReadNodes(ComPtr<IXMLDOMNode> node) {
    const size_t parent_length = path_.size();
    for (; node; node = NextXmlSibling(node.Get())) {
      BString name;
      Check(node->nodeName(name.Out()));
      // Names pile up on the way down, so at a leaf path_ holds the whole way from the result,
      // such as "Result/Place/City".
      path_.append(u"/").append(name);
      const ComPtr<IXMLDOMNode> child = FirstXmlChild(node.Get());
      // The first child decides: a node that begins with text or has no child is a leaf, any other
      // is walked further.
      if (child && !IsText(child.Get())) {
        ReadNodes(child);
      } else {
        ReadLeaf(node.Get());
      }
      path_.resize(parent_length);
    }
  }

  void ReadResult(IXMLDOMNode* result) {
    Check(GetXmlNodeName(result, &path_));
    ReadNodes(FirstXmlChild(result));
    // Fields that still have no number are removed, so that NumberOf sees them as missing; an
    // empty value would make it throw. The value is read again because a later leaf may have
    // brought a number.
    for (const char16_t* name : without_number_) {
      Variant value;
      if (out_->GetProperty(name, value.Out()) == S_OK && value.Kind() == VT_EMPTY) {
        Check(out_->RemoveProperty(name));
      }
    }
  }

 private:
  static bool IsText(IXMLDOMNode* node) {
    int32_t type = 0;
    Check(node->nodeType(&type));
    return type == IXMLDOMNode::kText;
  }

  void ReadLeaf(IXMLDOMNode* leaf) {
    const std::u16string_view path = path_;
    for (const ResponseFieldDef& field : format_.fields) {
      const std::u16string_view wanted = field.path;
      if (field.type == kFieldGeometry) continue;  // made of the coordinates; a text is no shape
      // The wanted path must be the end of the leaf's path, in upper or lower case. For
      // "Result/Place/City" and "place/city" the last 10 of 17 characters are compared. The search
      // goes on after a match, so one leaf can fill several fields.
      if (path.size() < wanted.size() ||
          CompareNoCase(path.substr(path.size() - wanted.size()), wanted) != 0) {
        continue;
      }
      Variant old;
      // Under this rule the first leaf to reach a field keeps it; otherwise a later one replaces
      // the value.
      if (format_.rule == kFirstLeaf && out_->GetProperty(field.name, old.Out()) == S_OK) continue;
      String text;
      Check(GetXmlElementText(leaf, &text));
      Check(out_->SetProperty(
          field.name, field.type == kFieldDouble ? ReadNumber(field, text) : Variant(text)));
    }
  }

  // A score without a number is 0. A coordinate gets an empty value instead, since 0 is a place:
  // until the result is read, it keeps leaves of another position out of the field.
  Variant ReadNumber(const ResponseFieldDef& field, std::u16string_view text) {
    std::u16string_view rest;
    const double number = ToNumber<double>(text, &rest);
    // Nothing of the text was used, so it does not begin with a number. Text behind a number does
    // no harm.
    if (rest.size() == text.size() && std::u16string_view(field.name) != u"Score") {
      without_number_.push_back(field.name);
      return Variant();
    }
    // The factor brings the service's number to the scale of the field: with 100, a text of "0.5"
    // gives 50.
    return Variant(number * field.factor);
  }

  const AnswerFormat& format_;
  IPropertySet* const out_;
  String path_;                                  // names from the result down, divided by "/"
  std::vector<const char16_t*> without_number_;  // fields for which a leaf had none
};

// Nothing when the property is missing, but a failure when it holds anything other than a double.
std::optional<double> NumberOf(IPropertySet* set, const char16_t* name) {
  Variant value;
  if (set->GetProperty(name, value.Out()) != S_OK) return std::nullopt;
  if (value.Kind() != VT_R8) throw StatusError{E_FAIL};
  return value.Get().dblVal;
}

// NAVTEQ's word for how exact a result is, as an address type. Others stay.
void SetAddressType(IPropertySet* result) {
  Variant level;
  if (result->GetProperty(u"Addr_type", level.Out()) != S_OK) level = Variant(u"");
  String type = ToText(level);
  for (const MatchLevelDef& row : NAVTEQMatchLevels) {
    if (type == row.level || type == row.code) {
      // The search must end here, since the new type could itself equal the level or code of a
      // later row.
      type = row.address_type;
      break;
    }
  }
  Check(result->SetProperty(u"Addr_type", Variant(type)));
}

}  // namespace

ComPtr<IPropertySet> ReadFields(IXMLDOMNode* result, const AnswerFormat& format) {
  const ComPtr<IPropertySet> fields = NewPropertySet();
  FieldWalk(format, fields.Get()).ReadResult(result);
  return fields;
}

std::optional<Position> PositionOf(IPropertySet* result) {
  std::optional<double> x = NumberOf(result, u"X"), y = NumberOf(result, u"Y");
  // Each coordinate looks for its own substitute, and without both there is no position.
  if (!x) x = NumberOf(result, u"DisplayX");
  if (!y) y = NumberOf(result, u"DisplayY");
  return x && y ? std::optional(Position{*x, *y}) : std::nullopt;
}

// False, with the result left as it was, when the position lies outside the extent. An extent that
// is not valid sets no limit.
bool SetPoint(IPropertySet* result, const Position& position, const CSearchExtent& extent,
              ISpatialReference* reference) {
  if (extent.IsValid() && !extent.ContainsPoint(position.x, position.y)) return false;
  const ComPtr<IPoint> point = MakePoint(position.x, position.y, reference);
  Check(result->SetProperty(u"Shape", Variant(point)));
  return true;
}

// ReadLeaf passes over geometry fields, so a shape is there only when it was made from a position.
bool HasPlace(IPropertySet* candidate) {
  Variant shape;
  return candidate->GetProperty(u"Shape", shape.Out()) == S_OK;
}

std::optional<double> ScoreOf(IPropertySet* result) { return NumberOf(result, u"Score"); }

// Keeps the highest score and whether it came more than once: 80, 90, 90 is a tie at 90, and a 95
// after that ends it.
void TopScore::Add(double score) {
  if (score > highest_) {
    highest_ = score;
    is_tie_ = false;
  } else if (score == highest_) {
    is_tie_ = true;
  }
}

void TopScore::MarkStatus(const Candidates& candidates, double minimum) const {
  for (const ComPtr<IPropertySet>& candidate : candidates) {
    const std::optional<double> score = ScoreOf(candidate.Get());
    if (!score) continue;
    // The order of the cases matters: a low score or a missing shape outweighs a tie. For a
    // minimum of 60 and places throughout, 90, 90, 70 and 50 become "T", "T", "M" and "U".
    const char16_t* const status = *score < minimum || !HasPlace(candidate.Get()) ? u"U"
                                   : is_tie_ && *score == highest_                ? u"T"
                                                                                  : u"M";
    Check(candidate->SetProperty(u"Status", Variant(status)));
  }
}

Candidates ReadNAVTEQResults(ComPtr<IXMLDOMNode> node, const CSearchExtent& extent,
                             ISpatialReference* degrees) {
  Candidates candidates;
  TopScore top;
  for (; node; node = NextXmlSibling(node.Get())) {
    ComPtr<IPropertySet> result = ReadFields(node.Get(), {NAVTEQResponseFields, kFirstLeaf});
    const std::optional<Position> position = PositionOf(result.Get());
    // A result outside the extent is dropped before its score is read, so it can neither make a
    // tie nor fail for want of a score. One without a position stays and gets the status "U" in
    // the end.
    if (position && !SetPoint(result.Get(), *position, extent, degrees)) continue;
    SetAddressType(result.Get());
    const std::optional<double> score = ScoreOf(result.Get());
    if (!score) {
      throw StatusError{FailWith(E_FAIL, u"The web service gives a result without a relevance.")};
    }
    top.Add(*score);
    candidates.push_back(std::move(result));
  }
  top.MarkStatus(candidates);
  return candidates;
}

}  // namespace Vrel
