/*
 * Checks that checkShader is silent on a sound shader and complains about each kind of damage. The
 * table in FindsDamage pairs a part of the expected complaint with a function that breaks one
 * thing, and the loop reads the shader anew before each row, so that no damage carries over. The
 * damage functions look shader_ up when they are called, not when the table is built, and so work
 * on the fresh shader.
 */
#include "bed/nur/checker.h"

#include <gmock/gmock.h>

#include <functional>

#include "bed/chip.h"
#include "bed/nur/rich_shader.h"
#include "bed/nur/text/shader_text.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

using namespace tzc;
using testing::Contains;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

class Checker : public testing::Test {
  protected:
    void SetUp() override {
        useChip();
        shader_ = readShader(kRichShader);
    }

    // Gives the first instruction of main with this opcode, or null. The rows below use the result
    // without a check, so main of kRichShader must keep one of each opcode that they name.
    NUR_Inst* inst(uint32_t opcode) const {
        for (NUR_Inst* inst : instsOf(findFunction(shader_.get(), "main"))) {
            if (inst->opcode == opcode) return inst;
        }
        return nullptr;
    }

    ShaderPtr shader_;
};

TEST_F(Checker, FindsNothingInASoundShader) {
    EXPECT_THAT(checkShader(shader_.get()), IsEmpty());
}

TEST_F(Checker, FindsDamage) {
    const struct {
        const char* complaint;
        std::function<void()> damage;
    } cases[] = {
        {"LOAD: source 1 is also main: 001 MOV: source 0",
         [&] { inst(NUR_OP_LOAD)->src[1] = inst(NUR_OP_MOV)->src[0]; }},
        {"TEXLD: source 2's modifier was released",
         [&] {
             // Only the operand is released; nothing here clears the entry in texld that still
             // points to it.
             NUR_Function* main = findFunction(shader_.get(), "main");
             (void)NUR_Function_FreeOperand(main,
                                            inst(NUR_OP_TEXLD)->src[2]->texld[NUR_TEXLD_BIAS]);
         }},
        {"LOAD: source 0 is missing", [&] { inst(NUR_OP_LOAD)->src[0] = nullptr; }},
        {"LOAD: source 0 is marked as a destination",
         [&] { inst(NUR_OP_LOAD)->src[0]->isDest = 1; }},
        {"LOAD: the symbol of source 0 is in no table",
         [&] {
             // The copy equals the real symbol and differs only in its address, so nothing but a
             // comparison of identity finds it. It is static because the operand still points to
             // it after this function has returned.
             static NUR_Symbol stray;
             stray = *inst(NUR_OP_LOAD)->src[0]->symbol;
             inst(NUR_OP_LOAD)->src[0]->symbol = &stray;
         }},
        {"LOAD: source 0 has no type", [&] { inst(NUR_OP_LOAD)->src[0]->typeId = 5000; }},
        {"ADD: the index of source 1 is no register",
         [&] { NUR_Operand_SetRelIndexing(inst(NUR_OP_ADD)->src[1], 0xffff); }},
        {"LOAD: its destination is of kind 12",
         [&] { NUR_Operand_SetImmediateInt(inst(NUR_OP_LOAD)->dest, 1); }},
        {"LOAD: says that it is in another function",
         [&] { inst(NUR_OP_LOAD)->function = findFunction(shader_.get(), "shade"); }},
        {"LOAD: is in a block of no graph", [&] { inst(NUR_OP_LOAD)->inBlock = 1; }},
        {"JMPC: its label lists it 0 times",
         [&] {
             // One direction is cut, the other stays: the jump still names the label.
             NUR_Label* label = inst(NUR_OP_JMPC)->dest->label;
             NUR_Link_RemoveLink(&label->referrers, inst(NUR_OP_JMPC));
         }},
        {"lists what does not jump to it",
         [&] { inst(NUR_OP_JMPC)->dest->label = inst(NUR_OP_JMP)->dest->label; }},
        {"JMPC: its label stands nowhere",
         [&] { inst(NUR_OP_JMPC)->dest->label->definition = nullptr; }},
        {"the link back from", [&] { inst(NUR_OP_LOAD)->prev = nullptr; }},
        {"the list counts", [&] { findFunction(shader_.get(), "main")->insts.countWord += 2; }},
        {"uniform tint does not know its place",
         [&] { findSymbol(shader_.get(), "tint")->uniform->index = 9; }},
        {"color does not belong in the list of outputs",
         [&] { shader_->outputs.ids[0] = findSymbol(shader_.get(), "color")->id; }},
        {"t: has no type", [&] { findSymbol(shader_.get(), "t")->typeId = 5000; }},
        {"the id of s names another symbol",
         [&] {
             // The table is left as it is, while the symbol found through it now carries another
             // id.
             NUR_Function* shade = findFunction(shader_.get(), "shade");
             NUR_Function_GetSymFromId(shade, shade->localVariables.ids[0])->id = NUR_ID_LOCAL;
         }},
    };
    for (const auto& [complaint, damage] : cases) {
        shader_ = readShader(kRichShader);
        damage();
        // One damage may bring several complaints; the named one must be among them.
        EXPECT_THAT(checkShader(shader_.get()), Contains(HasSubstr(complaint)));
    }
}

}  // namespace
