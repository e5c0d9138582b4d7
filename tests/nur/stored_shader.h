// A shader with a bit of everything that a file or a copy must keep, also what no text can say.
#pragma once

#include <initializer_list>
#include <string>
#include <vector>

#include "bed/nur/rich_shader.h"
#include "bed/nur/text/shader_text.h"
#include "nur/views.h"
#include "tzc/nur/api.h"

namespace tzc::test {

// Fills a shader; whatever cannot be made ends the program.
class ShaderFiller {
  public:
    // The shader must already have the functions main and shade. The steps below also look up
    // symbols such as t, pairs and tex by name, which makeStoredShader gets from kRichShader.
    explicit ShaderFiller(NUR_Shader* shader)
        : shader_(shader),
          main_(findFunction(shader, "main")),
          shade_(findFunction(shader, "shade")) {}

    void fill() {
        addConstants();
        addTypes();
        addSymbols();
        addOperands();
        addRecords();
    }

  private:
    // The calls under check do the real work and return 0 on success, hence the ! in front of
    // them. Unlike assert, check still runs them in a build with NDEBUG.
    static void check(bool holds) {
        if (!holds) std::abort();
    }

    // Takes memory from the shader's own pool, as the records that point to it live on in the
    // shader after the filler is gone.
    template <class Element>
    Element* array(std::initializer_list<Element> values) {
        auto* elements = allocArray<Element>(&shader_->pool.mm, values.size());
        std::copy(values.begin(), values.end(), elements);
        return elements;
    }

    uint32_t string(const char* text) {
        uint32_t id = NUR_NONE;
        check(!NUR_Shader_AddString(shader_, text, &id));
        return id;
    }

    NUR_Symbol* symbol(uint32_t kind, const char* name, uint32_t typeId, uint32_t role = 0) {
        uint32_t id = NUR_NONE;
        check(
            !NUR_Shader_AddSymbolWithName(shader_, kind, name, typeAt(shader_, typeId), role, &id));
        return symbolAt(shader_, id);
    }

    // Words that are not given stay zero. A value has 32 words, so a longer list would run past
    // its end.
    uint32_t constant(uint32_t typeId, std::initializer_list<uint32_t> words) {
        uint32_t value[32] = {};
        std::copy(words.begin(), words.end(), value);
        uint32_t id = NUR_NONE;
        check(!NUR_Shader_AddConstant(shader_, typeId, value, &id));
        return id;
    }

    // Appends a move to main and leaves its source to the caller. The destination is written field
    // by field instead of being looked up by id in main, so it can be a symbol of another
    // function, which addOperands needs for the parameter of shade.
    NUR_Inst* move(NUR_Symbol* to) {
        NUR_Inst* inst;
        check(!NUR_Function_AddInstruction(main_, NUR_OP_MOV, to->typeId, &inst));
        inst->dest->kind = NUR_OPND_SYMBOL;
        inst->dest->symbol = to;
        inst->dest->typeId = to->typeId;
        return inst;
    }

    NUR_Operand* operand(NUR_Symbol* of) {
        NUR_Operand* made;
        check(!NUR_Function_NewOperand(main_, &made));
        NUR_Operand_SetSymbol(made, main_, of->id);
        return made;
    }

    void addConstants() {
        NUR_Symbol* t = findSymbol(shader_, "t");
        const uint32_t minusOne = UINT32_MAX;
        for (uint32_t id : {
                 // Values are given in 32-bit words. Halves are written as 32-bit floats, here 1.0
                 // and -2.0; small signed integers are extended with their sign, so -128 is
                 // 0xffffff80, and unsigned ones with zeros; an INT64 takes two words; CHAR_P16
                 // packs four bytes into a word.
                 constant(NUR_TYPE_HALF_X2, {0x3f800000, 0xc0000000}),
                 constant(NUR_TYPE_SHORT_X2, {minusOne, 0x1234}),
                 constant(NUR_TYPE_USHORT_X2, {0xffff, 1}),
                 constant(NUR_TYPE_CHAR_X4, {minusOne, 127, 0, 0xffffff80}),
                 constant(NUR_TYPE_UCHAR_X2, {0xff, 1}),
                 constant(NUR_TYPE_INT64_X2, {1, 2, 3, 0x80000000}),
                 constant(NUR_TYPE_CHAR_P16, {0x01020304, 0x05060708, 0x090a0b0c, 0x0d0e0f10}),
                 constant(NUR_TYPE_MAT4, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16}),
                 constant(NUR_TYPE_BOOL, {1}),
             }) {
            NUR_Operand_SetConst(move(t)->src[0], constantAt(shader_, id)->typeId, id);
        }
    }

