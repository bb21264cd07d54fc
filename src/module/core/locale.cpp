#include "module/core/locale.h"

#include <unicode/ucol.h>
#include <unicode/ustring.h>

#include <memory>
#include <stdexcept>

namespace Vrel {

namespace {

using CaseMapping = int32_t (*)(UChar* out, int32_t capacity, const UChar* text, int32_t length,
                                const char* locale, UErrorCode* error);

void MapCase(String* text, CaseMapping map) {
  String out(text->size(), 0);
  for (;;) {
    UErrorCode error = U_ZERO_ERROR;
    int32_t length = map(out.data(), static_cast<int32_t>(out.size()), text->data(),
                         static_cast<int32_t>(text->size()), UserLocale(), &error);
    const bool fits = static_cast<size_t>(length) <= out.size();
    if (fits && U_FAILURE(error)) throw std::runtime_error("letter case");
    out.resize(static_cast<size_t>(length));
    if (fits) break;
  }
  *text = std::move(out);
}

struct CloseCollator {
  void operator()(UCollator* collator) const { ucol_close(collator); }
};

}  // namespace

void WcsToUpperLocale(String* text) { MapCase(text, u_strToUpper); }
void WcsToLowerLocale(String* text) { MapCase(text, u_strToLower); }

int CompareStringsLocale(std::u16string_view a, std::u16string_view b) {
  // Comparing changes nothing in a collator, so one serves all threads.
  static const std::unique_ptr<UCollator, CloseCollator> collator = [] {
    UErrorCode error = U_ZERO_ERROR;
    std::unique_ptr<UCollator, CloseCollator> opened(ucol_open(UserLocale(), &error));
    if (opened) ucol_setStrength(opened.get(), UCOL_SECONDARY);
    return opened;
  }();
  if (!collator) return kNoCollation;
  return ucol_strcoll(collator.get(), a.data(), static_cast<int32_t>(a.size()), b.data(),
                      static_cast<int32_t>(b.size()));
}

}  // namespace Vrel
