// The parts of an opened index as the engine sees them. Each wraps an object of the index, forwards
// its calls and turns the answers into status codes:
//
//   CHndl<CGGDictionaryI> streets;
//   if (!index->GetDictionary(0, &streets)) return E_FAIL;
//   return Wrap(streets, out);                          // an IDictionary
//
// `out` may be null: E_POINTER.
#ifndef INDEX_ACCESS_ADAPTERS_H_
#define INDEX_ACCESS_ADAPTERS_H_

#include "index/search/gg_search.h"
#include "interfaces/index/search/data_manager.h"

namespace Vrel {

HRESULT Wrap(const CHndl<CGGSearch>& search, IOrimundSearch** out);
HRESULT Wrap(const CHndl<CGGDictionaryI>& dictionary, IDictionary** out);  // an IDictionaryEx, too
HRESULT Wrap(const CHndl<CGGHashedDictionary>& dictionary, IHashDictionary** out);
HRESULT Wrap(const CHndl<CGGRelationshipI>& relationship, IIndexRelationship** out);
HRESULT Wrap(const CHndl<CGGShapeStorage>& shapes, IShapeStorage** out);
HRESULT Wrap(const CHndl<CDataFieldsInfo>& fields, IDataFieldsInfo** out);

// Hands out the records as rows, without those outside of the area (null: everywhere). A search
// makes rows of one result at a time; while they are held, nobody else gets the search.
HRESULT WrapRecords(const CHndl<CGGSearch>& search, const CHndl<CGGSearchResultI>& records,
                    const XYExtent* area, ISearchResult** out);

}  // namespace Vrel

#endif  // INDEX_ACCESS_ADAPTERS_H_