    void addTypes() {
        uint32_t id;
        check(!NUR_Shader_AddPointerType(shader_, NUR_TYPE_FLOAT_X4, 1, NUR_ADDRSPACE_GLOBAL, &id));
        // id is passed by value before it is overwritten, so the typedef names the pointer type
        // made above. In the same way the id of the enum becomes the second parameter type below.
        check(!NUR_Shader_AddTypedefType(shader_, id, string("Pointer"), 0, 0, &id));
        check(!NUR_Shader_AddEnumType(shader_, string("Colour"), &id));
        NUR_IdList* parameters = nullptr;
        check(!NUR_IdList_Init(&shader_->pool.mm, 2, &parameters));
        check(!NUR_IdList_Add(parameters, NUR_TYPE_INT) && !NUR_IdList_Add(parameters, id));
        check(!NUR_Shader_AddFunctionType(shader_, NUR_TYPE_FLOAT, parameters, &id));
        check(!NUR_Shader_AddStructType(shader_, true, string("Empty"), false, &id));
    }

    void addSymbols() {
        symbol(NUR_SYM_SAMPLER_T, "samplerT", NUR_TYPE_SAMPLER);
        symbol(NUR_SYM_IMAGE_T, "imageT", NUR_TYPE_IMAGE_2D)->uniform->image.desc.order = 7;
        symbol(NUR_SYM_TEXTURE, "texture", NUR_TYPE_SAMPLER_2D)->firstVirReg = 3;
        symbol(NUR_SYM_TYPE, "typeSymbol", NUR_TYPE_INT);
        NUR_Symbol* ioBlock = symbol(NUR_SYM_IOBLOCK, "ioBlock", NUR_TYPE_FLOAT_X4);
        ioBlock->ioBlock->instanceNameLength = 5;
        ioBlock->ioBlock->direction = 2;
        uint32_t id;
        // The argument that holds a name for other kinds is the id of the constant here, and the
        // register number for NUR_SYM_VIRREG below.
        check(!NUR_Shader_AddSymbol(shader_, NUR_SYM_CONST, constant(NUR_TYPE_INT, {5}),
                                    typeAt(shader_, NUR_TYPE_INT), 0, &id));

        // A register of a variable that lives in a function.
        NUR_Symbol* local = NUR_Function_GetSymFromId(shade_, shade_->localVariables.ids[0]);
        (void)NUR_Shader_AllocVirRegs(shader_, 1);  // the first one is nobody's
        local->firstVirReg = NUR_Shader_AllocVirRegs(shader_, 1);
        check(!NUR_Shader_AddSymbol(shader_, NUR_SYM_VIRREG, local->firstVirReg,
                                    typeAt(shader_, NUR_TYPE_FLOAT), NUR_STORAGE_LOCAL, &id));
        // The register leads back to its variable. The id of a local variable counts within its
        // function, so the function has to be recorded with it.
        symbolAt(shader_, id)->variableId = local->id;
        symbolAt(shader_, id)->functionId = shade_->symbolId;

        NUR_Symbol* tex = findSymbol(shader_, "tex");
        check(!NUR_Uniform_SetResOpBits(shader_, tex->uniform, 3, 2));
        NUR_Symbol* picture = findSymbol(shader_, "picture");
        check(!NUR_Uniform_SetResOpBits(shader_, picture->uniform, 5, 0));
        picture->uniform->image.desc.type = 9;
        NUR_UniformBlock* block = findSymbol(shader_, "lights")->uniformBlock;
        // A uniform block lists its members as pointers to their uniform records, a storage block
        // as symbol ids. The count is kept apart and has to match the array.
        block->members = array({findSymbol(shader_, "tint")->uniform, tex->uniform});
        block->memberCount = 2;
        NUR_StorageBlock* store = findSymbol(shader_, "store")->storageBlock;
        store->members = array({findSymbol(shader_, "steps")->id});
        store->memberCount = 1;
    }

