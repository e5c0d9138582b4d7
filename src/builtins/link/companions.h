// A companion is a uniform that says something about a sampler or an image, such as its size, and
// hangs below it. A library function that needs it gets it as an argument beside the sampler.
//
// A call finds its sampler in a temp. How the sampler has come there says how its companion comes:
//
//     the temp is written by         the companion is
//     MOV t, sampler                 the uniform below that sampler                  Uniform
//     SET.Z t, c, a  SET.NZ t, c, b  that of a or b, by another select               Select
//     MOV t, array[i]                element i of a new array, of all companions     Array
//     nobody in this function        another argument of the function, which each    Argument
//                                    of its callers fills in one of these ways
//
// A MOV of another temp is only a copy, and what wrote that temp is looked for.
#pragma once

#include "builtins/link/arguments.h"
#include "legacy/shader/members/variables.h"

namespace tzc::patch {

struct Companion {
    const char* argumentName;
    uint32_t argumentType;
    uint32_t precision;
    ztSTATUS (*get)(ztSHADER* shader, const ztUNIFORM* parent, ztUNIFORM** companion);
};

// Follows the samplers and images that calls pass, which GLSL names opaque. Nothing may move the
// code between prepare() and finish().
class OpaqueArguments {
  public:
    explicit OpaqueArguments(ztSHADER* shader) : shader_(shader), code_(shader) {}
    ztSTATUS prepare() { return owners_.build(shader_); }

    const sl::CodeOwners& owners() const { return owners_; }

    // Adds the uniforms that the temp may stand for where `reader` reads it: a call, or on the way
    // back from there, the instruction that has written another temp.
    ztSTATUS findUniforms(uint32_t reader, uint32_t temp, sl::Scratch<ztUNIFORM*>& uniforms) const;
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
        Select,
        Array,
        Argument
    };
    struct Origin {
        Way way;
        // The instruction that has written the temp; of a select, the first of the two. Code for
        // the companion goes there, as an index or a condition may change before the call.
        uint32_t writer;
        sl::Source source;      // Uniform, Array: what the writer reads, perhaps by an index
        Element element;        // Uniform: the same, but for the index
        uint32_t selected[2];   // Select: the temps a and b
        sl::TempRange array;    // Array
        ztFUNCTION* function;   // Argument: whose it is,
        uint32_t position = 0;  // and which one
    };

    ztSTATUS follow(uint32_t reader, uint32_t temp, sl::Scratch<ztUNIFORM*>& uniforms,
                    sl::Scratch<const ztFUNCTION_ARGUMENT*>& followed) const;
    ztSTATUS findOrigin(uint32_t reader, uint32_t temp, Origin* origin) const;
    ztSTATUS findSelected(uint32_t writer, Origin* origin) const;
    ztSTATUS findArgument(ztFUNCTION* function, uint32_t temp, Origin* origin) const;

    // The steps of readCompanion(), by the Way.
    ztSTATUS fromUniform(const Origin& origin, const Companion& companion, sl::Source* source);
    ztSTATUS fromSelect(const Origin& origin, const Companion& companion, sl::Source* source);
    ztSTATUS fromArray(const Origin& origin, const Companion& companion, sl::Source* source);
    ztSTATUS fromArgument(const Origin& origin, const Companion& companion, sl::Source* source);
    sl::Source readElement(const Origin& origin, uint32_t enable, const sl::Source& first);

    ztSHADER* shader_;
    sl::Emitter code_;
    sl::CodeOwners owners_;
};

}  // namespace tzc::patch
