/*
 * Compares the def-use information that passes have kept up to date with one built anew from the
 * same call graph. The comparison runs both ways: what the new build has must be in the kept one,
 * and what the kept one has must still be backed by the code. Differences are gathered as text,
 * one to a line, and an empty string means that none were found. Entries are matched by
 * instruction and operand or register, as their indexes may differ between the builds.
 */
#include "bed/nur/upkeep_checker.h"

#include <algorithm>
#include <map>
#include <set>

#include "analysis/reachability.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"
#include "opt/common/code.h"
#include "pass/pass_manager.h"

using namespace tzc;

namespace {

// Pseudo instructions have to be caught first, as only a real one has an opcode and an id to read.
std::string nameOf(const NUR_Inst* inst) {
    if (!isRealInst(inst)) return "what is outside";
    return std::string(NUR_OpcodeNames[inst->opcode]) + " " + std::to_string(inst->id);
}
std::string nameOf(const TZC_DU_DEF* def) {
    // The channel picks a letter of the string, so channel 2 of register 5 reads "register 5.z".
    return "register " + std::to_string(def->reg) + "." + "xyzw"[def->channel] + " of " +
           nameOf(def->inst);
}

// The definition of one build in the other.
uint32_t findIn(const TZC_DU_INFO* du, const TZC_DU_DEF* def) {
    return findDef(du, def->inst, def->reg, def->channel);
}
bool isLinked(const TZC_DU_USAGE* usage, uint32_t def) {
    return std::ranges::count(defIndexesOf(usage), def);
}

// Removal of dead code does not say anew which write of an output is the last.
bool writesOutput(const TZC_DU_DEF* def) {
    return isRealInst(def->inst) && namesOutput(def->inst->dest);
}

class DefUseChecker {
  public:
    DefUseChecker(const TZC_DU_INFO* kept, const TZC_DU_INFO* found, bool isExact)
        : kept_(kept), found_(found), isExact_(isExact) {}

    // The set of living instructions must be complete before the kept entries are looked at, and
    // the link totals can be compared only after all of them were counted.
    std::string check() {
        for (const NUR_Function* function : functionsOf(found_->reachingDefs.dfa.callGraph->shader))
            for (const NUR_Inst* inst : instsOf(function)) code_.insert(inst);
        for (uint32_t i = 0; i < defCount(found_); ++i) checkFound(defAt(found_, i));
        for (uint32_t i = 0; i < usageCount(found_); ++i) checkFound(usageAt(found_, i));
        for (uint32_t i = 0; i < defCount(kept_); ++i) checkKept(defAt(kept_, i), i);
        for (uint32_t i = 0; i < usageCount(kept_); ++i) checkKept(usageAt(kept_, i));
        // Catches what the walk over definitions cannot see: a usage that names a definition which
        // does not list it adds one to the usages' total and nothing to the other.
        if (linksFromDefs_ != linksFromUsages_) complain("links usages in one direction");
        return complaints_;
    }

  private:
    void complain(const std::string& what) { complaints_ += "def-use " + what + "\n"; }

    void checkFound(const TZC_DU_DEF* def) {
        // A value from outside that nobody reads may be missing from the kept build.
        if (def->usages.empty() && isPseudoInst(def->inst)) return;
        const uint32_t index = findIn(kept_, def);
        if (index == NUR_NONE) return complain("lacks " + nameOf(def));
        const TZC_DU_DEF* kept = defAt(kept_, index);
        if (writesOutput(def)) return;
        // Only missing bits count. With 3 found and 1 kept, 3 & ~1 leaves 2 and is reported; bits
        // that only the kept build has pass.
        if (def->flags & ~kept->flags) complain("lacks flags of " + nameOf(def));
        if (def->halfMask & ~kept->halfMask) complain("lacks a half of " + nameOf(def));
        if (kept_->isWebsBuilt) checkWeb(def->web, kept->web, nameOf(def));
    }

