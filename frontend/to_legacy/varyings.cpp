// Inputs and outputs. A struct or block has a record for each member. An array of structs is one
// array of vectors, since an index cannot run from one record into the next. Built-ins go by their
// names, and none is declared that the shader does not use.
#include <glslang/SPIRV/GLSL.std.450.h>

#include <algorithm>

#include "to_legacy/emitter.h"

namespace frontend::legacy {
namespace {

// clang-format off
const std::map<uint32_t, std::string> kBuiltInNames = {
    {spv::BuiltInPosition,           "gl_Position"},
    {spv::BuiltInPointSize,          "gl_PointSize"},
    {spv::BuiltInPrimitiveId,        "gl_PrimitiveID"},
    {spv::BuiltInInvocationId,       "gl_InvocationID"},
    {spv::BuiltInLayer,              "gl_Layer"},
    {spv::BuiltInTessLevelOuter,     "gl_TessLevelOuter"},
    {spv::BuiltInTessLevelInner,     "gl_TessLevelInner"},
    {spv::BuiltInTessCoord,          "gl_TessCoord"},
    {spv::BuiltInPatchVertices,      "gl_PatchVerticesIn"},
    {spv::BuiltInFragCoord,          "gl_Position"},
    {spv::BuiltInPointCoord,         "gl_PointCoord"},
    {spv::BuiltInFrontFacing,        "gl_FrontFacing"},
    {spv::BuiltInSampleId,           "gl_SampleID"},
    {spv::BuiltInSamplePosition,     "gl_SamplePosition"},
    {spv::BuiltInSampleMask,         "gl_SampleMask"},
    {spv::BuiltInFragDepth,          "gl_Depth"},
    {spv::BuiltInHelperInvocation,   "gl_HelperInvocation"},
    {spv::BuiltInWorkgroupId,        "#group_id"},
    {spv::BuiltInLocalInvocationId,  "#local_id"},
    {spv::BuiltInGlobalInvocationId, "#global_id"},
};
// clang-format on

uint32_t interpolationOf(const spirv::Decorations& decorations) {
    // Flat is asked for first, so it wins where both decorations are present. What has neither is
    // smooth.
    return decorations.contains(spv::DecorationFlat)            ? ztINTERPOLATE_FLAT
           : decorations.contains(spv::DecorationNoPerspective) ? ztINTERPOLATE_NO_PERSPECTIVE
                                                                : ztINTERPOLATE_SMOOTH;
}

// Compares the fields with the first one, in the four decorations that say how a value is
// interpolated. Fields that differ in precision or location still count as alike. addVarying needs
// this before it turns an array of structs into one array of vectors, because addVaryingRecord
// takes a single set of decorations for the whole array.
bool arePassedAlike(const std::vector<spirv::Field>& fields) {
    return std::ranges::all_of(fields, [&](const spirv::Field& field) {
        return std::ranges::all_of(std::array{spv::DecorationFlat, spv::DecorationNoPerspective,
                                              spv::DecorationCentroid, spv::DecorationSample},
                                   [&](spv::Decoration which) {
                                       return field.decorations.contains(which) ==
                                              fields[0].decorations.contains(which);
                                   });
    });
}

// Gives null for a name that is no built-in, so an ordinary input gets a record of its own. A
// built-in that the shader has already is found again, and two requests for it, say from a
// variable and from addFragCoord, share one attribute.
ztATTRIBUTE* findAttribute(const ztSHADER* shader, const std::string& name) {
    ztATTRIBUTE* found = nullptr;
    if (const int32_t id = ztSHADER_GetBuiltinId(name.c_str()))
        check(ztSHADER_GetAttributeByName(shader, nullptr, id, &found));
    return found;
}

// Only the input itself can be interpolated at another place.
bool interpolatesAgain(const spirv::Module& module) {
    // Operand 0 is the imported set and operand 1 the instruction within it. The instructions for
    // the centroid, a sample and an offset have numbers in a row, so two bounds cover the three.
    // One of them anywhere in the module is enough, whichever input it reads.
    return std::ranges::any_of(module.functionIds, [&](Id function) {
        return std::ranges::any_of(module.function(function).code, [&](const Instruction& in) {
            return in.opcode == spv::OpExtInst && in[1] >= GLSLstd450InterpolateAtCentroid &&
                   in[1] <= GLSLstd450InterpolateAtOffset && module.name(in[0]) == "GLSL.std.450";
        });
    });
}

// Links the records of a block into a list that runs both ways by index. Members 4, 5 and 6 give
// firstMember 4, next links 4 to 5 and 5 to 6, and previous links 5 to 4 and 6 to 5. The ends keep
// the links they had, and an empty span leaves the block as it was. Indices are stored in 16 bits
// with a sign.
template <class Record>
void chain(std::span<Record*> members, ztIO_BLOCK* block, uint32_t flags) {
    Record* previous = nullptr;
    for (Record* member : members) {
        member->flags |= flags;
        member->ioBlockIndex = block->index;
        (previous ? previous->memberLinks.next : block->description.firstMember) =
            static_cast<int16_t>(member->index);
        if (previous) member->memberLinks.previous = static_cast<int16_t>(previous->index);
        previous = member;
    }
}

// Its members are the inputs or outputs from `first` on.
void addIoBlock(ztSHADER* shader, const std::string& name, const std::string& instance,
                bool isInput, uint32_t first) {
    ztDESCRIPTION description = blockDescription(-1);
    description.isOutput = !isInput;
    // A block without an instance name passes null, and its members then go without the instance
    // flag.
    const bool hasInstance = !instance.empty();
    ztIO_BLOCK* block;
    check(ztSHADER_AddIoBlock(shader, name.c_str(), hasInstance ? instance.c_str() : nullptr,
                              &description, 0, &block));
    // The arrays and their counts are read here, after the members were added, so the span runs
    // from `first` to the newest record. No other input or output may be added between the members
    // and this call, or it would be chained into the block too.
    if (isInput) {
        chain(std::span(shader->attributes, shader->attributeCount).subspan(first), block,
              ztATTRIBUTE_FLAG_BLOCK_MEMBER | (hasInstance ? ztATTRIBUTE_FLAG_INSTANCE_MEMBER : 0));
    } else {
        chain(std::span(shader->outputs, shader->outputCount).subspan(first), block,
              ztOUTPUT_FLAG_BLOCK_MEMBER | (hasInstance ? ztOUTPUT_FLAG_INSTANCE_MEMBER : 0));
    }
}

}  // namespace

// What is known of an input or output on the way down from the variable to its records. addVarying
// hands changed copies of it to the parts of a type, so a change for one member does not reach its
// siblings unless it is carried over on purpose.
struct Emitter::Varying {
    std::string name;
    spirv::Decorations decorations;  // its own over those of what holds it
    // The first location that the value takes, or -1 for a built-in, which has none.
    int32_t location;
    bool isInput;
    bool isPerVertex = false;
    // Becomes the flag for static use on the record. A built-in that is not used gets no record at
    // all.
    bool isUsed = true;

