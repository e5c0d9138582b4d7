/*
 * Walks through a legacy shader and gathers a line of text for each broken rule it meets. The
 * records and the links between them are checked first, and a complaint there ends the run. Then
 * routines, labels and variables fill tables: who owns an instruction, which label it uses, which
 * temps may be indexed. The walk over the instructions reads these tables and notes where jumps
 * lead. The check of the groups comes last, because it needs all of those targets.
 */
#include "bed/legacy/checker.h"

#include <map>
#include <set>

#include "legacy/shader/code/builder.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/temps.h"

using namespace tzc;

namespace {

// Good for one run, since neither tables nor complaints are cleared. It keeps the pointer and a
// view of the code, so the shader must outlive it and its code must not move meanwhile.
class Checker {
  public:
    explicit Checker(const ztSHADER* shader) : shader_(shader), code_(codeOf(shader)) {}

    std::vector<std::string> run() {
        records();
        // The rest follows links.
        if (!complaints_.empty()) return complaints_;
        // These three go before the instructions, which look things up in owners_, labelOf_,
        // ranges_ and tempCount_.
        routines();
        labels();
        findVariables();
        for (uint32_t index = 0; index < code_.size(); ++index) instruction(index);
        // A jump far down may lead back into an early group, so no group can be judged before all
        // instructions were seen.
        groups();
        return complaints_;
    }

  private:
    // Names the place for the complaints that follow, until it is set again: with "label" and 7
    // they start with "label 7: ".
    void at(const char* what, uint32_t index) { place_ = what + (" " + std::to_string(index)); }
    // Does not stop the caller. Code that relies on the condition needs a test of its own, or
    // returns with the complaint as jump() does.
    void expect(bool holds, const char* complaint) {
        if (!holds) complaints_.push_back(place_ + ": " + complaint);
    }

    // An empty slot is allowed and skipped. What is special to one kind of record is left to more,
    // which gets the record and its slot.
    template <class Record, class More>
    void members(const char* what, Record* const* array, uint32_t count, uint32_t size,
                 uint32_t magic, uint32_t firstIndex, More more) {
        at(what, count);
        expect(count <= size, "more records than slots");
        for (uint32_t position = 0; position < count; ++position) {
            if (!array[position]) continue;
            at(what, position);
            expect(array[position]->magic == magic, "the magic is wrong");
            // Compared in 16 bits, whatever type the record keeps its index in. With a firstIndex
            // of 2, the record in slot 3 must say 5.
            expect(uint16_t(array[position]->index) == uint16_t(firstIndex + position),
                   "its index is not its position");
            more(array[position], position);
        }
    }

    template <class Record>
    void tree(Members<Record> all, const Record* record, int32_t position) {
        // A link is a position in the same list, or -1 for none.
        for (const int16_t link :
             {record->firstChild, record->nextSibling, record->prevSibling, record->parent})
            expect(link == -1 || (all.at(link) && link != position), "a link leads nowhere");
        // The first child is compared with this record and a sibling with the next one, so that
        // together a whole row of children must name the same parent.
        if (const Record* child = all.at(record->firstChild))
            expect(child->parent == position, "its child has another parent");
        if (const Record* next = all.at(record->nextSibling))
            expect(next->parent == record->parent, "its sibling has another parent");
        expect(!sl::hasTypeId(record) || record->type < ztTYPE_COUNT, "no such type");
        expect((record->arrayDimCount > 0) == (record->arrayLengths != nullptr),
               "dimensions without lengths");
    }

    // Members of a uniform block are uniforms and those of a storage block are variables, so the
    // caller hands over the list to search. The address uniform is found by its number instead.
    template <class Block, class Record>
    void block(const Block* block, Members<Record> members) {
        const int16_t first = block->description.firstMember;
        expect(first == -1 || members.at(first), "no such member");
        expect(block->uniformIndex == -1 || sl::uniformByNumber(shader_, block->uniformIndex),
               "no such address uniform");
    }

