// The one way for the compiler to write ztSL:
//
//     sl::Emitter code(shader);
//     for (uint32_t index : loads) {
//         code.before(index);
//         const sl::Source scaled = code.compute(ztSL_MUL, ztSL_ENABLE_XY, coordinate, size);
//         sl::setSource(shader->code[index], 1, scaled);
//     }
//     return code.finish();
//
// What goes between instructions is kept until finish() and then inserted in one pass, so until
// then all indices, and the array, stay as they are. What goes to the end is appended at once, and
// may be mixed with the builder's calls, such as ztSHADER_BeginFunction. The first failure is kept,
// and later calls do nothing.
#pragma once

#include "legacy/shader/code/insert.h"
#include "legacy/shader/memory.h"
#include "legacy/shader/operand.h"

namespace tzc::sl {

class Emitter {
  public:
    // It starts at the end.
    explicit Emitter(ztSHADER* shader) : shader_(shader) {}

    // Where the following instructions go. Those for one place keep their order.
    Emitter& at(uint32_t index, Entry entry);
    // They become a part of the instruction: whoever comes to it runs them first.
    Emitter& before(uint32_t index) { return at(index, kAllEnter); }
    // Only who comes from the instruction runs them.
    Emitter& after(uint32_t index) { return at(index + 1, kNobodyEnters); }
    Emitter& atEnd();
    void setLocation(uint32_t srcLoc) { srcLoc_ = srcLoc; }

    Target newTemp(uint32_t format, uint32_t enable, uint32_t precision = ztPRECISION_HIGH);

    // Each gives the source that reads its result.
    Source emit(uint32_t opcode, const Target& target = {}, const Source& a = {},
                const Source& b = {});
    Source mov(const Target& target, const Source& a) { return emit(ztSL_MOV, target, a); }
    // Computes into a new temp with the format and precision of `a`.
    Source compute(uint32_t opcode, uint32_t enable, const Source& a, const Source& b = {}) {
        return emit(opcode, newTemp(a.format, enable, a.precision), a, b);
    }
    // A whole record. A jump in it names an instruction by its present index.
    void add(const ztSL_INSTRUCTION& inst) { put(inst, Use::Plain); }

    // Jumps to labels need a ztSHADER_Pack afterwards; calls of a function with code do not.
    uint32_t newLabel();
    void define(uint32_t label);
    void jump(uint32_t label, uint32_t condition = ztSL_ALWAYS, const Source& a = {},
              const Source& b = {});
    void call(const ztFUNCTION* function);
    void ret() { emit(ztSL_RET); }

    // Keeps the first failure of something else with its own.
    void check(ztSTATUS status) {
        if (!failed(status_) && failed(status)) status_ = status;
    }
    ztSTATUS finish();  // inserts what waits, and is at the end again

  private:
    enum class Use : uint8_t {
        Plain,
        NamesLabel,
        DefinesLabel
    };

    struct Pending {
        Gap gap;
        uint32_t order;
        Use use;
        ztSL_INSTRUCTION inst;
    };

    void put(const ztSL_INSTRUCTION& inst, Use use);
    ztSTATUS append(const ztSL_INSTRUCTION& inst, Use use);
    ztSTATUS store(uint32_t index, const ztSL_INSTRUCTION& inst, Use use);
    ztSTATUS insertPending();

    ztSHADER* shader_;
    Scratch<Pending> pending_;
    Gap place_{};
    bool isAtEnd_ = true;
    uint32_t srcLoc_ = 0;
    ztSTATUS status_ = ztSTATUS_OK;
};

}  // namespace tzc::sl
