// The creators of this area's classes, for the layer's table (com/class_table.h).
#ifndef PLATFORM_DATA_CREATORS_H_
#define PLATFORM_DATA_CREATORS_H_

#include "platform/com/class_table.h"

namespace Vrel {

// Declares the functions that make this area's classes, all of the one type ClassCreator, so that
// a class table can name them without including the header of any of these classes. As the
// signature comes from class_table.h, a change there reaches every line below at once. The order
// of the lines has no effect; a name has to match its definition exactly, or linking fails.
ClassCreator CreatePropertySet;
ClassCreator CreateArray;
ClassCreator CreateStringList;
ClassCreator CreateCodeList;
ClassCreator CreateClassIdentifier;
ClassCreator CreateMemoryBlob;
ClassCreator CreateField;
ClassCreator CreateFields;
ClassCreator CreateWorkspaceName;
ClassCreator CreateTableName;
ClassCreator CreateFeatureClassName;
ClassCreator CreateContainerName;
ClassCreator CreateFolderContainerName;
ClassCreator CreateServerConnection;
ClassCreator CreateConnectionFiles;
ClassCreator CreateFolderWorkspaceFactory;
ClassCreator CreateFileWorkspaceFactory;
ClassCreator CreatePersonalWorkspaceFactory;
ClassCreator CreateEnterpriseWorkspaceFactory;
ClassCreator CreateOdunarWorkspaceFactory;
ClassCreator CreateCadWorkspaceFactory;
ClassCreator CreateFeatureServiceFactory;
ClassCreator CreateQueryFilter;
ClassCreator CreateIndex;
ClassCreator CreateScratchTable;
ClassCreator CreateXmlPropertySet;
ClassCreator CreateMetadataSynchronizer;
ClassCreator CreateMetadataValueWriter;
ClassCreator CreateBoundRow;

}  // namespace Vrel

#endif  // PLATFORM_DATA_CREATORS_H_
