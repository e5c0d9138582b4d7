// Reads what stands in functions: local variables and instructions.
#include <algorithm>

#include "bed/nur/text/reader.h"
#include "nur/code/intrinsics.h"
#include "nur/code/opcode_table.h"
#include "nur/views.h"

using namespace tzc;

namespace {

// Reads a function's body from text into its record, local variables and instructions alike.
// readBody sets function_ and the scanner's place, then asks for an opcode of the next word's
// name: if there is one, an instruction follows, otherwise a local declaration. readInstruction
// adds the record first and then fills suffixes, destination and sources in the order of the text.
// Labels are shared through the function's label map, where the first mention creates one and
// LABEL defines it. The table of names is built once, at the first call.
std::optional<uint32_t> findOpcode(const std::string& name) {
    static const std::map<std::string, uint32_t> opcodes = [] {
        std::map<std::string, uint32_t> names;
        for (uint32_t i = 0; i < NUR_OP_MAXOPCODE; ++i) names.emplace(NUR_OpcodeNames[i], i);
        return names;
    }();
    const auto found = opcodes.find(name);
    return found == opcodes.end() ? std::nullopt : std::optional(found->second);
}

// The destination of these holds a label, so readDest sends them to aimAtLabel and not to
// readOperand.
bool isJumpOrLabel(uint32_t opcode) {
    return opcode == NUR_OP_LABEL || opcode == NUR_OP_JMP || opcode == NUR_OP_JMPC ||
           opcode == NUR_OP_JMP_ANY;
}

}  // namespace

// Sets function_ first, because readLocal, readInstruction and label all add to the function it
// points to.
void ShaderReader::readBody(Function& function) {
    function_ = &function;
    scan_.moveTo(function.body);
    scan_.expect("{");
    while (!scan_.accept("}")) {
        if (scan_.atNumber()) {  // the instruction's number in a dump
            scan_.number();
            scan_.expect(":");
        }
        if (const auto opcode = findOpcode(scan_.peekWord())) {
            scan_.word();
            readInstruction(*opcode);
        } else {
            readLocal();
        }
    }
    // A jump may name a label that stands further down, as `JMPC.gt right` does, so a missing
    // LABEL shows only once the whole body is read.
    for (const auto& [name, label] : function.labels) {
        if (!label->definition) scan_.fail("no LABEL " + name + " in this function");
    }
}

// Shares readDeclaration and fillSymbol with the symbols of the shader, but checks for duplicates
// only among the names of this function.
void ShaderReader::readLocal() {
    const Declaration declaration = readDeclaration();
    const std::string name = scan_.dottedName();
    if (function_->symbols.count(name)) scan_.fail("there is a '" + name + "' already");
    uint32_t id;
    check(NUR_Function_AddLocalVariable(function_->record, name.c_str(), declaration.typeId, &id),
          "adding a local variable");
    function_->symbols[name] = id;
    fillSymbol(NUR_Function_GetSymFromId(function_->record, id), declaration);
    scan_.expect(";");
}

// ---------------------------------------------------------------- instructions

void ShaderReader::readInstruction(uint32_t opcode) {
    NUR_Inst* inst;
    // The type stays unknown until readDest can take it from the destination's symbol.
    check(NUR_Function_AddInstruction(function_->record, opcode, NUR_TYPE_UNKNOWN, &inst),
          "adding the instruction");
    readOpcodeSuffixes(inst);
    // Instructions have no closing sign: the end of the line, a `}` or a `#Loc` ends the operands.
    // Asking again is harmless, since only a `#Loc` is consumed, and the answer is then false.
    const auto goesOn = [&] {
        if (!scan_.moreInLine() || scan_.peekHere() == '}') return false;
        if (!scan_.acceptHere("#Loc")) return true;
        readSourceLocation(inst);
        return false;
    };
    const bool hasDest = inst->dest != nullptr;
    // A comma right here means that the destination is left out, and the sources follow it.
    if (hasDest && goesOn() && scan_.peekHere() != ',') readDest(inst);
    for (uint32_t i = 0; goesOn(); ++i) {
        // In `MUL r, v, s.x` a comma precedes both sources. Without a destination the first source
        // needs none, though one is accepted.
        if (hasDest || i || scan_.peekHere() == ',') scan_.expect(",");
        // Must come before readSource, which indexes inst->src without a check of its own.
        if (i >= inst->srcCount) scan_.fail("too many operands");
        readSource(inst, i);
    }
}

// Suffixes may come in any number. The condition names carry their dot, so `JMPC.gt` is looked up
// as `.gt`, and the place in the table is the value stored.
void ShaderReader::readOpcodeSuffixes(NUR_Inst* inst) {
    // The place in this list becomes threadMode, `t0` giving 2, so the order must not change.
    constexpr const char* kThreadModes[] = {"", "t0t1", "t0", "t1", "highpvec2"};
    while (scan_.acceptHere(".")) {
        const std::string word = scan_.word();
        const auto condition =
            std::find(std::begin(NUR_ConditionOpNames), std::end(NUR_ConditionOpNames), "." + word);
        const auto mode = std::find(std::begin(kThreadModes), std::end(kThreadModes), word);
        if (word == "pack") {
            inst->isPacked = 1;
        } else if (condition != std::end(NUR_ConditionOpNames)) {
            inst->condition = static_cast<uint32_t>(condition - NUR_ConditionOpNames);
        } else if (mode != std::end(kThreadModes)) {
            inst->threadMode = static_cast<uint32_t>(mode - kThreadModes);
        } else {
            scan_.fail("no condition '" + word + "'");
        }
    }
}