    void records() {
        const ztSHADER& s = *shader_;
        at("shader", s.id);
        expect(s.magic == ztSHADER_MAGIC, "the magic is wrong");
        expect(s.lastInstruction <= s.codeCount, "more instructions than slots");
        const auto io = [&](const auto* record, uint32_t) {
            expect(record->type < ztTYPE_COUNT, "no such type");
            expect(record->ioBlockIndex == -1 || ioBlocksOf(&s).at(record->ioBlockIndex),
                   "no such block");
        };
        members("attribute", s.attributes, s.attributeCount, s.attributeArraySize,
                ztATTRIBUTE_MAGIC, 0, io);
        members("output", s.outputs, s.outputCount, s.outputArraySize, ztOUTPUT_MAGIC, 0, io);
        // Numbers of uniforms start behind those set aside for the arguments of kernels, so slot 0
        // has the number maxKernelFunctionArgs.
        members("uniform", s.uniforms, s.uniformCount, s.uniformArraySize, ztUNIFORM_MAGIC,
                s.maxKernelFunctionArgs,
                [&](const ztUNIFORM* uniform, uint32_t i) { tree(uniformsOf(&s), uniform, i); });
        members(
            "variable", s.variables, s.variableCount, s.variableArraySize, ztVARIABLE_MAGIC, 0,
            [&](const ztVARIABLE* variable, uint32_t i) { tree(variablesOf(&s), variable, i); });
        members("uniform block", s.uniformBlocks, s.uniformBlockCount, s.uniformBlockArraySize,
                ztUNIFORM_BLOCK_MAGIC, 0, [&](auto* one, uint32_t) { block(one, uniformsOf(&s)); });
        members("storage block", s.storageBlocks, s.storageBlockCount, s.storageBlockArraySize,
                ztSTORAGE_BLOCK_MAGIC, 0,
                [&](auto* one, uint32_t) { block(one, variablesOf(&s)); });
        members("io block", s.ioBlocks, s.ioBlockCount, s.ioBlockArraySize, ztIO_BLOCK_MAGIC, 0,
                [](auto*, uint32_t) {});
    }

    void routines() {
        owners_.resize(code_.size() + 1);
        std::set<uint32_t> labels;
        for (const ztFUNCTION* routine : routinesOf(shader_)) {
            place_ = routine->name;
            const ztKERNEL_FUNCTION* kernel = sl::asKernel(routine);
            expect(labels.insert(routine->label).second, "another has its label");
            expect(!kernel || kernel->shader == shader_, "it belongs to another shader");
            for (const ztFUNCTION_ARGUMENT& argument : argumentsOf(routine))
                expect(
                    argument.variableIndex == -1 || variablesOf(shader_).at(argument.variableIndex),
                    "an argument has no such variable");
            // A function without code and the main kernel own nothing. Their entries stay null,
            // which jump() and source() take as code outside of any routine.
            if (!routine->codeLength || (kernel && kernel->isMain)) continue;
            // Added in 64 bits, since a start near the top of 32 bits would wrap around and seem
            // to fit.
            const bool fits = uint64_t{routine->codeStart} + routine->codeLength <= code_.size();
            expect(fits, "it ends behind the code");
            expect(!kernel || kernel->codeEnd - routine->codeStart <= routine->codeLength,
                   "its body ends outside it");
            for (uint32_t index = routine->codeStart; fits && index < sl::codeEndOf(routine);
                 ++index) {
                // One overlap ends the whole pass. Routines after it get no owners, so complaints
                // about calls to them may merely follow from this one.
                if (owners_[index]) return expect(false, "it overlaps another");
                owners_[index] = routine;
            }
        }
    }

    void labels() {
        forEachLabel(shader_, [&](const ztLABEL* label) {
            at("label", label->id);
            expect(ztSHADER_FindLabel(shader_, label->id, nullptr), "it cannot be found");
            // A label may stand right behind the last instruction, so the size of the code itself
            // is still allowed.
            expect(label->defined == ztLABEL_UNDEFINED || label->defined <= code_.size(),
                   "it lies behind the code");
            expect(!label->function || label->function->codeStart == label->defined,
                   "its function starts elsewhere");
            // Keyed by the instruction that uses the label, so that jump() finds it without a
            // search.
            for (const ztLABEL_USER* user : Chain(label->users))
                if (sl::usesLabel(shader_, label, user)) labelOf_[user->index] = label;
        });
    }

    void findVariables() {
        tempCount_ = ztSHADER_GetTempCount(shader_);
        // A file does not say which registers the inputs have.
        hasInputRegisters_ = shader_->flags & ztSHADER_FLAG_HW_REGISTERS &&
                             attributesOf(shader_).find([](const ztATTRIBUTE* attribute) {
                                 // One attribute with a register is enough to show that they were
                                 // assigned; from then on source() wants one for each attribute
                                 // that is read.
                                 return attribute->inputIndex >= 0;
                             });
        for (const ztVARIABLE* variable : variablesOf(shader_))
            if (!(variable->flags & ztVARIABLE_FLAG_UNUSED))
                ranges_.push_back(sl::tempRangeOf(variable));
        // The end lies one behind the last register: an output at temp 4 with two registers gives
        // 4 and 6.
        for (const ztOUTPUT* output : outputsOf(shader_))
            ranges_.push_back({output->tempIndex, output->tempIndex + sl::registerCountOf(output)});
    }

