// Segments of the MIT-SHM extension.
#include "platform/linux/x11/shared_memory.h"

#include "base/descriptor.h"

#include <sys/mman.h>

#include <fcntl.h>
#include <mutex>
#include <utility>

namespace zizo {

struct SharedMemory::Mapping {
    void* start;
    std::size_t bytes;
    xcb_shm_seg_t segment;

    Mapping(void* start, std::size_t bytes, xcb_shm_seg_t segment)
        : start(start), bytes(bytes), segment(segment) {}
    Mapping(const Mapping&) = delete;
    ~Mapping() { munmap(start, bytes); }
};

// Outlives the connection as long as there are pictures.
struct SharedMemory::Spare {
    std::mutex lock;
    XConnection* x;
    std::unique_ptr<Mapping> mapping;

    explicit Spare(XConnection& x) : x(&x) {}

    std::unique_ptr<Mapping> take(std::size_t bytes) {
        std::lock_guard guard(lock);
        return mapping && mapping->bytes >= bytes ? std::move(mapping) : nullptr;
    }

    void give_back(std::unique_ptr<Mapping> returned) {
        std::lock_guard guard(lock);
        if (!x) return;
        if (!mapping || mapping->bytes < returned->bytes) std::swap(mapping, returned);
        if (returned) xcb_discard_reply(*x, xcb_shm_detach_checked(*x, returned->segment).sequence);
    }

    void close() {
        std::lock_guard guard(lock);
        x = nullptr;
        mapping.reset();
    }
};

SharedMemory::SharedMemory(XConnection& x) : x_(x), spare_(std::make_shared<Spare>(x)) {
    if (!x_.has(xcb_shm_id)) return;
    const auto version = x_.ask(xcb_shm_query_version, xcb_shm_query_version_reply);
    // Since 1.2 it is handed over as a file descriptor, which needs no segment that the whole system sees.
    can_share_ = version && (version->major_version > 1 || version->minor_version >= 2);
}

SharedMemory::~SharedMemory() { spare_->close(); }

std::optional<SharedMemory::Piece> SharedMemory::take(std::size_t bytes) {
    auto mapping = spare_->take(bytes);
    if (!mapping && can_share_) mapping = create(bytes);
    if (!mapping) return {};
    const auto segment = mapping->segment;
    auto* const pixels = static_cast<std::uint32_t*>(mapping->start);
    const auto give_back = [spare = spare_, mapping = mapping.release()](std::uint32_t*) {
        spare->give_back(std::unique_ptr<Mapping>(mapping));
    };
    return Piece{std::shared_ptr<std::uint32_t>(pixels, give_back), segment};
}

std::unique_ptr<SharedMemory::Mapping> SharedMemory::create(std::size_t bytes) {
    Descriptor file(memfd_create("picture", MFD_CLOEXEC));
    if (!file || ftruncate(file.get(), off_t(bytes)) != 0) return {};
    void* const start = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0);
    if (start == MAP_FAILED) return {};
    auto mapping = std::make_unique<Mapping>(start, bytes, xcb_generate_id(x_));

    // XCB closes the descriptor that it sends.
    const int sent = fcntl(file.get(), F_DUPFD_CLOEXEC, 0);
    if (sent < 0) return {};
    const auto attached = xcb_shm_attach_fd_checked(x_, mapping->segment, sent, 0);
    if (Reply<xcb_generic_error_t>(xcb_request_check(x_, attached))) return {};
    return mapping;
}

} // namespace zizo