void ShaderReader::readSourceLocation(NUR_Inst* inst) {
    scan_.expect("(");
    inst->sourceFile = readInt();
    scan_.expect(",");
    inst->sourceLine = readInt();
    scan_.expect(",");
    inst->sourceColumn = readInt();
    scan_.expect(")");
}

// An instruction takes the type of its destination only if that is a symbol; for other kinds
// nothing is set here.
void ShaderReader::readDest(NUR_Inst* inst) {
    if (isJumpOrLabel(inst->opcode)) {
        aimAtLabel(inst);
        return;
    }
    readOperand(inst->dest);
    if (inst->dest->kind == NUR_OPND_SYMBOL) inst->typeId = inst->dest->typeId;
}

NUR_Label* ShaderReader::label(const std::string& name) {
    // A reference into the map, so the assignment below also stores the new label for later
    // mentions.
    NUR_Label*& label = function_->labels[name];
    if (!label) {
        uint32_t id;
        check(NUR_Function_AddLabel(function_->record, name.c_str(), &id), "adding the label");
        label = static_cast<NUR_Label*>(NUR_GetSymFromId(&function_->record->labelTable, id));
    }
    return label;
}

// LABEL makes the instruction the label's definition, while a jump is added to the label's list of
// referrers.
void ShaderReader::aimAtLabel(NUR_Inst* inst) {
    const std::string name = scan_.word();
    if (name.empty()) scan_.fail("expected a label");
    NUR_Label* target = label(name);
    NUR_Operand_SetLabel(inst->dest, target);
    if (inst->opcode == NUR_OP_LABEL) {
        // A definition already set means a second LABEL of that name; readBody relies on the same
        // field to find labels without one.
        if (target->definition) scan_.fail("the label '" + name + "' stands twice");
        target->definition = inst;
        scan_.acceptHere(":");
        return;
    }
    NUR_Link* cell;
    check(NUR_Function_NewLink(function_->record, &cell), "linking the jump");
    cell->reference = inst;
    NUR_Link_AddLink(&target->referrers, cell);
}

void ShaderReader::readSource(NUR_Inst* inst, uint32_t index) {
    // The place in this list is the number stored for the question: `SIZE` becomes 4.
    constexpr const char* kQuestions[] = {"UNKNOWN", "FORMAT", "ORDER",  "SIZE_LOD",
                                          "SIZE",    "LOD",    "LEVELS", "SAMPLES"};
    // One call reads the whole braced list, however many pairs it has.
    if (inst->opcode == NUR_OP_PHI || inst->opcode == NUR_OP_SPV_PHI) {
        readPhi(inst);
    } else if (inst->opcode == NUR_OP_INTRINSIC && index == 0) {
        const std::string name = scan_.word();
        const auto kind =
            std::find(std::begin(NUR_IntrinsicKindNames), std::end(NUR_IntrinsicKindNames), name);
        if (kind == std::end(NUR_IntrinsicKindNames)) scan_.fail("no intrinsic '" + name + "'");
        NUR_Operand_SetIntrinsic(inst->src[0],
                                 static_cast<uint32_t>(kind - NUR_IntrinsicKindNames));
    } else if (inst->opcode == NUR_OP_EXTCALL && index == 0) {
        uint32_t nameId;
        if (NUR_Shader_AddString(functionOf(inst)->shader, scan_.word().c_str(), &nameId))
            scan_.fail("no room for the name");
        NUR_Operand_SetName(inst->src[0], nameId);
    } else if (inst->opcode == NUR_OP_IMG_QUERY && index == 1) {
        const std::string name = scan_.word();
        const auto question = std::find(std::begin(kQuestions), std::end(kQuestions), name);
        if (question == std::end(kQuestions)) scan_.fail("an image has no '" + name + "'");
        NUR_Operand_SetImmediateUint(inst->src[1], static_cast<uint32_t>(question - kQuestions));
    } else {
        readOperand(inst->src[index]);
    }
}

// Collects the pairs first, because the array in the record is made for a known count: `{[t,
// left], [t.abs.neg, right]}` needs two. The labels may still lack their LABEL at this point.
void ShaderReader::readPhi(NUR_Inst* phi) {
    std::vector<NUR_PhiOperand> entries;
    scan_.expect("{");
    while (!scan_.accept("}")) {
        scan_.expect("[");
        NUR_Operand* value = newOperand();
        readOperand(value);
        scan_.expect(",");
        entries.push_back({value, label(scan_.word()), 0});
        scan_.expect("]");
        scan_.accept(",");
    }
    check(NUR_Function_AddPhiOperandArrayForInst(function_->record, phi,
                                                 static_cast<uint32_t>(entries.size())),
          "adding the phi operands");
    std::copy(entries.begin(), entries.end(), phi->src[0]->phi->operands);
}
