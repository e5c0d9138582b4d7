/*!
// No chip rounds to halves in these directions by itself.
[config]
name: halves up and down
dimensions: 1
global_size: 8 0 0

[test]
name: up
kernel_name: up
arg_in: 1 buffer float[8] 1.0 1.0001 -1.0001 70000.0 -70000.0 3.0e-8 -0.0 INF
arg_out: 0 buffer ushort[8] 0x3c00 0x3c01 0xbc00 0x7c00 0xfbff 0x0001 0x8000 0x7c00

[test]
name: down
kernel_name: down
arg_in: 1 buffer float[8] 1.0 1.0001 -1.0001 70000.0 -70000.0 3.0e-8 -0.0 INF
arg_out: 0 buffer ushort[8] 0x3c00 0x3c00 0xbc01 0x7bff 0xfc00 0x0000 0x8000 0x7c00
!*/
kernel void up(global half* a, global const float* b) { int i = get_global_id(0); vstore_half_rtp(b[i], i, a); }
kernel void down(global half* a, global const float* b) { int i = get_global_id(0); vstore_half_rtn(b[i], i, a); }
