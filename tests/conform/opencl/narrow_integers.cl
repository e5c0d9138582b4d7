/*!
// What one type has written to a register is read as another. Only the chip's own conversions look
// at no more than the bits that count.
[config]
name: narrow integers

[test]
name: short to uchar to short
kernel_name: k0
arg_in: 0 buffer short4[1] 255 1 128 -1
arg_out: 1 buffer short4[1] 255 1 128 255

[test]
name: int to ushort to int
kernel_name: k1
arg_in: 0 buffer int4[1] 255 1 128 -1
arg_out: 1 buffer int4[1] 255 1 128 65535

[test]
name: char to ushort to int
kernel_name: k2
arg_in: 0 buffer char4[1] -1 1 -128 -1
arg_out: 1 buffer int4[1] 65535 1 65408 65535

[test]
name: short to char to long
kernel_name: k3
arg_in: 0 buffer short4[1] 255 1 128 -1
arg_out: 1 buffer long4[1] -1 1 -128 -1

[test]
name: quotients of char
kernel_name: k4
arg_in: 0 buffer char4[2] -1 1 -128 127 -1 3 -2 1
arg_out: 1 buffer char4[1] 1 0 64 127

[test]
name: char to float
kernel_name: k5
arg_in: 0 buffer char4[1] -1 1 -128 127
arg_out: 1 buffer float4[1] -1 1 -128 127
!*/
kernel void k0(global short4* in, global short4* out) {
    out[0] = convert_short4(convert_uchar4(in[0]));
}
kernel void k1(global int4* in, global int4* out) {
    out[0] = convert_int4(convert_ushort4(in[0]));
}
kernel void k2(global char4* in, global int4* out) {
    out[0] = convert_int4(convert_ushort4(in[0]));
}
kernel void k3(global short4* in, global long4* out) {
    out[0] = convert_long4(convert_char4(in[0]));
}
kernel void k4(global char4* in, global char4* out) {
    out[0] = in[0] / in[1];
}
kernel void k5(global char4* in, global float4* out) {
    out[0] = convert_float4(in[0]);
}
