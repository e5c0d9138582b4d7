// What the programs share that write a fuzzer's first inputs.
#pragma once

#include <cstdlib>
#include <fstream>
#include <iostream>
#include <string>

// Writes into the folder that the command line names. A failure ends the program.
class SeedFiles {
  public:
    SeedFiles(int argc, char** argv, const std::string& prefix) {
        if (argc != 2) fail(std::string("usage: ") + argv[0] + " FOLDER");
        prefix_ = argv[1] + ("/" + prefix + "_");
    }

    // Of a string or a vector of bytes.
    template <class Bytes>
    void write(const std::string& name, const Bytes& bytes) const {
        std::ofstream file(prefix_ + name, std::ios::binary);
        file.write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
        if (!file.flush()) fail("cannot write " + prefix_ + name);
    }

    [[noreturn]] static void fail(const std::string& why) {
        std::cerr << why << "\n";
        std::exit(1);
    }

  private:
    std::string prefix_;
};
