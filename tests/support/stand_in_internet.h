#pragma once

#include "base/files.h"
#include "base/process.h"
#include "support/test_folder.h"
#include "support/virtual_desktop.h"

namespace zizo {

// Kaggle and all that a notebook there needs (programs/internet.py). As long as it is there it answers every
// https address, for us and for the programs that the test starts.
class StandInInternet {
public:
    static constexpr const char *kaggle_token = "kaggle-token-1234", *hub_token = "hub-token-5678",
                                *tunnel = "https://quiet-lake.trycloudflare.com";

    explicit StandInInternet(const std::vector<std::string>& mishaps = {}) {
        ProcessSpec spec =
            VirtualDesktop::dies_with_us({"/usr/bin/python3", TEST_PROGRAMS "/internet.py", folder.path()});
        spec.arguments.insert(spec.arguments.end(), mishaps.begin(), mishaps.end());
        using enum ChildProcess::Stream;
        program_.emplace(ChildProcess::start(spec, {nothing, pipe, file, folder / "internet.log"}).value());
        setenv("https_proxy", ("http://127.0.0.1:" + program_->read(2min).value()).c_str(), 1);
        setenv("SSL_CERT_FILE", (folder / "certificate.pem").c_str(), 1);
    }
    ~StandInInternet() {
        unsetenv("https_proxy");
        unsetenv("SSL_CERT_FILE");
    }

    std::string relayed() const { return text_of("relay"); } // a line for each message
    std::string ran() const { return text_of("ran"); }       // a line for each program of the notebook
    std::string text_of(const char* file) const { return read_file(folder / file).value_or(""); }
    std::string logs() const {
        return text_of("notebook.log") + text_of("tmp/proxy.log") + text_of("internet.log");
    }

    TestFolder folder;

private:
    std::optional<ChildProcess> program_;
};

} // namespace zizo
