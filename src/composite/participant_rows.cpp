/*
 * Answers rows from many threads through one participant, in one of two ways fixed at
 * construction. Either a thread borrows a matcher under the lock, uses it without the lock and
 * gives it back; or the rows queue up, and one thread at a time sends those like its own as a
 * table while the others wait. Both ways use the same mutex and condition variable, and both feed
 * the count of failures in a row.
 */
#include "composite/participant_rows.h"

#include <algorithm>

#include "composite/request_kinds.h"
#include "interfaces/locators/batch_geocoding.h"
#include "locators/batch/batch_locate_info.h"
#include "module/values/field_names.h"
#include "module/values/objects.h"
#include "module/values/properties.h"
#include "module/values/variants.h"
#include "platform/core/create.h"
#include "platform/data/fields.h"
#include "platform/data/tables.h"

namespace Vrel {

namespace {

// What a request says beside its address, as the option of a table.
ComPtr<IPropertySet> ReadOptions(IPropertySet* address) {
  ComPtr<IPropertySet> options = NewPropertySet();
  Variant value;
  // Tells whether the property was there, so that the country is passed on only along with
  // useServiceDirectly. The options also decide which rows may share a table.
  const auto add = [&](const char16_t* property, const char16_t* option) {
    if (Failed(address->GetProperty(property, value.Out()))) return false;
    Check(options->SetProperty(option, value));
    return true;
  };
  add(u"category", u"category");
  if (add(u"useServiceDirectly", u"useServiceDirectly")) add(u"CountryCode", u"sourceCountry");
  return options;
}

}  // namespace

// Has no use for the tracker, as GeocodeAddress takes none. A locator without IAddressGeocoding
// gives kNotOffered.
HRESULT SingleRequests::MatchRow(IPropertySet* address, ITrackCancel*, IPropertySet** match) {
  return locator_ ? locator_->GeocodeAddress(address, match) : kNotOffered;
}

ParticipantRows::ParticipantRows(ILocator* locator, size_t threads, bool is_on_server)
    : locator_(locator), is_on_server_(is_on_server) {
  free_.reserve(threads);  // whoever could not give his matcher back would let others wait for ever
  if (QueryFor<ITableGeocoding>(locator)) {
    to_make_ = threads;
  } else {
    // to_make_ stays 0, so this is the only matcher there will be, and MatchAlone lends it to one
    // thread at a time.
    free_.push_back({MakeObject<SingleRequests>(locator), {}});
  }
}

HRESULT ParticipantRows::Match(IPropertySet* address, ITrackCancel* tracker, IPropertySet** match) {
  const HRESULT hr =
      is_on_server_ ? MatchTogether(address, tracker, match) : MatchAlone(address, tracker, match);
  // Only an unbroken run counts: 19 failures and then one answer start again at 0. With several
  // threads the run follows the order in which they finish.
  if (Succeeded(hr) || IsPassedOver(hr)) {
    failures_ = 0;
  } else {
    ++failures_;
  }
  return hr;
}

HRESULT ParticipantRows::MatchAlone(IPropertySet* address, ITrackCancel* tracker,
                                    IPropertySet** match) {
  ComPtr<IRowMatcher> matcher;
  {
    std::unique_lock guard(lock_);
    // Free matchers, those in use and to_make_ add up to a constant, which is what limits the
    // threads at work. A thread prefers the matcher it had last, then a new one, and takes another
    // thread's only when no more may be made.
    changes_.wait(guard, [&] { return !free_.empty() || to_make_ > 0; });
    auto taken = std::ranges::find(free_, std::this_thread::get_id(), &Free::last);
    if (taken == free_.end() && to_make_ == 0) taken = free_.begin();
    if (taken == free_.end()) {
      // Claimed under the lock, though the matcher is made later without it; otherwise two threads
      // could both use the last permission.
      --to_make_;
    } else {
      matcher = std::move(taken->matcher);
      free_.erase(taken);
    }
  }
  const HRESULT hr = Guard([&] {  // others wait for the matcher
    if (!matcher) Check(QueryFor<ITableGeocoding>(locator_.Get())->NewRowMatcher(matcher.Out()));
    return matcher->MatchRow(address, tracker, match);
  });
  const std::lock_guard guard(lock_);
  // If no matcher could be made, the permission goes back, so a later row can try again.
  if (matcher) {
    free_.push_back({std::move(matcher), std::this_thread::get_id()});
  } else {
    ++to_make_;
  }
  // Waking one is enough, since one place became free and all who wait here wait for the same
  // thing.
  changes_.notify_one();
  return hr;
}

// ---- Servers -----------------------------------------------------------------------------------

HRESULT ParticipantRows::MatchTogether(IPropertySet* address, ITrackCancel* tracker,
                                       IPropertySet** match) {
  // The row lives on this thread's stack while others reach it through waiting_, so it must be out
  // of that list before the method returns.
  Row own{address, tracker, ReadOptions(address)};
  std::unique_lock guard(lock_);
  waiting_.push_back(&own);
  // Wakes either with an answer from another thread's table or as the one to ask next.
  changes_.wait(guard, [&] { return own.is_done || !is_asking_; });
  if (!own.is_done) {
    is_asking_ = true;
    std::vector<Row*> together;
    // An exception must not get past this point: is_asking_ would stay set and the waiting threads
    // would never go on.
    const HRESULT hr = Guard([&] {
      std::ranges::copy_if(waiting_, std::back_inserter(together), [&](Row* row) {
        return row->tracker == tracker && SameContent(row->options.Get(), own.options.Get());
      });
      guard.unlock();
      MatchTable(together);
    });
    // Still locked if collecting the rows failed, unlocked if the table was reached.
    if (!guard) guard.lock();
    own.is_done = true;
    for (Row* row : together) row->is_done = true;
    std::erase_if(waiting_, [&](Row* row) {
      // E_PENDING marks a row that the table did not answer. It gets the table's error, or
      // kNotOffered if the table went through; rows answered before an error keep their answers.
      if (row->is_done && row->status == E_PENDING) row->status = Failed(hr) ? hr : kNotOffered;
      return row->is_done;
    });
    is_asking_ = false;
    // All are woken, as those with answers leave and one of the rest has to ask next.
    changes_.notify_all();
  }
  guard.unlock();
  *match = own.match.Detach();
  // One row may have made the table of all fail. One that the table has left out is not asked for again.
  VARIANT_BOOL go_on = VARIANT_TRUE;
  if (tracker) tracker->Continue(&go_on);
  // If one of three rows makes the table fail, all three come here and are asked singly, so only
  // the bad one keeps an error. After a cancellation nothing more is asked.
  if (Succeeded(own.status) || own.status == kNotOffered || !go_on) return own.status;
  // The error text of the failed table must not pass for that of the single request.
  SetErrorInfo(nullptr);
  return SingleRequests(locator_.Get()).MatchRow(address, tracker, match);
}

// Writes the rows to a scratch table, lets the participant fill a second one and reads the answers
// back. Each row carries its index in `rows` through both tables, so answers may come in another
// order or be missing. `rows` must not be empty: the first one's options and tracker stand for
// all.
void ParticipantRows::MatchTable(std::span<Row* const> rows) {
  constexpr char16_t kNumber[] = u"RowInfo_0";
  const auto geocoding = locator_.As<IAddressGeocoding>();
  if (!geocoding) return;
  const auto create = [&](const ComPtr<IFieldsEdit>& fields) {
    const auto table = CreateObject<ITableCreation>(kScratchTableClass);
    Check(fields->AddField(NewField(kNumber, kFieldInt32).Get()));
    Check(table->Create(fields.Get()));
    return table.As<ITable>();
  };
  const auto find = [&](const ComPtr<ITable>& table, const StringArray& names) {
    std::vector<int32_t> columns;  // that of the number at the end
    for (const String& name : names) columns.push_back(FindField(table.Get(), name.c_str()));
    columns.push_back(FindField(table.Get(), kNumber));
    return columns;
  };
  const auto list = [](const StringArray& names) {
    String text;
    for (const String& name : names) text += (text.empty() ? u"" : u",") + ListedName(name);
    return text;
  };

  const StringArray inputs = ReadInputNames(locator_.Get());
  const ComPtr<IFieldsEdit> columns = NewFields(), answers = NewFields();
  for (const String& name : inputs)
    Check(columns->AddField(NewField(name.c_str(), kFieldText).Get()));
  const ComPtr<ITable> input = create(columns);
  const std::vector<int32_t> into = find(input, inputs);
  ComPtr<ICursor> cursor;
  ComPtr<IRowBuffer> buffer;
  Variant value;
  Check(input->OpenInsertCursor(VARIANT_TRUE, cursor.Out()));
  Check(input->NewRowBuffer(buffer.Out()));
  for (size_t i = 0; i < rows.size(); ++i) {
    for (size_t k = 0; k < inputs.size(); ++k) {
      const bool is_there =
          Succeeded(rows[i]->address->GetProperty(inputs[k].c_str(), value.Out()));
      // A missing value is written as null, since the buffer is reused and would still hold that
      // of the row before.
      Check(buffer->SetValue(into[k], is_there ? Variant(VariantToText(value)) : Variant::Null()));
    }
    Check(buffer->SetValue(into.back(), Variant(static_cast<int32_t>(i))));
    Check(cursor->InsertRow(buffer.Get(), nullptr));
  }
  // The rows have to be in the table before the participant reads it.
  Check(cursor->Flush());

  ComPtr<IFields> given;
  Check(geocoding->GetMatchFields(given.Out()));
  const StringArray names = ListFieldNames(given.Get());
  for (const auto& field : ListFields(given.Get())) Check(answers->AddField(field.Get()));
  const ComPtr<ITable> output = create(answers);
  const std::vector<int32_t> from = find(output, names);
  const ComPtr<IPropertySet> copies = NewPropertySet();
  // Asks for the number column to be carried over under the same name; without it no answer could
  // be traced to its row.
  Check(copies->SetProperty(kNumber, Variant(kNumber)));
  if (const auto with_options = locator_.As<IBatchGeocoding2>()) {
    Check(with_options->MatchTable2(input.Get(), list(inputs).c_str(), rows[0]->options.Get(),
                                    nullptr, output.Get(), list(names).c_str(), copies.Get(),
                                    rows[0]->tracker));
  } else {
    Check(geocoding->MatchTable(input.Get(), list(inputs).c_str(), nullptr, output.Get(),
                                list(names).c_str(), copies.Get(), rows[0]->tracker));
  }

  ComPtr<IRow> answer;
  Check(output->OpenCursor(nullptr, VARIANT_FALSE, cursor.Out()));
  while (IsThere(cursor->NextRow(answer.Out()))) {
    Check(answer->GetValue(from.back(), value.Out()));
    const size_t number = ToKind(value, VT_I4).lVal;
    // A negative number has become a huge size_t, so this one comparison drops it as well.
    if (number >= rows.size()) continue;
    Row& row = *rows[number];
    row.match = NewPropertySet();
    for (size_t k = 0; k < names.size(); ++k) {
      Check(answer->GetValue(from[k], value.Out()));
      if (value.Kind() == VT_EMPTY || value.Kind() == VT_NULL) continue;
      Check(row.match->SetProperty(names[k].c_str(), value));
    }
    row.status = S_OK;
    // Unlike a request, a row without a match has an answer in a table.
    String status;
    GetPropertyAsString(row.match.Get(), u"Status", &status);
    // The status stays S_OK with no match, so MatchTogether takes it as an answer and does not ask
    // again.
    if (status.starts_with(u'U')) row.match.Reset();
  }
}

}  // namespace Vrel
