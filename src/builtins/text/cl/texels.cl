// Texels in memory, and how a sampler chooses among them. `image` and `more` are the two registers
// of a descriptor; a place is x, y and the slice. The layers of a 1D array are its rows.
// What //@ and $ mean is said in builtins/library/template.h.

// What read_image$RET gives of the channel type, what lies in memory, and the number of the type.
//@table formats  FORMAT   RET  T      E       SCALE     NUMBER
//@               snorm8   f    float  char    127.0f    0x10d0
//@               snorm16  f    float  short   32767.0f  0x10d1
//@               unorm8   f    float  uchar   255.0f    0x10d2
//@               unorm16  f    float  ushort  65535.0f  0x10d3
//@               int8     i    int    char    -         0x10d7
//@               int16    i    int    short   -         0x10d8
//@               int32    i    int    int     -         0x10d9
//@               uint8    ui   uint   uchar   -         0x10da
//@               uint16   ui   uint   ushort  -         0x10db
//@               uint32   ui   uint   uint    -         0x10dc
//@               half     f    float  half    -         0x10dd
//@               float    f    float  float   -         0x10de
//@end

// The length of a coordinate, its place, and how many directions a filter has.
//@table shapes  SHAPE     N  PLACE             AXES
//@              1d        -  at,0,0,0          1
//@              1dbuffer  -  at,0,0,0          1
//@              1darray   2  at,0,0            1
//@              2d        2  at,0,0            2
//@              2darray   3  at,0              2
//@              3d        3  at,0              3
//@end

//@table results  RET  T
//@               f    float
//@               i    int
//@               ui   uint
//@end

#define ADDRESSING 0xf
#define CLAMP 1
#define BORDER 2
#define WRAP 3
#define MIRROR 4
#define LINEAR 0x100
#define NORMALIZED 0x10000

// Of a descriptor that has come without it. Who does not tell the slices has all there can be.
uint4 _kex_second_register(uint4 image) {
    const uint slices = image.w >> 16;
    return (uint4)(image.y * (image.z >> 16), slices ? slices : 0xffff, 0, 0);
}

int4 _kex_getImageSize(uint4 image, uint4 more) {
    return max(as_int4((uint4)(image.z & 0xffff, image.z >> 16, more.y & 0xffff, 1)), 1);
}

bool _kex_is_outside(uint4 image, uint4 more, int4 at) {
    return any(as_uint3(at.xyz) >= as_uint3(_kex_getImageSize(image, more).xyz));
}

uint _kex_getImageAddr(uint4 image, uint4 more, int4 at, uint texelSize) {
    return image.x + at.z * more.x + at.y * image.y + at.x * texelSize;
}

// In texels, and within one period of a sampler that repeats.
float4 _kex_unnormalized(float4 at, int4 size, uint sampler) {
    if (!(sampler & NORMALIZED)) return at;
    if ((sampler & ADDRESSING) == WRAP) at -= floor(at);
    if ((sampler & ADDRESSING) == MIRROR) at = fabs(at - 2.0f * floor(0.5f * at + 0.5f));
    return at * convert_float4(size);
}

// For a place that is at most one period outside.
int4 _kex_addressed(int4 at, int4 size, uint sampler) {
    if ((sampler & ADDRESSING) == BORDER) return at;
    if ((sampler & ADDRESSING) == WRAP) at += (size & (at < 0)) - (size & (at >= size));
    return clamp(at, (int4)0, size - 1);
}
