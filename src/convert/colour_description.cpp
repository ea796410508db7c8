#include "convert/colour_description.hpp"

#include <algorithm>
#include <cmath>

namespace hevc::convert {

namespace {

struct luma_weights {
    double red, blue;
    bool operator==(const luma_weights&) const = default;
};

luma_weights weights_of(const colour_description& colour) {
    switch (colour.matrix_code) {
    case 1: // what the primaries of System M lead to; the standard has 0.299 and 0.114
        return {0.2991, 0.1145};
    case 2:
        return {0.2124, 0.0866};
    case 3:
        return {colour.kr, colour.kb};
    case 4:
        return {0.2627, 0.0593};
    case 6:
        return {0.30, 0.11};
    }
    return {0.2126, 0.0722};
}

std::array<float, 8> primaries_of(const colour_description& colour) {
    switch (colour.primaries_code) {
    case 1:
        return {0.67f, 0.33f, 0.21f, 0.71f, 0.14f, 0.08f, 0.3101f, 0.3161f};
    case 2:
        return {0.64f, 0.33f, 0.29f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
    case 3:
        return {0.63f, 0.34f, 0.31f, 0.595f, 0.155f, 0.07f, 0.3127f, 0.329f};
    case 4:
        return colour.primaries;
    case 5:
        return {0.708f, 0.292f, 0.17f, 0.797f, 0.131f, 0.046f, 0.3127f, 0.329f};
    }
    return {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.329f};
}

matrix3 operator*(const matrix3& a, const matrix3& b) {
    matrix3 product{};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            for (int i = 0; i < 3; ++i) product[row][column] += a[row][i] * b[i][column];
    return product;
}

// Not finite if there is none.
matrix3 inverse(const matrix3& m) {
    const auto cofactor = [&](int row, int column) {
        const int r1 = (row + 1) % 3, r2 = (row + 2) % 3, c1 = (column + 1) % 3, c2 = (column + 2) % 3;
        return m[r1][c1] * m[r2][c2] - m[r1][c2] * m[r2][c1];
    };
    const double determinant = m[0][0] * cofactor(0, 0) + m[0][1] * cofactor(0, 1) + m[0][2] * cofactor(0, 2);
    matrix3 result;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) result[row][column] = cofactor(column, row) / determinant;
    return result;
}

// Of linear light.
matrix3 xyz_of_rgb(const std::array<float, 8>& primaries) {
    matrix3 result;
    for (int colour = 0; colour < 3; ++colour) {
        const double x = primaries[2 * colour], y = primaries[2 * colour + 1];
        result[0][colour] = x;
        result[1][colour] = y;
        result[2][colour] = 1 - x - y;
    }
    const double x = primaries[6], y = primaries[7];
    const std::array white{x / y, 1.0, (1 - x - y) / y};
    const matrix3 shares = inverse(result);
    for (int colour = 0; colour < 3; ++colour) {
        double share = 0;
        for (int i = 0; i < 3; ++i) share += shares[colour][i] * white[i];
        for (auto& row : result) row[colour] *= share;
    }
    return result;
}

matrix3 luma_and_differences(double red, double green, double blue) {
    const double cb = 0.5 / std::max(std::abs(1 - blue), std::abs(blue));
    const double cr = 0.5 / std::max(std::abs(1 - red), std::abs(red));
    return {{{red, green, blue},
             {-red * cb, -green * cb, (1 - blue) * cb},
             {(1 - red) * cr, -green * cr, -blue * cr}}};
}
matrix3 yuv_matrix(const colour_description& colour) {
    const auto [red, blue] = weights_of(colour);
    return luma_and_differences(red, 1 - red - blue, blue);
}

// As if samples were linear light. Rows may add up to other than 1.
matrix3 change_of_primaries(const colour_description& source, const colour_description& destination) {
    const std::array from = primaries_of(source), to = primaries_of(destination);
    if (from == to) return {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    return inverse(xyz_of_rgb(to)) * xyz_of_rgb(from);
}

} // namespace

bool is_usable(const colour_description& colour) {
    const auto is_share = [](double value) { return value >= 0 && value <= 1; };
    const std::array primaries = primaries_of(colour);
    const auto [red, blue] = weights_of(colour);
    if (!std::all_of(primaries.begin(), primaries.end(), is_share) || !is_share(red) || !is_share(blue))
        return false;
    // Single precision hides whether a determinant is 0, but not that factors get out of hand.
    const auto is_sound = [](const matrix3& matrix) {
        return std::all_of(matrix.begin(), matrix.end(), [](const auto& row) {
            return std::all_of(row.begin(), row.end(), [](double factor) { return std::abs(factor) < 1e4; });
        });
    };
    const matrix3 light = xyz_of_rgb(primaries);
    return is_sound(light) && is_sound(inverse(light)) && is_sound(inverse(yuv_matrix(colour)));
}

bool mean_the_same(const colour_description& a, const colour_description& b) {
    return primaries_of(a) == primaries_of(b) && weights_of(a) == weights_of(b);
}

matrix3 rgb_to_rgb_matrix(const colour_description& source, const colour_description& destination) {
    matrix3 result = change_of_primaries(source, destination);
    for (auto& row : result) { // grey stays grey
        const double sum = row[0] + row[1] + row[2];
        for (double& factor : row) factor /= sum;
    }
    return result;
}

matrix3 yuv_to_rgb_matrix(const colour_description& source, const colour_description& destination) {
    return change_of_primaries(source, destination) * inverse(yuv_matrix(source));
}

matrix3 rgb_to_yuv_matrix(const colour_description& source, const colour_description& destination) {
    const matrix3 exact = yuv_matrix(destination) * change_of_primaries(source, destination);
    return luma_and_differences(exact[0][0], exact[0][1], exact[0][2]);
}

matrix3 yuv_to_yuv_matrix(const colour_description& source, const colour_description& destination) {
    return yuv_matrix(destination) * change_of_primaries(source, destination) * inverse(yuv_matrix(source));
}

} // namespace hevc::convert
