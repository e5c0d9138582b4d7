// A row of texels goes through the memory of the group.
Texture2D<float4> given : register(t0);
RWTexture2D<float4> blurred : register(u0);
cbuffer Kernel : register(b0) {
    float4 weights;
    int2 origin;
};
groupshared float4 row[8 + 2];

[numthreads(8, 1, 1)]
void CSMain(uint3 thread : SV_GroupThreadID, uint3 id : SV_DispatchThreadID) {
    const int2 at = origin + int2(id.xy);
    row[thread.x + 1] = given[at];
    if (thread.x == 0) row[0] = given[at - int2(1, 0)];
    if (thread.x == 7) row[9] = given[at + int2(1, 0)];
    GroupMemoryBarrierWithGroupSync();
    float4 sum = 0;
    for (uint i = 0; i < 3; ++i) sum += row[thread.x + i] * weights[i];
    blurred[uint2(thread.x & 3, thread.x >> 2)] = sum;
}
