// Copies functions from NUR libraries into a shader, with all that they name and call. The cost is
// that of what is copied, whatever the size of a library, which is only read.
#pragma once

#include "nur/views.h"
#include "support/map.h"

namespace tzc {

class Importer {
  public:
    Importer(NUR_Shader* shader, TZC_MM* mm, bool prefersOwn = true)
        : shader_(shader),
          prefersOwn_(prefersOwn),
          functions_(mm),
          symbols_(mm),
          labels_(mm),
          withoutBody_(mm) {}

    // A copy of the library's function. One that the shader itself has under that name is given in
    // its place, but not without `prefersOwn`: then it is only a namesake. What several libraries
    // have under one name is the same, and is copied once.
    TZC_ERR getFunction(NUR_Shader* library, const char* name, NUR_Function** outFunction);

  private:
    // map...() gives what stands for the original in the shader, and makes it if need be. add...()
    // always makes a new one.

    // ---- importer.cpp: functions and their code
    NUR_Function* findInShader(const char* name) const;
    NUR_Function* findCopy(const char* name) const;
    TZC_ERR mapFunction(const NUR_Function* original, NUR_Function** outFunction);
    TZC_ERR addFunction(const NUR_Function* original, NUR_Function** outFunction);
    TZC_ERR copyBody(const NUR_Function* original, NUR_Function* function);
    TZC_ERR copyInstruction(const NUR_Inst* original, NUR_Function* function);
    TZC_ERR copyOperand(const NUR_Operand* from, NUR_Function* function, NUR_Operand** to);
    TZC_ERR mapLabel(const NUR_Label* original, NUR_Function* function, NUR_Label** outLabel);

    // ---- symbols.cpp: types, constants, symbols
    TZC_ERR mapType(uint32_t typeId, uint32_t* outId);
    TZC_ERR mapValueType(uint32_t typeId, uint32_t* outId);
    TZC_ERR mapConstant(uint32_t constId, uint32_t* outId);
    TZC_ERR mapSymbol(const NUR_Symbol* original, NUR_Symbol** outSymbol);
    TZC_ERR mapVariable(const NUR_Symbol* original, NUR_Symbol** outVariable);
    TZC_ERR addVariable(const NUR_Symbol* original, NUR_Function* owner, NUR_Symbol** outVariable);
    TZC_ERR giveRegisters(const NUR_Symbol* original, NUR_Symbol* variable);
    TZC_ERR shareRegisters(const NUR_Symbol* original, NUR_Symbol* variable);
    TZC_ERR mapRegister(const NUR_Symbol* original, NUR_Symbol** outReg);
    TZC_ERR copyRun(uint32_t number);
    TZC_ERR addUniform(const NUR_Symbol* original, NUR_Symbol** outUniform);

    NUR_Shader* shader_;
    const bool prefersOwn_;
    NUR_Shader* library_ = nullptr;  // the one that is copied from
    // These lead from what the library has to its copy in the shader.
    Map<const NUR_Function*, NUR_Function*> functions_;
    Map<const NUR_Symbol*, NUR_Symbol*> symbols_;
    Map<const NUR_Label*, NUR_Label*> labels_;
    // Those whose copies are declared but have no code yet. getFunction() declares all that are
    // called before it copies any code, so functions may call each other.
    Vector<const NUR_Function*> withoutBody_;
    const NUR_Function* copying_ = nullptr;  // the one whose parameters or code are being copied
};

// Null when there is none.
NUR_Function* findInLibrary(NUR_Shader* library, const char* name);
// A new library of one function and those that it calls. Null when there is no such function.
TZC_ERR extractFunction(NUR_Shader* library, const char* name, NUR_Shader** outLibrary);

}  // namespace tzc
