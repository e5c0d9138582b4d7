// Where records come to lie in an image, and the links to them.
#include "legacy/shader/binary/image.h"
#include "legacy/shader/operand.h"

namespace tzc::sl {

bool areUniformsNumberedByPosition(const ztSHADER* shader) {
    const ztUNIFORM* first = uniformsOf(shader).find([](const ztUNIFORM*) { return true; });
    return !shader->maxKernelFunctionArgs || (first && !first->index);
}

// A slot is a place in the shader's array of such records, and may be empty. Links between records
// name slots. So does code, but for uniforms: it names these by their numbers (ztUNIFORM::index).
//
// The image has no empty slots, so what lies behind one closes up, and what names it must follow.
// But some records have their slot or number in the file. The reader puts these back (records.cpp),
// and what names them stays:
//
//     record       for graphics              for kernels
//     attribute    has its slot              closes up
//     uniform      closes up                 has its number, and its slot if that goes with it
//     output       closes up                 closes up
//     variable     closes up                 closes up, without the unused ones
//
// For instance, attributes in the slots 0 and 2 are there again after a graphics shader was read.
// In a program of kernels they are in 0 and 1, and code that named 2 names 1.
ztSTATUS Renumbering::build(const ztSHADER* shader, Variant variant) {
    shader_ = shader;
    variant_ = variant;
    const auto number = [](Positions& positions, auto** records, uint32_t count, bool keepsSlots,
                           auto isStored) {
        TZC_TRY(positions.grow(count));
        int32_t next = 0;
        for (uint32_t i = 0; i < count; ++i)
            positions[i] = !records[i] || !isStored(records[i]) ? -1
                           : keepsSlots                         ? int32_t(i)
                                                                : next++;
        return ztSTATUS_OK;
    };
    const auto always = [](const void*) { return true; };
    const bool isKernel = variant == Variant::Kernel;
    TZC_TRY(number(attributes_, shader->attributes, shader->attributeCount, !isKernel, always));
    TZC_TRY(number(uniforms_, shader->uniforms, shader->uniformCount,
                   isKernel && areUniformsNumberedByPosition(shader), always));
    TZC_TRY(number(outputs_, shader->outputs, shader->outputCount, false, always));
    return number(variables_, shader->variables, shader->variableCount, false,
                  [&](const ztVARIABLE* variable) { return keeps(variable); });
}

bool Renumbering::keeps(const ztVARIABLE* variable) const {
    return variant_ == Variant::Graphics || !(variable->flags & ztVARIABLE_FLAG_UNUSED);
}

// The new position of the first variable along the link that is kept.
int32_t Renumbering::survivor(int32_t position, int16_t ztVARIABLE::*link) const {
    while (variablesOf(shader_).at(position) && variables_(position) == -1)
        position = shader_->variables[position]->*link;
    return variables_(position);
}

int32_t Renumbering::uniformNumber(int32_t number) const {
    return variant_ == Variant::Kernel ? number : uniforms_(uniformPosition(shader_, number));
}

int32_t Renumbering::outputPosition(const ztOUTPUT* output) const {
    ztOUTPUT** outputs = shader_->outputs;
    return outputs_(std::find(outputs, outputs + shader_->outputCount, output) - outputs);
}

void Renumbering::apply(ztATTRIBUTE& attribute) const {
    attribute.memberLinks.next = attributes_(attribute.memberLinks.next);
    attribute.memberLinks.previous = attributes_(attribute.memberLinks.previous);
    attribute.linkHalf = variables_(attribute.linkHalf);
}

void Renumbering::apply(ztOUTPUT& output) const {
    output.index = outputs_(output.index);
    output.memberLinks.next = outputs_(output.memberLinks.next);
    output.memberLinks.previous = outputs_(output.memberLinks.previous);
    output.linkHalf = variables_(output.linkHalf);
}

void Renumbering::apply(ztUNIFORM& uniform) const {
    for (int16_t* link : {&uniform.firstChild, &uniform.nextSibling, &uniform.prevSibling,
                          &uniform.parent, &uniform.counterBuffer})
        *link = uniforms_(*link);
}

void Renumbering::apply(ztVARIABLE& variable) const {
    variable.firstChild = survivor(variable.firstChild, &ztVARIABLE::nextSibling);
    variable.nextSibling = survivor(variable.nextSibling, &ztVARIABLE::nextSibling);
    variable.prevSibling = survivor(variable.prevSibling, &ztVARIABLE::prevSibling);
    variable.parent = variables_(variable.parent);
}

void Renumbering::apply(ztUNIFORM_BLOCK& block) const {
    block.description.firstMember = uniforms_(block.description.firstMember);
    block.uniformIndex = uniformNumber(block.uniformIndex);
}

void Renumbering::apply(ztSTORAGE_BLOCK& block) const {
    int16_t& first = block.description.firstMember;
    first = survivor(first, &ztVARIABLE::nextSibling);
    block.uniformIndex = uniformNumber(block.uniformIndex);
}

void Renumbering::apply(ztIO_BLOCK& block) const {
    int16_t& first = block.description.firstMember;
    if (!block.description.isOutput) {
        first = attributes_(first);
        return;
    }
    const ztOUTPUT* member = outputsOf(shader_).at(first);
    // The first may be gone, and then another has to stand for it.
    if (!member)
        member = outputsOf(shader_).find(
            [&](const ztOUTPUT* output) { return output->ioBlockIndex == block.index; });
    first = member ? outputPosition(member) : -1;
}

void Renumbering::apply(ztFUNCTION_ARGUMENT& argument) const {
    argument.variableIndex = variables_(argument.variableIndex);
}

void Renumbering::apply(ztSL_INSTRUCTION& inst) const {
    for (const uint32_t which : {0, 1}) {
        Source source = sourceOf(inst, which);
        int32_t number = source.number();
        // In the form for graphics, attributes keep their numbers.
        if (source.kind == ztSL_KIND_ATTRIBUTE && variant_ == Variant::Kernel)
            number = attributes_(number);
        else if (source.kind == ztSL_KIND_OUTPUT)
            number = outputs_(number);
        else if (source.isUniform())
            number = uniformNumber(number);
        source.setNumber(number);
        // The linker takes away only what no live code reads.
        setSource(inst, which, number == -1 ? constant(0, source.format) : source);
    }
}

}  // namespace tzc::sl
