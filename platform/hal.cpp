/* The chip as the driver would describe it; tests set the answers. */
#include <utility>

#include "hep_test.h"

// Two static objects stand in for the driver: the queries below answer from `chip`, and the
// uniform uploads are recorded in `uploads` instead of reaching hardware. A test changes the chip
// through hepTestChip, runs the compiler's code, then collects the uploads with
// hepTestTakeUploads. Both live as long as the process, so what one test leaves behind is there
// for the next.
static HepTestChip chip;
static std::vector<HepTestUpload> uploads;

HepTestChip& hepTestChip() {
    return chip;
}

// Taking the records also empties the list, so a second call returns only what was uploaded in
// between.
std::vector<HepTestUpload> hepTestTakeUploads() {
    return std::exchange(uploads, {});
}

// Keeps the rule of the query functions: after a negative status the outputs stay untouched, and a
// null output is skipped.
static void store(ztSTATUS status, uint32_t* out, uint32_t value) {
    if (status >= 0 && out) *out = value;
}

ztSTATUS ztoHAL_QueryStreamCaps(void*, uint32_t* attributes, uint32_t*, uint32_t*, uint32_t*,
                                uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t*) {
    store(chip.streamStatus, attributes, chip.attributes);
    return chip.streamStatus;
}

ztSTATUS ztoHAL_QueryShaderCaps(void*, uint32_t*, uint32_t* vertexUniforms,
                                uint32_t* fragmentUniforms, uint32_t* varyings, uint32_t*,
                                uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t*) {
    store(chip.shaderStatus, vertexUniforms, chip.vertexUniforms);
    store(chip.shaderStatus, fragmentUniforms, chip.fragmentUniforms);
    store(chip.shaderStatus, varyings, chip.varyings);
    return chip.shaderStatus;
}

ztSTATUS ztoHAL_QueryTextureCaps(void*, uint32_t*, uint32_t*, uint32_t*, uint32_t*, uint32_t*,
                                 uint32_t* vertexSamplers, uint32_t* fragmentSamplers, uint32_t*,
                                 uint32_t*, uint32_t*) {
    store(chip.textureStatus, vertexSamplers, chip.vertexSamplers);
    store(chip.textureStatus, fragmentSamplers, chip.fragmentSamplers);
    return chip.textureStatus;
}

ztSTATUS ztoHAL_QueryTargetCaps(void*, uint32_t*, uint32_t*, uint32_t* drawBuffers,
                                uint32_t* samples, uint32_t*, uint32_t*, uint32_t*, uint32_t*,
                                uint32_t*, uint32_t*) {
    store(chip.targetStatus, drawBuffers, chip.drawBuffers);
    store(chip.targetStatus, samples, chip.samples);
    return chip.targetStatus;
}

// Options other than the tessellator control read as 0, that is, off.
uint32_t ztoHAL_GetOption(void*, uint32_t option) {
    return option == HEP_OPTION_TESSELLATOR_CONTROL ? chip.tessellatorControl : 0;
}

// Points into the live chip, so a later change by the test shows through a pointer fetched
// earlier.
const uint32_t* ztoHAL_GetUserDebugOption() {
    return &chip.userDebug;
}

ztSTATUS ztoOS_GetDebugLevel(uint32_t* level) {
    *level = 0;
    return ztSTATUS_OK;
}

ztSTATUS ztoOS_GetDebugZone(uint32_t* zone) {
    *zone = 0;
    return ztSTATUS_OK;
}

// The values must hold columns * rows words of 32 bits; 4 columns and 3 rows copy 12. Widening to
// size_t first keeps the product from wrapping at 32 bits.
static std::vector<uint32_t> copyValues(const void* values, uint32_t columns, uint32_t rows) {
    const uint32_t* words = static_cast<const uint32_t*>(values);
    return {words, words + size_t{columns} * rows};
}

ztSTATUS ztoSHADER_BindUniform(uint32_t address, uint32_t physical, uint32_t columns, uint32_t rows,
                               uint32_t, uint32_t, uint32_t, uint32_t, const void* values, uint32_t,
                               uint32_t shaderKind) {
    // The values are copied because the record may outlive the caller's buffer. The leading true
    // marks a bind, as against the false of ztoSHADER_ProgramUniform.
    uploads.push_back(
        {true, address, physical, columns, rows, shaderKind, copyValues(values, columns, rows)});
    return ztSTATUS_OK;
}

ztSTATUS ztoSHADER_ProgramUniform(uint32_t address, uint32_t columns, uint32_t rows,
                                  const void* values, uint32_t, uint32_t shaderKind) {
    // This call has no physical address, so the record holds 0 there.
    uploads.push_back(
        {false, address, 0, columns, rows, shaderKind, copyValues(values, columns, rows)});
    return ztSTATUS_OK;
}
