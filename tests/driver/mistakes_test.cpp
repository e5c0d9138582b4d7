// What a front end or a driver can forget. None of it may pass for a success, and each refusal says
// what is missing.
#include <gtest/gtest.h>

#include "bed/chip.h"
#include "bed/nur/text/shader_text.h"
#include "bed/refusal.h"
#include "hep.h"
#include "hep_test.h"
#include "nur/views.h"
#include "tzc/nur/api.h"
#include "tzc/profile.h"
#include "tzc/shader_api.h"

namespace {

struct Request {
    NUR_Inst* inst(uint32_t opcode) const {
        for (NUR_Inst* each : tzc::instsOf(shader->mainFunction))
            if (each->opcode == opcode) return each;
        return nullptr;
    }
    NUR_Symbol* symbol(const char* name) const { return findSymbol(shader.get(), name); }

    TZC_HW_CONFIG chip = useChip("full");
    ShaderPtr shader = readShader(R"(VK:fragment
        struct Surface { vec4 tint; }
        struct Surface uniform layout(std140 set=0 binding=3) surface;
        struct Surface push_constant pushed;
        vec4 in layout(location=0) a;
        vec4 in layout(location=1) b;
        vec4 out layout(location=0) color;
        vec4 global tint;
        vec4 global sum;
        vec4 global pushedTint;
        function @main(void)() {
            LOAD    pushedTint, pushed, 0u
            LOAD    tint, surface, 0u
            ADD     sum, a, b
            JMPC.lt end, a.x, b.x
            JMP     end
            LABEL   end:
            MAD     color, sum, tint, pushedTint
            RET
        })");
    TZC_PROG_VK_BINDING binding = {TZC_DESCRIPTOR_UNIFORM_BUFFER, 0, 3, 1};
    TZC_PUSH_CONST_RANGE range = {0, 16};
    TZC_SHADER_RESOURCE_LAYOUT layout = {1, &binding, 1, &range};
    TZC_SYSTEM_CONTEXT context = {&chip, nullptr, ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_COMPILE_PARAM param = {.clientApi = NUR_CLIENT_VK,
                               .systemContext = &context,
                               .compileFlags = TZC_COMPILE_LEVELS | TZC_COMPILE_CODEGEN,
                               .shader = shader.get(),
                               .resourceLayout = &layout};
};

TEST(Mistakes, AreNamed) {
    const struct {
        void (*make)(Request&);
        ztSTATUS status;
        const char* reason;
    } mistakes[] = {
        {[](Request&) {}, ztSTATUS_OK, ""},
        // the request
        {[](Request& r) { r.param.compileFlags = TZC_COMPILE_CODEGEN; }, ztSTATUS_INVALID_ARGUMENT,
         "TZC_COMPILE_LEVELS .* 0x10"},
        {[](Request& r) { r.param.compileFlags = 0; }, ztSTATUS_INVALID_ARGUMENT,
         "TZC_COMPILE_CODEGEN, and are 0x0"},
        {[](Request& r) { r.binding.binding = 2; }, ztSTATUS_INVALID_ARGUMENT,
         "set 0, binding 3, .* fragment stage has 'surface'"},
        {[](Request& r) { r.range.offset = 16; }, ztSTATUS_INVALID_ARGUMENT,
         "push constants at byte 0, .* fragment stage has 'pushed'"},
        {[](Request& r) { r.context.hwConfig = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "hwConfig"},
        {[](Request& r) { r.param.shader = nullptr; }, ztSTATUS_INVALID_ARGUMENT, "no shader"},
        // the shader
        {[](Request& r) { r.shader->level = 0; }, ztSTATUS_INVALID_ARGUMENT, "nurShaderSetLevel"},
        {[](Request& r) { r.shader->mainFunction = nullptr; }, ztSTATUS_FAILED, "called main"},
        {[](Request& r) { r.shader->clientKind = NUR_CLIENT_ES32; }, ztSTATUS_INVALID_DATA,
         "no registers, .* NUR_CLIENT_VK"},
        {[](Request& r) { r.symbol("a")->flags &= ~NUR_SYMFLAG_NEEDS_EXPANSION; },
         ztSTATUS_INVALID_DATA, "'a' .* NUR_SYMFLAG_NEEDS_EXPANSION"},
        // an instruction
        {[](Request& r) { r.inst(NUR_OP_ADD)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "ADD .* no source 1"},
        {[](Request& r) { r.inst(NUR_OP_LOAD)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "LOAD .* no source 1"},
        {[](Request& r) { r.inst(NUR_OP_JMPC)->src[1]->kind = NUR_OPND_UNDEF; },
         ztSTATUS_INVALID_DATA, "JMPC .* no source 1"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->dest->kind = NUR_OPND_UNDEF; }, ztSTATUS_INVALID_DATA,
         "MAD .* no destination"},
        {[](Request& r) { r.inst(NUR_OP_MAD)->dest->swizzle = 0; }, ztSTATUS_INVALID_DATA,
         "MAD .* no write enable"},
        {[](Request& r) { r.inst(NUR_OP_JMP)->dest->label->definition = nullptr; },
         ztSTATUS_INVALID_DATA, "JMP.* no LABEL"},
        {[](Request& r) { r.inst(NUR_OP_ADD)->opcode = NUR_OP_SETP; }, ztSTATUS_FAILED,
         "no instruction for SETP"},
    };
    for (const auto& [make, status, reason] : mistakes) {
        Request request;
        make(request);
        TZC_SHADER_EXECUTABLE_PROFILE sep;
        EXPECT_EQ(tzcInitializeSEP(&sep), ztSTATUS_OK);
        hepTestCaptureConsole();
        EXPECT_EQ(tzcCompileShader(&request.param, &sep), status) << reason;
        EXPECT_EQ(faultOfReport(hepTestTakeConsole(), status, reason), "");
        EXPECT_EQ(tzcFinalizeSEP(&sep), ztSTATUS_OK);
    }
}

}  // namespace
