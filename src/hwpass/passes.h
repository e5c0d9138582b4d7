// The passes that fit code to the chip.
#pragma once

#include "pass/pass.h"

// TZC_LLPREPROC may get a uint32_t, which it sets when the shader should be inlined. TZC_FCP gets
// one: whether registers will be allocated.

// Front ends let a vision instruction write a helper variable, and copy that to the one that the
// shader means: the instruction comes to write the latter itself. TZC_TEMPFOLD does the same for
// others, later.
TZC_DECLARE_PASS(TZC_MOVFOLD);
// Deletes the instructions that do nothing.
TZC_DECLARE_PASS(TZC_REMOVENOP);
// Marks the inputs and outputs that no instruction names. They get no register, and the link gives
// them no place.
TZC_DECLARE_PASS(TZC_SYMUSAGE);
// The chip has no operand for the offset of a texture read, which counts texels: textureOffset(s,
// uv, offset) becomes texture(s, uv + offset / size), with the size of the mip level that is read.
// Where the chip chooses the level, an instruction asks it beforehand which one it will be.
TZC_DECLARE_PASS(TZC_TEXLODEXPAND);
// Atomics on the memory of a work group become calls of library functions in which the invocations
// take turns: on some chips atomics at different addresses spoil each other's results.
TZC_DECLARE_PASS(TZC_ATOMPATCH);
// Registers that may be read before they are written start at 0.
TZC_DECLARE_PASS(TZC_VARINIT);
// Vulkan shaders name a texture and the way to filter it apart, but a slot of the chip holds both.
// Each pair that the shader uses, such as (picture, smooth), becomes one sampler here. TZC_UA gives
// it a slot, which the driver fills with the two.
TZC_DECLARE_PASS(TZC_COMBSAMPLER);
// Marks the functions that get a texture or an image as an argument. They must be inlined, as no
// register can hold one.
TZC_DECLARE_PASS(TZC_MARKTEXFUNC);
// Inlining leaves copies of the samplers that were passed to functions: what reads a copy comes to
// name the sampler itself. Whatever asks for the size, the levels or the samples of a texture reads
// a uniform that the driver fills.
TZC_DECLARE_PASS(TZC_VINSTCONV);
// Arrays that hold constants alone become uniforms that the driver fills, so that no code has to.
TZC_DECLARE_PASS(TZC_TABLES);
// Notes for the driver what the shader's instructions do: whether any touch memory, sample textures
// or drop pixels.
TZC_DECLARE_PASS(TZC_INSTUSAGE);
// Settles what the optimisations rely on:
// - Each function has one exit, and none calls itself: recursion is refused.
// - A value without a precision gets the one of what it is computed from.
// - Scalar numbers are immediates, which stand in the instruction itself.
// - On chips without integers, floats stand for them.
// - Calls that must still be inlined are marked for TZC_IL: those that pass a texture, and all of
//   them if TZC_CUTWGSIZE may have work, which can handle no calls.
TZC_DECLARE_PASS(TZC_LLPREPROC);
// Raises to 32 bits what the chip cannot do with 16, whatever the shader has declared: an address
// that is computed from mediump integers, for example.
TZC_DECLARE_PASS(TZC_ADJPRECISION);
// For robust access, gives every access to memory its bounds: beside the address, which is in x,
// the lowest and the highest one that it may touch, in y and z. The chip checks them, or
// TZC_ROBUSTCHECK.
TZC_DECLARE_PASS(TZC_OOBCHECK);
// Brings the size of points into the chip's range.
TZC_DECLARE_PASS(TZC_POINTSIZE);
// Fits compute shaders to the chip:
// - The memory that each thread or each work group of a kernel has for itself exists only for as
//   many as run at a time. So the code computes its part from its number: with room for 8 groups,
//   group 13 gets the part of group 5. The driver sees to it that group 5 has ended by then. Some
//   chips deliver the address of the part themselves.
// - The id of the work group gets an offset where several GPUs share a kernel.
// - A shader can ask for its subgroup, the invocations that run in step with it and can exchange
//   values: it finds that it is alone in one.
// - All shaders, not only these, get the uniform that tells where their spill memory is: there lies
//   what finds no register.
TZC_DECLARE_PASS(TZC_MCPREPROC);
// Fits built-in variables of fragment shaders to the chip. gl_PointCoord.y is turned round where an
// API counts it from the other edge. gl_SampleMask goes into the lowest four bits of its register,
// and the others, which are the chip's, are kept. gl_Layer is copied to an output, as the chip asks
// the fragment shader which layer it draws to.
TZC_DECLARE_PASS(TZC_SPECIALHWPATCH);
// Decides whether a fragment shader runs two threads at a time, which pays when few of its
// instructions need 32 bits. The code stays as it is: later passes go by this decision.
TZC_DECLARE_PASS(TZC_DUAL16);
// A constant vector whose components are all alike becomes an immediate, a number in the
// instruction itself. That spares a constant register, and an instruction can read only one of
// those.
TZC_DECLARE_PASS(TZC_CONST2IMM);
// An immediate has room for 20 bits. A number that needs more, such as 0.1, becomes a uniform: the
// driver is told its value, and writes it to a constant register.
TZC_DECLARE_PASS(TZC_IMM2UNIFORM);
// The same as TZC_CLAUBO, for all stages of a program at once: a uniform that moves does so for
// each of them.
TZC_DECLARE_PROGRAM_PASS(TZC_DUBO);
// Moves uniforms that do not fit the constant registers to memory, for an OpenCL kernel that came
// as a legacy shader. On chips that are slow to index constant registers, arrays with an index
// known only at run time move even if there is room.
TZC_DECLARE_PASS(TZC_CLAUBO);
// The same as TZC_CLAUBO, for a stage or kernel that came as NUR and is compiled by itself.
TZC_DECLARE_PASS(TZC_STAGEUBO);
// Writes gl_FragDepth at the very end: the chip takes it from the register in which the position of
// the pixel arrives, which the code may still need until then.
TZC_DECLARE_PASS(TZC_FRAGDEPTHFIX);
// Makes a boolean of gl_FrontFacing, which arrives as a float.
TZC_DECLARE_PASS(TZC_INTFRONTFACING);
// Some chips do not wait for a load when its register is read through an index. They do wait for it
// when the register is moved to itself: such a move is put in front of the read, and stays in the
// code.
TZC_DECLARE_PASS(TZC_DYNIDXFIX);
// Fits what is left to the chip before code is generated:
// - A modifier that the chip lacks, such as the absolute value of an integer, becomes an
//   instruction.
// - Casts around a vision instruction go. They only let front ends name the same bits by a variable
//   of another type, which the instruction can read and write itself: t = VX_ABSDIFF(a, b); r =
//   cast(t) becomes r = VX_ABSDIFF(a, b).
// - In dual-16 mode a mediump float is a half float in its register. An instruction that reads its
//   bits as an integer, for floatBitsToInt(), would see 0x3C00 for 1.0, and not 0x3F800000: a move
//   first brings the float to the width that the instruction reads.
TZC_DECLARE_PASS(TZC_FCP);
// In dual-16 mode, marks what must run once for each of the two threads, since it computes with
// more than 16 bits: a sum with a highp float, for one. A jump always stands for both, and where
// their results differ, the chip lets each thread go its own way. So if a jump compares values of
// 32 bits, the comparison becomes an instruction of its own, which runs for each thread, and the
// jump tests what this has found.
TZC_DECLARE_PASS(TZC_CGPREPROC);
// Vision instructions read most of their sources from the x of a register on, and cannot begin in
// its middle. So the uniforms that they name are placed from x on. Where the chip delivers the
// address of the work group's memory in the w of gl_LocalInvocationID, VX_ATOMICADD, which counts
// in that memory, could not read it: the address is first copied to the x of another register.
TZC_DECLARE_PASS(TZC_CLLOCALIDFIX);
// Copies constants to registers where an instruction would read more of them than it can.
TZC_DECLARE_PASS(TZC_READPORTFIX);
// Compares addresses with their bounds in code, on chips that do not do it themselves: what lies
// outside is not written, and reads as 0.
TZC_DECLARE_PASS(TZC_ROBUSTCHECK);
// A work group must fit on the chip at once. When its threads need too many registers for that, the
// group gets fewer threads, and each does the work of several invocations: the code between two
// barriers is written once for each of these. Only what outlives a barrier takes registers for
// every one. Then TZC_RA begins anew, and the group may be cut again.
TZC_DECLARE_PASS(TZC_CUTWGSIZE);
// Makes the last changes before encoding:
// - In dual-16 mode, what runs for one thread at a time is written once for each.
// - Where a chip has no move of half floats, it moves a short with the same bits.
// - In dual-16 mode the register of a mediump float x holds a half. The instruction for int(x) has
//   a field for the type that it converts from: until here it says float, and now half.
// - Some chips must know in advance that the next instruction is the target of a jump: the one
//   before it gets a mark.
// - The driver is told how each texture and image is used: sampled, loaded, stored, or asked for
//   its size.
TZC_DECLARE_PASS(TZC_CGCLEANUP);
