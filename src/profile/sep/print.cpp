// A stage's profile as text. It may come from a damaged file: no code indexes a table unchecked.
#include "codegen/mcode/inst.h"
#include "nur/views.h"
#include "profile/sep/record.h"
#include "support/dumper.h"
#include "tzc/compile.h"
#include "tzc/debuginfo.h"
#include "tzc/options.h"

using namespace tzc;

namespace {

// Writes a profile as text, mostly a line at a time, through a small buffer that is flushed as it
// goes. tzcPrintSEP checks its arguments and runs a SepPrinter, which prints the banner, header,
// hints, input and output mappings, literals and machine code in that order; the debug information
// follows if the options ask for it. Codes from the profile become words through the tables here,
// by way of nameOf or after a check of their range, so the order of the words must match the
// codes.
constexpr const char* kClientNames[] = {"UNKNOWN", "dx", "gl", "gles", "cl", "vk"};
constexpr const char* kStageNames[] = {"UNKNOWN", "vs", "ps", "gs", "hs", "ds", "gps"};
constexpr const char* kStageTitles[] = {"UNKNOWN", "VS", "PS", "GS", "HS", "DS", "GPS"};
constexpr const char* kOffOn[] = {"off", "on"};
constexpr const char* kNoYes[] = {"no", "yes"};
constexpr const char* kAllocModes[] = {"unified", "fixed", "pack float", "gpipe top, ps bot",
                                       "gpipe bot, ps top"};
constexpr const char* kDomains[] = {"isoline", "triangle", "quad"};
constexpr const char* kPartitions[] = {"integer", "pow2", "fractional_odd", "fractional_even"};
constexpr const char* kTessOutputs[] = {"point", "line", "triangle_cw", "triangle_ccw"};
constexpr const char* kGsInputs[] = {"point", "line", "triangle", "line_adj", "triangle_adj"};
constexpr const char* kGsOutputs[] = {"pointlist", "linestrip", "triaglestrip"};
// Indexed by a mask of four channels with x in bit 0: 5 is binary 0101 and gives ".xz". A mask
// above 15 would lie outside the table.
constexpr const char* kChannels[] = {".",  ".x",  ".y",  ".xy",  ".z",  ".xz",  ".yz",  ".xyz",
                                     ".w", ".xw", ".yw", ".xyw", ".zw", ".xzw", ".yzw", ".xyzw"};
// The length is fixed by TZC_IO_USAGE_COUNT: a name too many does not compile, but one too few
// leaves a null pointer at the end.
constexpr const char* kUsageNames[TZC_IO_USAGE_COUNT] = {
    // clang-format off
    "position", "blendweight", "blendindices", "normal", "psize", "texcoord", "tagent", "binormal",
    "tessfactor", "positiont", "color", "fog", "depth", "sample", "vertexid", "primitiveid",
    "instanceid", "inputcoverage", "isfrontface", "sampleindex", "outputcontrolpointid",
    "forkinstanceid", "joininstanceid", "domain", "threadid", "threadgroupid", "threadidingroup",
    "threadidingroupflattened", "clipdistance", "culldistance", "rendertargetarrayindex",
    "viewportarrayindex", "depthgreaterequal", "depthlessequal", "insidetessfactor", "samplemask",
    "pointcoord", "fogcoord", "helperpixel", "sampledepth", "samplepos", "inputvtxcpcount",
    "instancingid", "?*&%#",
    // clang-format on
};

// Any code beyond the table gives "UNKNOWN": kOffOn has two names, so a hint of 2 prints that and
// reads nothing past the end.
const char* nameOf(std::span<const char* const> names, uint32_t code) {
    return code < names.size() ? names[code] : "UNKNOWN";
}

// Keeps a reference to the profile and writes into the caller's buffer, so both must live as long
// as the printer.
class SepPrinter {
  public:
    SepPrinter(const Sep& sep, char* buffer, size_t size) : sep_(sep) {
        tzcDumper_Initialize(&out_, nullptr, nullptr, buffer, size);
    }

