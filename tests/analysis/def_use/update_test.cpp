// Whether the information that passes keep up to date is the one that a new build finds.
#include <gmock/gmock.h>

#include "analysis/def_use/naive.h"
#include "analysis/def_use/upkeep.h"
#include "bed/seeds.h"
#include "tzc/nur/api.h"

using namespace tzc;
using Defs = NaiveDefUse::Defs;

namespace {

// All that the information says, by instructions and registers instead of indexes.
struct Facts {
    // For each block, the definitions that reach its start and its end. The block pointers serve
    // as keys for comparing two builds, which works because a rebuild of the information leaves
    // the code itself alone.
    std::map<const TZC_BASIC_BLOCK*, std::pair<Defs, Defs>> blocks;
    // The key holds reader, operand and whether the operand is read as an index, because one
    // operand can be two usages at once.
    std::map<std::tuple<const NUR_Inst*, const NUR_Operand*, uint32_t>, Defs> usages;

    // Reads the reaching definitions of the blocks as well as the chains, so those sets must be up
    // to date when this runs. Besides collecting, it checks that links and webs agree, which is
    // why some tests construct a Facts and never look at it.
    explicit Facts(const TZC_DU_INFO& du) {
        const auto add = [&](Defs& defs, uint32_t index) {
            const TZC_DU_DEF* def = defAt(&du, index);
            // Nobody deletes an input that is read no more.
            const bool isUnread = isPseudoInst(def->inst) && def->usages.empty();
            // Such a definition may remain after upkeep while a new build does not make it.
            // Leaving it out on both sides keeps the comparison fair.
            if (!isUnread) defs.insert({def->inst, def->reg, def->channel});
        };
        for (const auto* node : callNodesOf(du.reachingDefs.dfa.callGraph)) {
            for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
                // Makes an entry even if both sets stay empty, so that a later lookup with at()
                // finds every block.
                auto& [in, out] = blocks[block];
                const TZC_BB_FLOW* flow = flowOf(&du.reachingDefs, block);
                for (const int32_t index : SetBits(flow->in)) add(in, index);
                for (const int32_t index : SetBits(flow->out)) add(out, index);
            }
        }
        for (uint32_t index = 0; index < usageCount(&du); ++index) {
            const TZC_DU_USAGE* usage = usageAt(&du, index);
            // An entry without an instruction stands for no reader and is passed over.
            if (!usage->inst) continue;
            // As with the blocks, a usage that no definition reaches gets an entry with an empty
            // set, so losing or gaining it shows up as a difference.
            Defs& defs = usages[{usage->inst, usage->operand, usage->isIndex}];
            for (const uint32_t def : defIndexesOf(usage)) {
                add(defs, def);
                // All definitions that one usage reads have to be in the web of that usage.
                EXPECT_EQ(defAt(&du, def)->web, usage->web);
            }
        }
        for (uint32_t i = 0; i < webCount(&du); ++i) checkWeb(du, i);
    }

    // What a web lists is what names it.
    static void checkWeb(const TZC_DU_INFO& du, uint32_t index) {
        const TZC_DU_WEB* web = webAt(&du, index);
        uint32_t count = 0, channels = 0;
        for (const TZC_DU_DEF* def : defsOf(&du, web)) {
            ASSERT_EQ(def->web, index);
            channels |= 1u << def->channel;
            ++count;
        }
        EXPECT_EQ(web->defCount, count);
        EXPECT_EQ(web->channelMask, channels);
        for (const TZC_DU_USAGE* usage : usagesOf(&du, web)) ASSERT_EQ(usage->web, index);
    }
};

// What is live at the start and the end of each block, found anew.
std::map<const TZC_BASIC_BLOCK*, std::pair<Defs, Defs>> liveSets(DefUseGraphs& graphs) {
    // Builds the liveness in graphs.lv again from graphs.du as it is at the moment of the call.
    // The result holds instructions and registers, not indexes, so it can still be compared after
    // graphs.du has been rebuilt.
    const TZC_DU_INFO& du = graphs.du;
    // Only EXPECT_EQ is possible here, since the function returns a value.
    EXPECT_EQ(tzcNUR_BuildLiveness(&graphs.callGraph, &graphs.lv, &graphs.du), TZC_OK);
    const auto listed = [&du](const LiveDefs& set) {
        Defs defs;
        for (const uint32_t index : set) {
            const TZC_DU_DEF* def = defAt(&du, index);
            defs.insert({def->inst, def->reg, def->channel});
        }
        return defs;
    };
    std::map<const TZC_BASIC_BLOCK*, std::pair<Defs, Defs>> sets;
    for (const auto* node : callNodesOf(&graphs.callGraph)) {
        for (const TZC_BASIC_BLOCK* block : blocksOf(&node->cfg)) {
            sets[block] = {listed(liveIn(&graphs.lv, block)), listed(liveOut(&graphs.lv, block))};
        }
    }
    return sets;
}

