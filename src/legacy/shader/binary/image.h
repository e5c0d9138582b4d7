// The image of a legacy shader, which is all of its file behind the header, described once for
// writer and reader.
#pragma once

#include "legacy/shader/binary/stream.h"
#include "legacy/shader/views.h"

namespace tzc::sl {

// The two forms of an image. Programs of kernels have the second.
enum class Variant {
    Graphics,
    Kernel
};

// Whether each uniform of a program of kernels has its position for a number, so that a reader can
// put it back there. Else the numbers below maxKernelFunctionArgs are left to the arguments, and
// the first uniform has a higher one.
bool areUniformsNumberedByPosition(const ztSHADER* shader);

// In the image most records close up, so that no slot is empty; renumbering.cpp has a table of
// them. What names a record that has moved must follow. This changes the writer's copies of records
// and instructions; the shader stays as it is.
class Renumbering {
  public:
    ztSTATUS build(const ztSHADER* shader, Variant variant);

    bool keeps(const ztVARIABLE* variable) const;

    void apply(ztATTRIBUTE& attribute) const;
    void apply(ztOUTPUT& output) const;
    void apply(ztUNIFORM& uniform) const;
    void apply(ztVARIABLE& variable) const;
    void apply(ztUNIFORM_BLOCK& block) const;
    void apply(ztSTORAGE_BLOCK& block) const;
    void apply(ztIO_BLOCK& block) const;
    void apply(ztFUNCTION_ARGUMENT& argument) const;
    void apply(ztSL_INSTRUCTION& inst) const;
    int32_t uniformNumber(int32_t number) const;
    int32_t outputPosition(const ztOUTPUT* output) const;

  private:
    // The new position for each old one; -1 for what is dropped, and for -1.
    struct Positions : Scratch<int32_t> {
        int32_t operator()(int32_t old) const {
            return static_cast<uint32_t>(old) < size() ? (*this)[old] : -1;
        }
    };

    // What stands for a link to a variable that may be dropped.
    int32_t survivor(int32_t position, int16_t ztVARIABLE::*link) const;

    const ztSHADER* shader_ = nullptr;
    Variant variant_ = Variant::Graphics;
    Positions attributes_, outputs_, uniforms_, variables_;
};

// Goes through all that is stored, in its order. The same functions measure the image, write it and
// read it: a line such as `io_.u16(record.type)` counts two bytes, writes the field, or sets it.
//
// A writer changes nothing in the shader. A reader fills an empty one, which can be cleaned up at
// any point; it has no renumbering.
class Image {
  public:
    Image(Stream& io, ztSHADER* shader, Variant variant, const Renumbering* renumbering)
        : io_(io),
          shader_(shader),
          isKernel_(variant == Variant::Kernel),
          renumbering_(renumbering) {}

    void transfer();

  private:
    // Each of these writes or reads one section. The sources explain what they take.
    // ---- records.cpp
    void attributes();
    void uniforms();
    void placeKernelUniforms();
    void outputs();
    void locations();
    uint32_t variables();
    void storageAndIoBlocks(bool hasVariables);
    void localVariables(ztFUNCTION* routine, uint32_t count);
    void uniformArguments(ztKERNEL_FUNCTION* kernel, uint32_t count);
    template <class Record, class Fields>
    void record(Record*& slot, Fields fields);
    template <class Record, class Fields>
    void records(Record**& array, uint32_t& size, uint32_t& slots, uint32_t count,
                 uint32_t leastSize, Fields fields);
    template <class Record, class Fields>
    uint32_t section(Record**& array, uint32_t& size, uint32_t& slots, uint32_t leastSize,
                     Fields fields);
    template <class Record>
    bool isStored(const Record* record) const;

    // ---- image.cpp
    void functions();
    void kernels();
    bool recordAndName(ztFUNCTION*& slot, const ztFUNCTION& fields, uint32_t magic);
    void function(ztFUNCTION*& slot);
    void kernel(ztKERNEL_FUNCTION*& slot);
    void arguments(ztFUNCTION* routine, uint32_t count);
    void kernelMemory();
    void layout();
    void feedback();
    void code();
    void writeInstructions(std::span<const ztSL_INSTRUCTION> code, bool mayNameLabels);
    void loadTimeConstants();
    void list(ztINDEX_LIST*& head, bool namesUniforms);
    void source();
    void debugInfo();

    Stream& io_;
    ztSHADER* shader_;
    const bool isKernel_;
    const Renumbering* renumbering_;
};

// Whether all that later code relies on holds in a shader that was read; it may raise the temp
// count.
ztSTATUS checkLoaded(ztSHADER* shader, Variant variant);

}  // namespace tzc::sl
