#pragma once

#include "local-backend/answers.h"
#include "local-backend/database.h"
#include "local-backend/outside_services.h"
#include "net/http_server.h"

#include <functional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

namespace zizo {

// What the endpoints work with.
struct BackendServices {
    Database database;
    HttpClient& http;
    Answers answers;
    OutsideServices outside;
    std::string version; // of the program that was built with this server
    Clock& clock;
};

// One request, after everything that holds for all of them was checked.
struct Call {
    BackendServices& services;
    const ServedRequest& request;
    std::string account;  // the id; empty where nobody has to be signed in
    std::string argument; // what stands in the place of the path's last "{}", decoded
    Json body;            // null: none
    std::stop_token stop;

    Database& database() const { return services.database; }
};

enum class For { everybody, signed_in };

struct Endpoint {
    using Answer = std::function<Result<ServedResponse>(const Call&)>;
    Endpoint(std::string_view method, std::string_view path, For whom, Result<Json> (*answer)(const Call&));
    Endpoint(std::string_view method, std::string_view path, For whom,
             Result<ServedResponse> (*answer)(const Call&));

    std::string_view method, path;
    For whom;
    Answer answer;
};

std::vector<Endpoint> sign_in_endpoints();      // the page for the browser
std::vector<Endpoint> account_endpoints();      // sessions
std::vector<Endpoint> conversation_endpoints(); // chat and history
std::vector<Endpoint> personal_endpoints();     // profile, memory, writing
std::vector<Endpoint> agent_endpoints();        // model steps
std::vector<Endpoint> web_endpoints();          // pages, and what outside services do

// A refusal, with a sentence that the user may read.
std::unexpected<Failure> refuse(int status, std::string sentence);
int status_of(const Failure& failure); // with which it is answered

ServedResponse json_response(const Json& body, int status = 200);

} // namespace zizo