// Changes code as passes do.
class Editor {
  public:
    // The seed fixes the sequence of edits, so a failing seed can be run again with the same
    // result.
    Editor(DefUseGraphs& graphs, uint32_t seed) : graphs_(graphs), random_(seed) {}

    // Puts a copy of a source in front of an instruction, which reads the copy from then on.
    void splitSource() {
        // Collects all sources that could be split and then picks one at random. Copies made
        // earlier are MOVs too, so they can be split in turn and chains of copies arise.
        std::vector<std::pair<NUR_Inst*, NUR_Operand*>> places;
        for (const NUR_Function* function : functionsOf(graphs_.shader.get())) {
            for (NUR_Inst* inst : instsOf(function)) {
                if (inst->opcode != NUR_OP_MAD && inst->opcode != NUR_OP_MOV) continue;
                for (NUR_Operand* source : sourcesOf(inst)) {
                    const uint32_t usage = findUsage(du(), inst, source, 0);
                    // Sources without a usage, or with one that no definition reaches, are left
                    // out, as there would be no writer to link with the copy. The reader of a
                    // deleted copy is in this state.
                    if (usage == NUR_NONE || defIndexesOf(usageAt(du(), usage)).empty()) continue;
                    places.emplace_back(inst, source);
                }
            }
        }
        if (places.empty()) return;
        const auto [inst, source] = places[random_() % places.size()];
        // Register and channels are taken now because the operand is pointed at another register
        // further down, while the old usage must be deleted under its old register.
        const uint32_t reg = source->symbol->regNumber;
        const uint32_t channels = NUR_Operand_GetUsedChannels(source, inst, nullptr);
        // The writers are noted before anything changes, one entry for each definition of a
        // channel. The channel number becomes a mask, so channel 2 is kept as 4.
        std::vector<std::pair<NUR_Inst*, uint32_t>> writers;  // with the channel
        TZC_DU_DEF_ITERATOR it;
        tzcDUDefIterator_Init(&it, du(), inst, source, 0, 0);
        while (const TZC_DU_DEF* def = tzcDUDefIterator_Next(&it)) {
            writers.emplace_back(def->inst, 1 << def->channel);
        }

        NUR_Function* function = functionOf(inst);
        NUR_Inst* copy;
        EXPECT_EQ(NUR_Function_AddInstructionBefore(function, NUR_OP_MOV, NUR_TYPE_FLOAT_X4, inst,
                                                    1, &copy),
                  TZC_OK);
        // A fresh register has the copy as its only writer. That matters because a second writer
        // of a register can make the information stale, and the test requires that these edits do
        // not.
        const uint32_t newReg = NUR_Shader_AllocVirRegs(graphs_.shader.get(), 1);
        uint32_t newId;
        auto* type =
            static_cast<NUR_Type*>(findEntry(graphs_.shader->typeTable, NUR_TYPE_FLOAT_X4));
        (void)NUR_Shader_AddSymbol(graphs_.shader.get(), NUR_SYM_VIRREG, newReg, type,
                                   NUR_STORAGE_REGISTER, &newId);
        NUR_Operand_SetSymbol(copy->dest, function, newId);
        // The copy writes just the channels that the reader takes. For a source x.yyyy that is y
        // alone: the copy moves x.y to y of the new register, and the reader keeps its .yyyy.
        NUR_Operand_SetEnable(copy->dest, channels);
        NUR_Operand_Copy(copy->src[0], source);
        // The copied operand still has the reader's swizzle. It is replaced by one made from the
        // mask, so that each channel lands in the same channel of the new register.
        NUR_Operand_SetSwizzle(copy->src[0], NUR_Enable_2_Swizzle_WShift(channels));
        // The definition has to exist before the reader can be linked with it below.
        EXPECT_EQ(tzcDU_AddNewDef(du(), copy, newReg, 1, channels, kBothHalves, nullptr, nullptr),
                  TZC_OK);
        // The copy now reads what the instruction read before, so it is linked with exactly the
        // writers noted above.
        for (const auto& [writer, channel] : writers) {
            (void)tzcDU_AddNewUsage(du(), writer, copy, copy->src[0], 0, reg, 1, channel,
                                    kBothHalves, nullptr);
        }
        // Cuts the reader off from all its old writers at once, since ANY_DEF_INST does not single
        // out one of them.
        tzcDU_DeleteUsage(du(), ANY_DEF_INST, inst, source, 0, reg, 1, channels, kBothHalves,
                          nullptr);
        // The swizzle is kept over the change of symbol and then set again, so the reader picks
        // the same channels from the new register as from the old.
        const uint32_t swizzle = source->swizzle;
        NUR_Operand_SetSymbol(source, function, newId);
        NUR_Operand_SetSwizzle(source, swizzle);
        // From here on the copy is the reader's only writer.
        EXPECT_EQ(tzcDU_AddNewUsage(du(), copy, inst, source, 0, newReg, 1, channels, kBothHalves,
                                    nullptr),
                  TZC_OK);
        copies_.push_back(copy);
    }

