// What the steps of one conversion from NUR share. The virtual register r becomes the temp r, or
// after register allocation the temp with the number of its hardware register.
#pragma once

#include "legacy/convert/conversion.h"
#include "support/dumper.h"

namespace tzc::convert {

// ---- uniforms.cpp

// Null for what is no uniform, or one that the legacy shader does not know.
ztUNIFORM* counterpartOf(const ztSHADER* shader, const NUR_Symbol* symbol);
// Adds the blocks and uniforms that passes have made, and notes what has become of the others. The
// shader keeps its code unless the legacy generator comes next, which needs more uniforms.
ztSTATUS updateUniforms(ztSHADER* shader, NUR_Shader* nur, uint32_t linkFlags, bool keepsCode);
// Notes where the uniforms lie, once they have been allocated.
void mapUniforms(ztSHADER* shader, const NUR_Shader* nur, uint32_t linkFlags);

// ---- interface.cpp

// The variable of an attribute or an output; its name counts where the id is 0.
NUR_Symbol* findVariable(NUR_Shader* nur, int32_t builtinId, const char* name);

// ---- code.cpp

// Replaces the functions and the code. When an instruction has no form they stay as they are.
ztSTATUS replaceCode(ztSHADER* shader, NUR_Shader* nur);

// ---- operands.cpp, places.cpp

// Collects the new code, and makes its operands. An operand may need instructions of its own, so
// all are made before the first instruction of a group. The first failure is kept.
class BackWriter {
  public:
    BackWriter(ztSHADER* shader, NUR_Shader* nur, TZC_MM* mm) : shader(shader), nur(nur), mm(mm) {}

    ztSTATUS prepare();
    // What follows belongs to this instruction.
    void begin(const NUR_Inst* inst);

    // None for an operand that is not there. An index is that of LDARR or STARR.
    sl::Source _tzcConvBack_AddSource(const NUR_Operand* operand,
                                      const NUR_Operand* index = nullptr);
    sl::Target target(const NUR_Operand* dest, const NUR_Operand* index = nullptr);
    sl::Source sampler(const NUR_Operand* operand);
    // The number by which a temp stands for a sampler.
    void writeSamplerNumber(const sl::Target& target, const NUR_Operand* sampler,
                            const NUR_Operand* element);

    // The temp has the enable, format and precision of `like`. After register allocation the next
    // instruction may use it again, unless `isOwn` is set.
    sl::Target _tzcConvBack_NewTemp(const sl::Target& like, bool isOwn = false);
    // Gives what reads the result.
    sl::Source _tzcConvBack_AddOpcode(uint32_t opcode, const sl::Target& target = {},
                                      const sl::Source& a = {}, const sl::Source& b = {});

    uint32_t _tzcConvBack_GetRegister(const NUR_Symbol* symbol, const NUR_Operand* operand);
    uint32_t _tzcConvBack_GetEnable(const NUR_Operand* dest) const;
    uint32_t _tzcConvBack_GetFormat(uint32_t typeId);

    void check(ztSTATUS result) {
        if (!failed(status) && failed(result)) status = result;
    }
    void checkErr(TZC_ERR err) { check(tzcERR_ErrToStatus(err)); }
    void refuse() { check(ztSTATUS_INVALID_ARGUMENT); }

    ztSHADER* const shader;
    NUR_Shader* const nur;
    TZC_MM* const mm;
    ztSTATUS status = ztSTATUS_OK;
    uint32_t tempCount = 0;
    Vector<ztSL_INSTRUCTION> code{mm};
    Vector<const NUR_Symbol*> indexedRegs{mm};  // whose arrays need a variable

  private:
    // With the number of the uniform, attribute or temp, and the row of an attribute.
    uint32_t _tzcConvBack_GetSourceKind(const NUR_Operand* operand, uint32_t* outNumber,
                                        uint32_t* outRow);
    uint32_t _tzcConvBack_GetSwizzle(const NUR_Operand* operand) const;
    sl::Source _tzcConvBack_GetIndexRegister(const NUR_Operand* operand, const NUR_Operand* index,
                                             int32_t* offset);
    // The operand that lies so far behind the base, or where the index leads.
    template <class Operand>
    Operand placed(Operand base, int32_t offset, sl::Source index);
    sl::Source inSymbol(const NUR_Operand* operand, const NUR_Operand* index);
    sl::Source inConstant(const NUR_Operand* operand);
    sl::Source inMovedVector(const uint64_t (&values)[4], uint32_t components, uint32_t format);
    sl::Source inNewUniform(const NUR_Operand* operand, const NUR_Const* constant);
    sl::Source immediate(uint64_t bits, uint32_t format);
    void findAttributes();
    void noteHowTempsAreWritten();
    bool servesAsIndex(const sl::Source& index) const;
    void addInput(const NUR_Symbol* input);

    const NUR_Inst* inst_ = nullptr;
    uint32_t samplerFormat_ = ztSL_INT;               // of the number that stands for a sampler
    Map<const NUR_Symbol*, int32_t> attributes_{mm};  // -1: the input lies in a temp
    // By virtual register: as floats, as integers, or both. Empty after register allocation.
    Vector<uint8_t> writtenAs_{mm};
    Map<const NUR_Const*, ztUNIFORM*> constantUniforms_{mm};
    Vector<uint32_t> sharedTemps_{mm};  // which each instruction may take anew
    uint32_t sharedTempsTaken_ = 0;
};

// ---- instructions.cpp

// A jump or a call is the last instruction that is written, and gets its target from the caller.
void _tzcConvBack_ConvertInstruction(BackWriter& writer, const NUR_Inst* inst);

}  // namespace tzc::convert