    // `shader` may be null; the banner then leaves out the id and the kernel's name, and nothing
    // else needs it.
    void print(const ztHW_CAPS& caps, const NUR_Shader* shader) {
        printBanner(shader);
        printHeader();
        printHints();
        printLine("[mapping tables]");
        printIo(sep_.inputMapping.perVertex, "i");
        printIo(sep_.inputMapping.perPrim, "pi");
        printIo(sep_.outputMapping.perVertex, "o");
        printIo(sep_.outputMapping.perPrim, "po");
        for (const TZC_CONST_VAL_MAPPING& literal : literalsOf(sep_)) printLiteral(literal);
        // A profile without code ends after its literals, with no [code] heading.
        if (!sep_.machineCode || !sep_.instCount) return;
        printLine("[code]");
        tzcMC_DumpInsts(sep_.machineCode, sep_.instCount, &caps,
                        hintOf(sep_, TZC_HINT_executeOnDual16), &out_);
    }

  private:
    void flush() { tzcDumper_DumpBuffer(&out_); }
    void printLine(const char* text) {
        // The text goes in as an argument, not as the format, so a percent sign in it is harmless.
        tzcDumper_PrintStrSafe(&out_, "%s", text);
        flush();
    }

    void printBanner(const NUR_Shader* shader) {
        tzcDumper_PrintStrSafe(&out_, "\n************ [ Generated Shader Executable Profile <%s>",
                               nameOf(kStageTitles, stageOf(sep_)));
        if (shader) tzcDumper_PrintStrSafe(&out_, " (id:%u)", shader->id);
        printLine("] ************");
        // The version is two bytes, the higher one first: 0x0102 prints as SEP_1_2. The shift
        // binds tighter than the mask.
        tzcDumper_PrintStrSafe(&out_, "SEP_%d_%d\n", sep_.version >> 8 & 0xff, sep_.version & 0xff);
        flush();
        if (!shader || !isOpenClKernel(shader)) return;
        tzcDumper_PrintStrSafe(&out_, "KernelFunction: %s", textAt(shader, shader->kernelNameId));
        flush();
    }

    void printHeader() {
        // Client code 2, stage code 1 and shVersion 0x0104 give "gl_vs_1_4".
        tzcDumper_PrintStrSafe(&out_, "%s_%s_%d_%d\n", nameOf(kClientNames, clientOf(sep_)),
                               nameOf(kStageNames, stageOf(sep_)), sep_.shVersion >> 8 & 0xff,
                               sep_.shVersion & 0xff);
        tzcDumper_PrintStrSafe(
            &out_, "chip = 0x%x\nchipRevision = 0x%x\nproductID = 0x%x\ncustomerID = 0x%x\n",
            sep_.chip, sep_.chipRevision, sep_.productID, sep_.customerID);
        tzcDumper_PrintStrSafe(&out_, "instCount = %d\nendPC = %d\ntempRegCount = %d\n",
                               sep_.instCount, sep_.endPC, sep_.tempRegCount);
        if (stageOf(sep_) == TZC_SEP_STAGE_GPS) {
            tzcDumper_PrintStrSafe(&out_, "workGroupSize = %d\n",
                                   hintOf(sep_, TZC_HINT_workGroupSize));
        }
        flush();
    }

    // ---- hints

    void printHint(const char* label, TZC_HINT hint) {
        tzcDumper_PrintStrSafe(&out_, "%s: %d\n", label, hintOf(sep_, hint));
    }
    // For hints whose value is a code: the same lookup as elsewhere, so a value without a name is
    // still printed as a line.
    void printHint(const char* label, TZC_HINT hint, std::span<const char* const> names) {
        tzcDumper_PrintStrSafe(&out_, "%s: %s\n", label, nameOf(names, hintOf(sep_, hint)));
    }