    // Takes a copy out again that was made here; its reader then finds nothing.
    void deleteCopy() {
        // Early rounds may have found no place to split, so there may be nothing to delete.
        if (copies_.empty()) return;
        NUR_Inst* copy = copies_.back();
        copies_.pop_back();
        // The order is usage, definition, instruction: the entries refer to the instruction and
        // its operands and must be gone before it is. All four channels are named although the
        // copy may have written fewer; the others simply have no entry.
        tzcDU_DeleteUsage(du(), ANY_DEF_INST, copy, copy->src[0], 0,
                          copy->src[0]->symbol->regNumber, 1, NUR_ENABLE_XYZW, kBothHalves,
                          nullptr);
        tzcDU_DeleteDef(du(), copy, copy->dest->symbol->regNumber, 1, NUR_ENABLE_XYZW, kBothHalves,
                        nullptr);
        EXPECT_EQ(NUR_Function_DeleteInstruction(functionOf(copy), copy), TZC_OK);
    }

  private:
    TZC_DU_INFO* du() { return &graphs_.du; }

    DefUseGraphs& graphs_;
    std::mt19937 random_;
    // Copies still in the code, the newest last. An instruction must leave this list when it is
    // deleted, or it would be deleted twice.
    std::vector<NUR_Inst*> copies_;
};

TEST(DefUseUpdate, UpkeepEqualsRebuild) {
    for (uint32_t seed : seeds(100)) {
        const std::string text = randomDefUseShader(seed);
        // A failure prints the seed together with the whole shader.
        SCOPED_TRACE("seed " + std::to_string(seed) + "\n" + text);
        DefUseGraphs graphs(text);
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        Editor editor(graphs, seed);
        // Twelve splits, with a deletion after rounds 3, 7 and 11, so up to nine copies remain in
        // the code.
        for (int i = 0; i < 12; ++i) {
            editor.splitSource();
            if (i % 4 == 3) editor.deleteCopy();
        }
        // If an edit had made the information stale, the comparison below would say nothing about
        // the upkeep.
        ASSERT_FALSE(isDuStale(&graphs.du));
        // Facts reads the sets of the blocks, so they are brought up to date from the maintained
        // definitions first.
        ASSERT_EQ(_tzcDU_BuildReachingDefs(&graphs.du), TZC_OK);
        const Facts kept(graphs.du);
        // Has to be taken before the rebuild, as it is computed from graphs.du.
        const auto keptLive = liveSets(graphs);
        // The readers alone are found anew, and then the webs, with the definitions as they are.
        ASSERT_EQ(tzcNUR_BuildDefUsageChains(&graphs.callGraph, &graphs.du, 1), TZC_OK);
        ASSERT_EQ(tzcNUR_BuildWebs(&graphs.callGraph, &graphs.du, 1), TZC_OK);
        // Only the usages are compared, because the definitions were left alone. Constructing the
        // Facts also checks the new webs.
        EXPECT_EQ(Facts(graphs.du).usages, kept.usages);
        (void)tzcNUR_DestroyDefUsage(&graphs.du);
        // Now everything is built from the code alone, without any of the maintained entries.
        ASSERT_EQ(tzcNUR_BuildDefUsage(&graphs.callGraph, &graphs.du, 1, 1), TZC_OK);
        ASSERT_EQ(_tzcDU_BuildReachingDefs(&graphs.du), TZC_OK);
        const Facts found(graphs.du);
        ASSERT_EQ(liveSets(graphs), keptLive);
        for (const auto& [block, sets] : found.blocks) {
            ASSERT_EQ(kept.blocks.at(block), sets) << "block " << block->globalId;
        }
        // With equal sizes, finding each new key among the kept ones also proves that no kept
        // usage is superfluous.
        ASSERT_EQ(kept.usages.size(), found.usages.size());
        for (const auto& [key, defs] : found.usages) ASSERT_EQ(kept.usages.at(key), defs);
    }
}