    void jump(uint32_t index) {
        const ztSL_INSTRUCTION& inst = code_[index];
        uint32_t target = inst.target.index;
        const auto label = labelOf_.find(index);
        // A defined label beats the number in the instruction. A call whose label is undefined
        // goes on with its own number, which may be the label of a function without code.
        if (label != labelOf_.end() && label->second->defined != ztLABEL_UNDEFINED)
            target = label->second->defined;
        else if (label != labelOf_.end() && sl::isJump(inst))
            return expect(false, "its label is not defined");

        if (inst.opcode == ztSL_CALL) {
            // The target must be the very first instruction of a routine, not just some place
            // inside one.
            const bool startsRoutine =
                target < code_.size() && owners_[target] && owners_[target]->codeStart == target;
            const auto isDeclared = [&](const ztFUNCTION* routine) {
                return routine->label == target && !routine->codeLength;
            };
            return expect(startsRoutine || routinesOf(shader_).find(isDeclared),
                          "it calls no function");
        }
        const ztFUNCTION* owner = owners_[index];
        // The end itself is a valid target: code from 10 up to 15 may jump to 10 through 15, where
        // 15 leaves it.
        expect(owner ? target >= owner->codeStart && target <= sl::codeEndOf(owner)
                     : target <= shader_->codeCount,
               "it jumps out of its code");
        jumpedTo_.insert(target);
    }

    void source(uint32_t index, const sl::Source& source) {
        expect(source.kind < ztSL_KIND_COUNT && source.indexMode <= ztSL_INDEXED_W,
               "no such source");
        if (source.kind == ztSL_KIND_ATTRIBUTE) {
            const ztATTRIBUTE* attribute = attributesOf(shader_).at(source.number());
            expect(attribute, "no such attribute");
            expect(!attribute || attribute->inputIndex >= 0 || !hasInputRegisters_,
                   "its attribute has no register");
        }
        if (source.kind == ztSL_KIND_OUTPUT)
            expect(outputsOf(shader_).at(source.number()), "no such output");
        // A number that no uniform has may still be an argument, but just of the kernel that owns
        // this instruction.
        if (!source.isUniform() || sl::uniformByNumber(shader_, source.number())) return;
        const ztKERNEL_FUNCTION* kernel = owners_[index] ? sl::asKernel(owners_[index]) : nullptr;
        expect(kernel && uniformArgumentsOf(kernel).at(source.number()), "no such uniform");
    }

    void instruction(uint32_t index) {
        const ztSL_INSTRUCTION& inst = code_[index];
        if (inst.opcode == ztSL_NOP) return;
        at("instruction", index);
        expect(inst.opcode < ztSL_OPCODE_COUNT, "no such opcode");
        expect(inst.target.condition < ztSL_CONDITION_COUNT, "no such condition");
        if (sl::roleOf(inst) == sl::Role::Jump) jump(index);
        if (sl::roleOf(inst) == sl::Role::Written)
            expect(inst.target.enable, "it writes no component");
        for (const uint32_t which : {0, 1}) source(index, sl::sourceOf(inst, which));
        // The checks below count in temps and ranges of variables, which do not apply once the
        // operands name hardware registers.
        if (shader_->flags & ztSHADER_FLAG_HW_REGISTERS) return;
        for (const sl::TempUse& use : sl::tempsOf(inst)) {
            if (use.role == sl::Role::Named) continue;
            expect(use.temp < tempCount_, "a temp above the count");
            const auto holdsIt = [&](const sl::TempRange& range) { return range.holds(use.temp); };
            // A plain use names its register and needs only the count. An indexed one may reach
            // others, so it has to start within a variable or an output.
            expect(!use.isIndexed || std::ranges::any_of(ranges_, holdsIt),
                   "an index into no variable");
        }
    }

    void groups() {
        for (uint32_t first = 0, end; first < code_.size(); first = end) {
            // The end must lie behind first, or this loop would never finish.
            end = sl::groupEnd(code_, first);
            at("instruction", first);
            const uint32_t opcode = code_[first].opcode;
            const bool needsPartner = sl::hasFlag(code_[first], sl::kTextureModifier) ||
                                      opcode == ztSL_IMAGE_SAMPLER || opcode == ztSL_BITRANGE ||
                                      opcode == ztSL_BITRANGE1 || opcode == ztSL_BITEXTRACT ||
                                      opcode == ztSL_BITINSERT;
            expect(!needsPartner || end > first + 1, "its partner is missing");
            // The first instruction may be a target, the rest may not: of a group from 4 to 7, a
            // jump may reach 4 but neither 5 nor 6. All must have the same owner too.
            for (uint32_t inside = first + 1; inside < end; ++inside)
                expect(!jumpedTo_.count(inside) && owners_[inside] == owners_[first],
                       "its group is entered in the middle");
        }
    }

    const ztSHADER* shader_;
    const std::span<const ztSL_INSTRUCTION> code_;
    // By instruction, null where no routine was entered.
    std::vector<const ztFUNCTION*> owners_;
    std::map<uint32_t, const ztLABEL*> labelOf_;
    std::set<uint32_t> jumpedTo_;
    std::vector<sl::TempRange> ranges_;
    uint32_t tempCount_ = 0;
    bool hasInputRegisters_ = false;
    std::string place_;
    std::vector<std::string> complaints_;
};

}  // namespace

std::vector<std::string> checkShader(const ztSHADER* shader) {
    return Checker(shader).run();
}
