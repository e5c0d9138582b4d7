// Copies of instructions, and jumps that change their target.
#include <vector>

#include "test_shader.h"

namespace tzc::test {
namespace {

// Builds instructions by hand in the function "main" of a fragment shader, copies them or
// redirects their jumps, and checks what hangs on the results. The fixture's helpers make the
// instructions, operands and labels and wire up the links between them. collect and symbolsOf then
// walk the operands below an instruction, so that a test can compare an original with its copy.
// The function and both symbols come from the shader, so the shader has to be declared before
// them. The last test works one level higher, on a basic block it sets up on the stack.
struct InstCopy : testing::Test {
    TestShader shader{NUR_SHADER_FRAGMENT};
    NUR_Function* function = shader.function("main");
    const NUR_Symbol* variable =
        shader.add(NUR_SYM_VARIABLE, "v", NUR_TYPE_FLOAT_X4, NUR_STORAGE_GLOBAL);
    const NUR_Symbol* other =
        shader.add(NUR_SYM_VARIABLE, "w", NUR_TYPE_FLOAT_X4, NUR_STORAGE_GLOBAL);

    // Adds at the end of the function, so the order of calls is the order of the instructions. A
    // failure is recorded by EXPECT_EQ, as ASSERT_EQ cannot be used in a function that returns a
    // value.
    NUR_Inst* inst(uint32_t opcode, uint32_t typeId = NUR_TYPE_FLOAT_X4) {
        NUR_Inst* made = nullptr;
        EXPECT_EQ(NUR_Function_AddInstruction(function, opcode, typeId, &made), 0u);
        return made;
    }
    NUR_Operand* operand() {
        NUR_Operand* made = nullptr;
        EXPECT_EQ(NUR_Function_NewOperand(function, &made), 0u);
        NUR_Operand_SetSymbol(made, function, variable->id);
        return made;
    }
    // Adds two symbol operands, bias and offset, to what symbolsOf finds. They sit one level down,
    // so a copy that stops at the modifier itself would share them.
    NUR_Operand* texldModifier() {
        NUR_Operand* made = nullptr;
        EXPECT_EQ(NUR_Function_NewOperand(function, &made), 0u);
        NUR_Operand_SetTexldBias(made, operand());
        NUR_Operand_SetTexldOffset(made, operand());
        return made;
    }
    // Ties both directions: the instruction's dest names the label, and the label's definition
    // names the instruction. AddLabel hands out just an id, so the entry is looked up in the
    // table.
    NUR_Label* label(NUR_Inst* definition) {
        uint32_t id = NUR_NONE;
        EXPECT_EQ(NUR_Function_AddLabel(function, nullptr, &id), 0u);
        auto* made = static_cast<NUR_Label*>(findEntry(function->labelTable, id));
        NUR_Operand_SetLabel(definition->dest, made);
        made->definition = definition;
        return made;
    }
    // Setting the label on the jump's dest is one half. The label also has to list the jump among
    // its referrers, and the tests count those links.
    NUR_Inst* jumpTo(NUR_Label* target) {
        NUR_Inst* jump = inst(NUR_OP_JMP, 0);
        NUR_Operand_SetLabel(jump->dest, target);
        NUR_Link* cell;
        EXPECT_EQ(NUR_Function_NewLink(function, &cell), 0u);
        cell->reference = jump;
        NUR_Link_AddLink(&target->referrers, cell);
        return jump;
    }
    std::string nameOf(const NUR_Function* of, const NUR_Label* label) {
        return textAt(shader, NUR_Function_GetSymFromId(of, label->symbolId)->nameId);
    }

