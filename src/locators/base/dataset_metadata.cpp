/*
 * Brings a metadata document up to date and then writes the locator's own entries over it. The
 * order matters: the synchronizer fills and refreshes the document first, so that the name, type
 * and spatial reference written afterwards are the ones that remain.
 */
#include "locators/base/dataset_metadata.h"

#include "platform/com/com_object.h"
#include "platform/core/values.h"
#include "platform/data/metadata.h"

namespace Vrel {

void DescribeDataset(IPropertySet* metadata, const String& name, ISpatialReference* reference) {
  ComPtr<IMetadataSynchronizer> synchronizer;
  ComPtr<IMetadataValueWriter> writer;
  VARIANT_BOOL is_new = VARIANT_FALSE;
  Check(CreateInstance(kMetadataSynchronizerClass, synchronizer.Out()));
  Check(CreateInstance(kMetadataValueWriterClass, writer.Out()));
  Check(synchronizer->NeedsFirstFilling(metadata, &is_new));
  if (is_new) Check(synchronizer->Fill(metadata));
  synchronizer->Synchronize(metadata);

  // Two interfaces of the same document: one sets elements by name, the other is what the value
  // writer takes. Both are asked for before the first entry is written.
  const auto document = QueryFor<IXmlPropertySetText>(metadata);
  const auto tags = QueryFor<IXmlPropertySetTags>(metadata);
  if (!document || !tags) throw StatusError{E_NOINTERFACE};
  Check(document->SetElement(u"DatasetName", Variant(name), IXmlPropertySetText::kSet));
  Check(
      document->SetElement(u"DatasetType", Variant(u"Address Locator"), IXmlPropertySetText::kSet));
  Check(writer->WriteValue(tags.Get(), u"GeometryType", Variant(u"Vector")));
  if (reference) {
    Check(writer->WriteValue(tags.Get(), u"SpatialReference",
                             Variant(ComPtr<ISpatialReference>(reference))));
  }
}

}  // namespace Vrel