    void printTessHints() {
        const bool isControl = stageOf(sep_) == TZC_SEP_STAGE_HS;
        printHint("inputCtrlPointCount", TZC_HINT_inputCtrlPointCount);
        if (isControl) printHint("outputCtrlPointCount", TZC_HINT_outputCtrlPointCount);
        // The remaining hints are printed just for a stage that steers the tessellator, which
        // either of the two callers' stages may fail to do.
        if (!steersTessellator(sep_)) return;
        printHint("tessDomainType", TZC_HINT_tessDomainType, kDomains);
        printHint("tessPartitionType", TZC_HINT_tessPartitionType, kPartitions);
        printHint("tessOutputPrim", TZC_HINT_tessOutputPrim, kTessOutputs);
        printHint("maxTessFactor", TZC_HINT_maxTessFactor);
    }

    void printGeometryHints() {
        // Patches of 1 to 32 points follow the other primitives.
        const uint32_t points = hintOf(sep_, TZC_HINT_inputPrim) - TZC_GS_INPUT_TRIANGLE_ADJ;
        // The subtraction is unsigned. A code up to TZC_GS_INPUT_TRIANGLE_ADJ gives 0 or wraps to
        // a huge number, fails this test and is looked up by name. Three above it gives "patch_3";
        // 33 or more above it fails too and ends as "UNKNOWN".
        if (points >= 1 && points <= 32) {
            tzcDumper_PrintStrSafe(&out_, "inputPrim: patch_%d\n", points);
        } else {
            printHint("inputPrim", TZC_HINT_inputPrim, kGsInputs);
        }
        printHint("outputPrim", TZC_HINT_outputPrim, kGsOutputs);
        printHint("maxOutputVtxCount", TZC_HINT_maxOutputVtxCount);
        printHint("instanceCount", TZC_HINT_instanceCount);
    }

    void printHints() {
        printLine("[exe-hints]");
        printHint("executeOnDual16", TZC_HINT_executeOnDual16, kOffOn);
        printHint("allocCrByUnifiedMode", TZC_HINT_allocCrByUnifiedMode, kAllocModes);
        printHint("allocSrByUnifiedMode", TZC_HINT_allocSrByUnifiedMode, kAllocModes);
        printHint("gprSpilled", TZC_HINT_gprSpilled, kNoYes);
        printHint("crSpilled", TZC_HINT_crSpilled, kNoYes);
        // The stages not listed have no hints of their own and end with the common ones above.
        switch (stageOf(sep_)) {
            case TZC_SEP_STAGE_HS:
            case TZC_SEP_STAGE_DS:
                printTessHints();
                break;
            case TZC_SEP_STAGE_GS:
                printGeometryHints();
                break;
            case TZC_SEP_STAGE_PS:
                printHint("executeOnSampleFreq", TZC_HINT_executeOnSampleFreq, kOffOn);
                printHint("earlyPixelTestInRa", TZC_HINT_earlyPixelTestInRa, kNoYes);
                break;
        }
        // The hint lines are written without a flush of their own, so this passes them on before
        // the next section begins.
        flush();
    }

    // ---- mappings

