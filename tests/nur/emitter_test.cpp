/*
 * Writes instructions through an Emitter, placed before an instruction or at a function's start,
 * and compares the shader's text with what the calls should have made. Values are what an
 * instruction reads and a Dest is what it writes. Failures are kept inside the emitter and come
 * out of finish, so calls can be chained without checks.
 */
#include "nur/emitter.h"

#include <gmock/gmock.h>

#include "analysis/def_use/upkeep.h"
#include "bed/nur/checker.h"
#include "opt/judge.h"
#include "tzc/nur/create.h"

using namespace tzc;

namespace {

TEST(Emitter, WritesWhatItReadsLike) {
    const ShaderPtr shader = smallShader("MOV o.yz, a.abs.wzyx");
    NUR_Inst* move = firstInst(shader->mainFunction);
    Emitter code = Emitter::before(move);
    const Value source = move->src[0];
    // Channels are picked through the swizzle already there: in wzyx the second letter is z and
    // the fourth is x, hence a.abs.neg.zx.
    const Value sum = code.add(NUR_TYPE_FLOAT_X2, source.swizzled("yw").negated(), 0.5f);
    // This only makes the label, so the jump can name it; place puts it into the code later.
    NUR_Label* done = code.newLabel("done");
    code.jumpIf(NUR_COND_LT, sum.y(), 0.0f, done);
    // only sets the mask of the move's o.yz to w, while reading the same operand as a Value still
    // reaches z.
    code.into(Dest(move->dest).only(NUR_ENABLE_W)).mul(sum.x(), Value(move->dest).z());
    code.place(done);
    ASSERT_EQ(code.finish(), TZC_OK);
    EXPECT_EQ(codeOf(shader.get()),
              "ADD r0.xy, a.abs.neg.zx, 0.5; JMPC.lt done, r0.y, 0.0; MUL o.w, r0.x, o.z; LABEL "
              "done:; MOV o.yz, a.abs.zy");
    EXPECT_THAT(checkShader(shader.get()), testing::IsEmpty());
}

TEST(Emitter, SignsGoWhereTheyCount) {
    const ShaderPtr shader = smallShader("MOV o, a");
    NUR_Operand* source = firstInst(shader->mainFunction)->src[0];
    source->modifier = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;
    source->modifierOrder = NUR_MODORDER_NEG_FIRST;
    Emitter code = Emitter::atStart(shader->mainFunction);
    // The inner minus vanishes under the absolute value, so one negation gives -|a| and a second
    // gives |a|.
    const Value negative = Value(source).negated();  // of |-a|
    NUR_Label* done = code.newLabel("done");
    code.jumpIf(NUR_COND_LZ, negative.x(), done);
    code.mov(NUR_TYPE_FLOAT_X4, negative);
    code.mov(NUR_TYPE_FLOAT_X4, negative.negated());
    code.place(done);
    ASSERT_EQ(code.finish(), TZC_OK);
    EXPECT_THAT(codeOf(shader.get()),
                testing::StartsWith("JMPC.lz done, a.abs.neg.x; MOV r0, a.abs.neg; MOV r1, a.abs; "
                                    "LABEL done:"));
    EXPECT_EQ(firstInst(shader->mainFunction)->src[0]->modifierOrder, NUR_MODORDER_ABS_FIRST);
}

TEST(Emitter, KeepsTheFirstFailureAndWritesNoMore) {
    const ShaderPtr shader = smallShader("MOV o, a");
    Emitter code = Emitter::atStart(shader->mainFunction);
    code.check(TZC_ERR_TOO_SHORT);
    code.check(TZC_ERR_FAILURE);
    // Calls after a failure still return something to pass on but add no code, and the first error
    // outlasts the second.
    code.jumpIf(NUR_COND_EQ, code.mov(NUR_TYPE_INT, 1), 0, code.newLabel());
    EXPECT_EQ(code.finish(), TZC_ERR_TOO_SHORT);
    EXPECT_EQ(codeOf(shader.get()), "MOV o, a");
}

TEST(Emitter, KeepsDefUseUp) {
    const ShaderPtr shader = smallShader("MOV s, a; MOV s.x, b; MOV o, s");
    const auto doubleTheSource = [](TZC_PASS_WORKER* worker) {
        TZC_TRY(require(worker, TZC_PASS_NEEDS_DU_CHAINS));
        NUR_Inst* move = lastInst(shaderOf(worker)->mainFunction)->prev;
        Emitter code = Emitter::before(move, upkeep(worker->duInfo));
        const Value doubled = code.add(NUR_TYPE_FLOAT_X4, move->src[0], move->src[0]);
        const Value halved = code.mul(NUR_TYPE_FLOAT_X4, doubled, 0.5f);
        TZC_TRY(code.finish());
        // The old use must be forgotten while the operand still names it; once storeIn has
        // replaced it, the new one is recorded.
        forgetUsage(worker->duInfo, move, move->src[0]);
        halved.storeIn(move->src[0]);
        return recordUsage(worker->duInfo, move, move->src[0]);
    };
    const Pass pass = {"test", doubleTheSource, [](TZC_PASS_PROPERTY*, void*) {},
                       [](TZC_PASS_WORKER*) { return 1u; }};
    EXPECT_EQ(judge(shader.get(), {pass}), "");
}

// An operand has no room for the mark of a local id.
TEST(Emitter, ALocalIndexIsNotTakenForAnother) {
    const ShaderPtr shader = smallShader("MOV o, arr", "", 1);
    uint32_t id;
    ASSERT_EQ(NUR_Function_AddLocalVariable(shader->mainFunction, "local", NUR_TYPE_UINT, &id),
              TZC_OK);
    NUR_Operand* source = firstInst(shader->mainFunction)->src[0];
    const auto* model = findSymbol(shader.get(), "k");
    // The mask keeps just the local mark of id and puts it on the id of k. If the mark were
    // dropped without a word, the index would read as k itself.
    NUR_Operand_SetRelIndexing(source, model->id | (id & NUR_ID_LOCAL));
    source->indexMode = NUR_INDEX_X;
    EXPECT_THAT(checkShader(shader.get()), testing::Contains(testing::HasSubstr("is no register")));
}

}  // namespace
