// Reads the tests of an OpenCL case. Keys of [config] hold for every test that follows.
#include "conform/opencl/case.h"

#include <cmath>
#include <regex>
#include <sstream>

#include "bed/half.h"

namespace conform {
namespace {

using Words = std::istringstream;

struct Scalar {
    Numbers::Kind kind;
    uint32_t size;
};
const std::map<std::string, Scalar> kScalars = {
    {"char", {Numbers::Signed, 1}},  {"uchar", {Numbers::Unsigned, 1}},
    {"short", {Numbers::Signed, 2}}, {"ushort", {Numbers::Unsigned, 2}},
    {"int", {Numbers::Signed, 4}},   {"uint", {Numbers::Unsigned, 4}},
    {"long", {Numbers::Signed, 8}},  {"ulong", {Numbers::Unsigned, 8}},
    {"half", {Numbers::Float, 2}},   {"float", {Numbers::Float, 4}},
};

uint64_t bitsOf(const std::string& word, const Numbers& type) {
    char* end;
    uint64_t bits;
    if (type.kind == Numbers::Float) {
        const float number = std::strtof(word.c_str(), &end);
        bits = type.size == 2 ? floatToHalf(number) : std::bit_cast<uint32_t>(number);
    } else {
        bits = std::strtoull(word.c_str(), &end, word.find('x') == word.npos ? 10 : 16);
    }
    if (*end) notTranslated("a number that is not known", word);
    return bits & UINT64_MAX >> (64 - 8 * type.size);
}

long double valueOf(uint64_t bits, const Numbers& type) {
    const uint32_t unused = 64 - 8 * type.size;
    if (type.kind == Numbers::Signed) return static_cast<int64_t>(bits << unused) >> unused;
    if (type.kind == Numbers::Unsigned) return bits;
    return type.size == 2 ? halfToFloat(bits) : std::bit_cast<float>(static_cast<uint32_t>(bits));
}

// "buffer int3[2] 1 2 3 4 5 6 tolerance 0", "buffer float[8] repeat 1 2" or "uint 7".
Numbers readNumbers(Words& line) {
    static const std::regex kType(R"(([a-z]+)(\d*)(?:\[(\d+)\])?)");
    std::string word;
    const bool isBuffer = line >> word && word == "buffer";
    if (isBuffer) line >> word;
    std::smatch type;
    if (!std::regex_match(word, type, kType) || !kScalars.contains(type[1]))
        notTranslated("a type that the library does not have", word);
    Numbers numbers = {kScalars.at(type[1]).kind, kScalars.at(type[1]).size, isBuffer};
    const uint32_t components = type[2].length() ? std::stoul(type[2]) : 1;
    const uint32_t count = components * (type[3].length() ? std::stoul(type[3]) : 1);

    std::vector<uint64_t> given;
    bool repeats = false;
    while (line >> word) {
        if (word == "tolerance")
            line >> numbers.tolerance;
        else if (word == "ulp")
            numbers.countsLastPlaces = true;
        else if (word == "repeat")
            repeats = true;
        else if (word != "NULL")
            given.push_back(bitsOf(word, numbers));
    }
    if (!given.empty() && !repeats && given.size() != count)
        notTranslated("an argument with more or fewer numbers than it says", line.str());
    for (uint32_t i = 0; i < count; ++i) {
        numbers.bits.push_back(given.empty() ? std::nullopt
                                             : std::optional(given[i % given.size()]));
        if (components == 3 && i % 3 == 2) numbers.bits.emplace_back();
    }
    return numbers;
}

void readSizes(Words& line, std::array<uint32_t, 3>& sizes) {
    for (uint32_t& size : sizes) size = line >> size && size ? size : 1;
}

void readKey(const std::string& key, Words line, KernelTest& test, std::string& options) {
    uint32_t number;
    if (key == "name") {
        std::getline(line >> std::ws, test.name);
    } else if (key == "kernel_name") {
        line >> test.kernel;
    } else if (key == "global_size" || key == "local_size") {
        readSizes(line, key == "global_size" ? test.range.global : test.range.local);
    } else if ((key == "arg_in" || key == "arg_out") && line >> number) {
        (key == "arg_in" ? test.in : test.out)[number] = readNumbers(line);
    } else if (key == "build_options") {
        options = line.str();
    } else if (key == "require_device_extensions") {
        if (line.str().find("fp64") != std::string::npos)
            notTranslated("a type that the library does not have", "double");
    } else if (key != "clc_version_min" && key != "dimensions") {
        notTranslated("a key that is not known", key);
    }
}

}  // namespace

KernelCase::KernelCase(const std::string& text) {
    const size_t start = text.find("/*!"), end = text.find("!*/");
    if (start == text.npos || end == text.npos) notTranslated("a file without tests");
    KernelTest common;
    Words lines(text.substr(start, end - start));
    for (std::string line, more; std::getline(lines, line);) {
        while (line.ends_with('\\') && std::getline(lines, more))
            line.replace(line.size() - 1, 1, " " + more);
        line = line.substr(0, line.find('#'));
        if (line.starts_with("[test]")) tests.push_back(common);
        if (const size_t colon = line.find(':'); colon != line.npos)
            readKey(line.substr(0, colon), Words(line.substr(colon + 1)),
                    tests.empty() ? common : tests.back(), options);
    }
    if (tests.empty()) notTranslated("a file without tests");
}

KernelArgument Numbers::bytes() const {
    constexpr uint64_t kNotWritten = 0xa5a5'a5a5'a5a5'a5a5;
    KernelArgument argument;
    for (const std::optional<uint64_t>& number : bits)
        for (uint32_t byte = 0; byte < size; ++byte)
            argument.bytes.push_back(std::byte(number.value_or(kNotWritten) >> 8 * byte));
    return argument;
}

std::string Numbers::difference(const KernelArgument& actual) const {
    if (actual.bytes.size() < bits.size() * size) return "fewer numbers go in than come out";
    for (size_t i = 0; i < bits.size(); ++i) {
        uint64_t found = 0;
        std::memcpy(&found, &actual.bytes[i * size], size);
        if (!bits[i] || found == *bits[i]) continue;
        const long double is = valueOf(found, *this), should = valueOf(*bits[i], *this);
        const long double step =
            countsLastPlaces ? std::abs(valueOf(*bits[i] + 1, *this) - should) : 1;
        if (std::abs(is - should) <= tolerance * step || (std::isnan(is) && std::isnan(should)))
            continue;
        std::ostringstream text;
        text.precision(20);
        text << "number " << i << " is " << is << " and not " << should;
        return text.str();
    }
    return "";
}

}  // namespace conform