    bool has(spv::Decoration which) const { return decorations.contains(which); }
    // The location decoration of the holder is erased before those of the field are laid over the
    // rest. Otherwise each member would seem to have one of its own and start at the same place. A
    // member without one keeps the running number in `location`. Field "color" of "light" becomes
    // "light.color", or just "color" if the holder has no name.
    Varying member(const spirv::Field& field) const {
        Varying inner = *this;
        inner.name = name.empty() ? field.name : name + "." + field.name;
        inner.decorations.erase(spv::DecorationLocation);
        for (const auto& [which, number] : field.decorations) inner.decorations[which] = number;
        if (inner.has(spv::DecorationLocation))
            inner.location = static_cast<int32_t>(inner.decorations.at(spv::DecorationLocation));
        return inner;
    }
};

// Looks for an access chain that starts at the variable and picks this member. Operand 0 is the
// variable, so the member is operand 1, or operand 2 where an index for the vertex comes first: in
// a chain of base, vertex and 0, the 0 at operand 2 means member 0. A chain too short to reach the
// member does not count.
bool Emitter::usesMember(const Instruction& variable, uint32_t member) const {
    const size_t at = hasVertices(module_, stage_, variable) ? 2 : 1;
    for (const Id function : module_.functionIds) {
        for (const Instruction& in : module_.function(function).code) {
            if (in.opcode == spv::OpAccessChain && in[0] == variable.result &&
                at < in.operands.size() && module_.number(in[at]) == member)
                return true;
        }
    }
    return false;
}

// Declares the records for a variable and returns a pointer to their registers. A struct of
// built-ins is taken apart, with each member declared under its own fixed name and no block around
// them. Anything else goes through addVarying in one call, and a block that is not an array gets
// its block record afterwards.
Pointer Emitter::declareVarying(const Instruction& variable) {
    const Type& type = typeOfOneVertex(module_, stage_, variable);
    const spirv::Decorations& decorations = module_.decorations(variable.result);
    // The stages agree on the name of a block, and need not on that of its instance. An array of
    // blocks has no record of its own, so it goes by that name where no output can have it too.
    const std::string blockName = module_.name(type.withoutArrays().id),
                      instanceName = module_.name(variable.result);
    const bool isBlock =
        module_.decorations(type.withoutArrays().id).contains(spv::DecorationBlock);
    // With this an array of blocks that one stage writes and the array that the fragment stage
    // reads both go by the block's name, though the instances may be called differently. An input
    // of another stage keeps the instance name.
    const bool takesBlockName =
        isBlock && type.isArray() && (!isInput(variable) || stage_ == Stage::Fragment);
    const Varying varying = {
        .name = takesBlockName ? blockName : instanceName,
        .decorations = decorations,
        .location = static_cast<int32_t>(decorations.get(spv::DecorationLocation)),
        .isInput = isInput(variable),
        .isPerVertex = hasVertices(module_, stage_, variable),
        .isUsed = module_.isMentioned(variable.result)};

    Value registers;
    // One field tells for the whole struct, since SPIR-V does not allow built-in and other members
    // to be mixed in one.
    if (type.isStruct() && type.fields.at(0).decorations.contains(spv::DecorationBuiltIn)) {
        for (uint32_t i = 0; i < type.fields.size(); ++i) {
            Varying member = varying.member(type.fields[i]);
            // Use is asked for member by member here. The variable as a whole is mentioned as soon
            // as one built-in of the struct is, and that would declare the others as well.
            member.isUsed = usesMember(variable, i);
            addVarying(member, type.part(i), registers);
        }
    } else {
        ztSHADER* shader = code_.shader();
        // The count before anything is added is the index of the first member, which addIoBlock
        // needs later.
        const uint32_t first = varying.isInput ? shader->attributeCount : shader->outputCount;
        addVarying(varying, type, registers);
        if (isBlock && type.isStruct())
            addIoBlock(shader, blockName, instanceName, varying.isInput, first);
    }
    // The registers are those of one vertex, while the type given here still has the array of
    // vertices around it. The pointer is therefore marked as waiting for the index that picks the
    // vertex.
    Pointer pointer = Pointer::to(varying.isPerVertex ? Pointer::Vertices : Pointer::Registers,
                                  *resultType(variable).element, registers);
    pointer.awaitsElement = varying.isPerVertex;
    return pointer;
}

// Gives an input named temporaries to stand in for it, and leaves the moves that fill them to the
// prologue.
Pointer Emitter::copyOfInput(const Instruction& variable, const Pointer& input) {
    const Type& type = *input.type;
    const Value copies = declareTemps(module_.name(variable.result), type,
                                      module_.isRelaxed(variable.result), ztVARIABLE_NORMAL);
    // The lambda runs later and holds its own copy of `input`. noteVariable assigns the result of
    // this function to the very pointer that `input` refers to, so a capture by reference would
    // find the copies there in place of the attributes.
    prologue_.push_back([=, this] {
        // A slot without a register belongs to a built-in that is not used, and there is nothing
        // to move for it.
        for (size_t i = 0; i < copies.size(); ++i)
            if (const Operand& given = input.registers->at(i))
                code_.move(copies[i], given.as(copies[i].format).components(0, copies[i].count));
    });
    Pointer copy = Pointer::to(Pointer::Registers, type, copies);
    copy.neverChanges = true;
    return copy;
}

// Records which temporaries hold a variable, under the name it has in the source. It may replace
// `place`, so the caller has to go on with the pointer as it is after the call.
void Emitter::noteVariable(const Instruction& variable, Pointer& place) {
    if (!notes_ || place.space != Pointer::Registers || !module_.isMentioned(variable.result))
        return;
    // The copy has to be made before the registers are looked at below. An attribute is neither an
    // output nor a temporary, so an input left as it is yields no registers and gets no note.
    if (isInput(variable) && !interpolatesAgain(module_)) place = copyOfInput(variable, place);

    // A member that is not used has none.
    const auto note = [&](const std::string& name, const Type& type, std::span<const Operand> all) {
        // An output is noted by the temporary behind it: the one of its first record plus the
        // offset. With tempIndex 12 and offset 3 that is temporary 15.
        std::vector<uint32_t> temps;
        for (const Operand& reg : all) {
            if (reg.kind == ztSL_KIND_OUTPUT)
                temps.push_back(code_.shader()->outputs[reg.number]->tempIndex + reg.offset);
            if (reg.kind == ztSL_KIND_TEMP) temps.push_back(reg.number);
        }
        // A value is noted whole or not at all, as a shorter list could not be matched to the
        // slots of its type.
        if (temps.size() == type.slots) notes_.addGlobal(name, type, {temps});
    };
    const Type& type = *place.type;
    const std::string name = module_.name(variable.result);
    const std::span<const Operand> registers = *place.registers;
    if (!module_.decorations(type.id).contains(spv::DecorationBlock))
        return note(name, type, registers);
    // A block gets one note for each member, cut out of the registers by the member's slot. An
    // array of blocks has another type id than the block, so it was noted in one piece above.
    for (uint32_t i = 0; i < type.fields.size(); ++i)
        note((name.empty() ? "" : name + ".") + type.fields[i].name, type.part(i),
             registers.subspan(type.slotOf(i), type.part(i).slots));
}

// Walks down the type until it reaches something that fits one record, and appends the registers
// in the order of the type's slots. That order is what lets others find a part by its slot alone.
void Emitter::addVarying(const Varying& varying, const Type& type, Value& registers) {
    const Type& inner = type.withoutArrays();
    Value added;
    if (varying.has(spv::DecorationBuiltIn)) {
        // Empty operands fill the place of an unused built-in, so the slots of the members after
        // it stay right.
        added = varying.isUsed ? addBuiltIn(varying, type) : Value(type.slots);
    } else if (type.isStruct()) {
        // Only the location of `next` changes from field to field. From location 3, a matrix of
        // four slots takes 3 to 6 and the field after it starts at 7. If a field has its own
        // location 10 and one slot, the one after it starts at 11.
        Varying next = varying;
        for (const spirv::Field& field : type.fields) {
            const Varying member = next.member(field);
            addVarying(member, *field.type, registers);
            next.location = member.location + static_cast<int32_t>(field.type->slots);
        }
    } else if (!inner.isStruct()) {
        added =
            addVaryingRecord(varying, typeIdOf(inner), type.isArray() ? elementCountOf(type) : 0);
    } else if (arePassedAlike(inner.fields)) {
        // The first field can speak for all of them in how they are interpolated. The member's
        // name is put back to that of the array, since the record holds every field.
        Varying vectors = varying.member(inner.fields.at(0));
        vectors.name = varying.name;
        // A single field of full precision is enough to keep the shared vectors at full precision.
        if (!std::ranges::all_of(inner.fields, &spirv::Field::isRelaxed))
            vectors.decorations.erase(spv::DecorationRelaxedPrecision);
        // One vector of four for each slot: three structs of two slots make an array of six.
        added = addVaryingRecord(vectors, ztTYPE_FLOAT_X4, type.slots);
    } else {
        // Fields that differ in interpolation need separate records, so each element is declared
        // as a struct of its own. With two slots to an element and location 4, the elements start
        // at 4, 6 and 8. The calls append to `registers` themselves and `added` stays empty.
        for (uint32_t i = 0; i < type.count; ++i) {
            Varying element = varying;
            element.name = spirv::elementName(varying.name, i);
            element.location += static_cast<int32_t>(type.slotOf(i));
            addVarying(element, *type.element, registers);
        }
    }
    registers.insert(registers.end(), added.begin(), added.end());
}

// The length of what is no array is 0.
Value Emitter::addVaryingRecord(const Varying& varying, uint32_t typeId, uint32_t length) {
    // Index 0 and component 0 are the defaults and pass. Any other number ends the translation.
    if (varying.decorations.get(spv::DecorationIndex))
        spirv::notTranslated("a second source for blending");
    if (varying.decorations.get(spv::DecorationComponent))
        spirv::notTranslated("variables that share a location");
    ztSHADER* shader = code_.shader();
    const char* name = varying.name.c_str();
    // A length of 0 still makes one element, and `length != 0` tells the record whether it is an
    // array. That keeps an array of one apart from a single value. A matrix takes one register for
    // each of its rows.
    const uint32_t elements = std::max(length, 1u), rows = ztvShaderTypeInfo[typeId].rows;
    const uint32_t mode = interpolationOf(varying.decorations);
    const bool isInvariant = varying.has(spv::DecorationInvariant);
    const uint32_t format = ztTYPE_GetFormat(typeId);
    const uint32_t precision = format == ztSL_BOOL || varying.has(spv::DecorationRelaxedPrecision)
                                   ? ztPRECISION_MEDIUM
                                   : ztPRECISION_HIGH;
    const auto flagIf = [&](spv::Decoration which, uint32_t flag) {
        return varying.has(which) ? flag : 0;
    };

    Operand first;
    if (varying.isInput) {
        ztATTRIBUTE* input = findAttribute(shader, varying.name);
        if (!input) {
            check(ztSHADER_AddAttributeWithLocation(shader, name, typeId, precision, elements,
                                                    length != 0, false, mode, varying.location, -1,
                                                    isInvariant, false, &input));
        }
        // Flags are added to those the record has, because findAttribute may have returned one
        // that was declared before.
        input->flags |= flagIf(spv::DecorationPatch, ztATTRIBUTE_FLAG_PER_PATCH) |
                        flagIf(spv::DecorationCentroid, ztATTRIBUTE_FLAG_CENTROID) |
                        flagIf(spv::DecorationSample, ztATTRIBUTE_FLAG_SAMPLE);
        if (varying.isPerVertex) input->flags |= ztATTRIBUTE_FLAG_PER_VERTEX_ARRAY;
        if (varying.isUsed) input->flags |= ztATTRIBUTE_FLAG_STATICALLY_USED;
        first = Operand::of(ztSL_KIND_ATTRIBUTE, input->index, format, 4);
    } else {
        // An output is backed by temporaries in one run, and element i starts at temp + i * rows.
        // Three elements of two rows from temporary 20 start at 20, 22 and 24.
        const uint32_t temp = ztSHADER_NewTempRegs(shader, elements * rows, typeId);
        ztOUTPUT* head;
        check(ztSHADER_AddOutputWithLocation(shader, name, typeId, precision, length != 0, elements,
                                             temp, mode, varying.location, -1, isInvariant, 0,
                                             &head));
        // The call above made the record of element 0, and the others are added by index. The
        // flags are then set through head->index + i, which counts on the records of one array
        // standing side by side.
        for (uint32_t i = 0; i < elements; ++i) {
            if (i) check(ztSHADER_AddOutputIndexed(shader, name, i, temp + i * rows));
            uint32_t& flags = shader->outputs[head->index + i]->flags;
            flags |= flagIf(spv::DecorationPatch, ztOUTPUT_FLAG_PER_PATCH) |
                     flagIf(spv::DecorationCentroid, ztOUTPUT_FLAG_CENTROID) |
                     flagIf(spv::DecorationSample, ztOUTPUT_FLAG_SAMPLE);
            if (varying.isPerVertex) flags |= ztOUTPUT_FLAG_PER_VERTEX_ARRAY;
            if (varying.isUsed) flags |= ztOUTPUT_FLAG_STATICALLY_USED;
        }
        first = Operand::of(ztSL_KIND_OUTPUT, head->index, format, 4);
    }
    first.precision = precision;
    Value registers(elements * rows, first);
    // The registers share the number of the first record and differ by offset, which counts rows
    // through all the elements. With two rows each, offset 3 is the second row of element 1.
    for (uint32_t i = 0; i < registers.size(); ++i) registers[i].offset = i;
    return registers;
}

// Takes the varying by value because its name, location and decorations are changed on the way to
// the record. The special cases come first, then groupBuiltIn, and what is left must be in the
// table of names.
Value Emitter::addBuiltIn(Varying varying, const Type& type) {
    ztSHADER* shader = code_.shader();
    const uint32_t which = varying.decorations.at(spv::DecorationBuiltIn);
    varying.location = -1;
    switch (which) {
        case spv::BuiltInVertexId:
        case spv::BuiltInVertexIndex:
        case spv::BuiltInInstanceId:
        case spv::BuiltInInstanceIndex: {
            const bool isVertex = which == spv::BuiltInVertexId || which == spv::BuiltInVertexIndex;
            // These ids are no attributes here but a named variable over a fresh temporary, and
            // the shader gets a flag for the one it uses.
            const Operand id = code_.temp(ztSL_INT);
            check(ztSHADER_AddVariableEx(shader, isVertex ? "gl_VertexID" : "gl_InstanceID",
                                         ztTYPE_INT, 0, nullptr, id.number, ztVARIABLE_NORMAL,
                                         ztPRECISION_HIGH, 0, -1, -1, nullptr));
            check(ztSHADER_SetFlag(shader,
                                   isVertex ? ztSHADER_FLAG_VERTEX_ID : ztSHADER_FLAG_INSTANCE_ID));
            return {id};
        }
        case spv::BuiltInNumWorkgroups: {
            ztUNIFORM* groups;
            check(ztSHADER_AddUniform(shader, "#num_groups", ztTYPE_UINT_X3, 1, ztPRECISION_HIGH,
                                      &groups));
            // The plus turns the flag into a plain integer before the two are joined.
            groups->flags |= ztUNIFORM_KIND_NUM_GROUPS | +ztUNIFORM_FLAG_COMPILER_MADE;
            return {code_.read(groups, ztSL_UINT, 3)};
        }
        case spv::BuiltInLocalInvocationIndex: {
            varying.name = kBuiltInNames.at(spv::BuiltInLocalInvocationId);
            // The index is worked out from the local id, which is declared here under the name
            // that the built-in itself would have.
            const Operand id = addVaryingRecord(varying, ztTYPE_UINT_X3, 0)[0];
            const Operand index = code_.temp(ztSL_UINT);
            // The size of the group is read when the prologue runs and not now. The index is (z *
            // size[1] + y) * size[0] + x: for id (3, 2, 1) in a group of 8 by 4 by 2 that is (1 *
            // 4 + 2) * 8 + 3 = 51.
            prologue_.push_back([=, this] {
                const uint32_t* size = shader->layout.compute.localSize;
                const Operand row = code_.op(ztSL_ADD, code_.op(ztSL_MUL, id[2], size[1]), id[1]);
                code_.add({ztSL_ADD, index, code_.op(ztSL_MUL, row, size[0]), id[0]});
            });
            return {index};
        }
    }
    if (auto known = groupBuiltIn(which)) return *known;
    if (!kBuiltInNames.contains(which)) spirv::notTranslated("built-in " + std::to_string(which));
    varying.name = kBuiltInNames.at(which);
    // The insertion goes behind "gl_", so gl_Position of an incoming vertex becomes
    // gl_In_Position.
    if (varying.isInput && varying.isPerVertex) varying.name.insert(3, "In_");
    // These two can be read and written in the same stage, and the input needs a name apart from
    // the output: gl_SampleMaskIn and gl_PrimitiveIDIn. Outside the geometry stage gl_PrimitiveID
    // keeps its plain name.
    const bool isAlsoOutput = which == spv::BuiltInSampleMask ||
                              (which == spv::BuiltInPrimitiveId && stage_ == Stage::Geometry);
    if (varying.isInput && isAlsoOutput) varying.name += "In";
    if (which == spv::BuiltInSampleMask) code_.requireIntegers();  // it is a set of bits
    // The module says so only of the fragment's input, and the linker wants both ends alike.
    if (!varying.isInput && (which == spv::BuiltInPrimitiveId || which == spv::BuiltInLayer))
        varying.decorations[spv::DecorationFlat] = 0;
    return addVaryingRecord(varying, typeIdOf(type.withoutArrays()),
                            type.isArray() ? type.count : 0);
}

// For code that needs the index without a variable for it in the module. The name may stay empty
// and the type is not looked at, since the case for this built-in sets the one and returns before
// it would need the other.
Operand Emitter::addLocalIndex() {
    spirv::Decorations decorations;
    decorations[spv::DecorationBuiltIn] = spv::BuiltInLocalInvocationIndex;
    return addBuiltIn({.decorations = decorations, .location = -1, .isInput = true},
                      integerType(1, false))[0];
}

// Goes straight to addVaryingRecord, under the same name that a declared variable for this
// built-in gets. If the shader has that attribute already, it is used again.
Operand Emitter::addFragCoord() {
    spirv::Decorations decorations;
    decorations[spv::DecorationBuiltIn] = spv::BuiltInFragCoord;
    return addVaryingRecord({.name = kBuiltInNames.at(spv::BuiltInFragCoord),
                             .decorations = decorations,
                             .location = -1,
                             .isInput = true},
                            ztTYPE_FLOAT_X4, 0)[0];
}

}  // namespace frontend::legacy
