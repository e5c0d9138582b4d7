/*
 * Walks the tables, lists and instructions of a shader and collects a sentence for each broken
 * rule it meets, without stopping at the first. Symbols come first, then the shader's lists, then
 * its functions one by one: locals, links between instructions, the instructions with their
 * operands, and last the labels. A complaint gets the current place in front, which the walk keeps
 * up to date as it goes. Many rules are round trips: what an id, a register or a label leads to
 * has to lead back. Only a shader without complaints goes on to the check of its control flow.
 */
#include "bed/nur/checker.h"

#include <algorithm>
#include <cstdarg>
#include <map>
#include <set>

#include "bed/nur/flow_checker.h"
#include "nur/code/opcode_table.h"
#include "nur/symbol/reg_symbol.h"
#include "nur/type/table.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

using namespace tzc;

namespace {

// Good for a single run, because `run` moves the complaints out and the sets of functions and
// owners are not emptied.
class Checker {
  public:
    explicit Checker(const NUR_Shader* shader) : shader_(const_cast<NUR_Shader*>(shader)) {}

    std::vector<std::string> run() {
        checkSymbols();
        checkLists();
        // All functions have to be known before the first is checked, as its calls may name one
        // that comes later in the list.
        for (NUR_Function* function : functionsOf(shader_)) functions_.insert(function);
        if (shader_->mainFunction && !functions_.count(shader_->mainFunction)) {
            complain("the main function is not in the shader's list");
        }
        for (NUR_Function* function : functionsOf(shader_)) checkFunction(function);
        return std::move(complaints_);
    }

  private:
    // `this` counts as the first argument, so the format is the second and its values start at the
    // third. A text is cut after 255 characters; the place in front of it is not.
    void complain(const char* format, ...) __attribute__((format(printf, 2, 3))) {
        char text[256];
        va_list args;
        va_start(args, format);
        std::vsnprintf(text, sizeof text, format, args);
        va_end(args);
        complaints_.push_back(where_ + text);
    }

    const char* nameOf(const NUR_Symbol* symbol) const {
        return NUR_Symbol_GetNameString(shader_, symbol);
    }

    // ---- symbols

