// The values that registers hold where the walk through a function has come to.
//
// As long as a value is known, the result of its instruction and all that this has read, in
// registers or memory, are what they were when it ran. So every instruction that stays in the code
// goes through forgetOverwritten(), and only then is remembered itself. To forget too much only
// misses a replacement.
//
// A value is found by the hash of what its instruction computes, and forgotten through the
// registers that this names: they are watched. A result that is about to be overwritten may move to
// a register of its own. rename() keeps the tables right:
//
//     code                        found by             forgotten with
//     ADD t, a, b                 ADD a, b             t, a, b
//     MUL u, t, 2                 MUL t, 2             u, t
//
//     after rename(), with s as the new register:
//     ADD s, a, b                 ADD a, b             a, b
//     MUL u, s, 2                 MUL s, 2             u
//
// Nothing else writes s, so nobody need watch it. Both are still listed with t; but when t is
// overwritten, neither names it any more, and they stay.
#pragma once

#include "opt/common/chains.h"
#include "opt/common/trace.h"
#include "opt/common/watchers.h"
#include "support/map.h"

namespace tzc {

class KnownValues {
  public:
    struct Entry {
        NUR_Inst* inst;      // that has computed it; null once the value is lost
        bool isWorthSaving;  // in a register of its own, when its old one is overwritten
        bool isTraced;       // as one that others have taken over
    };

    KnownValues(TZC_PASS_WORKER* worker, Chains& chains, const Trace& trace)
        : shader_(shaderOf(worker)),
          chains_(chains),
          trace_(trace),
          entries_(worker->mm),
          newestByHash_(worker->mm),
          watchers_(worker->mm),
          memoryReads_(worker->mm),
          readers_(worker->mm) {}
    TZC_ERR open() { return watchers_.open(shader_); }

    bool isEmpty() const { return entries_.empty(); }
    // Both want the instruction's hash (expressions.h). The newest value that is what it computes;
    // null when there is none. It may come from another branch.
    Entry* find(const NUR_Inst* inst, uint64_t hash);
    TZC_ERR remember(NUR_Inst* inst, uint64_t hash, bool isWorthSaving);
    TZC_ERR forgetOverwritten(NUR_Inst* inst);
    void forgetAll();

    // Whether the instruction and all who read its result may use another register.
    bool isRenamable(NUR_Inst* inst) const;
    // Gives the result a register of its own. So all who read it get another hash.
    TZC_ERR rename(NUR_Inst* inst);
    uint32_t renameCount() const { return renameCount_; }

  private:
    TZC_ERR saveResults(const Regs& regs);
    void forgetMemory(NUR_Inst* inst);
    void forget(uint32_t place, const NUR_Inst* killer);

    NUR_Shader* shader_;
    Chains& chains_;
    const Trace& trace_;
    Vector<Entry> entries_;  // in the order of the walk. The next three hold places in it
    Map<uint64_t, uint32_t> newestByHash_;
    Watchers<uint32_t> watchers_;   // of registers: any() asks them, and written() ends the watch
    Vector<uint32_t> memoryReads_;  // those that a store may change
    Vector<Use> readers_;           // of the result that is being renamed
    uint32_t renameCount_ = 0;
};

}  // namespace tzc
