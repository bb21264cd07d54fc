// What is said of a failure: the error information of each thread, and objects that hosts fill in.
#include <algorithm>
#include <cstring>
#include <new>
#include <stdexcept>
#include <string>

#include "platform/com/class_table.h"
#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/core/plain_text.h"
#include "platform/core/values.h"
#include "platform/system/errors.h"

namespace Vrel {

namespace {

HRESULT HandOutCopy(const BString& text, BSTR* out) {
  if (!out) return E_POINTER;
  *out = text.IsNull() ? nullptr : SysAllocStringLen(text.Get(), text.Length());
  return *out || text.IsNull() ? S_OK : E_OUTOFMEMORY;
}

// What both kinds of error information answer: the values that the derived class fills in.
template <class... More>
class ErrorBase : public ComObject<IErrorInfo, More...> {
 public:
  HRESULT GetGUID(GUID* out) override { return HandOut(iid_, out); }
  HRESULT GetSource(BSTR* out) override { return HandOutCopy(source_, out); }
  HRESULT GetDescription(BSTR* out) override { return HandOutCopy(description_, out); }
  HRESULT GetHelpFile(BSTR* out) override { return HandOutCopy(help_file_, out); }
  HRESULT GetHelpContext(uint32_t* out) override { return HandOut(0u, out); }

 protected:
  GUID iid_;
  BString source_, description_, help_file_;
};

// Hosts print descriptions to terminals, and they may hold the name of somebody else's file.
class CErrorInfo final : public ErrorBase<> {
 public:
  CErrorInfo(const GUID& iid, const char16_t* source, const char16_t* description,
             const char16_t* help_file) {
    iid_ = iid;
    source_ = source;
    if (description) description_ = BString(VisibleText(description));
    help_file_ = help_file;
  }
};

// Readers see the records only joined, so they are kept so.
class CErrorList final : public ErrorBase<IErrorList> {
 public:
  HRESULT AddRecord(HRESULT, const GUID& id, const char16_t* source, const char16_t* description,
                    uint32_t) override {
    return Guard([&] {
      std::u16string lines(description_.View());
      if (!lines.empty()) lines += u'\n';
      if (description) lines += VisibleText(description);
      BString joined(lines);
      if (!has_record_) {
        source_ = source;
        iid_ = id;
        has_record_ = true;
      }
      description_ = std::move(joined);
    });
  }

