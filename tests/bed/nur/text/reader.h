// Builds a shader from its text; shader_text.h says what the text looks like.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "bed/nur/text/shader_text.h"
#include "bed/text_scanner.h"
#include "tzc/nur/api.h"

// A word of the text and the bits it stands for. The bits may be 0, as for "triangles", so
// acceptWord returns the entry and not its bits, and null means that no word matched.
struct FlagWord {
    const char* word;
    uint32_t flag;
};

// The entry whose word stands in the text, which then is taken.
template <size_t N>
const FlagWord* acceptWord(TextScanner& scan, const FlagWord (&words)[N]) {
    for (const FlagWord& entry : words) {
        if (scan.accept(entry.word)) return &entry;
    }
    return nullptr;
}

// Reads one text into one shader. The methods share the position in scan_ and move it forward;
// those that only try a form put it back when it is not there. An instance is good for one read(),
// which moves the finished shader out.
class ShaderReader {
  public:
    explicit ShaderReader(std::string_view text) : scan_(text) {}

    // Throws a TextError.
    ShaderPtr read();

  private:
    using Names = std::map<std::string, uint32_t, std::less<>>;

    // The words around a symbol's name.
    struct Declaration {
        uint32_t typeId = NUR_TYPE_UNKNOWN;
        // Optional values tell "not said" from a value of 0; readFunctionHead refuses a parameter
        // without a storage class.
        std::optional<uint32_t> storageClass;
        std::optional<uint32_t> uniformKind;
        bool isBuffer = false;
        uint32_t addressSpace = 0;
        uint32_t qualifier = 0;
        std::optional<uint32_t> precision;
        uint32_t flags = 0;
        uint32_t flags2 = 0;
        uint32_t layoutFlags = 0;
        uint32_t imageFormat = 0;
        // From here on, -1 means that the text does not give the number. readStruct passes the
        // offset and the strides of a member on with it.
        int32_t location = -1;
        int32_t component = -1;
        int32_t descriptorSet = -1;
        int32_t binding = -1;
        int32_t offset = -1;
        int32_t matrixStride = -1;
        int32_t arrayStride = -1;
        struct Half {
            uint32_t id = NUR_NONE;
            uint32_t element = 0;
        };
        std::optional<Half> image;  // of an image with its sampler
        Half sampler;
    };

    // What is known of a function between reading its head and its body. The symbols hold its
    // parameters from the head on, and find looks there before it looks in the shader.
    struct Function {
        NUR_Function* record;
        size_t body;  // where it starts in the text
        Names symbols;
        std::map<std::string, NUR_Label*> labels;
    };

    // ---- shader_text.cpp: the shader, its types, the heads of functions
    void readHeader();
    // False when no setting stands here, with the position put back.
    bool readSetting();
    void readStageSetting(const std::string& word);
    void readStruct();
    void readFunctionHead();
    void inferFlags();

    // Empty when no type stands here, with the position put back; an unknown struct fails instead.
    std::optional<uint32_t> readType();
    const NUR_Type& type(uint32_t typeId) const;
    const NUR_Type& innermostType(uint32_t typeId) const;
    // Cuts to 32 bits, so 4294967295 becomes -1 and turns back into the same bits where the result
    // goes into a uint32_t.
    int32_t readInt() { return static_cast<int32_t>(scan_.number().integer); }
    void check(TZC_ERR err, const char* what);
    // Level 1 is the start value from readHeader. Above it, operands name the registers of
    // variables instead of the variables.
    bool isExpanded() const { return shader_->level > 1; }

    // ---- shader_declarations.cpp
    void readSymbol();
    Declaration readDeclaration();
    // True when a qualifier was taken, so it can be called until it says false.
    bool readQualifier(Declaration& declaration);
    bool readRole(Declaration& declaration);
    void readLayout(Declaration& declaration);
    Declaration::Half readHalf();
    uint32_t symbolKind(const Declaration& declaration) const;
    uint32_t usualFlags(const Declaration& declaration, uint32_t kind, const char* name) const;
    void fillSymbol(NUR_Symbol* symbol, const Declaration& declaration);
    void readDetails(NUR_Symbol* symbol);
    void readUniformPlace(NUR_Uniform* uniform);
    void readInitializer(NUR_Symbol* symbol);
    void giveRegisters(NUR_Symbol* variable, std::optional<uint32_t> first);
    void finishBlock(NUR_Symbol* block);

    // ---- shader_code.cpp: local variables and instructions
    void readBody(Function& function);
    void readLocal();
    void readInstruction(uint32_t opcode);
    void readOpcodeSuffixes(NUR_Inst* inst);
    void readSourceLocation(NUR_Inst* inst);
    void readDest(NUR_Inst* inst);
    void readSource(NUR_Inst* inst, uint32_t index);
    void readPhi(NUR_Inst* phi);
    NUR_Label* label(const std::string& name);
    void aimAtLabel(NUR_Inst* inst);

    // ---- shader_operands.cpp
    NUR_Operand* newOperand();
    void readOperand(NUR_Operand* operand);
    void readBrackets(NUR_Operand* operand);
    bool readTexldModifier(NUR_Operand* operand);
    void readSymbolOperand(NUR_Operand* operand, std::optional<uint32_t> typeId);
    void readImmediate(NUR_Operand* operand, std::optional<uint32_t> typeId);
    void readPackedOffsets(NUR_Operand* operand);
    uint32_t readConstant(uint32_t typeId);
    // Writes one word, or two for whole numbers of eight bytes.
    void readValue(uint32_t scalarTypeId, uint32_t* words);
    NUR_Symbol* readSymbolName();
    NUR_Symbol* readRegister(uint32_t typeId);
    NUR_Symbol* find(std::string_view name);
    // Reads an index; true when one stands there.
    bool readIndex(NUR_Operand* operand);
    void nameRegister(NUR_Operand* operand);
    // Returns the channels that are named, as the text names them.
    std::string readSuffixes(NUR_Operand* operand);
    void readBraces(NUR_Operand* operand);
    void readOperandFlags(NUR_Operand* operand);
    void setChannels(NUR_Operand* operand, const std::string& channels);

    TextScanner scan_;
    ShaderPtr shader_;
    Names symbols_;
    Names structs_;
    // Filled completely before the first body is read, so that pointers to its elements hold from
    // then on.
    std::vector<Function> functions_;
    // Null until a body is being read; newOperand and find use it without a test.
    Function* function_ = nullptr;
};
