/*!
// Only some chips convert halves and divide 32 bits. A kernel with a long has its own generator.
[config]
name: halves and quotients
dimensions: 1
global_size: 12 0 0

[test]
name: to halves
kernel_name: narrow
arg_in: 1 buffer float[12] 1.0 -2.00097656 2.00292969 65519.0 65536.0 3.0e-8 6.0e-8 -1.4e-6 6.103e-5 -0.0 INF 1.0009765625
arg_out: 0 buffer ushort[12] 0x3c00 0xc000 0x4002 0x7bff 0x7c00 0x0001 0x0001 0x8017 0x0400 0x8000 0x7c00 0x3c01

[test]
name: to halves toward zero
kernel_name: cut
arg_in: 1 buffer float[12] 1.0 -2.00097656 2.00292969 65519.0 65536.0 3.0e-8 6.0e-8 -1.4e-6 6.103e-5 -0.0 INF 1.0009765625
arg_out: 0 buffer ushort[12] 0x3c00 0xc000 0x4001 0x7bff 0x7bff 0x0000 0x0001 0x8017 0x03ff 0x8000 0x7c00 0x3c01

[test]
name: to floats
kernel_name: widen
arg_in: 1 buffer ushort[12] 0x3c00 0xc000 0x4002 0x7bff 0x7c00 0x0001 0x0001 0x8017 0x0400 0x8000 0x7c00 0x3c01
arg_out: 0 buffer float[12] 1.0 -2.0 2.00390625 65504.0 INF 5.9604644775390625e-08 5.9604644775390625e-08 -1.3709068298339844e-06 6.103515625e-05 -0.0 INF 1.0009765625

[test]
name: quotients beside a long
kernel_name: divide
global_size: 4 0 0
arg_in: 1 buffer int[4] -2147483647 100000 7 -9
arg_in: 2 buffer int[4] 3 -7 100000 -9
arg_out: 0 buffer long[4] -715827882 -14285 0 1
arg_in: 3 buffer uint[4] 4294967295 4294967295 5 6
arg_in: 4 buffer uint[4] 10 4294967294 6 5
arg_out: 5 buffer uint[4] 5 1 5 1
!*/
kernel void narrow(global half* a, global const float* b) { int i = get_global_id(0); vstore_half(b[i], i, a); }
kernel void cut(global half* a, global const float* b) { int i = get_global_id(0); vstore_half_rtz(b[i], i, a); }
kernel void widen(global float* a, global const half* b) { int i = get_global_id(0); a[i] = vload_half(i, b); }
kernel void divide(global long* a, global const int* b, global const int* c,
                   global const uint* d, global const uint* e, global uint* f) {
    int i = get_global_id(0);
    a[i] = b[i] / c[i];
    f[i] = d[i] % e[i];
}
