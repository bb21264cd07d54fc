/*
 * Carries out GET requests and form posts over a libcurl handle that is kept from one request to
 * the next, and takes addresses apart to compare them. A request escapes its address, locks the
 * transfer and goes from redirect to redirect in its own loop, so that each new address passes the
 * same checks before anything is sent to it. Settings take the same lock: a change waits for a
 * running request and counts from the next. The functions for addresses use the same escaping and
 * parsing, but no connection.
 */
#include "platform/http/http_client.h"

#include <curl/curl.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>

#include "platform/com/com_object.h"
#include "platform/com/failure.h"
#include "platform/system/descriptors.h"
#include "platform/system/late_function.h"
#include "platform/system/process.h"

namespace Vrel {

VREL_LATE(VREL_LIBRARY_CURL, curl_easy_cleanup);
VREL_LATE(VREL_LIBRARY_CURL, curl_easy_getinfo);
VREL_LATE(VREL_LIBRARY_CURL, curl_easy_init);
VREL_LATE(VREL_LIBRARY_CURL, curl_easy_perform);
VREL_LATE(VREL_LIBRARY_CURL, curl_easy_setopt);
VREL_LATE(VREL_LIBRARY_CURL, curl_easy_strerror);
VREL_LATE(VREL_LIBRARY_CURL, curl_free);
VREL_LATE(VREL_LIBRARY_CURL, curl_global_init);
VREL_LATE(VREL_LIBRARY_CURL, curl_slist_append);
VREL_LATE(VREL_LIBRARY_CURL, curl_slist_free_all);
VREL_LATE(VREL_LIBRARY_CURL, curl_url);
VREL_LATE(VREL_LIBRARY_CURL, curl_url_cleanup);
VREL_LATE(VREL_LIBRARY_CURL, curl_url_get);
VREL_LATE(VREL_LIBRARY_CURL, curl_url_set);

namespace {

using Clock = std::chrono::steady_clock;

// The first address is round 0 in Fetch, so up to six requests go out and the sixth redirect is
// refused.
constexpr int kMostRedirects = 5;

struct FreeUrl {
  void operator()(CURLU* url) const { curl_url_cleanup(url); }
};
using Url = std::unique_ptr<CURLU, FreeUrl>;

// None for a text with control characters.
std::optional<std::string> Escape(std::u16string_view address) {
  // Works on UTF-8 bytes: "/a é" becomes "/a%20%C3%A9". A "%" stays as it is, so that what a
  // caller has escaped already is not escaped twice.
  std::string escaped;
  for (const char unit : ToUtf8(address)) {
    const auto byte = static_cast<unsigned char>(unit);
    if (byte < 0x20 || byte == 0x7F) return std::nullopt;
    if (byte > 0x20 && byte < 0x7F) {
      escaped += unit;
    } else {
      constexpr char kDigits[] = "0123456789ABCDEF";
      escaped += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
    }
  }
  return escaped;
}

// Null for what is no address.
Url Parse(const std::string& address) {
  Url url(curl_url());
  if (!url) throw std::bad_alloc();
  // Lets other schemes through: Fetch refuses them with its own reason, and SplitUrl can still
  // take them apart. Dots in the path stay as the caller wrote them.
  const CURLUcode code = curl_url_set(url.get(), CURLUPART_URL, address.c_str(),
                                      CURLU_NON_SUPPORT_SCHEME | CURLU_PATH_AS_IS);
  return code == CURLUE_OK ? std::move(url) : nullptr;
}

// Empty when the address has no such part. The default flag fills in the usual port of the scheme,
// 443 for https; other flags replace it.
std::string Part(CURLU* url, CURLUPart part, unsigned flags = CURLU_DEFAULT_PORT) {
  char* text = nullptr;
  if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return {};
  std::string copy = text;
  curl_free(text);
  return copy;
}

bool IsWeb(const std::string& scheme) { return scheme == "http" || scheme == "https"; }

std::atomic<ServerNotice> server_notice = nullptr;

// The notice runs under the lock, so it must not send a request itself: that would come back here
// for the same mutex. Servers are remembered only while a notice is set, so one that was asked
// before that is still announced at its next request.
void TellOf(const std::string& server) {
  static std::mutex mutex;
  static std::set<std::string> known;
  const ServerNotice notice = server_notice;
  const std::lock_guard lock(mutex);
  if (notice && known.insert(server).second) notice(server);
}

}  // namespace

// ---- One connection ----------------------------------------------------------------------------

class HttpClient::Transfer {
 public:
  Transfer() { Open(); }
  ~Transfer() {
    // A forked child leaves the handle alone, since cleaning it up could end connections on
    // sockets that the parent still uses. The header list is plain memory and is freed in either
    // process.
    if (fork_ == ForkCount()) curl_easy_cleanup(handle_);
    curl_slist_free_all(header_list_);
  }
  Transfer(const Transfer&) = delete;
  Transfer& operator=(const Transfer&) = delete;

