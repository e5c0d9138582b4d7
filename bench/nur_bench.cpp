// Building a shader, walking its code and taking half of it out again. The time for one
// instruction must not grow with the size of the shader.
#include <benchmark/benchmark.h>

#include <vector>

#include "nur/views.h"
#include "tzc/nur/api.h"

namespace {

// A main function of MADs that read the three registers before the one that they write.
class MadShader {
  public:
    MadShader(int64_t instCount, int64_t regCount) {
        (void)NUR_Shader_Construct(nullptr, NUR_SHADER_FRAGMENT, &shader_);
        (void)NUR_Shader_AddFunction(&shader_, 0, "main", NUR_TYPE_VOID, &main);
        std::vector<uint32_t> regs(regCount);
        for (uint32_t& reg : regs) {
            (void)NUR_Shader_AddSymbol(
                &shader_, NUR_SYM_VIRREG, NUR_Shader_AllocVirRegs(&shader_, 1),
                tzc::typeAt(&shader_, NUR_TYPE_FLOAT_X4), NUR_STORAGE_NONE, &reg);
        }
        for (int64_t i = 0; i < instCount; ++i) {
            NUR_Inst* inst;
            (void)NUR_Function_AddInstruction(main, NUR_OP_MAD, NUR_TYPE_FLOAT_X4, &inst);
            NUR_Operand_SetSymbol(inst->dest, main, regs[(i + 3) % regCount]);
            NUR_Operand_SetEnable(inst->dest, NUR_ENABLE_XYZW);
            for (uint32_t source = 0; source < 3; ++source) {
                NUR_Operand_SetSymbol(inst->src[source], main, regs[(i + source) % regCount]);
                NUR_Operand_SetSwizzle(inst->src[source], NUR_SWIZZLE_XYZW);
            }
        }
    }
    MadShader(const MadShader&) = delete;
    ~MadShader() { (void)NUR_Shader_Destroy(&shader_); }

    NUR_Function* main = nullptr;

  private:
    NUR_Shader shader_;
};

// Reports the time for one instruction.
void perInstruction(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * state.range(0));
}

constexpr int64_t kFewRegs = 64;

void build(benchmark::State& state) {
    for (auto _ : state) MadShader shader(state.range(0), kFewRegs);
    perInstruction(state);
}

// As code in SSA form: this measures the tables of symbols and registers as well.
void buildWithARegisterEach(benchmark::State& state) {
    for (auto _ : state) MadShader shader(state.range(0), state.range(0));
    perInstruction(state);
}

void walk(benchmark::State& state) {
    MadShader shader(state.range(0), kFewRegs);
    for (auto _ : state) {
        for (NUR_Inst* inst : tzc::instsOf(shader.main)) {
            NUR_SrcOperandIterator it;
            NUR_SrcOperandIterator_Init(inst, &it);
            for (auto* source = NUR_SrcOperandIterator_First(&it); source;
                 source = NUR_SrcOperandIterator_Next(&it)) {
                NUR_OperandInfo info;
                NUR_Operand_GetOperandInfo(inst, source, &info);
                benchmark::DoNotOptimize(info);
            }
        }
    }
    perInstruction(state);
}

// Each round deletes every other instruction and puts a new one in its place.
void replaceHalf(benchmark::State& state) {
    MadShader shader(state.range(0), kFewRegs);
    for (auto _ : state) {
        bool isKept = false;
        for (NUR_Inst* inst : tzc::instsOf(shader.main)) {
            isKept = !isKept;
            if (isKept) continue;
            NUR_Inst* added;
            (void)NUR_Function_AddInstructionBefore(shader.main, NUR_OP_MAD, NUR_TYPE_FLOAT_X4,
                                                    inst, 1, &added);
            (void)NUR_Function_DeleteInstruction(shader.main, inst);
        }
    }
    perInstruction(state);
}

BENCHMARK(build)->RangeMultiplier(10)->Range(1000, 100000)->Unit(benchmark::kMicrosecond);
BENCHMARK(buildWithARegisterEach)
    ->RangeMultiplier(10)
    ->Range(1000, 100000)
    ->Unit(benchmark::kMicrosecond);
BENCHMARK(walk)->RangeMultiplier(10)->Range(1000, 100000)->Unit(benchmark::kMicrosecond);
BENCHMARK(replaceHalf)->RangeMultiplier(10)->Range(1000, 100000)->Unit(benchmark::kMicrosecond);

}  // namespace
