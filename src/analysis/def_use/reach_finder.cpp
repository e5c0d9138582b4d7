// Finds which definitions reach a read; the parts of the search are in reach/.
#include "analysis/def_use/reach_finder.h"

#include "analysis/def_use/internal.h"

namespace tzc {

ReachFinder::ReachFinder(const TZC_DU_INFO* du, const FoundCode& code, const ShaderFlow& flow,
                         TZC_MM* mm)
    : du_(du),
      code_(code),
      flow_(flow),
      writes_(du, code, mm),
      tree_(mm),
      search_(flow, writes_, tree_, mm),
      found_(mm) {}

TZC_ERR ReachFinder::build() {
    TZC_TRY(found_.makeRoom(defCount(du_)));
    TZC_TRY(search_.makeRoom(defCount(du_)));
    TZC_TRY(writes_.find(flow_));
    return tree_.build(flow_);
}

// `write` is the last one up to this place. If it alone decides, no set is needed: its definition
// reaches the place, or nothing does where an EMIT has taken the value.
TZC_ERR ReachFinder::findOne(uint32_t regChannel, uint32_t write, uint32_t stretch,
                             Vector<uint32_t>& defs) {
    if (write != Writes::kNone && writes_[write].stretch == stretch && writes_[write].kills)
        return writes_[write].def == Writes::kNone ? TZC_OK : defs.push(writes_[write].def);
    if (!writes_.collect(write, stretch, found_))
        TZC_TRY(search_.findAtStart(regChannel, stretch, found_));
    return found_.moveTo(defs);
}

}  // namespace tzc