 private:
  bool has_record_ = false;
};

// ---- Error information of the thread -----------------------------------------------------------

// Made with the thread's first error, releases the last one when the thread ends.
struct ThreadEnd {
  bool armed = false;
  ~ThreadEnd() { SetErrorInfo(nullptr); }
};
thread_local ThreadEnd thread_end;

}  // namespace

ComPtr<IErrorInfo> MakeErrorInfo(const GUID& iid, const char16_t* source,
                                 const char16_t* description, const char16_t* help_file) {
  ComPtr<IErrorInfo> info;
  Guard([&] { info = MakeObject<CErrorInfo>(iid, source, description, help_file); });
  return info;
}

constinit thread_local ErrorOfThread::State ErrorOfThread::state_;

// The running call finds no reason of an earlier one. That comes back when the call succeeds and leaves none
// itself: the host may have asked for something before it reads the reason.
void ErrorOfThread::KeepOld() { state_.old = std::exchange(state_.error, nullptr); }

void ErrorOfThread::DropOld(bool has_failed) {
  IErrorInfo* const old = std::exchange(state_.old, nullptr);
  if (!has_failed && !state_.error) {
    state_.error = old;
  } else {
    old->Release();
  }
}

// Inside of a call there are only its own.
bool ErrorOfThread::Explains(HRESULT code) {
  return state_.calls > 0 || Succeeded(state_.code) || state_.code == code;
}

void SetErrorInfo(IErrorInfo* info) {
  IErrorInfo*& error = ErrorOfThread::state_.error;
  if (info == error) return;
  if (!ErrorOfThread::state_.old) ErrorOfThread::state_.code = S_OK;  // not known yet
  if (info) {
    info->AddRef();
    thread_end.armed = true;
  }
  // Released last: it may run code that sets an error of its own.
  if (IErrorInfo* old = std::exchange(error, info)) old->Release();
}

String Excerpt(std::u16string_view text) {
  constexpr size_t kMost = 60;  // letters
  constexpr std::u16string_view kMarks = u"\"“”„‟″＂";
  // Some scripts write whole sentences without blanks.
  const bool is_path = text.starts_with(u'/');
  const auto is_plain = [&](char16_t unit) {
    return unit < 0x80 && (IsAlnum(unit) || unit == u'_' ||
                           (is_path && (unit == u'/' || unit == u'.' || unit == u'-')));
  };
  if (is_path && std::ranges::all_of(text, is_plain)) return String(text);
  String shown = VisibleText(text);
  if (shown.size() > kMost) {  // the end of a path tells more
    shown = shown.find(u'/') != shown.npos ? u'…' + shown.substr(shown.size() - kMost)
                                           : shown.substr(0, kMost) + u'…';
  }
  if (std::ranges::all_of(shown, is_plain)) return shown;
  std::erase_if(shown, [&](char16_t unit) { return kMarks.find(unit) != kMarks.npos; });
  return u'"' + shown + u'"';
}

std::string Excerpt(const std::string& text) { return ToUtf8(Excerpt(ToWide(text))); }

String Excerpt(const StringArray& texts, const char16_t* between) {
  String all;
  for (const String& text : texts) all += (all.empty() ? u"" : between) + Excerpt(text);
  return all;
}

HRESULT FailWith(HRESULT code, const String& text) {
  return Guard([&] {
    SetErrorInfo(nullptr);
    // The text may guess what is missing or damaged.
    const String reason = code == E_OUTOFMEMORY ? ReasonOf(code) : text;
    SetErrorInfo(MakeErrorInfo(GUID{}, nullptr, reason.c_str(), nullptr).Get());
    return code;
  });
}

HRESULT ExplainFailure(HRESULT code, const String& text) {
  return ErrorOfThread::IsSet() ? code : FailWith(code, text);
}

void ThrowStatus(HRESULT code) {
  if (code == E_OUTOFMEMORY) throw std::bad_alloc();
  throw StatusError{code};
}

HRESULT StatusOfException() noexcept {
  try {
    throw;
  } catch (const std::bad_alloc&) {
    SetErrorInfo(nullptr);  // of something that was done without
    return E_OUTOFMEMORY;
  } catch (const CFileException& failure) {
    // Without a reason: whoever wanted the file can say more.
    if (!failure.HasReason()) return E_FAIL;
    const HRESULT code = HResultFromSystemError(failure.error);
    return StatusOf([&] { return ExplainFailure(code, failure.Message()); });
  } catch (const std::runtime_error& error) {
    return StatusOf([&] { return ExplainFailure(E_FAIL, ToWide(error.what())); });
  } catch (...) {
    return E_FAIL;
  }
}

HRESULT GetErrorInfo(IErrorInfo** out) {
  if (!out) return E_POINTER;
  *out = std::exchange(ErrorOfThread::state_.error, nullptr);
  return *out ? S_OK : S_FALSE;
}

String TakeErrorText() {
  ComPtr<IErrorInfo> info;
  BString text;
  if (GetErrorInfo(info.Out()) == S_OK) info->GetDescription(text.Out());
  return text.Str();
}

String ReasonOf(HRESULT code) {
  // Members refuse many arguments before all else: then the sentence is that of an earlier failure.
  const bool is_own = ErrorOfThread::Explains(code);
  if (String text = TakeErrorText(); !text.empty() && is_own) return text;
  constexpr std::pair<HRESULT, const char16_t*> kMeanings[] = {
      {E_INVALIDARG, u"An argument is missing, or has a value that is not allowed."},
      {E_POINTER, u"An argument is missing, or there is no place for the answer."},
      {E_NOTIMPL, u"This object does not do that."},
      {E_UNEXPECTED, u"This object cannot do that, or not now."},
      {E_NOINTERFACE, u"This object has no such interface."},
      {E_ABORT, u"The work was cancelled."},
      {E_OUTOFMEMORY, u"There is not enough memory."},
      {DISP_E_TYPEMISMATCH, u"A value is of another type than its place."},
      {E_ACCESSDENIED, u"Not allowed, or locked by another program."},
      {static_cast<HRESULT>(0x8004020B), u"A value of the request is neither a number nor a text."},
      {static_cast<HRESULT>(0x8004020C), u"A locator cannot have this name."},
      {static_cast<HRESULT>(0x8004020E), u"There is a locator of this name already."},
      {static_cast<HRESULT>(0x80040215), u"There is no locator of this name."},
      {static_cast<HRESULT>(0x80040217), u"There is no address near this place."},
      {static_cast<HRESULT>(0x80040653), u"The table lacks a column that is needed."},
      {static_cast<HRESULT>(0x8007001E),
       u"The index of the locator is damaged, or was replaced meanwhile."},
      {HResultFromSystemError(kErrorNotFound), u"There is no such file or folder."},
      {HResultFromSystemError(kErrorPathNotFound), u"There is no such folder."},
      {HResultFromSystemError(kErrorSharing), u"Locked by another program."},
      {HResultFromSystemError(kErrorDiskFull), u"The disk is full."},
      {HResultFromSystemError(kErrorMaxThreads), u"The system starts no more threads."},
  };
  for (const auto& [known, meaning] : kMeanings) {
    if (code == known) return meaning;
  }
  const uint32_t error = static_cast<uint32_t>(code) - 0x80070000u;
  if (error > kErrorOther && error <= 0xFFFF) {
    return ToWide(std::strerror(static_cast<int>(error - kErrorOther))) + u".";
  }
  return Format(u"error 0x%08X", static_cast<uint32_t>(code));
}

static const ClassRows class_rows = {{kErrorListClass, CreateComponent<CErrorList>}};

}  // namespace Vrel
