/*
 * Checks that protected text can be read again by a newly made object, whether its key lives in a
 * key ring or in the given folder. Each call of make_secrets() stands for a restart, so only the
 * folder and the pretended key ring carry anything over. Damaged text, a foreign key and a key
 * with nowhere to stay must give failures.
 */
#include "base/files.h"
#include "platform/secrets.h"
#include "support/test_folder.h"

#include <gtest/gtest.h>

namespace zizo {
namespace {

// A key ring that can go away, as between a desktop session and a login from afar.
struct TestKeyRing {
    bool answers = true;
    std::string key;

    KeyRing ask() {
        // Keeps the first key offered and returns that one from then on, ignoring later offers. It
        // reads "answers" at each call through the captured pointer, so the ring must outlive
        // whatever holds the function.
        return [this](std::string_view new_key) -> std::optional<std::string> {
            if (answers && key.empty()) key = new_key;
            return answers && !key.empty() ? std::optional(key) : std::nullopt;
        };
    }
};

TEST(ASecret, CanBeReadAfterARestart) {
    for (const bool with_key_ring : {true, false}) {
        const TestFolder folder;
        TestKeyRing ring{.answers = with_key_ring, .key = {}};
        const auto stored = make_secrets(folder.path(), ring.ask())->protect("token é");
        ASSERT_TRUE(stored);
        EXPECT_EQ(stored->find("token"), std::string::npos);
        // The folder stays empty exactly when the key ring took the key; otherwise something has
        // to be kept there.
        EXPECT_EQ(fs::is_empty(folder.path()), with_key_ring);
        EXPECT_EQ(make_secrets(folder.path(), ring.ask())->reveal(*stored), "token é");
        // Protecting the same text twice gives different results, so equal secrets cannot be told
        // by comparing them.
        EXPECT_NE(make_secrets(folder.path(), ring.ask())->protect("token é"), *stored);
    }
}

TEST(ASecret, StaysReadableWhenTheKeyRingComesAndGoes) {
    const TestFolder folder;
    TestKeyRing ring;
    const auto with_ring = make_secrets(folder.path(), ring.ask())->protect("first");
    ring.answers = false;
    const auto without_ring = make_secrets(folder.path(), ring.ask())->protect("second");
    ASSERT_TRUE(with_ring && without_ring);
    // This one was protected with the ring's key, which is out of reach now. It must fail without
    // spoiling the value, as it is read again below.
    EXPECT_FALSE(make_secrets(folder.path(), ring.ask())->reveal(*with_ring));
    EXPECT_EQ(make_secrets(folder.path(), ring.ask())->reveal(*without_ring), "second");
    ring.answers = true;
    EXPECT_EQ(make_secrets(folder.path(), ring.ask())->reveal(*with_ring), "first");
    // The ring is back, yet the key made in its absence must still be found.
    EXPECT_EQ(make_secrets(folder.path(), ring.ask())->reveal(*without_ring), "second");
}

TEST(ASecret, IsAFailureRatherThanGarbage) {
    const TestFolder folder, elsewhere;
    TestKeyRing none{.answers = false, .key = {}};
    const auto secrets = make_secrets(folder.path(), none.ask());
    const std::string stored = secrets->protect("token").value();

    std::string changed = stored;
    // Swaps in a letter that is sure to differ from the one there, so the text keeps its length
    // and is still damaged.
    changed[changed.size() - 6] = changed[changed.size() - 6] == 'A' ? 'B' : 'A';
    for (const std::string& damaged : {changed, stored.substr(0, stored.size() - 8), stored + "!"})
        EXPECT_FALSE(secrets->reveal(damaged)) << damaged;
    // Another folder has no access to the first one's key.
    EXPECT_FALSE(make_secrets(elsewhere.path(), none.ask())->reveal(stored));
    // Text that does not look protected is handed back unchanged, which keeps older files
    // readable.
    EXPECT_EQ(secrets->reveal("a plain value of an older file"), "a plain value of an older file");
}

TEST(ASecret, IsNotProtectedWithAKeyThatCannotBeKept) {
    TestKeyRing none{.answers = false, .key = {}};
    // With neither a key ring nor a folder the key would be lost at exit, and the token with it,
    // so protecting has to fail.
    EXPECT_FALSE(make_secrets({}, none.ask())->protect("token"));
}

} // namespace
} // namespace zizo
