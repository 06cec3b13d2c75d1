#include "kernel_size.h"

#include <linux/fuse.h>
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <thread>
#include <utility>

namespace vorl::mount {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Waits until this holds. Returns false if it doesn't hold in 100 ms: then a server may hang, or
// another thread waits for the very request that this one serves.
template <class Condition>
bool HoldsSoon(const Condition& holds) {
  const auto start = steady_clock::now();
  while (!holds()) {
    if (steady_clock::now() - start > milliseconds(100)) return false;
    std::this_thread::sleep_for(std::chrono::microseconds(50));
  }
  return true;
}

// How many threads make the kernel drop pages. They wait until reads of these pages are answered.
// So other threads must be left to answer them, however many files grow, and the session mustn't
// end meanwhile. Once it is to end, `Ending` is added, and no more threads may begin.
std::atomic<unsigned> dropping{0};
constexpr unsigned MaxDropping = MaxThreads / 4, Ending = 1u << 31;

bool MayDrop() {
  unsigned others = dropping;
  while (others < MaxDropping && !dropping.compare_exchange_weak(others, others + 1)) continue;
  return others < MaxDropping;
}

void HasDropped() {
  if (--dropping == Ending) fuse_session_exit(session);
}

// Guards the `reads_` of all files. It is held only for a moment, so one for each file that the
// kernel knows isn't worth its memory. The mutexes that each file does have may be held while a
// server hangs, and then files on other servers must go on.
std::mutex readsMtx;

}  // namespace

void EndSession() {
  if (dropping.fetch_or(Ending) == 0) fuse_session_exit(session);
}

void KernelSize::Told(off_t size, With reply) {
  off_t known = known_;
  if (size == known) return;
  if (size >= Newest(known) && readers_ > 0 && writers_ == 0) {
    // Until the kernel has the reply to a look-up or a listing, nobody else makes a name in this
    // directory. So such a reply mustn't wait for reads. The kernel drops this size, and asks for
    // the attributes alone.
    reply == With::Name ? Forget() : void(Renew(TakeTurn()));
    return;
  }
  // The kernel drops this size if the file has changed since the kernel asked.
  while (!known_.compare_exchange_weak(known, ~std::max(size, Newest(known)))) continue;
}

double KernelSize::ToldOfChange(struct stat* attr) {
  Told(attr->st_size);
  const Turn turn = TakeTurn();  // else the kernel may be only about to take over the known size
  const off_t size = std::exchange(attr->st_size, Newest(known_));
  return size == attr->st_size ? ValidSeconds : 0;
}

int KernelSize::Opened(int flags) {
  const Turn turn = TakeTurn();
  if (flags & O_TRUNC) {
    known_ = 0;  // after the reply, the kernel itself takes the file for empty
  } else if (const int code = Renew(turn)) {
    return code;
  }
  ++CountOf(flags);
  return 0;
}

KernelSize::Reading::Reading(KernelSize* size, off_t end) : size_(*size), end_(end) {
  std::lock_guard hold(readsMtx);
  size_.reads_.push_back(end);
}

KernelSize::Reading::~Reading() {
  size_.lastRead_ = steady_clock::now();
  std::lock_guard hold(readsMtx);
  size_.reads_.erase(std::find(size_.reads_.begin(), size_.reads_.end(), end_));
}

void KernelSize::ReadShort(off_t end) {
  off_t known = known_;
  while (end < Newest(known) && !known_.compare_exchange_weak(known, ~end)) continue;
}

void KernelSize::Written(off_t end) {
  off_t known = known_;
  while (end > Newest(known) && !known_.compare_exchange_weak(known, known < 0 ? ~end : end)) {
    continue;
  }
}

void KernelSize::Truncated(off_t size) {
  const Turn turn = TakeTurn();  // else the kernel may get the old size after this one
  known_ = size;
}

// The result owns no lock if another thread renews the size for too long.
KernelSize::Turn KernelSize::TakeTurn() {
  Turn turn(renewing_, std::defer_lock);
  HoldsSoon([&] { return turn.try_lock(); });
  return turn;
}

// Makes sure that the kernel has the size that the file has now. Returns an error code or 0.
int KernelSize::Renew(const Turn& turn) {
  const Node& node = NodeOf(id_);
  off_t known = known_;
  FuseFileAttr attr = {};
  if (!node.isAttributeFile && getattr_ll(fs, &node.fid, &attr, DEFAULT) != 0) return errno;
  const off_t size = attr.stbuf.st_size, oldEnd = Newest(known);
  if (size == known) return 0;
  // Waits for a moment in which nobody reads the page with the old end, for a server may hang. To
  // drop a page that is being read, a thread would wait in the kernel, and neither the daemon nor
  // the programs that wait for it could be killed.
  if (node.isAttributeFile || !turn || writers_ > 0 ||
      !HoldsSoon([&] { return FarthestRead() < oldEnd; }) || !MayDrop()) {
    Forget();
    return 0;
  }
  // If a program here has cut the file meanwhile, its size stays.
  known_.compare_exchange_strong(known, ~size);
  // Only the page with the old end can show zeros. So while other pages are being read, they stay
  // until the kernel itself drops them: at an open, or when a reply tells it the file's new time.
  fuse_lowlevel_notify_inval_inode(session, id_, FarthestRead() < 0 ? 0 : oldEnd, 0);
  // A program that has just waited for a page may have got hold of it before the kernel dropped it,
  // and look at the size only now.
  if (readers_ > 0 && steady_clock::now() - lastRead_.load() < milliseconds(100)) {
    std::this_thread::sleep_for(milliseconds(1));
  }
  // If a program here has opened the file for writing or cut it meanwhile, this size may be too
  // large. Bytes that are written to mapped pages would get zeros behind them.
  if (writers_ == 0 && known_ == ~size) Store(size, oldEnd);
  HasDropped();
  return 0;
}

// Returns where the farthest read that is under way ends, or -1 if there is none.
off_t KernelSize::FarthestRead() const {
  std::lock_guard hold(readsMtx);
  return reads_.empty() ? -1 : *std::max_element(reads_.begin(), reads_.end());
}

// Makes the kernel ask for the attributes again. It also drops those in replies to earlier
// requests.
void KernelSize::Forget() {
  fuse_lowlevel_notify_inval_inode(session, id_, -1, 0);
}

// Makes the kernel take over a size at once, if it has a smaller one. The kernel then waits for the
// page with the file's last byte. If the file has become smaller, a program may be reading it.
void KernelSize::Store(off_t size, off_t oldEnd) {
  if (size > 0 && size >= oldEnd) {
    // The file's last byte, at an address where none can be read. The kernel takes over the size
    // before it finds that out, and stores nothing. libfuse would print the error.
    struct {
      fuse_out_header header;
      fuse_notify_store_out store;
    } message = {};
    message.header = {sizeof message + 1, FUSE_NOTIFY_STORE, 0};
    message.store = {id_, static_cast<uint64_t>(size) - 1, 1, 0};
    const iovec parts[] = {{&message, sizeof message}, {nullptr, 1}};
    const int code = CodeOf(writev(fuse_session_fd(session), parts, 2));
    if (code == ENOENT) return;  // the kernel doesn't know the file yet
    if (code != EFAULT && code != ENOMEM) {
      // This kernel has to learn the size from replies, and it ignores them after a notification.
      // So treat the file as one that has a writer, until the kernel forgets it.
      ++writers_;
      return;
    }
  }
  off_t noted = ~size;
  known_.compare_exchange_strong(noted, size);
}

}  // namespace vorl::mount