TEST(DefUseUpdate, WebsBecomeOneWhenTheyGetAReaderInCommon) {
    // Counts the joins, so that the test cannot pass by never finding two webs to join.
    uint32_t joined = 0;
    for (const uint32_t seed : seeds(40)) {
        SCOPED_TRACE(seed);
        DefUseGraphs graphs(randomDefUseShader(seed));
        ASSERT_EQ(graphs.buildAll(), TZC_OK);
        TZC_DU_INFO* du = &graphs.du;
        for (uint32_t index = 0; index < usageCount(du); ++index) {
            const TZC_DU_USAGE* usage = usageAt(du, index);
            if (defIndexesOf(usage).empty()) continue;
            // The first definition stands for the whole web of the usage, since all definitions of
            // a usage share one.
            const TZC_DU_DEF* read = defAt(du, defIndexesOf(usage)[0]);
            for (uint32_t other = 0; other < defCount(du); ++other) {
                const TZC_DU_DEF* def = defAt(du, other);
                // Looks for a definition of the same register and channel that belongs to another
                // web. Any other would not be a possible writer for this operand.
                if (def->web == read->web || def->reg != read->reg || def->channel != read->channel)
                    continue;
                ASSERT_EQ(
                    tzcDU_AddNewUsage(du, def->inst, usage->inst, usage->operand, usage->isIndex,
                                      def->reg, 1, 1 << def->channel, kBothHalves, nullptr),
                    TZC_OK);
                // Both pointers lead to the entries themselves, so this compares the webs as they
                // are after the link was added.
                EXPECT_EQ(def->web, read->web);
                ++joined;
                // One join per usage is enough; the search starts afresh with the next usage.
                break;
            }
        }
        // Constructed only for the checks in its constructor.
        const Facts facts(graphs.du);
        // A failed assertion in checkWeb leaves only checkWeb, so the test has to stop by itself
        // at the first bad seed.
        ASSERT_FALSE(HasFailure());
    }
    EXPECT_GT(joined, 0u);
}