    void checkFound(const TZC_DU_USAGE* usage) {
        const uint32_t index = findUsage(kept_, usage->inst, usage->operand, usage->isIndex);
        const std::string name = "a usage by " + nameOf(usage->inst);
        if (index == NUR_NONE) {
            // A usage without any definition carries no links, so the kept build may leave it out.
            if (!defIndexesOf(usage).empty()) complain("lacks " + name);
            return;
        }
        const TZC_DU_USAGE* kept = usageAt(kept_, index);
        for (const uint32_t def : defIndexesOf(usage)) {
            if (isOutputUsage(usage) && writesOutput(defAt(found_, def))) continue;
            if (!isLinked(kept, findIn(kept_, defAt(found_, def))))
                complain("lacks the link of " + name + " with " + nameOf(defAt(found_, def)));
        }
        const bool readsOutput = std::ranges::any_of(
            defIndexesOf(usage), [this](uint32_t def) { return writesOutput(defAt(found_, def)); });
        if (kept_->isWebsBuilt && !defIndexesOf(usage).empty() && !readsOutput)
            checkWeb(usage->web, kept->web, name);
    }

    // What shares a web must go on sharing one.
    void checkWeb(uint32_t found, uint32_t kept, const std::string& name) {
        if (kept == NUR_NONE) return complain("has no web for " + name);
        // Web numbers are not comparable between builds, so the first pair seen sets the rule. If
        // found web 2 was first met with kept web 7, meeting it with 9 later is reported. Two
        // found webs may share a kept one.
        if (webs_.try_emplace(found, kept).first->second != kept)
            complain("has another web for " + name);
    }

    void checkKept(const TZC_DU_DEF* def, uint32_t index) {
        if (!def->inst) return;
        // Looks the pointer up without following it, and gives no name in the message, because a
        // deleted instruction must not be read. Returning here also leaves the links of this
        // definition uncounted, so the complaint about totals can follow.
        if (isRealInst(def->inst) && !code_.contains(def->inst))
            return complain("has a definition by a deleted instruction");
        if (!isPseudoInst(def->inst) && findIn(found_, def) == NUR_NONE)
            complain("still has " + nameOf(def));
        for (const TZC_DU_USAGE* usage : usagesOf(kept_, def)) {
            ++linksFromDefs_;
            if (!isLinked(usage, index)) complain("links " + nameOf(def) + " in one direction");
        }
    }

    void checkKept(const TZC_DU_USAGE* usage) {
        if (!usage->inst) return;
        if (isRealInst(usage->inst) && !code_.contains(usage->inst))
            return complain("has a usage by a deleted instruction");
        const std::string name = "a usage by " + nameOf(usage->inst);
        const auto links = defIndexesOf(usage);
        linksFromUsages_ += links.size();
        const uint32_t index = findUsage(found_, usage->inst, usage->operand, usage->isIndex);
        if (index == NUR_NONE && !links.empty()) return complain("still has " + name);
        for (const uint32_t def : links) {
            // Links beyond those found are an error only when exactness is asked for. The index is
            // valid here, as a usage with links but no counterpart has returned above.
            if (isExact_ && !isLinked(usageAt(found_, index), findIn(found_, defAt(kept_, def))))
                complain("invents the link of " + name + " with " + nameOf(defAt(kept_, def)));
        }
    }

    const TZC_DU_INFO* kept_;
    const TZC_DU_INFO* found_;
    bool isExact_;
    std::string complaints_;
    size_t linksFromDefs_ = 0, linksFromUsages_ = 0;
    std::set<const NUR_Inst*> code_;
    std::map<uint32_t, uint32_t> webs_;  // the kept one for each found one
};

}  // namespace

std::string checkUpkeep(const TZC_ANALYSES& kept, bool isExact) {
    const TZC_DU_INFO& du = kept.duInfo;
    // Without valid information that includes usages there is nothing to compare, and the result
    // is the same as for a match.
    if (!isDuValid(&du) || !du.isUsagesBuilt) return "";
    TZC_DU_INFO found{};
    const TZC_ERR err =
        tzcNUR_BuildDefUsage(du.reachingDefs.dfa.callGraph, &found, 1, du.isWebsBuilt);
    // The complaints are finished text that holds no pointers into the new build, so they outlive
    // its destruction below.
    const std::string complaints =
        err ? "def-use cannot be built" : DefUseChecker(&du, &found, isExact).check();
    (void)tzcNUR_DestroyDefUsage(&found);
    return complaints;
}
