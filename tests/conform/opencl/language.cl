/*!
[config]
name: Corners of OpenCL C that the cases from outside do not reach
build_options: -D LIMIT=5

[test]
name: values that change places in a loop, and jumps out of it
kernel_name: flow
arg_in: 1 int 7
arg_out: 0 buffer int[4] 8 13 1 -1

[test]
name: structures that are packed, and that point to their like
kernel_name: structures
arg_in: 0 buffer uchar[12] 1 2 3 4 5 6 7 8 9 10 11 12
arg_out: 1 buffer int[4] 6 3 12 1

[test]
name: a kernel that is called, and the sizes of the range
kernel_name: caller
global_size: 2 3 1
local_size: 1 3 1
arg_out: 0 buffer int[6] 223 233 223 233 223 233

[test]
name: wide arguments, and lanes that are chosen at run time
kernel_name: lanes
arg_in: 1 long8 1 -2 3 -4 0x500000000 -6 7 -0x800000001
arg_in: 2 uint 4
arg_in: 3 char3 -1 2 -3
arg_out: 0 buffer long4[2] 0x500000000 -3 7 -0x800000001 0xfffe0001 -1 1 20

[test]
name: halves
kernel_name: halves
arg_in: 0 buffer half2[2] 1.5 -0.25 3 2048
arg_out: 0 buffer half2[2] 5 -511.5 1 0.5
arg_out: 1 buffer float[3] 1.5 -2 3 tolerance 1 ulp

[test]
name: a NaN in either place
kernel_name: numberless
arg_in: 0 buffer float2[5] nan 2 3 nan 0 0 nan 3 -1 0
arg_out: 0 buffer float2[5] 3 2 3 2 1 1 1 2 nan -inf
!*/
#pragma OPENCL EXTENSION cl_khr_fp16 : enable

kernel void flow(global int* out, int n) {
    int a = 0, b = 1, steps = 0;
    do {
        const int sum = a + b;
        a = b;
        b = sum;
        if (++steps > LIMIT && n > 0) goto done;
    } while (steps < 100 || out[100]);
    b = 0;
done:
    out[0] = a;
    out[1] = b;
    const bool isOdd = n & 1;
    out[2] = isOdd && !(n < 0 || out[0] == 0);
    out[3] = (float)n < 7.5f ? -1 : out[100];
}

typedef struct __attribute__((packed)) { uchar a; uchar b[2]; } Three;
struct Node { struct Node* next; int value; };

kernel void structures(global Three* in, global int* out) {
    struct Node nodes[3] = {{nodes + 2, in[0].a}, {0, in[0].b[1]}, {nodes + 1, in[0].b[0]}};
    int sum = 0, count = 0;
    for (struct Node* node = nodes; node; node = node->next) sum += node->value, ++count;
    const Three last = in[count];
    vstore4((int4)(sum, count, last.b[1], nodes[2].next - nodes), 0, out);
}

kernel void callee(global int* out, int more) {
    *out = 100 * get_work_dim() + 10 * (get_num_groups(0) + get_group_id(0)) + more;
}
kernel void caller(global int* out) {
    callee(out + get_global_id(1) * get_global_size(0) + get_global_id(0), get_local_size(1));
}

kernel void lanes(global long4* out, long8 wide, uint which, char3 narrow) {
    out[0] = shuffle(wide, (ulong4)(which, 0, which + 2, 15));
    out[0].y = narrow.z;
    out[1] = (long4)(as_uint((short2)(wide.s0, wide.s1)), (wide.lo < 0).y, any(narrow),
                     wide.s4 / 0x40000000);
}

kernel void halves(global half2* data, global float* out) {
    const half2 a = data[0];
    out[0] = a.x;
    out[1] = round(-a.x);
    out[2] = rint(a.x + 1) + 1;
    data[0] = a * data[1] + (half)0.5f;
    data[1] = (half2)(a.y < a.x, sqrt(fabs(a.y)));
}

kernel void numberless(global float2* data) {
    const float2 a = data[0], b = data[1];
    data[0] = fmin(a, b);
    data[1] = fmax(a, b);
    data[2] = step(a, b);
    data[3] = clamp(data[3], 1.0f, 2.0f);
    data[4] = log2(data[4]);
}
