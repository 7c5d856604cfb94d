// Minisign's signatures: Ed25519 over a BLAKE2b-512 digest, through libsodium.
#include "updates/signature.h"

#include "base/encoding.h"
#include "base/text.h"

#include <sodium.h>

namespace zizo {

namespace {

// Each record is these two fields and then the value: 2 + 8 + 32 = 42 bytes for a key, 2 + 8 + 64
// = 74 for a signature.
constexpr std::size_t algorithm_size = 2, key_id_size = 8;

// How both keys and signatures are laid out.
struct SigningRecord {
    // All three hold raw bytes, not text. record_in has checked their lengths, so `value` can go
    // to libsodium, which takes no length for a key.
    std::string algorithm, key_id, value;
};

const unsigned char* raw(std::string_view bytes) {
    return reinterpret_cast<const unsigned char*>(bytes.data());
}

// This undoes the outer Base64 around the whole file; record_in undoes the inner one of a single
// line. The lines are copied because split_lines gives views into `file`, which ends with this
// function.
std::vector<std::string> lines_of_file(std::string_view encoded) {
    const std::string file = base64_decode(trim(encoded)).value_or("");
    std::vector<std::string> lines;
    for (const std::string_view line : split_lines(file))
        lines.emplace_back(line);
    return lines;
}

// It stands in the second line, below a comment.
std::optional<SigningRecord> record_in(const std::vector<std::string>& lines, std::size_t value_size) {
    const auto bytes = lines.size() > 1 ? base64_decode(lines[1]) : std::nullopt;
    // The exact length is demanded, so the three cuts below can't run short and no bytes are left
    // over.
    if (!bytes || bytes->size() != algorithm_size + key_id_size + value_size) return std::nullopt;
    return SigningRecord{bytes->substr(0, algorithm_size), bytes->substr(algorithm_size, key_id_size),
                         bytes->substr(algorithm_size + key_id_size)};
}

// A digest of 64 bytes, without a key.
std::string blake2b(std::string_view bytes) {
    std::string digest(crypto_generichash_BYTES_MAX, '\0');
    crypto_generichash(reinterpret_cast<unsigned char*>(digest.data()), digest.size(), raw(bytes),
                       bytes.size(), nullptr, 0);
    return digest;
}

bool signs(std::string_view signature, std::string_view message, const SigningRecord& key) {
    // sodium_init() answers 1 when it has been called before, hence >= 0. The size is tested first
    // because the verification reads 64 bytes without being told a length.
    return sodium_init() >= 0 && signature.size() == crypto_sign_BYTES &&
           crypto_sign_verify_detached(raw(signature), raw(message), message.size(), raw(key.value)) == 0;
}

} // namespace

Result<> verify_signature(std::string_view bytes, std::string_view signature, std::string_view public_key) {
    const auto key = record_in(lines_of_file(public_key), crypto_sign_PUBLICKEYBYTES);
    if (!key || key->algorithm != "Ed") return fail("This build has no key to check an update with.");

    constexpr std::string_view comment_mark = "trusted comment: ";
    const auto lines = lines_of_file(signature);
    const auto made = record_in(lines, crypto_sign_BYTES);
    // The count is tested before lines[2] is looked at, and it covers lines[3] further down as
    // well.
    if (!made || lines.size() < 4 || !lines[2].starts_with(comment_mark))
        return fail("Its signature cannot be read.");
    // This only makes for a clearer sentence: a signature by another key would fail the
    // verification below too.
    if (made->key_id != key->key_id) return fail("It is signed with another key.");

    // Minisign before 0.10 signed the bytes themselves.
    const bool signs_bytes = made->algorithm == "ED"
                                 ? signs(made->value, blake2b(bytes), *key)
                                 : made->algorithm == "Ed" && signs(made->value, bytes, *key);
    // The fourth line signs the first signature's value followed by the comment without its mark.
    // That ties the comment to this very signature, so neither can be exchanged alone.
    const bool signs_comment =
        signs(base64_decode(lines[3]).value_or(""), made->value + lines[2].substr(comment_mark.size()), *key);
    if (!signs_bytes || !signs_comment) return fail("The download doesn't match its signature.");
    return {};
}

} // namespace zizo
