/*
 * Turns a sorted list of compound keys into a tree of uint32 values and writes it as a component.
 * StoreL2Dictionary checks the keys, has L2KeyTree fill a scratch array, then writes a short
 * header and the array behind it. The tree grows depth first, one level for each field; a node's
 * position is known only when its turn comes, so places are held with zeros and filled in later.
 */
#include "index/writers/l2_dictionary_file.h"

#include "index/search/component_files.h"
#include "storage/index-files/comp_storage_writer.h"

namespace Vrel {

namespace {

class L2KeyTree {
 public:
  // Builds the tree of the keys in the empty array.
  L2KeyTree(CTmpFileRecordArray& keys, CTmpFileArray<uint32_t>& tree)
      : keys_(keys), tree_(tree), width_(keys.GetWords()) {}

  void Build(uint32_t first_key_count, CProgressStepper& progress) {
    // The keys {0,5}, {0,7}, {2,5} with first_key_count 3 give 2, 3, then the positions 5, 9, 11,
    // then the nodes 0, 2, 5, 7 and 2, 0 and 2, 1, 5.
    tree_.Append(width_);
    tree_.Append(first_key_count);
    AppendZeros(first_key_count);
    uint64_t begin = 0;
    for (uint32_t key = 0; key < first_key_count; ++key) {
      // A first key without compound keys still gets a node, with count 0, so that first keys can
      // index the positions directly.
      const uint64_t end = FindEnd(begin, keys_.GetCount(), 0, key);
      tree_.Set(uint64_t{2} + key, GetPosition());
      AddNode(begin, end, 1);
      begin = end;
      progress.Tick();
    }
    // Keys are left over when they do not ascend by the first field or when a first key reaches
    // first_key_count.
    if (begin != keys_.GetCount()) throw CNotSupportedException();
  }

 private:
  // The end of the run of keys, from `begin` on, that have `key` in the field.
  uint64_t FindEnd(uint64_t begin, uint64_t end, uint32_t field, uint32_t key) {
    while (begin < end && keys_.At(begin)[field] == key) ++begin;
    return begin;
  }
  uint32_t GetPosition() const {
    if (tree_.GetCount() > UINT32_MAX) throw CNotSupportedException();
    return static_cast<uint32_t>(tree_.GetCount());
  }
  void AppendZeros(uint32_t count) {
    for (; count > 0; --count) tree_.Append(0);
  }

  // The node of the keys from `begin` to `end` - 1, which agree in the fields before this one.
  void AddNode(uint64_t begin, uint64_t end, uint32_t field) {
    const bool is_last = field + 1 == width_;
    // The last level starts with the number of its first key; the others follow by place, since
    // the keys are consecutive.
    if (is_last) tree_.Append(static_cast<uint32_t>(begin));
    const uint64_t count_place = tree_.GetCount();
    tree_.Append(0);
    uint32_t count = 0;
    for (uint64_t i = begin; i < end; ++count) {
      const uint32_t key = keys_.At(i)[field];
      tree_.Append(key);
      i = is_last ? i + 1 : FindEnd(i, end, field, key);
    }
    tree_.Set(count_place, count);
    if (is_last) return;

    uint64_t child = tree_.GetCount();
    // All child positions lie side by side behind the node's keys, so they are reserved before the
    // first child is appended.
    AppendZeros(count);
    for (; begin < end; ++child) {
      const uint64_t next = FindEnd(begin, end, field, keys_.At(begin)[field]);
      tree_.Set(child, GetPosition());
      AddNode(begin, next, field + 1);
      begin = next;
    }
  }

  CTmpFileRecordArray& keys_;
  CTmpFileArray<uint32_t>& tree_;
  const uint32_t width_;
};

}  // namespace

void StoreL2Dictionary(const CGGIdxBuilder& build, const String& name,
                       const std::vector<uint32_t>& fields, CTmpFileRecordArray& keys,
                       uint32_t first_key_count, uint32_t units) {
  // AddNode starts at the second field, so one field alone would read past the key.
  if (keys.GetWords() < 2 || keys.GetWords() != fields.size() || keys.GetCount() >= UINT32_MAX) {
    throw CNotSupportedException();
  }
  CTmpFileArray<uint32_t> tree;
  tree.Create(build.ScratchPath(u"l2c.la"));
  {
    CProgressStepper progress(build.tracker, units / 2, first_key_count);
    L2KeyTree(keys, tree).Build(first_key_count, progress);
  }

  const CHndl<CCompFileStream> stream = build.CreateComponent(name);
  stream->WriteUInt32(kComponentVersion);
  stream->WriteUInt32(static_cast<uint32_t>(keys.GetCount()));
  stream->WriteUInt32(static_cast<uint32_t>(fields.size()));
  for (uint32_t field : fields) stream->WriteUInt32(field);
  StoreValues<uint32_t>(tree, *stream, build.options.l2_dictionary_block_size, build.options.wide,
                        build.tracker, units - units / 2);
  stream->Close();
}

}  // namespace Vrel
