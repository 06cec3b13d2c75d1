#pragma once

namespace vorl::fs {

// Lists whose members carry their links themselves: joining and leaving cost
// neither memory nor a search. A member may be in several lists at once, one
// for each tag that it derives a ListLink from.
//
//   struct InQueue;
//   class Call : public ListLink<InQueue> { ... };
//   List<Call, InQueue> queue;
template <class Tag>
class ListLink {
 public:
  ListLink() = default;
  ListLink(const ListLink&) = delete;
  ListLink& operator=(const ListLink&) = delete;

  bool linked() const { return next_ != this; }

  // Leaves the list that it is in, if any.
  void Unlink() {
    prev_->next_ = next_;
    next_->prev_ = prev_;
    prev_ = next_ = this;
  }

 private:
  template <class, class>
  friend class List;

  void InsertBefore(ListLink* place) {
    Unlink();
    prev_ = place->prev_;
    next_ = place;
    prev_->next_ = place->prev_ = this;
  }

  ListLink* prev_ = this;
  ListLink* next_ = this;
};

template <class T, class Tag>
class List {
 public:
  bool empty() const { return !ends_.linked(); }

  T* Front() { return empty() ? nullptr : Member(ends_.next_); }
  T* Next(T* member) {
    ListLink<Tag>* next = static_cast<ListLink<Tag>*>(member)->next_;
    return next == &ends_ ? nullptr : Member(next);
  }

  // These take the member out of the list of this tag that it was in, if any.
  void PushBack(T* member) { static_cast<ListLink<Tag>*>(member)->InsertBefore(&ends_); }
  void PushFront(T* member) { static_cast<ListLink<Tag>*>(member)->InsertBefore(ends_.next_); }

  T* PopFront() {
    T* front = Front();
    if (front) static_cast<ListLink<Tag>*>(front)->Unlink();
    return front;
  }

  // Moves all members of `other` here, in front of the members that this list has.
  void TakeFront(List* other) {
    while (!other->empty()) PushFront(Member(other->ends_.prev_));
  }

 private:
  static T* Member(ListLink<Tag>* link) { return static_cast<T*>(link); }

  ListLink<Tag> ends_;  // in front of the first member and behind the last
};

}  // namespace vorl::fs
