// A fragment shader that was allocated by hand and has something for every table of a profile.
#pragma once

#include <gtest/gtest.h>

#include "bed/nur/passes.h"
#include "codegen/mcode/gen_fixture.h"
#include "profile/passes.h"
#include "profile/sep/record.h"
#include "tzc/nur/api.h"

// Initializes and finalizes the profile of a single stage; as with OwnedPep, a copy would finalize
// the same tables twice.
struct OwnedSep : TZC_SHADER_EXECUTABLE_PROFILE {
    OwnedSep() { (void)tzcInitializeSEP(this); }
    OwnedSep(const OwnedSep&) = delete;
    ~OwnedSep() { (void)tzcFinalizeSEP(this); }
};

// The constructor writes into the shader by hand what register allocation would leave there, and
// generate then runs the passes that turn it into a profile. Tests change the public chip and
// shader between the two steps.
class SepSample {
  public:
    explicit SepSample(const char* chipName = "reference") : chip(useChip(chipName)) {
        shader = readShader(withRegisters(R"(VK:fragment
            level 8
            struct Spilled { vec4 unused; }
            struct Spilled uniform layout(std140) spilled;
            vec2 in flat layout(location=3) uv ==> temp(1);
            bool in gl_FrontFacing ==> temp(5);
            float out gl_FragDepth ==> temp(6);
            vec4 out color ==> temp(2);
            vec4 uniform tint;
            image_2d[2] uniform pictures;
            sampler2D[3] uniform textures;
            vec2 uniform first = vec2(1.0, 2.0);
            vec2 uniform second = vec2(3.0, 4.0);
            uint uniform spillAddress;
            uint uniform blockAddress;
            vec4 uniform size;
            vec3[2] uniform table;
            vec4 uniform homeless;
            function @twice(void)() {
                JMPC.lt done, r2.x, 0.0
                ADD     vec4 r2, vec4 r2, vec4 r2
                LABEL   done:
                RET
            }
            function @main(void)() {
                MOV     vec4 r2, r1.xyxy
                CALL    @twice
            })"));
        // Three registers, r0 to r2, are in use. The symbols get their places one by one: uv in
        // r1, the colour in r2, and the depth in channel z of the register it has by default,
        // which prints as r0.z.
        shader->state->isNewRegAlloc = 1;
        shader->hwRegCount = 3;
        symbol("uv")->hwRegister = 1;
        NUR_Shader_FindVirRegSymbol(shader.get(), 2)->hwRegister = 2;
        NUR_Shader_FindVirRegSymbol(shader.get(), 6)->hwChannel = 2;

        place("tint", 3);
        // A register of -1 stands for none, so the uniform is used but has no place.
        place("homeless", -1);
        place("pictures", 5);
        // The same number 5 does not clash: the textures take sampler slots 5 to 7, the pictures
        // constant registers 5 and 6.
        place("textures", 5);
        // Two vec2 share register 8, the first in xy and the second in zw, so their initial values
        // form the one literal 1, 2, 3, 4.
        place("first", 8, NUR_SWIZZLE_XYYY);
        place("second", 8, NUR_SWIZZLE(2, 3, 3, 3));
        place("spillAddress", 9, NUR_SWIZZLE_XXXX)->storageClass =
            NUR_UNIFORM_TEMP_REG_SPILL_MEM_ADDRESS;
        NUR_Symbol* size = place("size", 10);
        size->storageClass = NUR_UNIFORM_LEVEL_BASE_SIZE;
        size->uniform->linkedSymbol = symbol("textures")->id;
        shader->isRegSpilled = 1;
        shader->spillSize = 4096;
        spillTable();
    }

    NUR_Symbol* symbol(const char* name) const { return findSymbol(shader.get(), name); }

    // The passes build on each other, so the order is fixed, and the first error ends the sequence
    // and is returned. The profile has to be initialized already.
    TZC_ERR generate(TZC_SHADER_EXECUTABLE_PROFILE* sep) {
        Compiler compiler(shader.get(), chip);
        TZC_SEPGEN_PASS_DATA data = {sep, 0};
        TZC_ERR err = runPass(&compiler.pm, TZC_PASS(TZC_GEN));
        if (!err) err = runPass(&compiler.pm, TZC_PASS(TZC_IOLAYOUT));
        if (!err) err = runPass(&compiler.pm, TZC_PASS(TZC_SEPGEN), 0, &data);
        return err ? err : runPass(&compiler.pm, TZC_PASS(TZC_SEPPOST), 0, sep);
    }

    TZC_HW_CONFIG chip;
    ShaderPtr shader;

  private:
    // Marks a uniform as used and gives it a register; the symbol is returned so that the caller
    // can add a storage class or a link.
    NUR_Symbol* place(const char* name, int32_t reg, uint32_t swizzle = NUR_SWIZZLE_XYZW) {
        NUR_Symbol* uniform = symbol(name);
        uniform->flags |= NUR_UNIFLAG_USED;
        uniform->uniform->hwReg = reg;
        uniform->uniform->swizzle = swizzle;
        return uniform;
    }

    // Moves table from registers into the constant block. It starts at byte 16 and each vec3 takes
    // 12 bytes, so the elements lie at 16 and 28 and the data ends at 40, which is the dataSize
    // set below.
    void spillTable() {
        NUR_Symbol* table = symbol("table");
        table->flags |= NUR_UNIFLAG_USED | NUR_UNIFLAG_INITIALIZED | NUR_UNIFLAG_MOVED_TO_CUBO;
        table->uniform->offset = 16;
        table->uniform->constIds = elements_;
        for (uint32_t i = 0; i < 2; ++i) {
            const float value[32] = {10.0f * i, 10.0f * i + 1, 10.0f * i + 2};
            EXPECT_EQ(NUR_Shader_AddConstant(shader.get(), NUR_TYPE_FLOAT_X3, value, &elements_[i]),
                      TZC_OK);
        }
        // The shader keeps pointers to member_ and elements_. They are therefore fields and not
        // locals, and the sample must stay where it is for as long as the shader is in use.
        member_ = table->uniform;
        NUR_UniformBlock* block =
            tzc::symbolAt(shader.get(), shader->uniformBlocks.ids[0])->uniformBlock;
        block->flags |= NUR_BLOCK_CONSTANTS;
        // The address of the block lies in channel y of register 9, beside the spill address in
        // channel x.
        block->uniformId = place("blockAddress", 9, NUR_SWIZZLE_YYYY)->id;
        block->dataSize = 40;
        block->memberCount = 1;
        block->members = &member_;
        shader->isConstSpilled = 1;
    }

    uint32_t elements_[2];
    NUR_Uniform* member_;
};