  HRESULT Fetch(std::string address, const std::string* form, HttpAnswer* out);  // null: GET

  std::mutex mutex;
  uint32_t seconds = 10;
  size_t largest_body = 64 << 20;
  std::map<std::string, std::string> headers;

 private:
  void Open() {
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    handle_ = started == CURLE_OK ? curl_easy_init() : nullptr;
    if (!handle_) throw std::bad_alloc();
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_PATH_AS_IS, 1L);
    Set(CURLOPT_ACCEPT_ENCODING, "");
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    Set(CURLOPT_WRITEDATA, this);
    // The plus makes a plain function pointer of the lambda; curl_easy_setopt takes variable
    // arguments and would otherwise be handed the closure object.
    Set(
        CURLOPT_WRITEFUNCTION, +[](char* bytes, size_t size, size_t count, void* transfer) {
          return static_cast<Transfer*>(transfer)->Take(bytes, size * count);
        });
    Set(
        CURLOPT_OPENSOCKETFUNCTION, +[](void*, curlsocktype, curl_sockaddr* to) -> curl_socket_t {
          return BesideStreams(socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol))
              .Release();
        });
    fork_ = ForkCount();
  }
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(handle_, option, value);
  }
  size_t Take(const char* bytes, size_t size);
  void MakeHeaderList();

  // Belongs to the process that made it. A forked process makes its own, since it would share the
  // connections of this one and take its answers.
  CURL* handle_;
  uint32_t fork_;
  curl_slist* header_list_ = nullptr;
  Clock::time_point end_;  // of the time for this answer
  std::string body_;
  HRESULT taken_ = S_OK;  // whether there was memory for the body
};

// Fewer bytes than were given end the transfer. Runs within C code: nothing may be thrown. The
// clock is read here too, since few bytes on the wire may unpack for long.
size_t HttpClient::Transfer::Take(const char* bytes, size_t size) {
  // Subtracts instead of adding, so a huge limit cannot overflow. The body never exceeds the
  // limit, since Fetch empties it before each round. With a limit of 10 and 8 bytes held, 2 more
  // fit and 3 end the transfer.
  if (size > largest_body - body_.size() || Clock::now() > end_) return 0;
  taken_ = StatusOf([&] { body_.append(bytes, size); });
  return Succeeded(taken_) ? size : 0;
}

void HttpClient::Transfer::MakeHeaderList() {
  curl_slist_free_all(std::exchange(header_list_, nullptr));
  for (const auto& [name, value] : headers) {
    curl_slist* longer = curl_slist_append(header_list_, (name + ": " + value).c_str());
    if (!longer) throw std::bad_alloc();
    header_list_ = longer;
  }
}

