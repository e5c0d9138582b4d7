// What the steps of one conversion to NUR share. Temp t becomes the virtual register t, and the
// registers of the attributes follow those of the temps.
#pragma once

#include "legacy/convert/types.h"
#include "legacy/shader/operand.h"
#include "legacy/shader/views.h"
#include "nur/code/questions.h"
#include "nur/emitter.h"
#include "nur/shader/legacy_flags.h"
#include "nur/type/table.h"
#include "support/map.h"
#include "tzc/caps.h"
#include "tzc/nur/api.h"

namespace tzc::convert {

// Flags that only converted shaders have, beside kShaderKeepsResults. The conversion itself asks
// for kShaderQueriesImages; the others are only stored with the shader.
enum : uint32_t {
    kShaderNeedsInt64 = 0x200,
    kShaderLegacyBit13 = 0x400,
    kShaderHasMain = 0x8000000,
    kShaderQueriesImages = 0x40000000,
};

// The flags of a block that both sides number alike.
inline constexpr uint32_t kSharedBlockFlags =
    NUR_BLOCK_UNSIZED | NUR_BLOCK_SHARED | NUR_BLOCK_MATCHED;

// One ztSL instruction, or the end of the code.
struct CodePlace {
    NUR_Function* owner;  // null in a function that is left out
    NUR_Label* label;     // null where no jump leads
};

struct TempFacts {
    NUR_Function* user;    // the first function whose code names it; null if none does
    bool hasSeveralUsers;  // other functions name it too
    bool isArgument;
    uint8_t indices;  // components that are read as an index
    bool hasIntegerIndex;
};

// Tells apart the ztSL opcodes that become the same NUR opcode, until the patterns have run.
enum Variant : uint8_t {
    kPlain = 0,
    // TEXLD: a modifier of the next load
    kBias = 1,
    kGradient,
    kLod,
    kGather,
    kFetchMS,
    kWholeCoordinates,
    kWholeCoordinatesLod,
    // STARR
    kStoresTarget = 1,
    kStoresSource,
    kWritesImage,
    kWritesImage3D,
    kStoresLocally,
    // CONVERT
    kToFloat = 1,
    kToInteger,
    // MUL
    kFusable = 1,
    // ARCTRIG
    kFirstHalf = 1,
    kSecondHalf,
};

struct Conversion {
    ztSHADER* shader;
    NUR_Shader* nur;
    const ztHW_CAPS* caps;
    TZC_MM* mm;
    bool halfAsFloat = false;      // OpenCL computes its halves as floats
    bool countsArePacked = false;  // an operand with a packedCount gets a packed type
    bool hasFullLinker = false;
    uint32_t nextAttributeReg = 0;
    NUR_Function* main = nullptr;

    // Null for what has no symbol.
    Vector<NUR_Symbol*> registers{mm};   // by temp
    Vector<NUR_Symbol*> attributes{mm};  // these three by position
    Vector<NUR_Symbol*> outputs{mm};
    Vector<NUR_Symbol*> uniforms{mm};
    Vector<int32_t> indexingEnds{mm};  // for each uniform, the last that an index into it can reach
    Vector<CodePlace> places{mm};
    Vector<TempFacts> temps{mm};
    Map<const ztFUNCTION*, NUR_Function*> functions{mm};
    Map<const NUR_Inst*, Variant> variants{mm};