    // Every symbol operand below an instruction's sources.
    void collect(NUR_Operand* from, std::vector<NUR_Operand*>& found) {
        // Slots of a texld modifier that are not set hold null and end the walk here.
        if (!from) return;
        if (from->kind == NUR_OPND_SYMBOL) found.push_back(from);
        if (from->kind == NUR_OPND_TEXLD) {
            // Texld parts, parameters and phi values are operands themselves, so each is walked in
            // turn. An intrinsic's parameter may be a texld modifier with symbols of its own.
            for (NUR_Operand* part : from->texld) collect(part, found);
        }
        if (from->kind == NUR_OPND_PARAMETERS) {
            for (NUR_Operand* arg : argsOf(from->parameters)) collect(arg, found);
        }
        if (from->kind == NUR_OPND_PHI) {
            for (NUR_PhiOperand& phi : operandsOf(from->phi)) collect(phi.value, found);
        }
    }
    std::vector<NUR_Operand*> symbolsOf(NUR_Inst* of) {
        std::vector<NUR_Operand*> found;
        for (NUR_Operand* source : sourcesOf(of)) collect(source, found);
        return found;
    }
};

// What hangs on the copy is its own: it can change, and both can go, in either order.
TEST_F(InstCopy, SharesNothing) {
    // Three symbols in all: the sampler in source 0, then the bias and the offset of the modifier.
    NUR_Inst* texld = inst(NUR_OP_TEXLD);
    NUR_Operand_SetSymbol(texld->src[0], function, variable->id);
    NUR_Inst_SetSource(texld, 2, texldModifier());

    // Four symbols: two plain arguments, and the bias and offset below the third.
    NUR_Inst* intrinsic = inst(NUR_OP_INTRINSIC);
    NUR_Parameters* args;
    ASSERT_EQ(NUR_Function_NewParameters(function, 3, &args), 0u);
    NUR_Operand_SetSymbol(args->args[0], function, variable->id);
    NUR_Operand_SetSymbol(args->args[1], function, variable->id);
    (void)NUR_Function_FreeOperand(function, args->args[2]);
    // The operand that came with the list in this slot has just been given back, because this
    // assignment overwrites the pointer to it.
    args->args[2] = texldModifier();
    NUR_Operand_SetIntrinsic(intrinsic->src[0], NUR_INTRIN_TEXLD);
    NUR_Operand_SetParameters(intrinsic->src[1], args);

    NUR_Inst* phi = inst(NUR_OP_PHI);
    ASSERT_EQ(NUR_Function_AddPhiOperandArrayForInst(function, phi, 2), 0u);
    for (NUR_PhiOperand& value : operandsOf(phi->src[0]->phi)) value.value = operand();

    // The flag varies which of the two goes first, so that both orders of deletion are covered.
    struct {
        NUR_Inst* from;
        size_t symbolCount;
        bool deletesOriginalFirst;
    } const cases[] = {{texld, 3, true}, {intrinsic, 4, false}, {phi, 2, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.from->opcode);
        // Set before the copy is made, so that the comparisons below ask whether the copy takes
        // over its original's state.
        c.from->condition = NUR_COND_GT;
        c.from->resOpType = NUR_RESOP_SAMPLE_BIAS;
        c.from->sourceLine = 12;
        NUR_Inst* copy;
        ASSERT_EQ(NUR_Function_AddCopiedInstructionAfter(function, c.from, c.from, 0, &copy), 0u);
        EXPECT_EQ(copy->control, c.from->control);
        EXPECT_EQ(copy->sourceLocation, c.from->sourceLocation);

        const std::vector<NUR_Operand*> originals = symbolsOf(c.from);
        const std::vector<NUR_Operand*> copies = symbolsOf(copy);
        EXPECT_EQ(originals.size(), c.symbolCount);
        ASSERT_EQ(copies.size(), c.symbolCount);
        // Every copied operand is pointed at the other variable. If one of them were shared, the
        // check of the originals that follows would find that variable there too.
        for (NUR_Operand* changed : copies) {
            EXPECT_EQ(changed->symbol, variable);
            NUR_Operand_SetSymbol(changed, function, other->id);
        }
        for (const NUR_Operand* original : originals) EXPECT_EQ(original->symbol, variable);

        EXPECT_EQ(NUR_Function_DeleteInstruction(function, c.deletesOriginalFirst ? c.from : copy),
                  TZC_OK);
        // The survivor's operands must outlast the deletion. Copies still name the other variable,
        // originals the first one. The operands of the deleted instruction are not read again.
        for (const NUR_Operand* kept : c.deletesOriginalFirst ? copies : originals) {
            EXPECT_EQ(kept->symbol, c.deletesOriginalFirst ? other : variable);
        }
        EXPECT_EQ(NUR_Function_DeleteInstruction(function, c.deletesOriginalFirst ? copy : c.from),
                  TZC_OK);
    }
    // All three originals were added before the loop, and each round removes one of them with its
    // copy, so nothing may be left.
    EXPECT_FALSE(firstInst(function));
}

TEST_F(InstCopy, LabelsAndJumps) {
    NUR_Inst* definition = inst(NUR_OP_LABEL, 0);
    NUR_Label* target = label(definition);
    NUR_Inst* jump = jumpTo(target);
    NUR_Inst* copy;
    // Within one function the copy of a jump goes to the same label and is entered as a referrer,
    // which takes the count from one to two.
    ASSERT_EQ(NUR_Function_AddCopiedInstructionBefore(function, jump, jump, 0, &copy), 0u);
    EXPECT_EQ(jumpTarget(copy), target);
    EXPECT_EQ(NUR_Link_Count(target->referrers), 2u);
    EXPECT_TRUE(NUR_Link_Contains(target->referrers, copy));

    // A label has one definition, so copying the instruction that defines it has to make a second
    // label and leave the first with its own.
    ASSERT_EQ(NUR_Function_AddCopiedInstructionAfter(function, definition, jump, 0, &copy), 0u);
    const NUR_Label* second = copy->dest->label;
    EXPECT_NE(second, target);
    EXPECT_EQ(second->definition, copy);
    EXPECT_EQ(target->definition, definition);
    // A find result of 0 means the new name begins with the old one and "_dup". More may follow.
    EXPECT_EQ(nameOf(function, second).find(nameOf(function, target) + "_dup"), 0u);

    // in another function the jump still names the old label, until somebody maps it
    NUR_Function* elsewhere = shader.function("elsewhere");
    // Gives the other function an instruction to insert in front of.
    NUR_Inst* end;
    ASSERT_EQ(NUR_Function_AddInstruction(elsewhere, NUR_OP_RET, 0, &end), 0u);
    ASSERT_EQ(NUR_Function_AddCopiedInstructionBefore(elsewhere, jump, end, 0, &copy), 0u);
    EXPECT_EQ(jumpTarget(copy), target);
    // Still the two jumps of the first function: a copy made elsewhere is not entered as a
    // referrer.
    EXPECT_EQ(NUR_Link_Count(target->referrers), 2u);
    ASSERT_EQ(NUR_Function_AddCopiedInstructionBefore(elsewhere, definition, end, 0, &copy), 0u);
    EXPECT_EQ(copy->dest->label->definition, copy);
    EXPECT_EQ(target->definition, definition);
}

// Runs the function out of memory in the middle of a copy. The failed attempt must leave nothing
// behind, neither a bare instruction nor one with part of its operands.
TEST_F(InstCopy, LeavesNoHalfCopies) {
    NUR_Inst* texld = inst(NUR_OP_TEXLD);
    NUR_Operand_SetSymbol(texld->src[0], function, variable->id);
    NUR_Inst_SetSource(texld, 2, texldModifier());
    const size_t symbolCount = symbolsOf(texld).size();

    NUR_Inst* copy;
    // Counts the original. If two copies succeed and the third fails, this ends at 3, and three
    // instructions must be in the function.
    uint32_t expected = 1;
    // From here on no new memory is to be had, so copies succeed until what the pools already hold
    // is used up. The operands are built before this, as they need memory too.
    shader->pool.allocators.allocate = [](size_t) -> void* { return nullptr; };
    while (!NUR_Function_AddCopiedInstructionAfter(function, texld, texld, 0, &copy)) ++expected;
    EXPECT_EQ(copy, nullptr);
    uint32_t count = 0;
    for (NUR_Inst* found : instsOf(function)) {
        ++count;
        ASSERT_EQ(symbolsOf(found).size(), symbolCount);
    }
    EXPECT_EQ(count, expected);
}

TEST_F(InstCopy, JumpsChangeTheirTarget) {
    NUR_Label* oldTarget = label(inst(NUR_OP_LABEL, 0));
    NUR_Inst* first = jumpTo(oldTarget);
    NUR_Inst* second = jumpTo(oldTarget);
    NUR_Inst* target = inst(NUR_OP_MOV);

    // The target has no label in front of it, so one must be made and inserted directly before it,
    // behind the second jump.
    ASSERT_EQ(NUR_Inst_ChangeJmpTarget(first, target), 0u);
    NUR_Label* made = jumpTarget(first);
    EXPECT_EQ(made->definition, target->prev);
    EXPECT_EQ(uint32_t{target->prev->opcode}, uint32_t{NUR_OP_LABEL});
    EXPECT_EQ(target->prev->prev, second);

    // the label that is there now serves again
    ASSERT_EQ(NUR_Inst_ChangeJmpTarget(second, target), 0u);
    // Asking for the target a jump already has must change nothing: the referrers below stay at
    // two, one for each jump.
    ASSERT_EQ(NUR_Inst_ChangeJmpTarget(second, target), 0u);
    EXPECT_EQ(jumpTarget(second), made);
    EXPECT_EQ(target->prev->prev, second);
    EXPECT_EQ(NUR_Link_Count(made->referrers), 2u);
    EXPECT_EQ(NUR_Link_Count(oldTarget->referrers), 0u);

    // When the target is itself a label instruction, its own label is used and no new one is put
    // before it.
    ASSERT_EQ(NUR_Inst_ChangeJmpTarget(first, oldTarget->definition), 0u);
    EXPECT_EQ(jumpTarget(first), oldTarget);
    EXPECT_TRUE(NUR_Link_Contains(oldTarget->referrers, first));
}

TEST_F(InstCopy, JoinsTheBlockOfItsOriginal) {
    // Block, graph and node are linked by hand up to the function, so that the function can be
    // found from an instruction that lies in the block.
    TZC_CALL_GRAPH_NODE node = {};
    node.function = function;
    node.cfg.owner = &node;
    NUR_Inst* original = inst(NUR_OP_MOV);
    TZC_BASIC_BLOCK block = {};
    block.cfg = &node.cfg;
    block.first = block.last = original;
    block.instCount = 1;
    original->block = &block;
    original->inBlock = 1;

    // The first round leaves the copy outside the block, which still ends with the original and
    // counts 1. The second takes it in, so the copy becomes the last and the count is 2.
    for (uint32_t keepBlock : {0, 1}) {
        NUR_Inst* copy;
        ASSERT_EQ(NUR_Function_AddInstructionAfter(function, NUR_OP_MOV, original->typeId, original,
                                                   0, &copy),
                  0u);
        ASSERT_EQ(NUR_Inst_Copy(copy, original, keepBlock), 0u);
        EXPECT_EQ(copy->inBlock, keepBlock);
        EXPECT_EQ(functionOf(copy), function);
        EXPECT_EQ(block.last, keepBlock ? copy : original);
        EXPECT_EQ(block.instCount, 1 + keepBlock);
    }
    // In front of all others it is the block's first.
    NUR_Inst* copy;
    ASSERT_EQ(NUR_Function_AddInstructionBefore(function, NUR_OP_MOV, original->typeId, original, 0,
                                                &copy),
              0u);
    ASSERT_EQ(NUR_Inst_Copy(copy, original, 1), 0u);
    EXPECT_EQ(block.first, copy);
    // The original, the copy behind it from the second round, and this one. The copy from the
    // first round does not count.
    EXPECT_EQ(block.instCount, 3u);
}

}  // namespace
}  // namespace tzc::test