    void printPlace(const TZC_IO_MAPPING_TABLE& table, const TZC_IO_REG_MAPPING& slot,
                    uint32_t mask) {
        // `mask` must not be 0, or countr_zero would give 32 and index far outside the channels.
        // printUsage keeps to this: it passes only masks that contain the channel it started from.
        const TZC_IO_CHANNEL_MAPPING& first = slot.ioChannelMapping[std::countr_zero(mask)];
        if (first.hwRegNo == TZC_HW_REG_SPECIAL) {
            tzcDumper_PrintStrSafe(&out_, "specialHwReg");
        } else if (first.flags & TZC_IO_CHANNEL_HAS_HIGH_HALF) {
            // Collects the channels that hold the high halves, which can differ from those of the
            // low halves. The `& 3` keeps each within four channels, so the result is a valid
            // index for kChannels even if the profile is damaged.
            uint32_t high = 0;
            for (uint32_t c = 0; c < NUR_CHANNEL_COUNT; ++c) {
                if (nurEnableHas(mask, c))
                    high |= 1u << (slot.ioChannelMapping[c].hwChannelHigh & 3);
            }
            // When both halves share a register, the second part shows the channels of the high
            // halves: low halves in r2.xy with high ones in channels 2 and 3 give "r2.xy/r2.zw".
            // With the high halves in r3, the mask of the low ones is repeated: "r2.xy/r3.xy".
            tzcDumper_PrintStrSafe(&out_, "r%d%s/r%d%s", first.hwRegNo, kChannels[mask],
                                   first.hwRegNoHigh,
                                   kChannels[first.hwRegNoHigh == first.hwRegNo ? high : mask]);
        } else if (slot.inMemory) {
            // A slot in memory has no register channels to show, so just the number is printed,
            // with a prefix that tells data per primitive from data per vertex.
            tzcDumper_PrintStrSafe(&out_, table.isPerPrim ? "pci%d" : "vci%d", first.hwRegNo);
        } else {
            tzcDumper_PrintStrSafe(&out_, "r%d%s", first.hwRegNo, kChannels[mask]);
        }
    }

    // The channels in `mask` mean the same.
    void printChannels(const TZC_IO_MAPPING_TABLE& table, const char* prefix, uint32_t index,
                       uint32_t mask) {
        constexpr int kArrowColumn = 11;
        const TZC_IO_REG_MAPPING& slot = table.ioRegMappings[index];
        const TZC_IO_CHANNEL_MAPPING& first = slot.ioChannelMapping[std::countr_zero(mask)];
        // The front face is shown as "vface" in place of a register, and with the prefix "i"
        // whichever table it is in.
        const bool isFace = first.ioUsage == TZC_IO_USAGE_ISFRONTFACE;
        tzcDumper_PrintStrSafe(&out_, "%s%d%s", isFace ? "i" : prefix, index, kChannels[mask]);
        // Pads to column 11: "i0.xyzw" has 7 characters and gets 4 spaces. The column is
        // out_.position, so the buffer must be empty when the line starts; the flush in printLine
        // sees to that. A longer name needs the max, as a negative width would pad by its absolute
        // value.
        tzcDumper_PrintStrSafe(&out_, "%*s------>    ",
                               std::max(kArrowColumn - static_cast<int>(out_.position), 0), "");
        if (isFace) return printLine("vface\n");

        printPlace(table, slot, mask);
        const bool isCaptured = table.soIoIndexMask >> index & 1;
        // A generic slot has no usage to name, so the line ends after its place.
        if (first.ioUsage == TZC_IO_USAGE_GENERIC) {
            return printLine(isCaptured ? " (streamout)\n" : "\n");
        }
        // This index needs no check of its own: printUsage puts a channel into the mask only if
        // its usage equals the loop's, which is below TZC_IO_USAGE_COUNT.
        tzcDumper_PrintStrSafe(&out_, " (%s", kUsageNames[first.ioUsage]);
        // Index 0 is left out: the first colour is "color", the next "color1".
        if (first.usageIndex) tzcDumper_PrintStrSafe(&out_, "%d", first.usageIndex);
        printLine(isCaptured ? ", streamout)\n" : ")\n");
    }

