// Lights are sorted into a list by the threads of a group, which count with atomics.
struct Light {
    float3 place;
    float radius;
};
struct Hit {
    uint light;
    float distance;
};
StructuredBuffer<Light> lights : register(t0);
RWStructuredBuffer<Hit> hits : register(u0);
RWByteAddressBuffer counters : register(u1);
RWBuffer<uint> flags : register(u2);
cbuffer Tile : register(b0) {
    float3 center;
    float reach;
};
groupshared uint found;
groupshared uint nearest;
groupshared Hit list[8];

[numthreads(4, 2, 1)]
void CSMain(uint index : SV_GroupIndex) {
    if (index == 0) {
        found = 0;
        nearest = 0xffffffff;
    }
    GroupMemoryBarrierWithGroupSync();
    const Light light = lights[index];
    Hit hit;
    hit.light = index;
    hit.distance = abs(light.place.x - center.x) + light.radius;
    list[index] = hit;
    uint before;
    if (hit.distance < reach) InterlockedAdd(found, 1, before);
    InterlockedMin(nearest, uint(hit.distance * 16));
    GroupMemoryBarrierWithGroupSync();
    hits[index] = list[7 - index];
    if (index == 0) {
        uint old;
        counters.InterlockedAdd(0, found, old);
        counters.Store2(8, uint2(nearest, found));
        flags[1] = found;
    }
}
