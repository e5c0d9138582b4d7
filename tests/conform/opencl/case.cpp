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

// The mask keeps the low 8 * size bits, which leaves a negative number in two's complement of its
// own width: -1 as a char is read as 2^64 - 1 and becomes 0xff. Letters left over after the
// number, like the f of 1.0f, make the word unknown.
uint64_t bitsOf(const std::string& word, const Numbers& type) {
    char* end;
    uint64_t bits;
    if (type.kind == Numbers::Float) {
        const float number = std::strtof(word.c_str(), &end);
        bits = type.size == 2 ? floatToHalf(number) : std::bit_cast<uint32_t>(number);
    } else {
        bits = std::strtoull(word.c_str(), &end, word.find_first_of("xX") == word.npos ? 10 : 16);
    }
    if (*end) notTranslated("a number that is not known", word);
    return bits & UINT64_MAX >> (64 - 8 * type.size);
}

long double valueOf(uint64_t bits, const Numbers& type) {
    const uint32_t unused = 64 - 8 * type.size;
    // The shift up brings the sign bit to the top and the shift down copies it: 0xff as a char
    // moves by 56 places and comes back as -1.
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
        else if (word != "NULL" && word != "random")
            given.push_back(bitsOf(word, numbers));
    }
    if (!given.empty() && !repeats && given.size() != count)
        notTranslated("an argument with more or fewer numbers than it says", line.str());
    // With "float[8] repeat 1 2" the remainder picks 1 2 1 2 and so on. After NULL or random
    // nothing is given, so the entries stay empty, and the test for that also prevents a remainder
    // by zero.
    for (uint32_t i = 0; i < count; ++i) {
        numbers.bits.push_back(given.empty() ? std::nullopt
                                             : std::optional(given[i % given.size()]));
        // OpenCL gives a vector of three the room of four, so an empty entry follows each third
        // number: int3[2] with six numbers makes eight entries.
        if (components == 3 && i % 3 == 2) numbers.bits.emplace_back();
    }
    return numbers;
}

void readSizes(Words& line, std::array<uint32_t, 3>& sizes) {
    // A size that is absent or zero becomes 1, so "64 4" gives 64, 4 and 1.
    for (uint32_t& size : sizes) size = line >> size && size ? size : 1;
}

// Build options add up for the whole case, whichever test they stand under; the other values go to
// the one test handed in. An arg_in or arg_out without a number falls through to the last branch
// and counts as an unknown key.
void readKey(const std::string& key, Words line, KernelTest& test, std::string& options) {
    uint32_t number;
    if (key == "name") {
        std::getline(line >> std::ws, test.name);
    } else if (key == "kernel_name") {
        line >> test.kernel;
    } else if (key == "global_size" || key == "local_size") {
        readSizes(line, key == "global_size" ? test.range.global : test.range.local);
    } else if (key == "global_offset") {
        for (uint32_t& offset : test.range.offset) line >> offset;
    } else if (key == "dimensions") {
        line >> test.range.dimensions;
    } else if ((key == "arg_in" || key == "arg_out") && line >> number) {
        (key == "arg_in" ? test.in : test.out)[number] = readNumbers(line);
    } else if (key == "build_options") {
        options += line.str();
    } else if (key == "clc_version_min") {
        if (line >> number && number >= 20) options += " -cl-std=CL2.0";
    } else if (key == "expect_build_fail") {
        notTranslated("a text that clang must refuse");
    } else if (key == "device_regex") {
        notTranslated("a case for the chips of one maker");
    } else if (key == "need_image_support") {
        notTranslated("arguments that are images");
    } else if (key == "require_device_extensions") {
        if (line.str().find("fp64") != std::string::npos)
            notTranslated("a type that the library does not have", "double");
    } else if (key != "clc_version_max" && key != "expect_test_fail") {
        notTranslated("a key that is not known", key);
    }
}

}  // namespace

// Without comments, and with the lines that a backslash at its end joins to it.
static std::string nextLine(Words& lines) {
    std::string line;
    std::getline(lines, line);
    line.resize(std::min(line.find('#'), line.size()));
    line.resize(line.find_last_not_of(" \t\r") + 1);
    if (!line.ends_with('\\')) return line;
    // The space keeps the last word of this line apart from the first of the next.
    line.back() = ' ';
    return line + nextLine(lines);
}

KernelCase::KernelCase(const std::string& text) {
    const size_t start = text.find("/*!"), end = text.find("!*/");
    if (start == text.npos || end == text.npos) notTranslated("a file without tests");
    KernelTest common;
    Words lines(text.substr(start, end - start));
    while (lines) {
        const std::string line = nextLine(lines);
        // The copy takes along what [config] has set. Later keys go to the newest test, so the
        // tests after it do not inherit them.
        if (line.starts_with("[test]")) tests.push_back(common);
        std::string key;
        // The first word is cut at its colon, so "name: x", "name:x" and "name : x" all give the
        // key "name". Lines without a colon, such as the section headings, are passed over.
        if (const size_t colon = line.find(':'); colon != line.npos && Words(line) >> key)
            readKey(key.substr(0, key.find(':')), Words(line.substr(colon + 1)),
                    tests.empty() ? common : tests.back(), options);
    }
}

// Shifting puts the lowest byte first: 0x0102 of two bytes becomes 02 01. Entries without a number
// are filled with a5, so they hold the same bytes in each run.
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
        // Equal bits are settled before any subtraction, since two equal infinities would give
        // NaN, for which no comparison holds. Entries without a number accept whatever is found.
        if (!bits[i] || found == *bits[i]) continue;
        const long double is = valueOf(found, *this), should = valueOf(*bits[i], *this);
        // With ulp, a step is the distance to the value whose bits are one higher: for a float of
        // 1 that is 2^-23, so a tolerance of 4 allows 4 * 2^-23.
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
