// What every OpenCL C library begins with. A library has no memory of its own: its functions take
// and give values, and have neither arrays nor constant data.
#pragma OPENCL EXTENSION cl_kex_asm : enable

// The words of four 64-bit integers, whatever their sign.
#define LOW(a) kex_asm_longlo(a)
#define HIGH(a) kex_asm_longhi(a)
#define JOIN(low, high) kex_asm_mov_long(low, high)