TEST(DefUseUpdate, EntriesComeAndGo) {
    DefUseGraphs graphs(
        "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\n"
        "vec4 global x;\n" +
        mainOf("MOV x.xy, u\nMOV o, x.xyyy\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    NUR_Inst* writer = graphs.inst(NUR_OP_MOV, 0);
    NUR_Inst* reader = graphs.inst(NUR_OP_MOV, 1);
    const uint32_t x = graphs.reg("x");
    // Deletes the link for some channels and returns what is left of the usage. The entry lives as
    // long as one channel is linked and goes with the last.
    const auto deleteLink = [&](uint32_t channels) {
        tzcDU_DeleteUsage(du, writer, reader, reader->src[0], 0, x, 1, channels, kBothHalves,
                          nullptr);
        return findUsage(du, reader, reader->src[0], 0);
    };
    EXPECT_NE(deleteLink(NUR_ENABLE_X), NUR_NONE) << "it still reads y";
    EXPECT_EQ(deleteLink(NUR_ENABLE_Y), NUR_NONE);

    uint32_t indexes[NUR_CHANNEL_COUNT];
    // Asks for all channels although only x and y were written. Each place in indexes gets the
    // number of the deleted definition, or NUR_NONE where there was none.
    tzcDU_DeleteDef(du, writer, x, 1, NUR_ENABLE_XYZW, kBothHalves, indexes);
    EXPECT_NE(indexes[1], NUR_NONE);
    EXPECT_EQ(indexes[2], NUR_NONE) << "never written";
    EXPECT_EQ(tzcDU_GetRegFirstDefIdx(du, x), NUR_NONE);
    const uint32_t oldIndex = indexes[1];
    ASSERT_EQ(tzcDU_AddNewDef(du, writer, x, 1, NUR_ENABLE_Y, kBothHalves, nullptr, indexes),
              TZC_OK);
    // An old number that is still noted somewhere can therefore not come to mean a new definition.
    EXPECT_GT(indexes[1], oldIndex) << "numbers are not used again";
    EXPECT_FALSE(isDuStale(du));

    // A second writer would need the problem solved anew.
    ASSERT_EQ(tzcDU_AddNewDef(du, reader, x, 1, NUR_ENABLE_Y, kBothHalves, nullptr, nullptr),
              TZC_OK);
    EXPECT_TRUE(isDuStale(du));
    // The newest definition comes first in the chain of its register.
    EXPECT_EQ(defAt(du, tzcDU_GetRegFirstDefIdx(du, x))->inst, reader);
}

// A usage is linked with the definitions that write one of the halves that it reads. As an index it
// is another usage of the operand.
TEST(DefUseUpdate, HalvesAndIndexes) {
    // The NOP only holds a place in the code. Its definition is entered by hand, because the text
    // gives no way here to write half of a channel.
    DefUseGraphs graphs("vec4 in layout(location=0) u;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf("MOV x, u\nNOP\nMOV y, x\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    const uint32_t x = graphs.reg("x");
    NUR_Inst* whole = graphs.inst(NUR_OP_MOV, 0);
    NUR_Inst* half = graphs.inst(NUR_OP_NOP);
    NUR_Inst* reader = graphs.inst(NUR_OP_MOV, 1);
    constexpr uint32_t kLower = 1, kUpper = 2;
    ASSERT_EQ(tzcDU_AddNewDef(du, half, x, 1, NUR_ENABLE_X, kLower, nullptr, nullptr), TZC_OK);
    // Links the operand as an index with all matching definitions of x.x and returns the linked
    // ones. The index starts as 7 so that a call which does not set it is noticed.
    const auto defsOf = [&](uint32_t halfMask) {
        uint32_t index = 7;
        EXPECT_EQ(tzcDU_AddNewUsage(du, ANY_DEF_INST, reader, reader->src[0], 1, x, 1, NUR_ENABLE_X,
                                    halfMask, &index),
                  TZC_OK);
        EXPECT_EQ(index, findUsage(du, reader, reader->src[0], 1));
        Defs defs;
        for (const uint32_t def : defIndexesOf(usageAt(du, index))) {
            // Linking an index also marks the definition as used for one.
            EXPECT_TRUE(defAt(du, def)->useProperties & TZC_DEF_USED_AS_INDEX);
            defs.insert({defAt(du, def)->inst, x, defAt(du, def)->channel});
        }
        return defs;
    };
    // The NOP writes the lower half only, so a reader of the upper half does not get it.
    EXPECT_EQ(defsOf(kUpper), (Defs{{whole, x, 0}}));
    // The links add up over the calls: the first made the one with the whole write, this one adds
    // the NOP's.
    EXPECT_EQ(defsOf(kLower), (Defs{{whole, x, 0}, {half, x, 0}}));
    EXPECT_NE(findUsage(du, reader, reader->src[0], 0), NUR_NONE);

    uint32_t index = 7;
    tzcDU_DeleteUsage(du, ANY_DEF_INST, reader, reader->src[0], 1, x, 1, NUR_ENABLE_X, kBothHalves,
                      &index);
    EXPECT_NE(index, NUR_NONE);
    EXPECT_EQ(findUsage(du, reader, reader->src[0], 1), NUR_NONE);
    // Deleting the usage as an index leaves the ordinary usage of the same operand in place.
    EXPECT_NE(findUsage(du, reader, reader->src[0], 0), NUR_NONE);
    // Nothing at all is read or written.
    for (const uint32_t halfMask : {0u, kLower}) {
        // The two rounds are no half with channel x, and the lower half with no channel. Either
        // one empties the request, which is then a success without an entry.
        const uint32_t channels = halfMask ? NUR_ENABLE_NONE : NUR_ENABLE_X;
        EXPECT_EQ(tzcDU_AddNewUsage(du, whole, reader, reader->src[0], 1, x, 1, channels, halfMask,
                                    &index),
                  TZC_OK);
        EXPECT_EQ(index, NUR_NONE);
        EXPECT_EQ(tzcDU_AddNewDef(du, reader, x, 1, channels, halfMask, nullptr, nullptr), TZC_OK);
        EXPECT_EQ(findDef(du, reader, x, 0), NUR_NONE);
    }
}

TEST(DefUseUpdate, ManyWritersAreLinkedOnce) {
    // Each MOV overwrites all of x, so only the last one reaches the reader. ANY_DEF_INST
    // nevertheless links all twenty, as it goes by register, channel and half.
    constexpr size_t kWriters = 20;
    std::string code;
    for (size_t i = 0; i < kWriters; ++i) code += "MOV x, u\n";
    DefUseGraphs graphs("vec4 in layout(location=0) u;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf(code + "MOV y, x\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    // Ordinals start at 0, so number 20 is the MOV behind the twenty writers.
    NUR_Inst* reader = graphs.inst(NUR_OP_MOV, kWriters);
    // The second round asks for links that exist already and must leave 20 of them, not 40.
    for (int twice = 0; twice < 2; ++twice) {
        uint32_t index;
        ASSERT_EQ(tzcDU_AddNewUsage(du, ANY_DEF_INST, reader, reader->src[0], 1, graphs.reg("x"), 1,
                                    NUR_ENABLE_X, kBothHalves, &index),
                  TZC_OK);
        EXPECT_EQ(defIndexesOf(usageAt(du, index)).size(), kWriters);
    }
}

// An instruction that computes the same in another's place gives it to the same readers.
TEST(DefUseUpdate, ReadersChangeTheirWriter) {
    DefUseGraphs graphs("vec4 in layout(location=0) u;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf("MOV x, u\nMOV y, x\nMOV y, x.yyyy\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    NUR_Inst* old = graphs.inst(NUR_OP_MOV);
    NUR_Inst* heir;
    ASSERT_EQ(NUR_Function_AddCopiedInstructionAfter(graphs.function("main"), old, old, 1, &heir),
              TZC_OK);
    // Narrowed before the definitions are recorded, so that the heir gets entries for y and z
    // only.
    NUR_Operand_SetEnable(heir->dest, NUR_ENABLE_YZ);
    ASSERT_EQ(recordDefs(du, heir), TZC_OK);
    // Needs the heir's definitions to be recorded, because the readers are linked with them
    // channel by channel.
    ASSERT_EQ(takeOverUsages(du, heir, old), TZC_OK);
    const uint32_t x = graphs.reg("x");
    for (uint32_t channel = 0; channel < 4; ++channel) {
        const uint32_t index = findDef(du, heir, x, channel);
        ASSERT_EQ(index != NUR_NONE, channel == 1 || channel == 2);
        if (index == NUR_NONE) continue;
        std::set<const NUR_Inst*> readers;
        for (const TZC_DU_USAGE* usage : usagesOf(du, defAt(du, index)))
            readers.insert(usage->inst);
        // Channel y is read by both later MOVs, channel z only by the one that reads all of x.
        EXPECT_EQ(readers.size(), channel == 1 ? 2u : 1u);
        EXPECT_EQ(defAt(du, index)->web, defAt(du, findDef(du, old, x, channel))->web);
    }

    // What is forgotten is found anew only when that is wanted.
    NUR_Inst* reader = graphs.inst(NUR_OP_MOV, 3);
    forgetUsage(du, reader, reader->src[0]);
    // With 0 the existing chains are kept and the usage stays missing; with 1 they are built again
    // and it returns.
    for (const uint32_t rebuild : {0, 1}) {
        EXPECT_EQ(tzcNUR_BuildDefUsageChains(&graphs.callGraph, du, rebuild), TZC_OK);
        EXPECT_EQ(findUsage(du, reader, reader->src[0], 0) != NUR_NONE, rebuild);
    }
    ASSERT_EQ(tzcNUR_BuildWebs(&graphs.callGraph, du, 0), TZC_OK);

    // So are webs, which can be made one by hand.
    const uint32_t webX = defAt(du, findDef(du, old, x, 0))->web;
    const uint32_t y = graphs.reg("y");
    // Looked up at every call, since merging and rebuilding change the web of a definition.
    const auto webOfY = [&] { return defAt(du, tzcDU_GetRegFirstDefIdx(du, y))->web; };
    ASSERT_NE(webOfY(), webX);
    // The second web goes into the first, whose number remains. Merging a web with itself, as
    // below, changes nothing.
    tzcDU_MergeWebs(du, webX, webOfY());
    EXPECT_EQ(webOfY(), webX);
    tzcDU_MergeWebs(du, webX, webX);
    EXPECT_EQ(tzcNUR_BuildWebs(&graphs.callGraph, du, 0), TZC_OK);
    EXPECT_EQ(webOfY(), webX);
    EXPECT_EQ(tzcNUR_BuildWebs(&graphs.callGraph, du, 1), TZC_OK);
    // No reader has x and y in common, so a real rebuild separates them again. The web of x is
    // looked up anew because its old number need not hold after the rebuild.
    EXPECT_NE(webOfY(), defAt(du, findDef(du, old, x, 0))->web);
}

// Whatever writes the sample mask does so in the register that comes with the chip's own bits.
TEST(DefUseUpdate, ANewWebOfTheSampleMaskJoinsTheOldOne) {
    DefUseGraphs graphs("int out gl_SampleMask;\nint global x;\nint global y;\n" +
                        mainOf("NOP\nMOV x, y\nOR_BITWISE gl_SampleMask, gl_SampleMask, 1\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    // The NOP and the MOV play writer and reader of the mask, though their text does not mention
    // it; the entries are made by hand.
    NUR_Inst *added = graphs.inst(NUR_OP_NOP), *reader = graphs.inst(NUR_OP_MOV);
    const uint32_t mask = graphs.reg("gl_SampleMask"), flags = TZC_DEF_SAMPLE_MASK;
    const uint32_t old = defAt(du, findDef(du, graphs.inst(NUR_OP_OR_BITWISE), mask, 0))->web;
    ASSERT_EQ(tzcDU_AddNewDef(du, added, mask, 1, NUR_ENABLE_X, kBothHalves, &flags, nullptr),
              TZC_OK);
    ASSERT_EQ(tzcDU_AddNewUsage(du, added, reader, reader->src[0], 0, mask, 1, NUR_ENABLE_X,
                                kBothHalves, nullptr),
              TZC_OK);
    // The MOV is linked with the new definition only, so it is not a common reader that joins the
    // webs but the flag for the sample mask.
    EXPECT_EQ(defAt(du, findDef(du, added, mask, 0))->web, old);
}

// Nor does it matter that a reader has a web for the new definition already.
TEST(DefUseUpdate, ATiedDefinitionBringsItsWebIntoAnother) {
    DefUseGraphs graphs("vec4 in layout(location=0) u;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf("MOV x, u\nMOV y, x\nNOP\nMUL x, u, u\nADD y, x, x\nRET"));
    NUR_Inst *tied = graphs.inst(NUR_OP_MOV, 0), *other = graphs.inst(NUR_OP_MUL),
             *added = graphs.inst(NUR_OP_NOP), *reader = graphs.inst(NUR_OP_ADD);
    // Both instructions are marked as tied before the build, so that the web of the first is known
    // as the tied one when the second is added.
    tied->tie = added->tie = 1;
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    const uint32_t x = graphs.reg("x"), flags = TZC_DEF_TIED;
    const auto webOf = [&](NUR_Inst* inst) { return defAt(du, findDef(du, inst, x, 0))->web; };
    // The MUL replaces x completely and each write has its own reader, so nothing joins these two
    // at first.
    ASSERT_NE(webOf(tied), webOf(other));
    ASSERT_EQ(tzcDU_AddNewDef(du, added, x, 1, NUR_ENABLE_X, kBothHalves, &flags, nullptr), TZC_OK);
    ASSERT_EQ(tzcDU_AddNewUsage(du, added, reader, reader->src[0], 0, x, 1, NUR_ENABLE_X,
                                kBothHalves, nullptr),
              TZC_OK);
    // The link joins the new definition with the reader's web, and the tie joins it with that of
    // the first MOV. All three must end up in one web, in whichever order this happens.
    EXPECT_EQ(webOf(added), webOf(other));
    EXPECT_EQ(webOf(added), webOf(tied));
}

// The write that follows replaces one channel, and leaves the new one's alone.
TEST(DefUseUpdate, ANewDefinitionLivesOnBesideOtherChannels) {
    // The labels split the code into three blocks, so that the new definition has to be carried
    // through the block called next to its reader.
    DefUseGraphs graphs("vec4 in layout(location=0) u;\nvec4 global x;\nvec4 global y;\n" +
                        mainOf("NOP\nLABEL next:\nMOV x.x, u\nLABEL last:\nMOV y, x.xyyy\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    NUR_Inst *added = graphs.inst(NUR_OP_NOP), *reader = graphs.inst(NUR_OP_MOV, 1);
    const uint32_t x = graphs.reg("x");
    ASSERT_EQ(tzcDU_AddNewDef(du, added, x, 1, NUR_ENABLE_XY, kBothHalves, nullptr, nullptr),
              TZC_OK);
    ASSERT_EQ(tzcDU_AddNewUsage(du, added, reader, reader->src[0], 0, x, 1, NUR_ENABLE_XY,
                                kBothHalves, nullptr),
              TZC_OK);
    // Takes the set at the start of the block, before the MOV has replaced x.x.
    const Defs live = liveSets(graphs).at(graphs.block("next")).first;
    EXPECT_TRUE(live.contains({added, x, 1}));
    // The link above names channel x too, but the MOV in this block overwrites it before the
    // reader, so it must not be live here.
    EXPECT_FALSE(live.contains({added, x, 0}));
}

// A store to an element that is known at run time only may write each of the array.
TEST(DefUseUpdate, ANewStoreReachesTheWholeArray) {
    DefUseGraphs graphs(
        "vec4 in layout(location=0) u;\nvec4[3] global a;\nvec4 global x;\n"
        "int global k;\n" +
        mainOf("STARR a, 1, u\nSTARR a, k, u\nLDARR x, a, 0\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    for (const int n : {0, 1}) {
        NUR_Inst* store = graphs.inst(NUR_OP_STARR, n);
        NUR_Inst* copy;
        // The copy goes behind the second store in both rounds. That store is number 1 again in
        // the second round only because the first copy has been deleted by then.
        ASSERT_EQ(NUR_Function_AddCopiedInstructionAfter(graphs.function("main"), store,
                                                         graphs.inst(NUR_OP_STARR, 1), 1, &copy),
                  TZC_OK);
        ASSERT_EQ(recordDefs(du, copy), TZC_OK);
        for (uint32_t i = 0; i < 3; ++i) {
            const uint32_t index = findDef(du, copy, graphs.reg("a") + i, 0);
            // With the constant index 1 only the middle element gets a definition; with k all
            // three do.
            ASSERT_EQ(index != NUR_NONE, n || i == 1);
            if (index == NUR_NONE) continue;
            // The flag tells a write that may hit the element from one that surely does.
            EXPECT_EQ((defAt(du, index)->useProperties & TZC_DEF_INDEXED_ARRAY) != 0, n == 1);
        }
        // Any channel will do.
        EXPECT_EQ(defAt(du, findDef(du, copy, graphs.reg("a") + 1, 255))->inst, copy);
        EXPECT_EQ(findDef(du, copy, graphs.reg("x"), 255), NUR_NONE);
        EXPECT_EQ(deleteInst(du, copy, nullptr), TZC_OK);
    }
}

// Behind a call any definition may count, and an EMIT gives its outputs free when it goes.
TEST(DefUseUpdate, CodeBehindACallAndBeforeAnEmit) {
    DefUseGraphs graphs(
        "vec4 in layout(location=0) u;\nvec4 out layout(location=0) o;\n"
        "vec4 global x;\n" +
        mainOf("MOV x, u\nCALL @f\nMOV o, u\nEMIT0\nRET") +
        "function @f(void)() {\nMOV x.x, u.y\nRET\n}\n");
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    TZC_DU_INFO* du = &graphs.du;
    NUR_Function* main = graphs.function("main");
    NUR_Inst* added;
    ASSERT_EQ(NUR_Function_AddInstructionAfter(main, NUR_OP_MOV, NUR_TYPE_FLOAT_X4,
                                               graphs.inst(NUR_OP_CALL), 1, &added),
              TZC_OK);
    // What stands in front of the call in its block is no nearer.
    NUR_Inst* before;
    // Repeats the first MOV directly in front of the call. It overwrites all of x, and would hide
    // the first one if only the nearest write counted.
    ASSERT_EQ(NUR_Function_AddCopiedInstructionBefore(main, graphs.inst(NUR_OP_MOV, 0),
                                                      graphs.inst(NUR_OP_CALL), 1, &before),
              TZC_OK);
    ASSERT_EQ(recordDefs(du, before), TZC_OK);
    NUR_Operand_SetSymbol(added->dest, main, findSymbol(graphs.shader.get(), "o")->id);
    NUR_Operand_SetEnable(added->dest, NUR_ENABLE_X);
    NUR_Operand_SetSymbol(added->src[0], main, findSymbol(graphs.shader.get(), "x")->id);
    NUR_Operand_SetSwizzle(added->src[0], NUR_SWIZZLE_XXXX);
    // The operand must have its symbol and swizzle by now, as they decide which register and
    // channel are looked up.
    ASSERT_EQ(recordUsage(du, added, added->src[0]), TZC_OK);
    const uint32_t usage = findUsage(du, added, added->src[0], 0);
    ASSERT_NE(usage, NUR_NONE);
    std::set<const NUR_Inst*> writers;
    for (const uint32_t def : defIndexesOf(usageAt(du, usage)))
        writers.insert(defAt(du, def)->inst);
    // All three writers of x.x are linked, including the first MOV and the one inside f.
    EXPECT_EQ(writers, (std::set<const NUR_Inst*>{graphs.inst(NUR_OP_MOV, 0), before,
                                                  graphs.inst(NUR_OP_MOV, 0, "f")}));

    NUR_Inst* emit = graphs.inst(NUR_OP_EMIT0);
    const uint32_t o = graphs.reg("o");
    // An EMIT has no source in the code for the outputs it reads, so outputOperand gives the key
    // under which such a usage is found.
    EXPECT_NE(findUsage(du, emit, outputOperand(o), 0), NUR_NONE);
    forgetUsages(du, emit);
    EXPECT_EQ(findUsage(du, emit, outputOperand(o), 0), NUR_NONE);
}

// Though it is the only one, it does not reach beyond the EMIT.
TEST(DefUseUpdate, ANewOutputOfAGeometryShaderMakesStale) {
    DefUseGraphs graphs("vec4 out layout(location=0) o;\nvec4 global x;\n" +
                        mainOf("MOV x, 1.0\nEMIT0\nRET"));
    // Set before the build, so that the analyses already see a geometry shader.
    graphs.shader->kind = NUR_SHADER_GEOMETRY;
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    const uint32_t flags = TZC_DEF_OUTPUT;
    ASSERT_EQ(tzcDU_AddNewDef(&graphs.du, graphs.inst(NUR_OP_MOV), graphs.reg("o"), 1, NUR_ENABLE_X,
                              kBothHalves, &flags, nullptr),
              TZC_OK);
    EXPECT_TRUE(isDuStale(&graphs.du));
}

TEST(DefUseUpdate, FailureToAddMakesStale) {
    DefUseGraphs graphs("vec4 global x;\n" + mainOf("MOV x, 1.0\nRET"));
    ASSERT_EQ(graphs.buildAll(), TZC_OK);
    // Two registers from NUR_NONE - 1 would include NUR_NONE itself, the value that stands for no
    // register. The call is refused, and the information counts as stale because the caller's
    // change is not recorded in it.
    EXPECT_EQ(tzcDU_AddNewDef(&graphs.du, graphs.inst(NUR_OP_MOV), NUR_NONE - 1, 2, NUR_ENABLE_X,
                              kBothHalves, nullptr, nullptr),
              TZC_ERR_INVALID_ARGUMENT);
    EXPECT_TRUE(isDuStale(&graphs.du));
}

}  // namespace