    uint32_t typeOf(uint32_t format, uint32_t components, bool packed = false) const {
        return _tzcConv_GetTypeFromFormat(format, components, packed, halfAsFloat);
    }
};

inline NUR_Symbol* symbolIn(const Vector<NUR_Symbol*>& map, int64_t position) {
    return static_cast<uint64_t>(position) < map.size() ? map[position] : nullptr;
}

// ---- symbols.cpp

// The name of the built-in, or the given one where the id is 0.
TZC_ERR addName(NUR_Shader* nur, int32_t builtinId, const char* name, uint32_t* outNameId);
TZC_ERR _tzcConv_AddDecoratedName(Conversion& c, uint32_t nameId, const char* suffix,
                                  uint32_t number, uint32_t* outNameId);
// Direct3D may call an input and an output of a stage alike, and in NUR only one of them can have
// the name. So what is known outside by its location alone, an attribute or a colour, gets another
// one, which lies in `room`.
using IoNameRoom = char[24];
const char* nameInNur(const ztSHADER* shader, const ztATTRIBUTE* input, IoNameRoom& room);
const char* nameInNur(const ztSHADER* shader, const ztOUTPUT* output, IoNameRoom& room);
// "scope::name"
TZC_ERR _tzcConv_MakeScopedName(Conversion& c, const char* scope, const char* name,
                                uint32_t* outNameId);
TZC_ERR addSymbol(NUR_Shader* nur, uint32_t kind, uint32_t nameId, uint32_t typeId,
                  uint32_t storage, NUR_Symbol** outSymbol);
// A name that is taken gets the number behind it.
TZC_ERR addNumberedSymbol(Conversion& c, uint32_t kind, uint32_t nameId, uint32_t number,
                          uint32_t typeId, uint32_t storage, NUR_Symbol** outSymbol);
// Blocks of one name share their type, so the field may be there already.
TZC_ERR addField(NUR_Shader* nur, uint32_t structId, uint32_t nameId, uint32_t typeId,
                 NUR_Symbol** outField);
// Type and precision count when the register is new.
TZC_ERR _tzcConv_GetTempVirReg(Conversion& c, uint32_t temp, uint32_t typeId, uint32_t precision,
                               NUR_Symbol** outReg);
TZC_ERR convertAttributes(Conversion& c);
TZC_ERR convertOutputs(Conversion& c);
TZC_ERR convertIoBlocks(Conversion& c);
TZC_ERR convertFeedback(Conversion& c);
// The type of one register of a legacy type.
uint32_t rowTypeOf(const Conversion& c, uint32_t legacyType);
// The registers from `first` to `end` that have no owner become the owner's.
TZC_ERR bindRegisters(Conversion& c, const NUR_Symbol* owner, uint32_t first, uint32_t end,
                      uint32_t rowType, uint32_t precision, uint32_t storage);
// Enters the registers of an output in the shader's list of them.
TZC_ERR listOutputRegisters(Conversion& c, const NUR_Symbol* output);

// ---- variable_types.cpp

// The first temp of its first leaf; ztNO_TEMP when that has none.
uint32_t _tzcConv_GetVariableFirstTemp(const ztSHADER* shader, const ztVARIABLE* variable);
// Sets precision, address space and qualifiers.
void describeVariable(NUR_Symbol* symbol, const ztVARIABLE* variable);
// Makes the type, with those of all members.
TZC_ERR typeOfVariable(Conversion& c, const ztVARIABLE* variable, uint32_t* outTypeId);
// A wide vector of OpenCL is declared as an array of its parts. Gives the length that is left.
int32_t _tzcConv_FoldCLArrayIntoVector(const Conversion& c, const ztVARIABLE* variable,
                                       uint32_t* typeId);

// ---- variables.cpp

// Needs the functions and the outputs.
TZC_ERR convertVariables(Conversion& c);

// ---- uniforms.cpp, uniform_types.cpp

TZC_ERR convertUniforms(Conversion& c);
// Adds the uniform and those behind it on the same level as fields, each with what it holds.
TZC_ERR addFields(Conversion& c, uint32_t structId, int32_t firstMember);

// ---- blocks.cpp

// Uniform blocks and storage blocks. Needs the uniforms.
TZC_ERR convertBlocks(Conversion& c);
// Passes know the memory of a work group, and its address, by a name of their own.
const char* nameInNur(const ztSTORAGE_BLOCK* block);

// ---- functions.cpp

// Makes the functions and main, and notes which of them owns each instruction and names each temp.
TZC_ERR convertFunctions(Conversion& c);
// Gives the functions their parameters, and kernels what is known of them. Needs the uniforms and
// variables.
TZC_ERR convertParameters(Conversion& c);

// ---- vision.cpp

// Whether the callee stands for one instruction of the vision extension, which is then written.
bool writeVisionCall(Conversion& c, Emitter& code, const ztSL_INSTRUCTION& call);

// ---- code.cpp

TZC_ERR convertCode(Conversion& c);

// ---- patterns/stage.cpp

TZC_ERR applyPatterns(Conversion& c);

}  // namespace tzc::convert
