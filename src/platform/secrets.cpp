// Authenticated encryption with libsodium's secretbox (XSalsa20-Poly1305).
#include "platform/secrets.h"

#include "base/encoding.h"
#include "base/files.h"
#include "platform/folders.h"

#include <chrono>
#include <mutex>
#include <sodium.h>

namespace zizo {

namespace {

// reveal() goes by this prefix alone: whatever does not begin with it is handed back as plain
// text. With another prefix here, values that are already stored would come back still encoded.
constexpr std::string_view marker = "zizo-protected-1:";

struct KeyFile {
    std::string key;

    FIELDS(KeyFile, key)
};

// libsodium takes a bare pointer to the key and reads this many bytes from it, so a shorter key
// would be read past its end.
bool is_key(std::string_view key) { return key.size() == crypto_secretbox_KEYBYTES; }

// Returns the nonce, then the authentication tag, then the encrypted text: 24 + 16 + n bytes, so 5
// bytes of text become 45. The nonce is drawn anew for each call because one key must not meet the
// same nonce twice. It is no secret and travels in front, where open_box() finds it.
std::string close_box(std::string_view plain, const std::string& key) {
    const std::string nonce = random_bytes(crypto_secretbox_NONCEBYTES);
    std::string box(crypto_secretbox_MACBYTES + plain.size(), '\0');
    const auto bytes = [](auto& text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    crypto_secretbox_easy(reinterpret_cast<unsigned char*>(box.data()), bytes(plain), plain.size(),
                          bytes(nonce), bytes(key));
    return nonce + box;
}

std::optional<std::string> open_box(std::string_view closed, const std::string& key) {
    constexpr std::size_t frame = crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES;
    // Without this, the subtraction that gives the length of the plain text would wrap around.
    // Exactly 40 bytes are an empty text and pass.
    if (closed.size() < frame) return std::nullopt;
    const std::string_view box = closed.substr(crypto_secretbox_NONCEBYTES);
    std::string plain(closed.size() - frame, '\0');
    const auto bytes = [](auto& text) { return reinterpret_cast<const unsigned char*>(text.data()); };
    // The nonce is read from the start of closed. A wrong key and altered bytes fail alike, which
    // lets reveal() try one key after the other.
    if (crypto_secretbox_open_easy(reinterpret_cast<unsigned char*>(plain.data()), bytes(box), box.size(),
                                   bytes(closed), bytes(key)) != 0)
        return std::nullopt;
    return plain;
}

// The key ring is the better place, but it is not there in every session. So once a key had to go to the
// file, that one is used from then on, and what it protected can always be read. What the key ring's key
// protected before can be read whenever the key ring answers.
class KeptSecrets final : public Secrets {
public:
    KeptSecrets(const fs::path& folder, KeyRing key_ring)
        : key_file_(folder.empty() ? fs::path() : folder / "secret_key.json"),
          key_ring_(std::move(key_ring)) {}

    Result<std::string> protect(std::string_view plain) override {
        const std::lock_guard held(lock_);
        return std::string(marker) + base64_encode(close_box(plain, TRY(key_to_protect_with())));
    }

    Result<std::string> reveal(std::string_view stored) override {
        if (!stored.starts_with(marker)) return std::string(stored);
        const auto closed = base64_decode(stored.substr(marker.size()));
        if (!closed) return fail("The protected value is damaged");

        const std::lock_guard held(lock_);
        if (const auto key = key_in_file())
            if (auto plain = open_box(*closed, *key)) return *plain;
        // The empty argument keeps the key ring from storing a new key, which could not open a
        // value protected earlier.
        if (const auto key = key_in_key_ring({}))
            if (auto plain = open_box(*closed, *key)) return *plain;
        return fail("The key for the protected value is not available");
    }

private:
    Result<std::string> key_to_protect_with() {
        if (const auto key = key_in_file()) return *key;
        const std::string new_key = random_bytes(crypto_secretbox_KEYBYTES);
        if (const auto key = key_in_key_ring(new_key)) return *key;
        // The new key is returned only once the file holds it. If that fails, protect() fails too;
        // otherwise its text could not be opened after a restart.
        TRY(key_file_.change([&](KeyFile& file) { file.key = base64_encode(new_key); }));
        return new_key;
    }

    std::optional<std::string> key_in_file() const {
        const auto key = base64_decode(key_file_.get().key);
        return key && is_key(*key) ? key : std::nullopt;
    }

    std::optional<std::string> key_in_key_ring(std::string_view new_key) {
        // One that hangs must not hold up every single value.
        constexpr auto pause = std::chrono::seconds(30);
        const auto now = std::chrono::steady_clock::now();
        // A key once obtained is kept as long as this object lives. After no answer at second 0,
        // calls before second 30 return nothing without asking; from then on the key ring is asked
        // again.
        if (key_ring_key_ || (no_answer_at_ && now - *no_answer_at_ < pause)) return key_ring_key_;
        key_ring_key_ = key_ring_(new_key);
        if (key_ring_key_ && !is_key(*key_ring_key_)) key_ring_key_.reset();
        if (!key_ring_key_) no_answer_at_ = now;
        return key_ring_key_;
    }

    std::mutex lock_;
    StateFile<KeyFile> key_file_;
    KeyRing key_ring_;
    std::optional<std::string> key_ring_key_;
    std::optional<std::chrono::steady_clock::time_point> no_answer_at_;
};

} // namespace

std::unique_ptr<Secrets> make_secrets(const fs::path& folder, KeyRing key_ring) {
    return std::make_unique<KeptSecrets>(folder, std::move(key_ring));
}

std::unique_ptr<Secrets> user_secrets() {
    return make_secrets(app_data_dir().value_or(fs::path()), desktop_key_ring());
}

} // namespace zizo
