// Streams of data elements and style values, cut and damaged.
#ifndef TESTS_CLASSIC_INTEGRATION_VALUE_STREAMS_H_
#define TESTS_CLASSIC_INTEGRATION_VALUE_STREAMS_H_

#include <gtest/gtest.h>

#include "document_stream.h"
#include "platform/com/com_object.h"
#include "platform/core/saved_objects.h"
#include "platform/data/property_set.h"
#include "platform/geoprocessing/gp_value.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

// Sends values through streams and XML, whole or damaged, and looks at what comes back. Saved
// writes a value to a DocumentStream of a chosen version and returns the bytes, and LoadInto reads
// bytes into a value. ExpectCleanFailures uses both: it compares the saved bytes before and after
// many failed loads. ThroughXml makes the same trip as XML text, which the caller may change on
// the way.
inline std::string BytesOf(IStream* stream) {
  uint64_t size = 0;
  stream->GetSize(&size);
  std::string bytes(size, '\0');
  stream->Seek(0, IStream::kBegin, nullptr);
  stream->Read(bytes.data(), static_cast<uint32_t>(size), nullptr);
  return bytes;
}

inline ComPtr<IStream> StreamOf(std::string_view bytes) {
  const ComPtr<IStream> stream = NewMemoryStream();
  stream->Write(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr);
  // Writing leaves the position behind the last byte, so without this a load would find nothing to
  // read.
  stream->Seek(0, IStream::kBegin, nullptr);
  return stream;
}

template <class Value>
std::string Saved(Value& value, int32_t document_version = 9) {
  const auto stream = MakeObject<DocumentStream>(document_version);
  EXPECT_EQ(S_OK, value.Save(stream.Get(), VARIANT_TRUE));
  return BytesOf(stream.Get());
}

template <class Value>
HRESULT LoadInto(Value& value, std::string_view bytes) {
  return value.Load(StreamOf(bytes).Get());
}

// Each shorter stream is a clean failure that leaves the value as it was. So is each count at
// `counts` when it is far too large or negative.
template <class Value>
void ExpectCleanFailures(Value& value, const std::string& bytes,
                         std::initializer_list<size_t> counts) {
  const std::string before = Saved(value);
  // The whole stream is left out, as only shorter ones have to fail.
  for (size_t length = 0; length < bytes.size(); ++length) {
    ASSERT_TRUE(Failed(LoadInto(value, bytes.substr(0, length)))) << length;
  }
  for (const size_t at : counts) {
    for (const char* wrong : {"\xFF\xFF\xFF\x7F", "\xFF\xFF\xFF\xFF"}) {
      std::string damaged = bytes;
      // Four bytes are replaced by four, so that everything behind the count stays where it was.
      // `at` needs four bytes from there on, or the stream would grow.
      damaged.replace(at, 4, wrong, 4);
      EXPECT_TRUE(Failed(LoadInto(value, damaged))) << at;
    }
  }
  EXPECT_TRUE(before == Saved(value));
}

// Written as the root of a document of that version, and read into another value.
template <class Value>
HRESULT ThroughXml(Value& value, const char16_t* version, Value* out, String* text = nullptr,
                   const std::function<void(String*)>& change = {}) {
  const ComPtr<IXMLDOMDocument> document = NewXmlDocument(), loaded = NewXmlDocument();
  ComPtr<IXMLDOMNode> root;
  document->createElement(u"Value", root.Out());
  document->insertBefore(root.Get(), nullptr);
  root->setAttribute(u"version", version);
  root->setAttribute(u"xml:space", u"preserve");
  XmlSerializer writer(root.Get());
  EXPECT_EQ(S_OK, value.Serialize(&writer));
  BString xml;
  document->getXml(xml.Out());
  String changed = xml.Str();
  if (change) change(&changed);
  if (text) *text = changed;
  VARIANT_BOOL is_loaded = VARIANT_FALSE;
  // Nothing but the text goes from one document to the other, so the reader sees just what was
  // written and what `change` made of it.
  loaded->loadXML(changed.c_str(), &is_loaded);
  EXPECT_TRUE(is_loaded);
  loaded->selectSingleNode(u"/*", root.Out());
  XmlSerializer reader(root.Get());
  return out->Deserialize(&reader);
}

inline bool AreEqual(IClone* a, IUnknown* b) {
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_EQ(S_OK, a->IsEqual(b, &equal));
  return equal != VARIANT_FALSE;
}

}  // namespace Vrel

#endif  // TESTS_CLASSIC_INTEGRATION_VALUE_STREAMS_H_
