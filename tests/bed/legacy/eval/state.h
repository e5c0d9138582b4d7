// The values of a legacy shader that runs: temps, attributes, uniforms and memory.
#pragma once

#include "bed/legacy/eval.h"
#include "bed/nur/eval/ops.h"
#include "bed/nur/eval/state.h"
#include "legacy/shader/members/variables.h"
#include "legacy/shader/operand.h"

EvalFormat evalFormatOf(uint32_t format);
// The NUR type of a sampler or an image, by which the bed knows textures.
uint32_t opaqueTypeOf(uint32_t type);

// As EvalInput and EvalResult know an attribute or an output.
std::string evalNameOf(int32_t nameLength, const char* name);

// What the invocations of a group have in common.
class LegacyWorld {
  public:
    // The stages of a program share their memory.
    LegacyWorld(const ztSHADER* shader, const EvalInput& input, EvalMemory* shared = nullptr);

    // The words of a block, as given or made from the seed.
    const EvalMemory::Block& block(const std::string& name);
    // Memory that is no result; the name begins with "#".
    const EvalMemory::Block& room(const std::string& name, uint32_t bytes, const void* content);
    uint32_t localAddress(uint32_t address);
    void giveMemory(EvalResult& result) const;

    const ztSHADER* const shader;
    const EvalInput input;
    EvalMemory ownMemory;
    EvalMemory& memory;
    std::map<uint32_t, ImageDescriptor> images;  // by address
    // The outputs of a patch, by temp and vertex.
    std::map<std::pair<uint32_t, uint32_t>, EvalRegister> patch;
    // How far an index reaches from each temp.
    std::vector<tzc::sl::TempRange> reach;
    uint32_t invocationCount = 0;
};

class LegacyState {
  public:
    using Registers = std::vector<EvalRegister>;

    LegacyState(LegacyWorld& world, const EvalInput& input);

    // The register `offset` behind the one that the operand numbers, and `part` further for the
    // rest of a value.
    EvalRegister& temp(uint32_t base, int64_t offset = 0, uint32_t part = 0);
    EvalRegister read(const tzc::sl::Source& source, int64_t offset, uint32_t part);
    // Of an attribute or output that each vertex has, or the patch.
    EvalRegister& vertexRegister(const tzc::sl::Source& source, int64_t offset, uint32_t vertex);
    // The leaf that an offset from a uniform comes to; the offset becomes that inside it.
    const ztUNIFORM* leafOf(uint32_t number, int64_t& offset) const;

    EvalValues outputs();
    void forgetOutputs();

    // What a driver would put into them.
    Registers valueOf(const ztATTRIBUTE* attribute, std::optional<uint32_t> vertex) const;
    Registers valueOf(const ztUNIFORM* uniform);

  private:
    Registers filled(const std::string& name, uint32_t type, uint32_t count) const;
    std::optional<EvalRegister> suppliedValue(const std::string& name) const;
    std::optional<EvalRegister> suppliedValue(const ztUNIFORM* uniform);
    std::optional<ztOPT_LTC_VALUE> loadTimeSource(uint32_t expression, uint32_t which,
                                                  const ztOPT_LTC_VALUE* table);
    void computeLoadTimeConstants();
    EvalRegister loadTimeValue(const ztUNIFORM* uniform);
    Registers initializerOf(const ztUNIFORM* uniform) const;
    Registers descriptorsOf(const ztUNIFORM* image);
    uint32_t tempOf(const ztOUTPUT* output) const;
    const ztOUTPUT* outputAt(uint32_t temp) const;

    LegacyWorld& world_;
    const ztSHADER* shader_;
    const EvalInput& input_;
    const uint32_t invocation_;
    Registers temps_;
    std::map<const ztUNIFORM*, Registers> uniforms_;
    std::map<const ztUNIFORM*, EvalRegister> loadTimeConstants_;
    std::map<std::pair<const ztATTRIBUTE*, std::optional<uint32_t>>, Registers> attributes_;
};
