// A companion is a uniform that says something about a sampler or an image, and hangs below it.
// Where a sampler comes through the arguments of the application's functions, its companion has to
// come the same way, so those functions get an argument for it, and their callers fill that.
#pragma once

#include "builtins/link/arguments.h"

namespace tzc::patch {

struct Companion {
    const char* argumentName;
    uint32_t argumentType;
    uint32_t precision;
    ztSTATUS (*get)(ztSHADER* shader, const ztUNIFORM* parent, ztUNIFORM** companion);
};

// Nothing may move the code between prepare() and finish().
class OpaqueArguments {
  public:
    explicit OpaqueArguments(ztSHADER* shader) : shader_(shader), code_(shader) {}
    ztSTATUS prepare() { return owners_.build(shader_); }

    const sl::CodeOwners& owners() const { return owners_; }

    // Adds the uniforms that the temp may stand for where `reader`, such as a call, reads it.
    ztSTATUS findUniforms(uint32_t reader, uint32_t temp, sl::Scratch<ztUNIFORM*>& uniforms);
    // What has to be read there for the companion of the sampler or image.
    ztSTATUS readCompanion(uint32_t reader, uint32_t temp, const Companion& companion,
                           sl::Source* source);
    // Reads the companion of what the call passes in the temp into the argument, right before it.
    ztSTATUS passCompanion(uint32_t call, uint32_t temp, const Companion& companion,
                           sl::Target argument);

    ztSTATUS finish() { return code_.finish(); }

  private:
    enum class Way {
        Uniform,
        Select,    // one of two temps
        Array,     // one of the array's temps
        Argument,  // of the function around the call
    };
    struct Origin {
        Way way;
        Element element;       // Uniform: `source` may index it
        sl::Source source;     // Uniform, Array: what is read, the first of the array's temps
        uint32_t arrayLength;  // Array: its temps from there on
        uint32_t choice;       // not Argument: the instruction that chooses, the first of a select
        ztFUNCTION* function;  // Argument: whose it is
        uint32_t position;     // Argument
    };

    ztSTATUS findOrigin(uint32_t reader, uint32_t temp, Origin* origin) const;
    ztSTATUS findSelected(const Origin& origin, uint32_t (&temps)[2]) const;
    ztSTATUS select(const Origin& origin, const Companion& companion, sl::Source* source);
    sl::Source readElement(const Origin& origin, uint32_t enable, const sl::Source& first);
    ztSTATUS choose(const Origin& origin, const Companion& companion, sl::Source* source);
    ztSTATUS receive(const Origin& origin, const Companion& companion, sl::Source* source);

    ztSHADER* shader_;
    sl::Emitter code_;
    sl::CodeOwners owners_;
};

}  // namespace tzc::patch