    // Splits the slot's channels of one usage into groups with the same usage index and prints a
    // line for each. With texcoord 0 in x and y and texcoord 1 in z and w, the pass from x prints
    // mask 3, the pass from y finds its channel printed, the pass from z prints mask 12 and the
    // pass from w is skipped.
    void printUsage(const TZC_IO_MAPPING_TABLE& table, const char* prefix, uint32_t index,
                    uint32_t usage) {
        const TZC_IO_CHANNEL_MAPPING* channels = table.ioRegMappings[index].ioChannelMapping;
        uint32_t printed = 0;
        for (uint32_t first = 0; first < NUR_CHANNEL_COUNT; ++first) {
            uint32_t mask = 0;
            for (uint32_t c = first; c < NUR_CHANNEL_COUNT; ++c) {
                const bool isAlike = channels[c].flags & TZC_IO_CHANNEL_USED &&
                                     channels[c].ioUsage == usage &&
                                     channels[c].usageIndex == channels[first].usageIndex;
                mask |= isAlike << c;
            }
            // Skips a start channel that is unused, has another usage or was printed with an
            // earlier group. In the first two cases the mask can still hold later channels; they
            // get their turn as start channels.
            if (!nurEnableHas(mask & ~printed, first)) continue;
            printChannels(table, prefix, index, mask);
            printed |= mask;
        }
    }

    // A slot can pack several usages, so each one that it carries is printed by itself. Lines come
    // in order of slot, then of usage code.
    void printIo(const TZC_IO_MAPPING_TABLE& table, const char* prefix) {
        for (uint32_t index = 0; index < kMaxIoIndices; ++index) {
            if (!isUsed(table, index)) continue;
            for (uint32_t usage = 0; usage < TZC_IO_USAGE_COUNT; ++usage) {
                if (carries(table, index, static_cast<TZC_IO_USAGE>(usage))) {
                    printUsage(table, prefix, index, usage);
                }
            }
        }
    }

    void printLiteral(const TZC_CONST_VAL_MAPPING& literal) {
        const TZC_CONST_HW_LOCATION& location = literal.hwConstLoc;
        // A literal that was spilled to memory has an offset and no register, so the access mode
        // decides which field is meant.
        if (location.hwAccessMode == TZC_CONST_ACCESS_MEMORY) {
            tzcDumper_PrintStrSafe(&out_, "m@%d = {", location.memOffset);
        } else {
            tzcDumper_PrintStrSafe(&out_, "c%d = {", location.hwRegNo);
        }
        for (uint32_t c = 0; c < NUR_CHANNEL_COUNT; ++c) {
            const uint32_t bits = literal.constValue[c];
            if (c) tzcDumper_PrintStrSafe(&out_, ",");
            // Channels outside the valid mask have no value in the literal, so a word stands in
            // their place. A valid one shows both readings of its bits: 0x3f800000 prints as
            // 1.000000(0x3f800000).
            if (nurEnableHas(location.validChannelMask, c)) {
                tzcDumper_PrintStrSafe(&out_, "%f(0x%08x)", std::bit_cast<float>(bits), bits);
            } else {
                tzcDumper_PrintStrSafe(&out_, "user-defined");
            }
        }
        printLine("}\n");
    }

    const Sep& sep_;
    TZC_DUMPER out_;
};

}  // namespace

// The context, its hardware configuration and the profile must be there, or nothing is printed;
// the shader may be null, which also leaves out the debug information.
ztSTATUS tzcPrintSEP(const TZC_SYSTEM_CONTEXT* systemContext, const Sep* sep,
                     const NUR_Shader* shader) {
    if (!systemContext || !systemContext->hwConfig || !sep) return ztSTATUS_INVALID_ARGUMENT;
    char buffer[1024];
    // The printer is a temporary that is gone at the end of this statement, before the buffer it
    // writes into.
    SepPrinter(*sep, buffer, sizeof buffer).print(systemContext->hwConfig->caps, shader);
    if (shader && shader->debugInfo &&
        ztGetOptimizerOption()[ztOPTION_DEBUG_LEVEL] > ztDEBUG_LOCATIONS) {
        tzcDIDumpDIETree(shader->debugInfo, 0, UINT32_MAX);
        tzcDIDumpLineTable(shader->debugInfo);
    }
    return ztSTATUS_OK;
}
