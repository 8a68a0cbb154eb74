// Writes the example phone's parameter sets and weight files into a folder.
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "phone/sets.h"
#include "phone/weights.h"

namespace {

// Copies each container's elements to disk as raw bytes, with no header and in the machine's own
// byte order, and turns the outcome of the four writes into the exit code.
template <typename Values>
bool write(const std::filesystem::path& path, const Values& values)
{
    std::ofstream file(path, std::ios::binary);
    file.write(reinterpret_cast<const char*>(values.data()),
               static_cast<std::streamsize>(values.size() * sizeof(values[0])));
    // Closing flushes the buffer, so a disk that fills at the last moment still shows in the
    // stream's state below.
    file.close();
    if (!file) {
        std::perror(path.c_str());
    }
    return file.good();
}

}  // namespace

int main(int argc, char** argv)
{
    using namespace example_phone;
    if (argc != 2) {
        std::fputs("usage: write_phone FOLDER\n", stderr);
        return 2;
    }
    const std::filesystem::path folder = argv[1];
    // The chain ends at the first write that fails. The folder must exist already, as opening a
    // file doesn't create it.
    const bool written = write(folder / "voip_default.xml", parameter_file(all_sets())) &&
                         write(folder / "voip_nnnr.prm", neutral_noise_reduction_weights()) &&
                         write(folder / "voip_md.prm", music_detection_weights()) &&
                         write(folder / "voip_aires.prm", neutral_residual_echo_weights());
    return written ? 0 : 1;
}
