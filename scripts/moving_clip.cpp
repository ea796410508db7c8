// Draws a clip of a landscape in motion, so that test streams need no footage: clouds, hills that pass at
// different speeds, water, and a ball that bounces and spins.
// usage: moving_clip WIDTH HEIGHT FRAMES [8|10 [FADE [GRAIN]]] > CLIP.y4m
// FADE: the share of its light that the scene loses with each frame, 0 to 1
// GRAIN: how far the noise of a camera moves luma at most, in steps of 8 bits
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <vector>

namespace {

struct colour {
    float r, g, b;
};
colour operator*(colour c, float f) { return {c.r * f, c.g * f, c.b * f}; }
colour operator+(colour a, colour b) { return {a.r + b.r, a.g + b.g, a.b + b.b}; }
colour mix(colour a, colour b, float share) { return a * (1 - share) + b * share; }

float random_at(int x, int y) {
    uint32_t h = uint32_t(x) * 374761393u + uint32_t(y) * 668265263u;
    h = (h ^ (h >> 13)) * 1274126177u;
    return float((h ^ (h >> 16)) & 0xFFFF) / 65535.0f;
}

// Smooth noise from 0 to 1, with finer detail in every octave.
float noise(float x, float y, int octaves) {
    float sum = 0, weight = 0.5f;
    for (int i = 0; i < octaves; ++i, x *= 2.03f, y *= 2.03f, weight /= 2) {
        const float column = std::floor(x), row = std::floor(y);
        const int cx = int(column), cy = int(row);
        float u = x - column, v = y - row;
        u *= u * (3 - 2 * u);
        v *= v * (3 - 2 * v);
        const float upper = random_at(cx, cy) * (1 - u) + random_at(cx + 1, cy) * u;
        const float lower = random_at(cx, cy + 1) * (1 - u) + random_at(cx + 1, cy + 1) * u;
        sum += weight * (upper * (1 - v) + lower * v);
    }
    return sum;
}

// The colour at a point of the picture, which is 1 high, after `t` seconds.
colour scene(float x, float y, float t) {
    const float bounce = std::fabs(std::sin(t * 2.6f)), ball_x = 0.3f + 0.25f * t,
                ball_y = 0.86f - 0.4f * bounce;
    const float dx = (x - ball_x) / 0.09f, dy = (y - ball_y) / 0.09f, distance = dx * dx + dy * dy;
    if (distance < 1) {
        const float depth = std::sqrt(1 - distance), angle = std::atan2(dy, dx) - 4 * t;
        const bool stripe = std::sin(angle * 3) > 0;
        const float light = 0.35f + 0.65f * std::max(0.0f, -0.5f * dx - 0.6f * dy + 0.6f * depth);
        return (stripe ? colour{0.95f, 0.25f, 0.15f} : colour{0.95f, 0.92f, 0.85f}) * light;
    }

    const float water = 0.8f;
    if (y > water) { // what lies above, mirrored and broken by waves
        const float depth = y - water;
        const float wave = noise(x * 14 + t, depth * 90 - 2 * t, 2) - 0.4f;
        const colour mirrored =
            scene(x + wave * 0.05f, std::max(0.0f, water - depth * 2.2f + wave * 0.06f), t);
        return mix(mirrored, {0.08f, 0.2f, 0.3f}, 0.35f + depth);
    }
    for (int hill = 2; hill >= 0; --hill) { // the nearest first
        const float nearness = 0.25f + 0.35f * float(hill), place = x + t * 0.22f * nearness;
        const float top = 0.42f + 0.13f * float(hill) - 0.28f * noise(place * 2.2f, 7.0f * hill, 4);
        if (y < top) continue;
        const float grain = noise(place * 26, y * 26 + 9.0f * hill, 4);
        const colour ground = mix({0.1f, 0.26f, 0.08f}, {0.5f, 0.45f, 0.2f}, grain);
        return mix({0.6f, 0.7f, 0.8f}, ground, nearness);
    }
    const float cloud = std::clamp(2.6f * noise(x * 2.4f + 0.12f * t, y * 5 + 40, 5) - 0.9f, 0.0f, 1.0f);
    return mix(mix({0.25f, 0.5f, 0.9f}, {0.8f, 0.88f, 0.95f}, y * 1.6f), {0.98f, 0.97f, 0.95f}, cloud);
}

} // namespace

int main(int count, char** arguments) {
    if (count < 4)
        return std::fputs("usage: moving_clip WIDTH HEIGHT FRAMES [8|10 [FADE [GRAIN]]] > CLIP.y4m\n",
                          stderr),
               2;
    const int width = std::atoi(arguments[1]), height = std::atoi(arguments[2]),
              frames = std::atoi(arguments[3]);
    const int depth = count > 4 ? std::atoi(arguments[4]) : 8;
    const float fade = count > 5 ? float(std::atof(arguments[5])) : 0;
    const float grain = count > 6 ? float(std::atof(arguments[6])) / 219 : 0;
    std::printf("YUV4MPEG2 W%d H%d F25:1 Ip C420%s\n", width, height, depth > 8 ? "p10" : "jpeg");

    auto put = [&](float value) { // BT.709, limited range
        const int sample = int(std::lround(value * float(1 << (depth - 8))));
        std::putchar(sample & 0xFF);
        if (depth > 8) std::putchar(sample >> 8);
    };
    std::vector<colour> picture(size_t(width) * height);
    for (int frame = 0; frame < frames; ++frame) {
        const float light = std::max(0.0f, 1 - fade * float(frame));
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                picture[size_t(y) * width + x] =
                    scene((x + 0.5f) / height, (y + 0.5f) / height, frame / 25.0f) * light;
        if (grain > 0)
            for (size_t i = 0; i < picture.size(); ++i) {
                const float noise = grain * (random_at(int(i), frame) + random_at(frame, int(i)) - 1);
                picture[i] = picture[i] + colour{noise, noise, noise};
            }
        std::puts("FRAME");
        for (const colour& c : picture) put(16 + 219 * (0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b));
        for (const bool blue : {true, false})
            for (int y = 0; y + 1 < height; y += 2)
                for (int x = 0; x + 1 < width; x += 2) {
                    const colour* at = &picture[size_t(y) * width + x];
                    const colour c = (at[0] + at[1] + at[width] + at[width + 1]) * 0.25f;
                    const float luma = 0.2126f * c.r + 0.7152f * c.g + 0.0722f * c.b;
                    put(128 + 224 * (blue ? (c.b - luma) / 1.8556f : (c.r - luma) / 1.5748f));
                }
    }
}