    void checkSymbols() {
        for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&shader_->symbalTable)) {
            if (symbol.kind == NUR_SYM_UNKNOWN) continue;
            where_ = "symbol " + std::to_string(symbol.id) + " " + nameOf(&symbol) + ": ";
            if (symbolAt(shader_, symbol.id) != &symbol) complain("its id names another symbol");
            if (symbol.flags & NUR_SYMFLAG_LOCAL) complain("is marked local");
            if (symbol.ownerShader != shader_) complain("belongs to another shader");
            checkSymbol(&symbol);
            if (symbol.kind != NUR_SYM_VIRREG) continue;
            // The register number has to lead back to this symbol. When two symbols claim register
            // 5, the lookup gives one id, and the other symbol gets the complaint.
            uint32_t id;
            (void)NUR_Shader_LookupVirRegSymId(shader_, symbol.regNumber, &id);
            if (id != symbol.id) complain("register %u leads elsewhere", symbol.regNumber);
            if (symbol.regNumber >= NUR_Shader_GetVirRegCount(shader_)) {
                complain("register %u was never handed out", symbol.regNumber);
            }
            if (symbol.variableId == NUR_NONE) continue;
            const NUR_Symbol* variable = variableOf(&symbol);
            if (!variable || variable->kind != NUR_SYM_VARIABLE)
                complain("register %u is of no variable", symbol.regNumber);
        }
        where_.clear();
    }

    // What holds for a function's own symbols as well.
    void checkSymbol(const NUR_Symbol* symbol) {
        if (hasName(symbol) && !findEntry(shader_->stringTable, symbol->nameId)) {
            complain("has no name");
        }
        // The type of a uniform can stand in its record.
        const bool hasOwnType = symbol->kind == NUR_SYM_UNIFORM && symbol->typeId == NUR_NONE;
        if (!hasOwnType && !typeAt(shader_, symbol->typeId)) complain("has no type");
        if (hasUniform(symbol) && (!symbol->uniform || symbol->uniform->symbolId != symbol->id)) {
            complain("its uniform record is not its own");
        }
        if (symbol->kind == NUR_SYM_CONST && !constantAt(shader_, symbol->constId)) {
            complain("has no constant");
        }
    }

    void checkLists() {
        // Makes a test for checkList. The returned lambda holds its own copy of the set, since
        // `allowed` is gone once the outer one returns.
        const auto isVariable = [](std::initializer_list<uint32_t> classes) {
            const std::set<uint32_t> allowed = classes;
            return [allowed](const NUR_Symbol* symbol) {
                return symbol->kind == NUR_SYM_VARIABLE && allowed.count(symbol->storageClass);
            };
        };
        const auto isOfKind = [](uint32_t kind) {
            return [kind](const NUR_Symbol* symbol) { return symbol->kind == kind; };
        };
        checkList("inputs", shader_->attributes, isVariable({NUR_STORAGE_IN, NUR_STORAGE_INOUT}));
        checkList("outputs", shader_->outputs, isVariable({NUR_STORAGE_OUT, NUR_STORAGE_INOUT}));
        checkList("patch inputs", shader_->perPatchInputs, isVariable({NUR_STORAGE_PATCH_IN}));
        checkList("patch outputs", shader_->perPatchOutputs, isVariable({NUR_STORAGE_PATCH_OUT}));
        checkList("globals", shader_->globals, isVariable({NUR_STORAGE_LOCAL, NUR_STORAGE_GLOBAL}));
        checkList("uniforms", shader_->uniforms, hasUniform);
        checkList("uniform blocks", shader_->uniformBlocks, isOfKind(NUR_SYM_UBO));
        checkList("storage blocks", shader_->storageBlocks, isOfKind(NUR_SYM_BUFFER));

        // A uniform's record holds its position in the list: with the ids {7, 9}, the record of
        // symbol 9 must say 1. A pass that takes an entry out has to renumber those after it.
        // Entries that have no symbol or no record are passed over here, as checkList and
        // checkSymbol report them.
        for (uint32_t i = 0; i < shader_->uniforms.count; ++i) {
            const NUR_Symbol* symbol = symbolAt(shader_, shader_->uniforms.ids[i]);
            if (symbol && hasUniform(symbol) && symbol->uniform && symbol->uniform->index != i) {
                complain("uniform %s does not know its place", nameOf(symbol));
            }
        }
    }

    // Looks at what is listed, not at what is left out: a symbol that belongs in the list and is
    // missing from it gives no complaint.
    template <class Test>
    void checkList(const char* what, const NUR_IdList& list, Test belongs) {
        std::set<uint32_t> seen;
        for (uint32_t id : idsOf(list)) {
            const NUR_Symbol* symbol = symbolAt(shader_, id);
            if (!symbol) {
                complain("the list of %s names no symbol with %u", what, id);
            } else if (!belongs(symbol)) {
                complain("%s does not belong in the list of %s", nameOf(symbol), what);
            }
            if (!seen.insert(id).second) complain("the list of %s holds %u twice", what, id);
        }
    }

    // ---- functions

    void checkFunction(NUR_Function* function) {
        // The order matters. Without a symbol there is no name for the complaints, and with broken
        // links a walk over the instructions might not end, so both cases leave early.
        function_ = function;
        const NUR_Symbol* symbol = symbolAt(shader_, function->symbolId);
        if (!symbol || symbol->kind != NUR_SYM_FUNCTION) {
            complain("a function has no symbol");
            return;
        }
        const std::string name = nameOf(symbol);
        where_ = name + ": ";
        if (symbol->function != function) complain("its symbol leads to another function");
        if (function->shader != shader_) complain("belongs to another shader");
        checkLocals();
        if (!checkLinks()) return;

        // The set is filled before the first instruction is checked, because a jump forward asks
        // for a label that comes later.
        inFunction_.clear();
        for (const NUR_Inst* inst : instsOf(function)) inFunction_.insert(inst);
        for (NUR_Inst* inst : instsOf(function)) {
            char place[64];
            // An opcode out of range takes the name at NUR_OP_MAXOPCODE, so that the table is not
            // read past its end; checkInst then complains about it.
            std::snprintf(place, sizeof place, ": %03u %s: ", inst->id,
                          NUR_OpcodeNames[std::min<uint32_t>(inst->opcode, NUR_OP_MAXOPCODE)]);
            where_ = name + place;
            inst_ = inst;
            checkInst(inst);
        }
        where_ = name + ": ";
        checkLabels();
        where_.clear();
    }

    // Local symbols are looked up in the function instead of the shader. Labels skip checkSymbol,
    // which would ask them for a type.
    void checkLocals() {
        for (const NUR_Symbol& symbol : BlockTableView<NUR_Symbol>(&function_->localSymbolTable)) {
            if (symbol.kind == NUR_SYM_UNKNOWN) continue;
            if (NUR_Function_GetSymFromId(function_, symbol.id) != &symbol) {
                complain("the id of %s names another symbol", nameOf(&symbol));
            }
            if (!(symbol.flags & NUR_SYMFLAG_LOCAL) || symbol.ownerFunction != function_) {
                complain("%s is not marked as its own", nameOf(&symbol));
            }
            if (symbol.kind != NUR_SYM_LABEL) checkSymbol(&symbol);
        }
        for (const NUR_IdList* list : {&function_->parameters, &function_->localVariables}) {
            for (uint32_t id : idsOf(*list)) {
                if (!NUR_Function_GetSymFromId(function_, id)) {
                    complain("a parameter or variable %#x is no symbol", id);
                }
            }
        }
    }

    // Whether the list of instructions can be walked at all.
    bool checkLinks() {
        // The count is the limit that ends the walk over a list that loops. If it says 3 and the
        // third instruction leads back to the first, `seen` reaches 4, the walk breaks off and the
        // result is false. The 4 in the complaint then means more than 3, not the true length.
        const uint32_t count = tzcBILST_GetNodeCount(&function_->insts);
        const NUR_Inst* previous = nullptr;
        uint32_t seen = 0;
        for (const NUR_Inst* inst = firstInst(function_); inst; inst = inst->next) {
            if (inst->prev != previous) complain("the link back from %03u is wrong", inst->id);
            if (++seen > count) break;
            previous = inst;
        }
        if (seen != count) complain("the list counts %u instructions and holds %u", count, seen);
        // After a walk that reached the end, `previous` is the last instruction, or null for an
        // empty list.
        if (seen <= count && lastInst(function_) != previous) complain("the list's end is wrong");
        // A list that is too short gets its complaint but can still be walked: with a count of 3
        // and 2 instructions the result is true.
        return seen <= count;
    }

    // ---- instructions

    void checkInst(NUR_Inst* inst) {
        // The early returns in this method stop it where going on would read wrong data: here,
        // opcodeInfo would be asked about an operation that does not exist.
        if (inst->opcode >= NUR_OP_MAXOPCODE) {
            complain("there is no such operation");
            return;
        }
        if (inst->inBlock) {
            if (!cfgOf(function_) || inst->block->cfg != cfgOf(function_)) {
                complain("is in a block of no graph of its function");
                return;
            }
        } else if (inst->function != function_) {
            complain("says that it is in another function");
            return;
        }
        if (inst->typeId != NUR_NONE && !typeAt(shader_, inst->typeId)) complain("has no type");

        const bool needsDest = opcodeInfo(inst->opcode).flags & NUR_OPF_HAS_DEST;
        if (needsDest != (inst->dest != nullptr)) {
            complain(needsDest ? "has no destination" : "has a destination");
        }
        if (inst->dest) {
            checkOwner(inst->dest, "the destination");
            checkDest(inst->dest);
        }
        if (inst->srcCount > NUR_MAX_SOURCES) {
            complain("has %u sources", inst->srcCount);
            return;
        }
        for (uint32_t i = 0; i < inst->srcCount; ++i) {
            const std::string what = "source " + std::to_string(i);
            if (!inst->src[i]) {
                complain("%s is missing", what.c_str());
                continue;
            }
            checkSource(inst->src[i], what, i);
        }
        checkJump(inst);
        checkArguments(inst);
    }

    // A NUR_OP_PARM has the called function as its destination and the arguments in its first
    // source. Two arguments for a function of three parameters lead to "gives 2 arguments to 3
    // parameters". Instructions of another shape are left to the other checks.
    void checkArguments(const NUR_Inst* inst) {
        if (inst->opcode != NUR_OP_PARM || !inst->dest || inst->dest->kind != NUR_OPND_FUNCTION ||
            !inst->srcCount || !inst->src[0] || inst->src[0]->kind != NUR_OPND_PARAMETERS ||
            !inst->src[0]->parameters) {
            return;
        }
        const auto given = static_cast<uint32_t>(argsOf(inst->src[0]->parameters).size());
        const uint32_t wanted = inst->dest->function->parameters.count;
        if (given != wanted) complain("gives %u arguments to %u parameters", given, wanted);
    }

    // An operand is in its function's table, in use, and in one place only.
    void checkOwner(const NUR_Operand* operand, const std::string& what) {
        // The first place that holds an operand is kept, so that the complaint can name both. The
        // map lives as long as the checker, which also finds an operand shared by two functions.
        // Sharing is forbidden because a change to the operand through one instruction would
        // change the other as well.
        const auto [place, isNew] = owners_.emplace(operand, where_ + what);
        if (!isNew) complain("%s is also %s", what.c_str(), place->second.c_str());
        if (findEntry(function_->operandTable, operand->id) != operand) {
            complain("%s is not of this function", what.c_str());
        }
        if (operand->kind == NUR_OPND_UNUSED) complain("%s was released", what.c_str());
    }

    void checkDest(const NUR_Operand* dest) {
        // These keep their label in the destination, as calls keep their function, so a value
        // there would leave them with nowhere to go.
        const bool isLabel = inst_->opcode == NUR_OP_LABEL || inst_->opcode == NUR_OP_JMP ||
                             inst_->opcode == NUR_OP_JMPC || inst_->opcode == NUR_OP_JMP_ANY;
        const bool isCallee = inst_->opcode == NUR_OP_CALL || inst_->opcode == NUR_OP_PARM;
        switch (dest->kind) {
            case NUR_OPND_LABEL:
                if (!isLabel) complain("writes to a label");
                return;
            case NUR_OPND_FUNCTION:
                if (!isCallee) complain("writes to a function");
                if (!functions_.count(dest->function))
                    complain("its function is not in the shader");
                return;
            case NUR_OPND_UNDEF:
            case NUR_OPND_SYMBOL:
            case NUR_OPND_VIRREG:
            case NUR_OPND_ARRAY:
            case NUR_OPND_FIELD:
                if (isLabel || isCallee) complain("leads nowhere");
                if (!dest->isDest) complain("its destination is not marked as one");
                checkContents(dest, "the destination");
                return;
            default:
                complain("its destination is of kind %u", dest->kind);
        }
    }

    void checkSource(const NUR_Operand* source, const std::string& what, uint32_t index) {
        checkOwner(source, what);
        if (source->kind != NUR_OPND_TEXLD && source->isDest) {
            complain("%s is marked as a destination", what.c_str());
        }
        switch (source->kind) {
            case NUR_OPND_LABEL:
            case NUR_OPND_FUNCTION:
                complain("%s is a place to jump to", what.c_str());
                break;
            // A phi or an intrinsic may stand only as source 0 of its own operations.
            case NUR_OPND_PHI:
                if (index || (inst_->opcode != NUR_OP_PHI && inst_->opcode != NUR_OP_SPV_PHI)) {
                    complain("%s is a phi's", what.c_str());
                }
                break;
            case NUR_OPND_INTRINSIC:
                if (index || inst_->opcode != NUR_OP_INTRINSIC) {
                    complain("%s is an intrinsic", what.c_str());
                }
                break;
            default:
                break;
        }
        checkContents(source, what);
    }

    // An operand inside another one; some slots may be empty.
    void checkInner(const NUR_Operand* operand, const std::string& what) {
        if (!operand) return;
        checkOwner(operand, what);
        checkContents(operand, what);
    }

    // Comes back to itself through checkInner for operands inside operands, so the index of an
    // array that is the base of another is reached too. `what` grows on the way, as in "source 1's
    // base's index".
    void checkContents(const NUR_Operand* operand, const std::string& what) {
        switch (operand->kind) {
            case NUR_OPND_SYMBOL:
            case NUR_OPND_VIRREG:
            case NUR_OPND_SAMPLER_INDEXING:
                checkSymbolOperand(operand, what);
                break;
            case NUR_OPND_IMMEDIATE:
            case NUR_OPND_CONST:
                if (!typeAt(shader_, operand->typeId)) complain("%s has no type", what.c_str());
                if (operand->kind == NUR_OPND_CONST && !constantAt(shader_, operand->constId)) {
                    complain("%s names no constant", what.c_str());
                }
                break;
            case NUR_OPND_PARAMETERS:
                if (!operand->parameters) break;
                for (const NUR_Operand* arg : argsOf(operand->parameters)) {
                    checkInner(arg, what + "'s argument");
                }
                break;
            case NUR_OPND_TEXLD:
                for (const NUR_Operand* slot : operand->texld)
                    checkInner(slot, what + "'s modifier");
                break;
            case NUR_OPND_ARRAY:
                checkInner(operand->base, what + "'s base");
                for (const auto* cell = operand->indexList; cell; cell = cell->next) {
                    checkInner(cell->operand, what + "'s index");
                }
                break;
            case NUR_OPND_FIELD:
                checkInner(operand->base, what + "'s base");
                break;
            case NUR_OPND_PHI:
                if (!operand->phi) break;
                for (const NUR_PhiOperand& entry : operandsOf(operand->phi)) {
                    checkInner(entry.value, what + "'s value");
                    // The value of an entry may be null, but its label may not: it ties the value
                    // to one way into the block.
                    if (!entry.label || !isLabelOfFunction(entry.label)) {
                        complain("%s names no label of the function", what.c_str());
                    }
                }
                break;
            default:
                break;
        }
    }

    void checkSymbolOperand(const NUR_Operand* operand, const std::string& what) {
        const NUR_Symbol* symbol = operand->symbol;
        if (!symbol) {
            complain("%s has no symbol", what.c_str());
            return;
        }
        // Values for a call are moved to and from the called function's parameters.
        const bool isLocal = symbol->flags & NUR_SYMFLAG_LOCAL;
        // The symbol found under the id must be this very object, not one that took its place. A
        // local one is looked up in the function that owns it, after a test that the shader still
        // has that function.
        const bool isReachable =
            isLocal ? functions_.count(symbol->ownerFunction) &&
                          NUR_Function_GetSymFromId(symbol->ownerFunction, symbol->id) == symbol
                    : symbolAt(shader_, symbol->id) == symbol;
        if (!isReachable) {
            complain("the symbol of %s is in no table", what.c_str());
            return;
        }
        if (!typeAt(shader_, operand->typeId)) complain("%s has no type", what.c_str());
        if (isIndexedByRegister(operand)) {
            const NUR_Symbol* index = symbolAt(shader_, indexSymbolId(operand));
            const bool isIndex =
                index && (index->kind == NUR_SYM_VARIABLE || index->kind == NUR_SYM_VIRREG ||
                          index->kind == NUR_SYM_UNIFORM);
            if (!isIndex) complain("the index of %s is no register", what.c_str());
        }
    }

    // ---- labels and jumps know each other

    bool isLabelOfFunction(const NUR_Label* label) const {
        return findEntry(function_->labelTable, label->id) == label;
    }

    // Checks the way from an instruction to its label, while checkLabels checks the way back.
    // Destinations of other kinds have nothing to check here.
    void checkJump(const NUR_Inst* inst) {
        if (!inst->dest || inst->dest->kind != NUR_OPND_LABEL) return;
        const NUR_Label* label = inst->dest->label;
        if (!label || !isLabelOfFunction(label)) {
            complain("its label is not of this function");
            return;
        }
        // The instruction that places a label is its definition and no jump, so it returns before
        // the count of referrers.
        if (inst->opcode == NUR_OP_LABEL) {
            if (label->definition != inst) complain("its label stands elsewhere");
            return;
        }
        if (!label->definition || !inFunction_.count(label->definition)) {
            complain("its label stands nowhere");
        }
        // The label must list the jump exactly once: 0 means that whoever goes through the
        // referrers misses it, and 2 that removing one entry leaves another behind.
        uint32_t count = 0;
        for (const NUR_Link* cell = label->referrers; cell; cell = cell->next) {
            count += cell->reference == inst;
        }
        if (count != 1) complain("its label lists it %u times", count);
    }

    // Catches entries that outlive their jump, say when a pass removes or redirects one and leaves
    // it in the list.
    void checkLabels() {
        for (const NUR_Inst* inst : instsOf(function_)) {
            if (inst->opcode != NUR_OP_LABEL || !inst->dest || inst->dest->kind != NUR_OPND_LABEL ||
                !inst->dest->label) {
                continue;
            }
            const NUR_Label* label = inst->dest->label;
            for (const NUR_Link* cell = label->referrers; cell; cell = cell->next) {
                const auto* jump = static_cast<const NUR_Inst*>(cell->reference);
                // The set is asked first, by address alone, so that jumpTarget does not read an
                // instruction that is no longer in the function.
                if (!inFunction_.count(jump) || jumpTarget(jump) != label) {
                    complain("the label of %03u lists what does not jump to it", inst->id);
                }
            }
        }
    }

    NUR_Shader* shader_;
    // Filled by `run`; called functions and the owners of local symbols are looked up in it.
    std::set<const NUR_Function*> functions_;
    NUR_Function* function_ = nullptr;
    const NUR_Inst* inst_ = nullptr;
    std::set<const void*> inFunction_;
    // Where each operand was first met, over all functions.
    std::map<const NUR_Operand*, std::string> owners_;
    // Put in front of a complaint: the symbol, or the function with the instruction.
    std::string where_;
    std::vector<std::string> complaints_;
};

}  // namespace

std::vector<std::string> checkShader(const NUR_Shader* shader) {
    std::vector<std::string> complaints = Checker(shader).run();
    // The graphs can be walked only over sound lists.
    return complaints.empty() ? checkFlow(shader) : complaints;
}
