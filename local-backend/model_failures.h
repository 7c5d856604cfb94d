#pragma once

#include "base/result.h"
#include "models/completion.h"

// What a failure of complete_chat() means. Every server says it in words and numbers of its own.
namespace zizo {

bool is_about_length(const Failure& failure); // the model cannot hold so much
bool is_about_order(const Failure& failure);  // of the messages, by whose they are
bool may_be_about_pictures(const Failure& failure);
bool is_about_pictures(const Failure& failure);

// What the program is told, and with which status: it signs the user out on a 401, shortens its conversation
// on a 413 and tries again after a 429 and the like.
Failure for_the_program(const Failure& failure, const CompletionServer& server);

} // namespace zizo