HRESULT HttpClient::Transfer::Fetch(std::string address, const std::string* form, HttpAnswer* out) {
  // One end for all rounds: of 10 seconds, a redirect that took 4 leaves 6 for the next address.
  end_ = Clock::now() + std::chrono::seconds(seconds);
  if (fork_ != ForkCount()) Open();
  MakeHeaderList();
  bool was_secure = false;
  std::string first_server;
  for (int redirects = 0;; ++redirects) {
    const Url url = Parse(address);
    const std::string scheme = url ? Part(url.get(), CURLUPART_SCHEME) : "";
    // As it is sent: other letters may look like those of a server that the user knows.
    std::string host = url ? Part(url.get(), CURLUPART_HOST, CURLU_PUNYCODE) : "";
    for (char& letter : host) letter = static_cast<char>(ToLower(letter));
    const std::string server =
        url ? scheme + "://" + host + ":" + Part(url.get(), CURLUPART_PORT) : "";
    const auto fail = [&](const char* reason, HRESULT code = E_FAIL) {
      return FailWith(code, Sentence(out->error = ToWide(url ? server + ": " + reason : reason)));
    };
    // A bad address is the caller's mistake in the first round only. Later a server has named it
    // and a request has gone out, hence E_FAIL.
    if (!IsWeb(scheme) || host.empty()) {
      return fail("This is no address of a web server.", redirects ? E_FAIL : E_INVALIDARG);
    }
    if (was_secure && scheme != "https") return fail("The server leads to an insecure address.");
    if (redirects > kMostRedirects) return fail("The server leads from address to address.");
    was_secure = scheme == "https";
    // Many servers lead from http to https.
    const std::string secure =
        server == "http://" + host + ":80" ? "https://" + host + ":443" : server;
    if (redirects == 0) first_server = secure;
    if (secure != first_server) return fail("Another server leads to this one.");

    const auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(end_ - Clock::now()).count();
    body_.clear();
    taken_ = S_OK;
    Set(CURLOPT_URL, address.c_str());
    Set(CURLOPT_HTTPHEADER, header_list_);
    // At least 1, since libcurl takes 0 as no limit at all.
    Set(CURLOPT_TIMEOUT_MS, static_cast<long>(std::max<int64_t>(left, 1)));
    if (form) {
      // With the size given, zeros in the form do not end it. libcurl does not copy the form,
      // which has to live until the request is over.
      Set(CURLOPT_POSTFIELDSIZE, static_cast<long>(form->size()));
      Set(CURLOPT_POSTFIELDS, form->c_str());
    } else {
      Set(CURLOPT_HTTPGET, 1L);
    }
    TellOf(server);
    if (const CURLcode code = curl_easy_perform(handle_); code != CURLE_OK) {
      // Comes first, since a lack of memory in Take ends the transfer with the same write error as
      // a body that is too long.
      Check(taken_);
      if (code == CURLE_OUT_OF_MEMORY) throw std::bad_alloc();
      return fail(code == CURLE_WRITE_ERROR ? "The answer is too long." : curl_easy_strerror(code));
    }
    char* next = nullptr;
    // libcurl is not told to follow redirects, so it only says where it would go next. The text
    // belongs to the handle and is copied before the next round.
    curl_easy_getinfo(handle_, CURLINFO_REDIRECT_URL, &next);
    if (!next) break;
    if (form) return fail("The server leads to another address.");
    address = next;
  }
  long status = 0;
  curl_easy_getinfo(handle_, CURLINFO_RESPONSE_CODE, &status);
  out->status = static_cast<int32_t>(status);
  out->body = std::move(body_);
  return S_OK;
}

// ---- The client --------------------------------------------------------------------------------

void SetServerNotice(ServerNotice notice) { server_notice = notice; }

HttpClient::HttpClient() : transfer_(std::make_unique<Transfer>()) {}
HttpClient::~HttpClient() = default;

void HttpClient::SetTimeout(uint32_t seconds) {
  const std::lock_guard lock(transfer_->mutex);
  transfer_->seconds = std::clamp<uint32_t>(seconds, 1, 60);
}

