// The Secret Service API on D-Bus, through libsecret.
#include "base/waiting.h"
#include "platform/linux/session_bus.h"
#include "platform/secrets.h"

#include <libsecret/secret.h>

#include <thread>

namespace zizo {

namespace {

const SecretSchema schema{.name = "app.zizo.Key",
                          .flags = SECRET_SCHEMA_NONE,
                          .attributes = {{"use", SECRET_SCHEMA_ATTRIBUTE_STRING}}};

std::optional<std::string> secret_of(SecretItem* item) {
    if (secret_item_get_locked(item)) return std::nullopt; // unlocking would ask the user
    SecretValue* value = secret_item_get_secret(item);
    if (!value) return std::nullopt;
    gsize length = 0;
    const gchar* bytes = secret_value_get(value, &length);
    std::string secret(bytes, length);
    secret_value_unref(value);
    return secret;
}

std::optional<std::string> find_or_keep(const std::string& new_key, GCancellable* cancel) {
    const auto bus = session_bus(cancel);
    if (!bus) return std::nullopt;
    const Object<SecretService> service(
        secret_service_get_sync(SECRET_SERVICE_OPEN_SESSION, cancel, nullptr));
    if (!service) return std::nullopt;

    const std::unique_ptr<GHashTable, decltype(&g_hash_table_unref)> attributes(
        secret_attributes_build(&schema, "use", "stored secrets", nullptr), &g_hash_table_unref);
    GError* error = nullptr;
    GList* found = secret_service_search_sync(service.get(), &schema, attributes.get(),
                                              SECRET_SEARCH_LOAD_SECRETS, cancel, &error);
    if (error) {
        g_error_free(error);
        return std::nullopt;
    }
    if (found) {
        auto key = secret_of(SECRET_ITEM(found->data));
        g_list_free_full(found, g_object_unref);
        return key;
    }
    if (new_key.empty()) return std::nullopt;

    const Object<SecretCollection> collection(secret_collection_for_alias_sync(
        service.get(), SECRET_COLLECTION_DEFAULT, SECRET_COLLECTION_NONE, cancel, nullptr));
    if (!collection || secret_collection_get_locked(collection.get())) return std::nullopt;
    SecretValue* value = secret_value_new(new_key.data(), new_key.size(), "application/octet-stream");
    const Object<SecretItem> item(secret_item_create_sync(collection.get(), &schema, attributes.get(),
                                                          "Key for stored secrets", value,
                                                          SECRET_ITEM_CREATE_NONE, cancel, nullptr));
    secret_value_unref(value);
    return item ? std::optional(new_key) : std::nullopt;
}

} // namespace

KeyRing desktop_key_ring() {
    return [](std::string_view new_key) -> std::optional<std::string> {
        constexpr auto limit = 2s;
        if (session_bus_address().empty()) return std::nullopt;

        // In a thread that can be left behind: not every wait of the library heeds its cancellation.
        const std::shared_ptr<GCancellable> cancel(g_cancellable_new(), g_object_unref);
        OneAnswer<std::optional<std::string>> answer;
        std::thread([cancel, sender = answer.sender(), new_key = std::string(new_key)] {
            sender.send(find_or_keep(new_key, cancel.get()));
        }).detach();
        const auto key = answer.wait(limit);
        if (!key) g_cancellable_cancel(cancel.get());
        return key.value_or(std::nullopt);
    };
}

} // namespace zizo
