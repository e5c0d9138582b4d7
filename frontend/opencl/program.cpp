// Kernels and functions. Callees come first, so that the temps of each function lie in a row.
#include <algorithm>
#include <sstream>

#include "opencl/translator.h"
#include "to_legacy/emitter.h"

namespace frontend {

namespace {

// Turns OpenCL SPIR-V into a legacy shader, either one module into a finished program or several
// into objects that are then merged. A Translator run takes the kernels in turn: callees are added
// first, then the kernel's body is translated, and last comes the entry sequence, which finds the
// memory bases, fills the argument temps and calls the body. That sequence is written after the
// body because it depends on the memory sizes known by then. The kernels share a few fixed temps,
// the functions already added and the private and constant memory, while local memory is counted
// anew for each kernel.
legacy::ShaderPtr translateModule(const Spirv& spirv, bool isObject) {
    const spirv::Module module(spirv);
    if (!module.isOpenCl) spirv::damaged("it is not OpenCL's");
    legacy::ShaderPtr program =
        legacy::construct(ztSHADER_TYPE_CL, ztCLIENT_CL, ztLANGUAGE_CL, ztCOMPILER_VERSION(1, 2));
    // This has to come before the Translator is made, because its constructor fetches the debug
    // info from the shader to set up the notes.
    if (!isObject) legacy::addDebugInfo(program.get());
    opencl::Translator(module, program.get(), isObject).run();
    return program;
}

}  // namespace

legacy::ShaderPtr translateOpenCl(const Spirv& spirv) {
    return translateModule(spirv, false);
}

legacy::ShaderPtr linkOpenCl(std::span<const Spirv> modules) {
    // A single module is translated as a program, not as an object, so it keeps its debug info and
    // its images and samplers stay named.
    if (modules.size() == 1) return translateOpenCl(modules[0]);
    std::vector<legacy::ShaderPtr> objects;
    std::vector<ztSHADER*> pointers;
    // The objects vector owns the shaders and the pointers only borrow them, so it has to live
    // until the merge has returned.
    for (const Spirv& module : modules)
        pointers.push_back(objects.emplace_back(translateModule(module, true)).get());
    ztSHADER* merged;
    const ztSTATUS status =
        ztSHADER_MergeKernel(static_cast<int32_t>(pointers.size()), pointers.data(), &merged);
    legacy::ShaderPtr program(merged);
    legacy::check(status);
    return program;
}

namespace opencl {
namespace {

// An image that is passed by value takes this many lanes, which makes two argument records of
// four.
constexpr uint32_t kDescriptorWords = 8;
// No built-in type of OpenCL C needs more: a long16 is 16 times 8 bytes.
constexpr uint32_t kLargestAlignment = 128;

// The entry point only calls the function that has the kernel's code and the names.
Id bodyOf(const spirv::Module& module, const spirv::Module::Kernel& kernel) {
    const std::vector<Instruction>& code = module.function(kernel.function).code;
    // The three instructions are the label, the call and the return, and operand 0 of the call is
    // the callee. The names must match as well, or a short kernel that calls some helper would be
    // mistaken for a mere wrapper.
    const bool onlyCalls = code.size() == 3 && code[1].opcode == spv::OpFunctionCall &&
                           module.name(code[1][0]) == kernel.name;
    return onlyCalls ? code[1][0] : kernel.function;
}

// As the source has them, with their signs: "uint*", "float4".
std::vector<std::string> argumentTypesOf(const spirv::Module& module, const std::string& kernel) {
    // The dot at the end keeps a kernel "add" from taking the types of a kernel "add2".
    const std::string head = "kernel_arg_type." + kernel + ".";
    std::vector<std::string> names;
    for (const std::string& text : module.strings) {
        if (!text.starts_with(head)) continue;
        // For a kernel "add", "kernel_arg_type.add.uint*,float4," gives "uint*" and "float4". The
        // comma at the end adds no empty name, since getline finds nothing behind it.
        std::istringstream list(text.substr(head.size()));
        for (std::string name; std::getline(list, name, ',');) names.push_back(name);
    }
    return names;
}

// The first half becomes the kind in the uniform's flags, the second its address space qualifier.
// The caller uses them for pointers alone, so what the default gives for other types does not
// matter.
std::pair<uint32_t, uint32_t> kindAndSpaceOf(spv::StorageClass storage) {
    switch (storage) {
        case spv::StorageClassWorkgroup:
            return {ztUNIFORM_KIND_KERNEL_ARG_LOCAL, ztQUALIFIER_LOCAL_SPACE};
        case spv::StorageClassUniformConstant:
            return {ztUNIFORM_KIND_KERNEL_ARG_CONSTANT, ztQUALIFIER_CONSTANT_SPACE};
        case spv::StorageClassFunction:
            return {ztUNIFORM_KIND_KERNEL_ARG_PRIVATE, ztQUALIFIER_PRIVATE_SPACE};
        default:
            return {ztUNIFORM_KIND_KERNEL_ARG, ztQUALIFIER_GLOBAL_SPACE};
    }
}

uint32_t lanesOf(const Type& type) {
    return type.kind == spv::OpTypeImage ? kDescriptorWords : type.count;
}

// So that the area of the next work item or group is aligned like the first.
uint32_t padded(uint32_t size) {
    // The step is the largest power of two within the size, held between 4 and 128. As a type is
    // at least as large as its alignment, this suits whatever the area holds. A size of 20 has
    // step 16 and becomes 32; 200 has step 128 and becomes 256; 0 stays 0.
    const uint32_t step = std::clamp(std::bit_floor(size), 4u, kLargestAlignment);
    return (size + step - 1) / step * step;
}

}  // namespace

Translator::Translator(const spirv::Module& module, ztSHADER* shader, bool isObject)
    : module_(module),
      shader_(shader),
      isObject_(isObject),
      code_(shader),
      notes_(module, ztSHADER_GetDebugInfo(shader)) {
    // These point into the module, which must therefore outlive the translator.
    for (const Instruction& variable : module.variables) variables_[variable.result] = &variable;
    findSignedTexels();
}

void Translator::run() {
    size_t mostArguments = 0;
    for (const auto& kernel : module_.kernels)
        mostArguments =
            std::max(mostArguments, module_.function(kernel.function).parameters.size());
    check(ztSHADER_SetMaxKernelFunctionArgs(shader_, mostArguments));
    // Temps 0 to 7 are set aside before any kernel or function is added, so that the numbers in
    // SharedTemp mean the same throughout.
    shader_->tempRegCount = shader_->sharedTempCount = kSharedTempCount;
    shader_->flags |= ztSHADER_FLAG_FIXED_ENTRY_TEMPS;

    for (const auto& kernel : module_.kernels) addKernel(kernel);
    if (isObject_) {
        // Functions that the kernels call are there already, and addFunction passes over them.
        for (const Id id : module_.functionIds)
            if (isExported(id) && !isInlined(id)) addFunction(id);
        // The operands are the storage class and then the initializer, so more than one means that
        // the variable is defined here and not just declared. Its address is dropped: what counts
        // is that the variable has a place even if no code of this module uses it.
        for (const Instruction& variable : module_.variables)
            if (variable.operands.size() > 1 && isExported(variable.result))
                addressOfVariable(variable);
    } else if (module_.kernels.empty()) {
        // Without kernels nothing leads to the functions, so every one that has code is added by
        // itself.
        for (const Id id : module_.functionIds)
            if (!module_.function(id).code.empty()) addFunction(id);
        // The memory bases are computed in the entry sequence of a kernel. Here there is none, so
        // code that reads them would find nothing in the temps.
        if (privateSize_ || !constantMemory_.empty()) notTranslated("a library that needs memory");
    }
    // The sizes are final only now, after the last function has been translated.
    check(ztSHADER_SetPrivateMemorySize(shader_, padded(privateSize_)));
    check(ztSHADER_SetConstantMemorySize(shader_, constantMemory_.size(), constantMemory_.data()));
    check(ztSHADER_Pack(shader_));
}

// ---- kernels

void Translator::addKernel(const spirv::Module::Kernel& kernel) {
    // The name and the execution modes come from the entry point, but the parameters and the code
    // from the body, which may be another function.
    const Id body = bodyOf(module_, kernel);
    addCallees(body);
    // From here to the end of this method kernel_ is the open kernel, and addUniformArgument adds
    // to it.
    check(ztSHADER_AddKernelFunction(shader_, kernel.name.c_str(), &kernel_));
    for (const auto& [mode, property] :
         {std::pair{spv::ExecutionModeLocalSize, ztKERNEL_REQUIRED_GROUP_SIZE},
          std::pair{spv::ExecutionModeLocalSizeHint, ztKERNEL_GROUP_SIZE_HINT}}) {
        if (const auto sizes = kernel.modes.find(mode); sizes != kernel.modes.end())
            check(ztKERNEL_FUNCTION_AddKernelFunctionProperties(
                kernel_, property, sizes->second.size(), sizes->second.data()));
    }

    const std::vector<Instruction>& parameters = module_.function(body).parameters;
    std::vector<std::string> typeNames = argumentTypesOf(module_, kernel.name);
    // A kernel without type strings gets empty names, so that the index below is always valid. An
    // empty name counts as signed.
    typeNames.resize(parameters.size());
    std::vector<Value> uniforms, arguments;
    Frame frame;
    for (size_t i = 0; i < parameters.size(); ++i) {
        const Type& type = module_.type(parameters[i].type);
        uniforms.push_back(valueOf(addUniformArgument(parameters[i], typeNames[i]), formatOf(type),
                                   lanesOf(type)));
        // A named image or sampler is the uniform itself, so that the instruction can refer to it.
        // Other parameters get temps, which the entry sequence fills.
        arguments.push_back(isNamed(type) ? uniforms[i]
                                          : addArgument(&kernel_->function, type, ztARGUMENT_IN));
        // The uniform of a local pointer is not yet the address: the offset of the work group is
        // still to be added. The body must read the argument's temp for it and is not told of the
        // uniform.
        if (type.storage != spv::StorageClassWorkgroup)
            frame.uniforms[parameters[i].result] = uniforms[i];
    }

    // Local variables belong to one kernel, so their offsets start again at 0. The private and
    // constant memory go on growing from kernel to kernel.
    localOffsets_.clear();
    localSize_ = 0;
    check(ztSHADER_BeginKernelFunction(shader_, kernel_));
    translateCode(body, arguments, std::move(frame), &kernel_->function);
    check(ztKERNEL_FUNCTION_SetCodeEnd(kernel_));

    // What follows is written behind the body but runs before it, ending in the call. Only after
    // the body is translated is it known which memory the kernel needs.
    enterFirstLine(module_.function(body));
    const auto isLocal = [](const Value& given) {
        return (given.lanes[0].uniform->flags & ztUNIFORM_KIND_MASK) ==
               ztUNIFORM_KIND_KERNEL_ARG_LOCAL;
    };
    // This must precede the loop, which reads the group number from its shared temp.
    findOwnMemory(std::ranges::any_of(uniforms, isLocal));
    for (size_t i = 0; i < parameters.size(); ++i) {
        // Each group has its own part of the local arguments' memory. With 256 bytes for a group,
        // group 3 gets the address in the uniform plus 768.
        if (isLocal(uniforms[i]))
            code_.write(ztSL_ADD, arguments[i],
                        code_.op(ztSL_MUL, inTemps(kGroupNumber, ztSL_UINT, 1),
                                 uniform("#arg_local_size", ztUNIFORM_KIND_LOCAL_MEMORY_SIZE)),
                        uniforms[i]);
        else if (!isNamed(module_.type(parameters[i].type)))
            code_.move(arguments[i], uniforms[i]);
    }
    code_.call(&kernel_->function);
    // The size is padded just as findOwnMemory pads it for the distance between groups; the two
    // must agree, or groups would overlap or run past the end.
    check(ztSHADER_EndKernelFunction(shader_, kernel_, padded(localSize_)));
    kernel_ = nullptr;
}

ztUNIFORM* Translator::addUniformArgument(const Instruction& parameter,
                                          const std::string& typeName) {
    const Type& type = module_.type(parameter.type);
    const bool isPointer = type.kind == spv::OpTypePointer;
    // For a "float4*" the data is float4 and the scalar float; for a plain "int" all three types
    // are the same.
    const Type& data = isPointer ? *type.element : type;
    const Type& scalar = data.isVector() ? *data.element : data;
    // SPIR-V integers from OpenCL C carry no sign, so the first letter of the source's type name
    // decides: "uint*" is unsigned, "int4" signed. What is neither integer nor float, such as a
    // structure or an image, is described as uint.
    const uint32_t format = scalar.kind == spv::OpTypeInt
                                ? integerFormat(scalar.width, !typeName.starts_with('u'))
                            : scalar.kind == spv::OpTypeFloat ? formatOf(scalar)
                                                              : uint32_t{ztSL_UINT};
    // A pointer is typed as the one uint that holds its address, while the format still tells what
    // it points to. A float4 passed by value is typed as four floats.
    const uint32_t typeId = type.kind == spv::OpTypeImage     ? imageTypeOf(type)
                            : type.kind == spv::OpTypeSampler ? uint32_t{ztTYPE_SAMPLER_T}
                            : isPointer                       ? uint32_t{ztTYPE_UINT}
                                                              : typeOf(format, type.count);
    ztUNIFORM* argument;
    check(ztKERNEL_FUNCTION_AddUniformArgument(kernel_, module_.name(parameter.result).c_str(),
                                               typeId, 1, &argument));
    check(ztUNIFORM_SetFormat(argument, format, isPointer));
    const auto [kind, space] = kindAndSpaceOf(type.storage);
    // The kind is a number within the mask and not a set of single bits, so the old one is cleared
    // before the new one is put in.
    argument->flags = (argument->flags & ~ztUNIFORM_KIND_MASK) |
                      (isPointer                         ? kind
                       : type.kind == spv::OpTypeSampler ? +ztUNIFORM_KIND_KERNEL_ARG_SAMPLER
                                                         : +ztUNIFORM_KIND_KERNEL_ARG);
    argument->argumentQualifiers = isPointer ? space : 0;
    argument->precision = ztPRECISION_HIGH;
    argument->argumentVectorWidth = data.isVector() ? data.count : 0;
    return argument;
}

// The compiler knows a MUL of the number and an ADD of the base, and makes do with less memory. A
// merge of programs takes what leads to the private base, in shared temps alone.
void Translator::findOwnMemory(bool hasLocalArguments) {
    const auto shared = [](uint32_t temp, uint32_t count = 1) {
        return inTemps(temp, ztSL_UINT, count);
    };
    const auto setBase = [&](uint32_t temp, const Value& number, uint32_t size, const Value& base) {
        // The number may lie in the second scratch temp, where numberOf leaves it, so the product
        // goes into the first. With a size of 20, number 3 starts 3 * 32 = 96 bytes behind the
        // base.
        code_.write(ztSL_MUL, shared(kFirstScratch), number, constant(padded(size)));
        code_.write(ztSL_ADD, shared(temp), shared(kFirstScratch), base);
    };
    // The group number also serves the private base and the local arguments. It is moved out of
    // the scratch temps because the next numberOf overwrites them.
    if (privateSize_ || localSize_ || hasLocalArguments)
        code_.move(shared(kGroupNumber),
                   numberOf(builtIn(spv::BuiltInWorkgroupId), builtIn(spv::BuiltInNumWorkgroups)));
    // The items of a group run side by side, so they have numbers in a row.
    if (privateSize_)
        setBase(kPrivateBase,
                numberOf(builtIn(spv::BuiltInLocalInvocationId), builtIn(spv::BuiltInWorkgroupSize),
                         shared(kGroupNumber)),
                privateSize_, uniform("#private_address", ztUNIFORM_KIND_PRIVATE_ADDRESS));
    if (localSize_)
        setBase(kLocalBase, shared(kGroupNumber), localSize_,
                uniform("#sh_local_address", ztUNIFORM_KIND_LOCAL_ADDRESS));
    // Constant memory is the same for every group and item, so its address is taken as it is.
    if (!constantMemory_.empty())
        code_.move(shared(kConstantBase),
                   uniform("#constant_address", ztUNIFORM_KIND_CONSTANT_ADDRESS));
}

// Among all, or behind those of the `outer` ones before its own.
Value Translator::numberOf(const Value& id, const Value& counts, const Value& outer) {
    // The result stays in a scratch temp, so it must be used or moved before numberOf is called
    // again.
    const Value product = inTemps(kFirstScratch, ztSL_UINT, 1);
    const Value sum = inTemps(kFirstScratch + 1, ztSL_UINT, 1);
    Value number = outer.count() ? outer : id[2];
    // Without an outer number this is (z * countY + y) * countX + x; the count of z is not needed.
    // With one, all three axes are added to it: in groups of 4 by 2 by 1, item (1, 1, 0) of group
    // 3 has ((3 * 1 + 0) * 2 + 1) * 4 + 1 = 29, which is 3 * 8 + 5.
    for (uint32_t axis = outer.count() ? 3 : 2; axis-- > 0; number = sum) {
        code_.write(ztSL_MUL, product, number, counts[axis]);
        code_.write(ztSL_ADD, sum, product, id[axis]);
    }
    return sum;
}

// ---- functions

// The compiler sees which image and sampler an instruction names, unless another module calls.
bool Translator::isNamed(const Type& parameter) const {
    return parameter.isOpaque() && !isObject_;
}

// What takes an image or a sampler, and a kernel, has no code of its own.
bool Translator::isInlined(Id function) const {
    const auto isOpaque = [&](const Instruction& parameter) {
        return isNamed(module_.type(parameter.type));
    };
    // Kernels are compared by name, not by id, so this also holds for the body that an entry point
    // of the same name calls.
    return std::ranges::any_of(module_.function(function).parameters, isOpaque) ||
           std::ranges::count(module_.kernels, module_.name(function),
                              &spirv::Module::Kernel::name);
}

// What another module has, and no instruction that goes by a name.
bool Translator::isForeign(Id function) const {
    return isObject_ && module_.function(function).code.empty() &&
           !module_.name(function).starts_with("kex_");
}

bool Translator::isExported(Id id) const {
    // The id may be that of a variable, and those must not be looked up as functions. A function
    // without code is an import, although it too has a linkage decoration.
    const bool isFunction = std::ranges::count(module_.functionIds, id);
    return module_.decorations(id).contains(spv::DecorationLinkageAttributes) &&
           !(isFunction && module_.function(id).code.empty());
}

void Translator::addCallees(Id function) {
    // An empty entry marks a function whose callees are being visited. Meeting it again on the way
    // down means recursion, which fixed temps and fixed private memory cannot serve.
    if (!functions_.try_emplace(function).second)
        throw Error(Error::BadSource, module_.name(function) + " calls itself");
    for (const Instruction& in : module_.function(function).code) {
        if (in.opcode != spv::OpFunctionCall) continue;
        if (module_.function(in[0]).code.empty() && !isForeign(in[0])) continue;
        // The code of an inlined function becomes part of its caller, so what it calls must be
        // there before the caller too.
        isInlined(in[0]) ? addCallees(in[0]) : addFunction(in[0]);
    }
    // The mark goes away so that another caller can visit an inlined function again. For the
    // others addFunction then stores the routine.
    functions_.erase(function);
}

void Translator::addFunction(Id id) {
    // The test with contains has to come first: the brackets alone would make an empty entry,
    // which addCallees would take for recursion. An entry that is really empty goes on to
    // addCallees and is reported there.
    if (functions_.contains(id) && functions_[id]) return;
    addCallees(id);
    const spirv::Function& source = module_.function(id);
    Routine routine = {};
    check(ztSHADER_AddFunction(shader_, module_.name(id).c_str(), &routine.function));
    for (const Instruction& parameter : source.parameters)
        routine.parameters.push_back(
            addArgument(routine.function, module_.type(parameter.type), ztARGUMENT_IN));
    if (source.result->kind != spv::OpTypeVoid)
        routine.result = addArgument(routine.function, *source.result, ztARGUMENT_OUT);
    // The routine is stored before the early return, so that calls also find a foreign function,
    // which has argument temps but no code.
    functions_[id] = routine;
    if (isForeign(id)) {
        routine.function->flags |= ztFUNCTION_FLAG_EXTERN;
        shader_->flags |= ztSHADER_FLAG_EXTERN_FUNCTIONS;
        return;
    }
    // A function that is not exported keeps its name within its object when several are merged.
    if (isObject_ && !isExported(id)) routine.function->flags |= ztFUNCTION_FLAG_STATIC;
    // The callees were finished above, so no function is opened while another one is.
    check(ztSHADER_BeginFunction(shader_, routine.function));
    translateCode(id, routine.parameters, {.result = routine.result}, routine.function);
    check(ztSHADER_EndFunction(shader_, routine.function));
}

Value Translator::addArgument(ztFUNCTION* function, const Type& type, uint32_t qualifier) {
    return addArgument(function, formatOf(type), lanesOf(type), qualifier);
}

// A record and a variable for each four lanes.
Value Translator::addArgument(ztFUNCTION* function, uint32_t format, uint32_t count,
                              uint32_t qualifier) {
    const Value argument = code_.temps(format, count);
    // A float8 becomes two records, for lanes 0 to 3 and 4 to 7, and so does an image. A scalar
    // has one record of one lane.
    for (uint32_t first = 0; first < count; first += 4) {
        const Value part = argument.slice(first, 4);
        const uint32_t temp = part.lanes[0].number;
        // The count grows with each record, so the names differ: "f#0", "f#1" and so on, with the
        // result numbered after the parameters.
        const std::string name = function->name + ("#" + std::to_string(function->argumentCount));
        int16_t variable;
        check(ztSHADER_AddVariableEx(shader_, name.c_str(), typeOf(format, part.count()), 0,
                                     nullptr, temp, ztVARIABLE_IN_ARGUMENT + qualifier,
                                     ztPRECISION_HIGH, 0, -1, -1, &variable));
        check(ztFUNCTION_AddArgument(function, variable, temp, enableOf(part.count()), qualifier,
                                     ztPRECISION_HIGH, false));
    }
    return argument;
}

// One MOV for each record stands right before the CALL.
Value Translator::call(const Routine& routine, std::span<const Value> arguments) {
    if (arguments.size() != routine.parameters.size()) spirv::damaged("a call lacks an argument");
    // Gathering lanes may itself write instructions. All parts are therefore gathered first, and
    // the moves follow in a loop of their own.
    std::vector<std::pair<Value, Value>> moves;
    for (size_t i = 0; i < arguments.size(); ++i)
        for (uint32_t first = 0; first < arguments[i].count(); first += 4)
            moves.emplace_back(routine.parameters[i].slice(first, 4),
                               code_.gathered(arguments[i].slice(first, 4)));
    for (const auto& [parameter, argument] : moves) code_.move(parameter, argument);
    code_.call(routine.function);
    // The result temps belong to the function and the next call overwrites them. In f(a) + f(b)
    // the first result would be lost without the copy. A void function has no lanes here and gives
    // an empty value.
    return routine.result.count() ? code_.copy(routine.result) : Value{};
}

// These give a scalar.
Value Translator::callLibrary(const std::string& name, uint32_t format,
                              std::span<const Value> arguments) {
    if (module_.kernels.empty() && !isObject_) notTranslated("a library that needs " + name);
    Routine& routine = libraryFunctions_[name];
    // The first call declares the function, with the formats and lane counts of its arguments.
    // Later calls reuse that, so one name must stand for one signature.
    if (!routine.function) {
        check(ztSHADER_AddFunction(shader_, name.c_str(), &routine.function));
        // No code is begun or ended for it here: the kind and the flags tell that it comes from
        // the library.
        routine.function->kind = ztFUNCTION_KIND_LIBRARY;
        routine.function->flags |= ztFUNCTION_FLAG_INTRINSIC;
        for (const Value& argument : arguments)
            routine.parameters.push_back(
                addArgument(routine.function, argument.format, argument.count(), ztARGUMENT_IN));
        routine.result = addArgument(routine.function, format, 1, ztARGUMENT_OUT);
        shader_->flags |= ztSHADER_FLAG_NEEDS_BUILTINS;
    }
    return call(routine, arguments);
}

// ---- what the driver and the chip supply

Value Translator::uniform(const char* name, uint32_t kind, uint32_t count) {
    ztUNIFORM* supplied;
    // A uniform that exists under this name is found again, so asking repeatedly does no harm;
    // setting the same format and flag twice changes nothing.
    check(ztSHADER_FindAddUniform(shader_, name, typeOf(ztSL_UINT, count), 1, ztPRECISION_HIGH,
                                  &supplied));
    check(ztUNIFORM_SetFormat(supplied, ztSL_UINT, false));
    supplied->flags |= kind;
    return valueOf(supplied, ztSL_UINT, count);
}

Value Translator::builtIn(uint32_t which) {
    const auto id = [&](const char* name, int32_t builtinName) {
        const std::span attributes(shader_->attributes, shader_->attributeCount);
        // For a built-in attribute the field nameLength holds its number instead of a length. If
        // none matches, the result is the count of attributes, which is the index that the one
        // added next receives.
        const uint32_t number =
            std::ranges::find(attributes, builtinName, &ztATTRIBUTE::nameLength) -
            attributes.begin();
        ztATTRIBUTE* added;
        if (number == attributes.size())
            check(ztSHADER_AddAttribute(shader_, name, ztTYPE_UINT_X3, 1, false,
                                        ztINTERPOLATE_SMOOTH, ztPRECISION_HIGH, &added));
        // The lanes are made as temps and then turned into attributes, with the attribute's index
        // as their number.
        Value lanes = inTemps(number, ztSL_UINT, 3);
        for (Lane& lane : lanes.lanes) lane.kind = ztSL_KIND_ATTRIBUTE;
        return lanes;
    };
    // The three ids differ between items or groups and are attributes. The sizes, counts and
    // offsets are the same for the whole run and are uniforms.
    switch (which) {
        case spv::BuiltInGlobalInvocationId:
            return id("#global_id", ztBUILTIN_GLOBAL_ID);
        case spv::BuiltInLocalInvocationId:
            return id("#local_id", ztBUILTIN_LOCAL_ID);
        case spv::BuiltInWorkgroupId:
            return id("#group_id", ztBUILTIN_GROUP_ID);
        case spv::BuiltInGlobalSize:
            return uniform("#global_size", ztUNIFORM_KIND_GLOBAL_SIZE, 3);
        case spv::BuiltInWorkgroupSize:
            return uniform("#local_size", ztUNIFORM_KIND_LOCAL_SIZE, 3);
        case spv::BuiltInNumWorkgroups:
            return uniform("#num_groups", ztUNIFORM_KIND_NUM_GROUPS, 3);
        case spv::BuiltInGlobalOffset:
            return uniform("#global_offset", ztUNIFORM_KIND_GLOBAL_OFFSET, 3);
        case spv::BuiltInWorkDim:
            return uniform("#work_dim", ztUNIFORM_KIND_WORK_DIM);
        default:
            notTranslated("the built-in variable " + std::to_string(which));
    }
}

}  // namespace opencl
}  // namespace frontend
