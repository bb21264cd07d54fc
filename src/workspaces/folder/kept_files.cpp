#include "workspaces/folder/kept_files.h"

#include <chrono>
#include <filesystem>
#include <thread>

#include "platform/com/com_object.h"

namespace Vrel {

namespace {

constexpr std::u16string_view kSaving = u".saving";

// No longer than the names of the files themselves.
struct KeptFile {
  const char16_t *extension, *kept;
};
constexpr KeptFile kEntry = {u".loc", u".old=loc"}, kDefinition = {u".loc.xml", u".old=xml"};

bool Keep(const String& path, const KeptFile& file) {
  const String from = path + file.extension, to = path + file.kept;
  if (!FileExists(from)) return true;
  std::error_code error;
  std::filesystem::create_hard_link(NativePath(from), NativePath(to), error);
  return !error || CopyFile(from, to);
}

// The entry comes last: as long as it is kept, the next one can do this again.
void BringBack(const String& path) {
  if (!FileExists(path + kEntry.kept)) return;
  for (const KeptFile& file : {kDefinition, kEntry}) {
    MoveFile(path + file.kept, path + file.extension, /*replace=*/true);
  }
}

void Forget(const String& path) {
  for (const KeptFile& file : {kEntry, kDefinition}) DeleteFile(path + file.kept);
}

bool TakeSoon(const String& path, PathClaim* claim) {
  constexpr int kTries = 200;
  for (int i = 0; i < kTries; ++i) {
    if (claim->Take(path)) return true;
    if (LastError() != kErrorSharing) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return false;
}

}  // namespace

String KeptFiles::ClaimPath(const String& folder, const String& name) {
  return folder + name + String(kSaving);
}

KeptFiles::KeptFiles(const String& folder, const String& name)
    : path_(folder + name), is_first_(TakeSoon(ClaimPath(folder, name), &claim_)) {
  if (!is_first_) return;
  Forget(path_);
  if (Keep(path_, kDefinition) && Keep(path_, kEntry)) return;
  const HRESULT hr = HResultFromSystemError(LastError());
  Forget(path_);
  throw StatusError{hr};
}

KeptFiles::~KeptFiles() {
  if (is_first_) Forget(path_);
}

void KeptFiles::Restore() {
  if (is_first_) BringBack(path_);
}

void KeptFiles::Finish(const String& folder, const String& file) {
  PathClaim claim;
  if (!file.ends_with(kSaving) || !ScratchHold::IsPossible(folder) ||
      !claim.TakeOver(folder + file)) {
    return;
  }
  const String path = folder + file.substr(0, file.size() - kSaving.size());
  BringBack(path);
  Forget(path);
}

}  // namespace Vrel
