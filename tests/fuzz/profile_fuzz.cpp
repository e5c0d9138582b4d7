/* Loads an executable profile from any bytes. What loads whole must be safe to print and to make
 * states of, and must come through another file unchanged. */
#include <stdlib.h>

#include "hep_test.h"
#include "profile/program_sample.h"

using namespace tzc;

/* The states ask for as much memory as a profile says. */
static bool isModest(const Sep& sep) {
    return hintOf(sep, TZC_HINT_concurrentGroups) < 256 &&
           std::ranges::all_of(privMemoriesOf(sep), [](const TZC_PRIV_MEM_MAPPING& memory) {
               return !memory.uav || memory.uav->uavSize < 65536;
           });
}

static void use(std::span<Sep> stages, uint32_t variant) {
    static TZC_HW_CONFIG chips[] = {useChip("full"), useChip("unified"), useChip("small")};
    TZC_SYSTEM_CONTEXT context = {&chips[variant % std::size(chips)], nullptr,
                                  ztoSHADER_AllocateVidMem, ztoSHADER_FreeVidMem};
    TZC_HW_LINK_REQUEST request = {&context, {}};
    hepTestCaptureConsole();
    for (size_t i = 0; i < stages.size(); ++i) {
        if (!tzcIsValidSEP(&stages[i])) continue;
        if (tzcPrintSEP(&context, &stages[i], nullptr) != ztSTATUS_OK) abort();
        if (isModest(stages[i])) request.stages[i % TZC_HW_STAGE_COUNT] = &stages[i];
    }
    TZC_HW_PIPELINE_SHADERS_STATES states;
    (void)tzcInitializeHwPipelineShadersStates(&context, &states);
    (void)tzcProgramHwShaderStages(&request, &states, variant / std::size(chips) % 2);
    (void)tzcFinalizeHwPipelineShadersStates(&context, &states);
    hepTestTakeConsole();
    if (hepTestVideoMemoryNodeCount() != 0) abort();
}

/* The last word of a stream is not compared: here it chooses the chip. */
template <class Profile, class Use>
static void load(TZC_EP_KIND kind, std::span<const uint8_t> bytes, ztSTATUS (*finalize)(Profile*),
                 const char* lastTag, Use use) {
    Profile profile, again;
    hepTestCaptureConsole();
    const uint32_t used = tzcLoadEPFromBinary(kind, bytes.data(), bytes.size(), &profile);
    hepTestTakeConsole();
    if (used > bytes.size()) abort();
    const Bytes saved = saveProfile(kind, &profile);
    if (used == saved.size() && memcmp(&bytes[used - 8], lastTag, 4) == 0) {
        if (!loadsWhole(kind, saved, &again) || saveProfile(kind, &again) != saved) abort();
        (void)finalize(&again);
        use(profile, bytes[used - 1]);
    }
    (void)finalize(&profile);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    load<Sep>(TZC_EP_SHADER, {data, size}, tzcFinalizeSEP, "SEPE", [](Sep& sep, uint32_t variant) {
        use({&sep, 1}, variant);
    });
    load<Kep>(TZC_EP_KERNEL, {data, size}, tzcFinalizeKEP, "KEPE", [](Kep& kep, uint32_t variant) {
        use({&kep.sep, 1}, variant);
    });
    load<Pep>(TZC_EP_PROGRAM, {data, size}, tzcFinalizePEP, "PEPE",
              [](Pep& pep, uint32_t variant) { use(pep.stages, variant); });
    return 0;
}
