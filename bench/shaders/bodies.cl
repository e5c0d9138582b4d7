kernel __attribute__((reqd_work_group_size(64, 1, 1)))
void move(global const float4* places, global float4* velocities, global float4* moved, int count, float step) {
    const int own = get_global_id(0);
    const float4 place = places[own];
    float3 force = 0;
    for (int i = 0; i < count; i++) {
        const float3 toward = places[i].xyz - place.xyz;
        const float inverse = rsqrt(dot(toward, toward) + 0.01f);
        force += toward * (places[i].w * inverse * inverse * inverse);
    }
    const float3 velocity = velocities[own].xyz + step * force;
    velocities[own].xyz = velocity;
    moved[own] = (float4)(place.xyz + step * velocity, place.w);
}
