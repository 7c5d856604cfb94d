#pragma once

#include <cstdint>
#include <string>

struct sockaddr_in;

// Every user of this machine reaches 127.0.0.1, and can listen there.
namespace zizo {

bool is_connected_by_this_user(const sockaddr_in& their_end, const sockaddr_in& our_end);
bool is_taken_by_another_user(std::uint16_t port); // so that his server answers there
// Where our backend is meant, and his would get the session, chats and screenshots, or offer false pages.
bool leads_to_another_user(const std::string& address);

} // namespace zizo