    void addOperands() {
        NUR_Symbol* t = findSymbol(shader_, "t");
        NUR_Symbol* pairs = findSymbol(shader_, "pairs");
        NUR_Symbol* i = findSymbol(shader_, "i");

        NUR_Inst* access = move(t);  // pairs[i][i]->inner
        // The chain is built from its end, as a link needs the address of the next one: first
        // leads to second, and second ends with null.
        auto* second = array<NUR_OperandLink>({{operand(i), nullptr}});
        auto* first = array<NUR_OperandLink>({{operand(i), second}});
        NUR_Operand* element;
        check(!NUR_Function_NewOperand(main_, &element));
        NUR_Operand_SetArray(element, operand(pairs), first);
        // The type is set by hand to the base type of pairs, because the field is looked up in it:
        // entry 0 of its fields is the one accessed.
        element->typeId = typeAt(shader_, pairs->typeId)->baseTypeId;
        const uint32_t fieldId = fieldsOf(typeAt(shader_, element->typeId))[0];
        NUR_Operand_SetFieldAccess(access->src[0], element, fieldId);

        // A value goes into the parameter of the function that is called next.
        move(NUR_Function_GetSymFromId(shade_, shade_->parameters.ids[0]));

        NUR_Inst* rest = move(t);
        rest->src[0]->kind = NUR_OPND_VX_MODIFIER;
        rest->src[0]->vxModifier = 0x1234;
        NUR_Operand_SetName(move(t)->src[0], string("aName"));

        NUR_Operand* last = move(t)->src[0];
        // The copy comes first, since it would otherwise overwrite the fields set below.
        NUR_Operand_Copy(last, operand(t));
        last->flags = NUR_OPNDFLAG_HAS_HW_REG;
        last->hwRegister = 77;
        last->hwChannel = 3;
        last->hwHighRegister = 99;
        last->hwHighChannel = 2;
        last->leftShift = 5;
        last->modifier = NUR_SRCMOD_NEG | NUR_SRCMOD_ABS;
        last->modifierOrder = NUR_MODORDER_ABS_FIRST;
        last->isBigEndian = 1;
        last->componentOffset = 2;

        NUR_Inst* marked = move(t);
        NUR_Operand_SetImmediateFloat(marked->src[0], 2.5f);
        marked->flagA = marked->isPacked = marked->isKept = marked->isHoisted = 1;
        marked->isEndOfBlock = marked->isUnaligned = 1;
        marked->threadMode = NUR_THREAD_T1;
        marked->resOpType = 33;
        marked->sourceLine = 123;
        check(!NUR_Function_FreeOperand(main_, operand(t)));  // a free place in the table
    }

    void addRecords() {
        NUR_KernelInfo* kernel = shade_->kernelInfo = alloc<NUR_KernelInfo>(&shader_->pool.mm);
        kernel->localMemorySize = 640;
        kernel->isMain = 3;
        // The list is part of the record, so args already points to it when NUR_IdList_Init is
        // called. feedback.varyings further down is a pointer that the call has to fill.
        NUR_IdList* args = &kernel->uniformArgs;
        check(!NUR_IdList_Init(&shader_->pool.mm, 1, &args) && !NUR_IdList_Add(args, 1));
        NUR_ValueList* properties = &kernel->properties;
        const NUR_KernelProperty property = {.type = 4, .valueCount = 3, .values = {8, 4, 1}};
        check(!NUR_ValueList_Init(&shader_->pool.mm, 1, sizeof property, &properties));
        check(!NUR_ValueList_Add(properties, &property));

        NUR_TransformFeedbackInfo& feedback = shader_->transformFeedback;
        check(!NUR_IdList_Init(&shader_->pool.mm, 1, &feedback.varyings));
        check(!NUR_IdList_Add(feedback.varyings, findSymbol(shader_, "result")->id));
        check(!NUR_ValueList_Init(&shader_->pool.mm, 1, sizeof(NUR_FeedbackRegInfo),
                                  &feedback.regInfos));
        // The list copies the bytes of info, including the pointer, so the items must live in the
        // pool and not on the stack.
        const NUR_FeedbackRegInfo info = {
            .symbolId = 1, .byteSize = 16, .itemCount = 2, .items = array<uint64_t>({11, 12})};
        check(!NUR_ValueList_Add(feedback.regInfos, &info));
        const NUR_FeedbackRegInfo second = {
            .symbolId = 2, .byteSize = 8, .itemCount = 1, .items = array<uint64_t>({13})};
        check(!NUR_ValueList_Add(feedback.regInfos, &second));
        // Has a count of 5 but no items, so a count above zero does not prove that there is an
        // array to read.
        const NUR_FeedbackRegInfo countAlone = {.symbolId = 3, .byteSize = 4, .itemCount = 5};
        check(!NUR_ValueList_Add(feedback.regInfos, &countAlone));
        feedback.bufferMode = 1;
        feedback.bufferCount = 2;
        feedback.strides = array<uint32_t>({16, 32});

        // Four letters without a closing zero; the length is in sourceTextSize alone.
        shader_->sourceText = array<uint8_t>({'v', 'o', 'i', 'd'});
        shader_->sourceTextSize = 4;
        shader_->constMemory = array<uint8_t>({1, 2, 3});
        shader_->constMemorySize = 3;
        auto* entries = array<uint32_t>({1, 2, 3, 4, 5, 6, 7, 8});
        // Eight words seen as two rows of four, 1 to 4 and 5 to 8. The count is in rows, not in
        // words.
        shader_->sourceEntries = reinterpret_cast<uint32_t(*)[4]>(entries);
        shader_->sourceEntryCount = 2;
    }

    NUR_Shader* shader_;
    NUR_Function* main_;
    NUR_Function* shade_;
};

inline ShaderPtr makeStoredShader() {
    ShaderPtr shader = readShader(kRichShader);
    // The filler is a temporary that ends with this statement. It does not own the shader, which
    // goes to the caller with all that was added.
    ShaderFiller(shader.get()).fill();
    return shader;
}

}  // namespace tzc::test
