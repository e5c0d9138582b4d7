// The interface between two stages of a program. A value finds its reader by three numbers: output
// and input get the same I/O index; the hardware link counts slots over the reader's inputs; and
// code that keeps the value in memory uses its offset, a quarter of which must be that slot.
//
// The headings say in which file each part lies.
#pragma once

#include "profile/io_locations.h"
#include "tzc/link.h"

namespace tzc {

// The graphics stages of a program in their order, without the absent ones.
using Stages = std::span<NUR_Shader* const>;

// The values that go from one stage to the next: those of each vertex, or those of a patch.
struct Interface {
    NUR_Shader* producer;
    NUR_Shader* consumer;
    IoSymbols outputs;
    IoSymbols inputs;
    bool isPerPatch;
};

// Calls visit(interface) for the two interfaces of a pair, unless they are empty.
template <class Visit>
TZC_ERR forEachInterface(const TZC_LINK_CONTEXT& context, NUR_Shader* producer,
                         NUR_Shader* consumer, Visit visit) {
    IoLists outputs(context.mm), inputs(context.mm);
    TZC_TRY(tzcLNK_CollectIoLists(producer, IoSide::kOutputs, &outputs));
    TZC_TRY(tzcLNK_CollectIoLists(consumer, IoSide::kInputs, &inputs));
    for (const Interface& interface :
         {Interface{producer, consumer, outputs.perVertex, inputs.perVertex, false},
          Interface{producer, consumer, outputs.perPatch, inputs.perPatch, true}}) {
        if (!interface.outputs.empty() || !interface.inputs.empty()) TZC_TRY(visit(interface));
    }
    return TZC_OK;
}

// ---- match.cpp: which outputs live on, and the I/O indices

// A program's stages are linked three times, in this order. The numbers are established ones.
enum class LinkMode {
    kCheck = 0,     // whether each input that the source uses finds an output that fits
    kMarkLive = 1,  // the optimiser has been: outputs that nobody reads any more become unused
    kAssign = 3,    // the others and their inputs get the same I/O indices
};

}  // namespace tzc

TZC_ERR tzcLNK_LinkStagesIo(const TZC_LINK_CONTEXT& context, tzc::Stages stages,
                            tzc::LinkMode mode);

namespace tzc {

// What of the check remains when the caller has done it: finding symbols that share a location.
TZC_ERR listSharedLocations(const TZC_LINK_CONTEXT& context, Stages stages);

// ---- search.cpp: the output behind an input, and other symbols

// Finds the output that an input reads, each output once.
class OutputSearch {
  public:
    OutputSearch(const Interface& interface, TZC_MM* mm) : interface_(interface), matched_(mm) {}
    TZC_ERR begin() { return matched_.reserve(interface_.outputs.size()); }

    // Null when there is none.
    NUR_Symbol* match(const NUR_Symbol* input);
    bool isMatched(NUR_Symbol* output) const { return matched_.contains(output); }

  private:
    const Interface& interface_;
    IoList matched_;
};

// Null when none has the name.
NUR_Symbol* findNamed(IoSymbols symbols, uint32_t nameId);
NUR_Symbol* findOutput(const NUR_Shader* shader, uint32_t nameId);
// Whether the layer takes a slot of its own between the two: the chip gets it from the fragment
// stage.
bool handsOnLayer(const NUR_Shader* producer, const NUR_Shader* consumer);
bool haveSameType(const NUR_Symbol* a, const NUR_Symbol* b);
// What transform feedback captures of a stage, and the variable behind one of these ids.
std::span<const uint32_t> feedbackIdsOf(const NUR_Shader* shader);
NUR_Symbol* feedbackVariable(const NUR_Shader* shader, uint32_t id);

// ---- builtin_ends.cpp: who writes a built-in input, and who takes a built-in output
//
// The next stage reads some from the stage before, like other inputs. All others the hardware takes
// or supplies, so they live whoever reads them:
//
//                          as an input it comes from        as an output it goes to
//     gl_Position,         the stage before, if vertices    the next stage; before a fragment stage
//     gl_PointSize         lie in memory (from TC on)       to the hardware
//     clip, cull distances the stage before                 the next stage
//     lighting colours     the stage before                 the next stage
//     gl_Layer             the stage before, but only in    the next stage, in the same mode
//                          LinkMode::kAssign
//     gl_PrimitiveID       the stage before, if that        the next stage
//                          writes it for fragments
//     any other            the hardware                     the hardware
//
// A vertex stage may leave out the position and the point size:
//   - A control or geometry stage that reads them then gets whatever lies where its memory begins
//     (builtins.cpp, offsets.cpp). The link warns of a point size that is missing so.
//   - Before a fragment stage, a point size that is declared but never written does not go to the
//     hardware. On chips that need one, TZC_POINTSIZE gives it 1.
bool comesFromProducer(const Interface& interface, const NUR_Symbol* input, LinkMode mode);
bool isForHardware(const Interface& interface, const NUR_Symbol* output, LinkMode mode);

// ---- builtins.cpp: built-ins that only one side declares, or in part

// Lets a stage read built-ins that the one before does not write, or writes in part. Then, where
// the slots between the two are too few, packs the clip and cull distances.
TZC_ERR alignBuiltins(NUR_Shader* producer, NUR_Shader* consumer, uint32_t slotCount);

// ---- blocks.cpp

TZC_ERR checkIoBlocks(const TZC_LINK_CONTEXT& context, Stages stages);

// ---- pack.cpp: narrow values share registers

TZC_ERR packIo(const TZC_LINK_CONTEXT& context, Stages stages);
// Whether the last stage stores all its outputs to memory, read or not.
bool storesItsLastOutputs(const TZC_LINK_CONTEXT& context, Stages stages);

// ---- offsets.cpp: where values lie that a stage keeps in memory

TZC_ERR assignMemOffsets(const TZC_LINK_CONTEXT& context, Stages stages);

}  // namespace tzc
