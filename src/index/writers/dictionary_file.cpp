/*
 * Builds a tree from sorted keys in a scratch array, then copies the array to a component. Both
 * StoreDictionary overloads open a stream with its header, let StoreGGTree write behind it and
 * close it at the end.
 */
#include "index/writers/dictionary_file.h"

#include "index/search/component_files.h"
#include "index/structures/dictionary/gg_tree_writer.h"
#include "index/writers/folder_component.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

void StoreDictionary(const CGGIdxBuilder& build, const String& name, uint32_t field,
                     CFileStringStorage& keys, uint32_t units) {
  const CHndl<CCompFileStream> stream = build.CreateComponent(name);
  stream->WriteUInt32(kComponentVersion);
  stream->WriteUInt32(field);
  StoreGGTree(*stream, build.ScratchPath(u"ggtree.la"), keys, build.options.wide, build.tracker,
              units);
  stream->Close();
}

void StoreDictionary(const String& folder, const String& name, uint32_t field,
                     CFileStringStorage& keys) {
  const auto stream = CreateFolderComponent(folder, name, {field});
  StoreGGTree(*stream, JoinPath(folder, u"ggtmp.tmp"), keys, true);
  stream->Close();
}

void StoreGGTree(CCompFileStream& stream, const String& scratch, CFileStringStorage& keys,
                 bool wide, const BuildTracker& tracker, uint32_t units) {
  constexpr uint32_t kValuesPerBlock = 8192;
  CTmpFileArray<uint32_t> array;
  array.Create(scratch);
  // Reserves slot 0, because the root's position is known only once Finish has run; Set overwrites
  // the 0 below.
  array.Append(0);  // the position of the root, which comes last
  GGTreeWriter tree([&](uint32_t value) { array.Append(value); });
  {
    CProgressStepper progress(tracker, units / 2, keys.GetCount());
    for (uint64_t i = 0; i < keys.GetCount(); ++i) {
      tree.Add(keys.Get(i));
      progress.Tick();
    }
  }
  if (keys.GetCount() == 0) tree.Add({});  // a tree has at least one word
  array.Set(0, tree.Finish());
  // Storing must wait until slot 0 is set. The two shares of the progress add up for odd numbers,
  // too: of 101 units, 50 go to adding keys and 51 to storing.
  StoreValues<uint32_t>(array, stream, kValuesPerBlock, wide, tracker, units - units / 2);
}

}  // namespace Vrel