void HttpClient::SetLargestBody(size_t bytes) {
  const std::lock_guard lock(transfer_->mutex);
  transfer_->largest_body = bytes;
}

HRESULT HttpClient::SetHeader(std::u16string_view name, std::u16string_view value) {
  // The length is given because the zero would end the text otherwise. A colon is refused in the
  // name only, where it would end the name early.
  constexpr std::u16string_view kRefused(u"\r\n\0", 3);
  if (name.empty() || name.find(u':') != name.npos || name.find_first_of(kRefused) != name.npos ||
      value.find_first_of(kRefused) != value.npos) {
    return E_INVALIDARG;
  }
  return Guard([&] {
    const std::lock_guard lock(transfer_->mutex);
    if (value.empty()) {
      transfer_->headers.erase(ToUtf8(name));
    } else {
      transfer_->headers[ToUtf8(name)] = ToUtf8(value);
    }
  });
}

HRESULT HttpClient::Get(std::u16string_view address, HttpAnswer* out) {
  return Fetch(address, nullptr, out);
}

HRESULT HttpClient::Post(std::u16string_view address, const std::string& form, HttpAnswer* out) {
  return Fetch(address, &form, out);
}

HRESULT HttpClient::Fetch(std::u16string_view address, const std::string* form, HttpAnswer* out) {
  *out = {};
  return Guard([&] {
    const std::optional<std::string> escaped = Escape(address);
    if (!escaped) {
      return FailWith(E_INVALIDARG,
                      Sentence(out->error = u"The address holds control characters."));
    }
    // Held for the whole request, since a libcurl handle can run only one at a time.
    const std::lock_guard lock(transfer_->mutex);
    return transfer_->Fetch(*escaped, form, out);
  });
}

UrlParts SplitUrl(std::u16string_view address) {
  if (address.empty()) return {};  // many connections have none, and need no libcurl
  const std::optional<std::string> escaped = Escape(address);
  const Url url = escaped ? Parse(*escaped) : nullptr;
  if (!url) return {};
  std::string host = Part(url.get(), CURLUPART_HOST);
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  return {ToWide(Part(url.get(), CURLUPART_SCHEME)), ToWide(host),
          ToNumber<int32_t>(Part(url.get(), CURLUPART_PORT)),
          ToWide(Part(url.get(), CURLUPART_PATH))};
}

namespace {

// Without "..", also where it is written as "%2E%2E" or "..;x", and with "/" at the end.
std::string SettledPath(std::u16string_view address) {
  const std::optional<std::string> escaped = Escape(address);
  const Url url = escaped ? Parse(*escaped) : nullptr;
  if (!url) return {};
  // The added "/" closes the last name too. The loop below relies on it, and it keeps
  // "/restricted" from counting as below "/rest" in IsAddressBelow.
  std::string path = Part(url.get(), CURLUPART_PATH, CURLU_URLDECODE) + '/';
  std::ranges::replace(path, '\\', '/');
  // "/a/..;x/b/" becomes "/a/../b/" here and "/b/" in the next line. A "/" still follows each ";",
  // so the second find has a result.
  for (size_t at; (at = path.find(';')) != path.npos;) path.erase(at, path.find('/', at) - at);
  return ("/" / std::filesystem::path(path).relative_path()).lexically_normal();
}

}  // namespace

bool IsAddressBelow(std::u16string_view address, std::u16string_view above) {
  const String server = ServerOfUrl(above);
  return !server.empty() && server == ServerOfUrl(address) &&
         address.find_first_of(u"?#") == address.npos &&
         SettledPath(address).starts_with(SettledPath(above));
}

String ServerOfUrl(std::u16string_view address) {
  const UrlParts url = SplitUrl(address);
  if (url.host.empty()) return {};
  String server = Format(u"%s://%s:%d", url.scheme, url.host, url.port);
  for (char16_t& unit : server) unit = ToLower(unit);
  return server;
}

}  // namespace Vrel
