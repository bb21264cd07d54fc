// The table of all classes of the layer. It stands above all areas: the only file that knows each
// of them. One line a class, ordered by area.
#include "platform/com/class_table.h"
#include "platform/data/arrays.h"
#include "platform/data/creators.h"
#include "platform/data/feature_service.h"
#include "platform/data/fields.h"
#include "platform/data/metadata.h"
#include "platform/data/names.h"
#include "platform/data/property_set.h"
#include "platform/data/rows.h"
#include "platform/data/server_connection.h"
#include "platform/data/tables.h"
#include "platform/data/workspace.h"
#include "platform/geometry/creators.h"
#include "platform/geometry/geometry.h"
#include "platform/geoprocessing/analyzer_message.h"
#include "platform/geoprocessing/catalog_filters.h"
#include "platform/geoprocessing/gp_value.h"
#include "platform/other/timing_service.h"
#include "platform/xml/creators.h"
#include "platform/xml/xml.h"
#include "platform/xml/xml_serializer.h"

namespace Vrel {

namespace {

// A row holds the identifier of a class, a versioned name or null where there is none, and the
// function that makes an object. The name cannot be derived from the constant:
// kFolderWorkspaceFactoryClass goes with a name that says ShapefileWorkspaceFactory, so take both
// as they stand. Two identifiers may share a function, as the two row classes do with
// CreateBoundRow. The catalog filters come from one template, and there the identifier appears
// twice in a row; both places must agree, or asking for one filter would make another.
constexpr PlatformClass kClasses[] = {
    // com
    {kCategoryManagerClass, nullptr, NewCategoryManager},
    {kErrorListClass, nullptr, NewErrorList},
    {kFileStreamClass, nullptr, NewFileStream},
    // data
    {kPropertySetClass, nullptr, CreatePropertySet},
    {kArrayClass, nullptr, CreateArray},
    {kStringListClass, nullptr, CreateStringList},
    {kCodeListClass, nullptr, CreateCodeList},
    {kClassIdentifierClass, nullptr, CreateClassIdentifier},
    {kMemoryBlobClass, nullptr, CreateMemoryBlob},
    {kFieldClass, nullptr, CreateField},
    {kFieldsClass, nullptr, CreateFields},
    {kWorkspaceNameClass, nullptr, CreateWorkspaceName},
    {kTableNameClass, nullptr, CreateTableName},
    {kFeatureClassNameClass, nullptr, CreateFeatureClassName},
    {kContainerNameClass, nullptr, CreateContainerName},
    {kFolderContainerNameClass, nullptr, CreateFolderContainerName},
    {kServerConnectionClass, nullptr, CreateServerConnection},
    {kConnectionFilesClass, nullptr, CreateConnectionFiles},
    {kFolderWorkspaceFactoryClass, u"vrelTassvirn.ShapefileWorkspaceFactory.1",
     CreateFolderWorkspaceFactory},
    {kFileWorkspaceFactoryClass, u"vrelTassvirn.FileWorkspaceFactory.1",
     CreateFileWorkspaceFactory},
    {kPersonalWorkspaceFactoryClass, u"vrelTassvirn.PersonalWorkspaceFactory.1",
     CreatePersonalWorkspaceFactory},
    {kEnterpriseWorkspaceFactoryClass, u"vrelPlenvor.RulWorkspaceFactory.1",
     CreateEnterpriseWorkspaceFactory},
    {kOdunarWorkspaceFactoryClass, u"vrelTassvirn.OdunarWorkspaceFactory.1",
     CreateOdunarWorkspaceFactory},
    {kCadWorkspaceFactoryClass, u"vrelTassvirn.CadWorkspaceFactory.1", CreateCadWorkspaceFactory},
    {kFeatureServiceFactoryClass, nullptr, CreateFeatureServiceFactory},
    {kQueryFilterClass, nullptr, CreateQueryFilter},
    {kIndexClass, nullptr, CreateIndex},
    {kScratchTableClass, nullptr, CreateScratchTable},
    {kXmlPropertySetClass, nullptr, CreateXmlPropertySet},
    {kMetadataSynchronizerClass, nullptr, CreateMetadataSynchronizer},
    {kMetadataValueWriterClass, nullptr, CreateMetadataValueWriter},
    {kFeatureRowClass, nullptr, CreateBoundRow},
    {kPlainRowClass, nullptr, CreateBoundRow},
    // geometry
    {kSpatialReferenceClass, nullptr, NewSpatialReference},
    {kPointClass, nullptr, NewPoint},
    {kEnvelopeClass, nullptr, NewEnvelope},
    {kMultipointClass, nullptr, NewMultipoint},
    {kLineClass, nullptr, NewLine},
    {kPolygonClass, nullptr, NewPolygon},
    {kGeometryDefinitionClass, nullptr, NewGeometryDefinition},
    // xml
    {kXmlDocumentClass, nullptr, CreateXmlDocument},
    {kXmlSchemaCacheClass, nullptr, CreateXmlSchemaCache},
    {kObjectXmlSerializerClass, nullptr, CreateObjectXmlSerializer},
    // other
    {kTimingServiceClass, nullptr, NewTimingService},
    // geoprocessing
    {kAnalyzerMessageClass, nullptr, NewAnalyzerMessage},
    {kTableElementClass, nullptr, CreateTableElement},
    {kGPNameClass, nullptr, CreateGPName},
    {kGPMessagesClass, nullptr, CreateGPMessages},
    {kLocatorFilterClass, nullptr, NewCatalogFilter<kLocatorFilterClass>},
    {kTableFilterClass, u"vrelMorvex.GxFilterTables.1", NewCatalogFilter<kTableFilterClass>},
    {kFeatureClassFilterClass, u"vrelMorvex.GxFilterFeatureClasses.1",
     NewCatalogFilter<kFeatureClassFilterClass>},
    {kShapefileFilterClass, u"vrelMorvex.GxFilterShapefiles.1",
     NewCatalogFilter<kShapefileFilterClass>},
    {kCoverageFilterClass, u"vrelMorvex.GxFilterCoverageFeatureClasses.1",
     NewCatalogFilter<kCoverageFilterClass>},
    {kCadFilterClass, u"vrelMorvex.GxFilterCADFeatureClasses.1", NewCatalogFilter<kCadFilterClass>},
};

}  // namespace

// The way to the table from outside, as the array itself is local to this file. The span copies
// nothing and owns nothing; it points to constant data that lasts as long as the program, so
// callers may keep it and read it from several threads without a lock. Its length comes from the
// array, so a new row needs no count to be changed elsewhere. As the table is constexpr, it is
// complete before other static objects are initialised, and a new row has to consist of constants:
// an identifier, a literal or null, and the address of a function.
std::span<const PlatformClass> PlatformClasses() { return kClasses; }

}  // namespace Vrel
