// Who writes a built-in input, and who takes a built-in output: the table is in interface.h.
#include "link/io/interface.h"
#include "lower/high/distances.h"
#include "nur/code/questions.h"
#include "nur/symbol/builtin_names.h"

using namespace tzc;

// Whether a built-in input of that name comes from the stage before. `linksLayer` stands for
// LinkMode::kAssign, here and below.
static bool tzcLNK_IsBuiltinFromProducer(const NUR_Shader* producer, const NUR_Shader* consumer,
                                         uint32_t nameId, bool linksLayer) {
    // A vertex stage may leave out the position and the point size.
    const auto isWritten = [&](uint32_t outputName) {
        const bool isOptional =
            producer->kind == NUR_SHADER_VERTEX &&
            (consumer->kind == NUR_SHADER_TC || consumer->kind == NUR_SHADER_GEOMETRY);
        return !isOptional || findOutput(producer, outputName);
    };
    switch (nameId) {
        case NUR_NAME_GL_POSITION:
        case NUR_NAME_GL_POINT_SIZE:
            return hasAttributeMemory(consumer) && isWritten(nameId);
        case NUR_NAME_GL_IN_GL_POSITION:
            return isWritten(NUR_NAME_GL_POSITION);
        case NUR_NAME_GL_IN_GL_POINT_SIZE:
            return isWritten(NUR_NAME_GL_POINT_SIZE);
        case NUR_NAME_GL_LAYER:
            return linksLayer;
        case NUR_NAME_GL_PRIMITIVE_ID:
            return consumer->kind == NUR_SHADER_FRAGMENT && findOutput(producer, nameId);
        default:
            return isDistance(nameId) ? consumer->kind != NUR_SHADER_VERTEX
                                      : isLightingColor(nameId);
    }
}

// Whether a built-in output goes to the next stage, and so lives only when that one reads it.
static bool tzcLNK_IsBuiltinMatchedOutput(uint32_t producerKind, uint32_t consumerKind,
                                          const NUR_Symbol* output, bool linksLayer) {
    const bool isRasterized = consumerKind == NUR_SHADER_FRAGMENT;
    switch (output->nameId) {
        case NUR_NAME_GL_POSITION:
            return !isRasterized;
        case NUR_NAME_GL_POINT_SIZE:
            // TZC_VARINIT has marked one that the vertex stage never writes.
            return !isRasterized ||
                   (producerKind == NUR_SHADER_VERTEX && output->flags & NUR_SYMFLAG_UNDEFINED &&
                    !(output->flags & NUR_SYMFLAG_STATICALLY_USED));
        case NUR_NAME_GL_LAYER:
            return linksLayer;
        case NUR_NAME_GL_PRIMITIVE_ID:
            return true;
        default:
            // The chip does not clip by distances: nobody but the next stage takes them.
            return isDistance(output->nameId) || isLightingColor(output->nameId);
    }
}

bool tzc::comesFromProducer(const Interface& interface, const NUR_Symbol* input, LinkMode mode) {
    return !isBuiltIn(input) ||
           tzcLNK_IsBuiltinFromProducer(interface.producer, interface.consumer, input->nameId,
                                        mode == LinkMode::kAssign);
}

bool tzc::isForHardware(const Interface& interface, const NUR_Symbol* output, LinkMode mode) {
    return isBuiltIn(output) &&
           !tzcLNK_IsBuiltinMatchedOutput(interface.producer->kind, interface.consumer->kind,
                                          output, mode == LinkMode::kAssign);
}
