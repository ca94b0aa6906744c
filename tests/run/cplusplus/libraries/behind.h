// What the library has compiled.
static char heap[1 << 22] __attribute__((aligned(16)));
static unsigned long heap_used;
void *operator new(std::size_t n) throw(std::bad_alloc) {
  void *p = heap + heap_used;
  heap_used += (n + 15) / 16 * 16;
  return p;
}
void *operator new[](std::size_t n) throw(std::bad_alloc) { return ::operator new(n); }
void operator delete(void *) throw() { }
void operator delete[](void *) throw() { }
extern "C" int strcmp(const char *a, const char *b) throw() { return __builtin_strcmp(a, b); }
namespace std {
  void __throw_length_error(const char *) { }
  void __throw_logic_error(const char *) { }
  void __throw_out_of_range(const char *) { }
  void __throw_out_of_range_fmt(const char *, ...) { }
  void __throw_bad_alloc() { }
  void __throw_bad_array_new_length() { }
  exception::~exception() throw() { }
  const char *exception::what() const throw() { return ""; }
  bad_alloc::~bad_alloc() throw() { }
  const char *bad_alloc::what() const throw() { return ""; }
  bad_exception::~bad_exception() throw() { }
  const char *bad_exception::what() const throw() { return ""; }
  __cow_string::__cow_string() { }
  __cow_string::__cow_string(const std::string &) { }
  __cow_string::__cow_string(const __cow_string &) throw() { }
  __cow_string::~__cow_string() { }
  logic_error::logic_error(const string &) { }
  logic_error::~logic_error() throw() { }
  const char *logic_error::what() const throw() { return ""; }
  length_error::length_error(const string &s) : logic_error(s) { }
  length_error::~length_error() throw() { }
  logic_error::logic_error(const logic_error &) throw() { }
  out_of_range::out_of_range(const string &s) : logic_error(s) { }
  out_of_range::~out_of_range() throw() { }
  invalid_argument::invalid_argument(const string &s) : logic_error(s) { }
  invalid_argument::~invalid_argument() throw() { }
  ios_base::Init::Init() { }
  ios_base::Init::~Init() { }
  bad_cast::~bad_cast() throw() { }
  const char *bad_cast::what() const throw() { return ""; }
  runtime_error::runtime_error(const string &) { }
  runtime_error::runtime_error(const runtime_error &) throw() { }
  runtime_error::~runtime_error() throw() { }
  const char *runtime_error::what() const throw() { return ""; }
}
// The tree that map and set share, without its colours: it stays as it grows.
namespace std {
  static _Rb_tree_node_base *next_in_tree(_Rb_tree_node_base *x) {
    if (x->_M_right) { for (x = x->_M_right; x->_M_left; ) x = x->_M_left; return x; }
    _Rb_tree_node_base *y = x->_M_parent;
    while (x == y->_M_right) x = y, y = y->_M_parent;
    return x->_M_right != y ? y : x;
  }
  static _Rb_tree_node_base *before_in_tree(_Rb_tree_node_base *x) {
    if (x->_M_color == _S_red && x->_M_parent->_M_parent == x) return x->_M_right;
    if (x->_M_left) { for (x = x->_M_left; x->_M_right; ) x = x->_M_right; return x; }
    _Rb_tree_node_base *y = x->_M_parent;
    while (x == y->_M_left) x = y, y = y->_M_parent;
    return y;
  }
  _Rb_tree_node_base *_Rb_tree_increment(_Rb_tree_node_base *x) throw() { return next_in_tree(x); }
  const _Rb_tree_node_base *_Rb_tree_increment(const _Rb_tree_node_base *x) throw() { return next_in_tree((_Rb_tree_node_base *)x); }
  _Rb_tree_node_base *_Rb_tree_decrement(_Rb_tree_node_base *x) throw() { return before_in_tree(x); }
  const _Rb_tree_node_base *_Rb_tree_decrement(const _Rb_tree_node_base *x) throw() { return before_in_tree((_Rb_tree_node_base *)x); }
  void _Rb_tree_insert_and_rebalance(const bool left, _Rb_tree_node_base *x, _Rb_tree_node_base *p, _Rb_tree_node_base &header) throw() {
    x->_M_parent = p; x->_M_left = x->_M_right = 0; x->_M_color = _S_black;
    if (left) {
      p->_M_left = x;
      if (p == &header) header._M_parent = header._M_right = x; else if (p == header._M_left) header._M_left = x;
    } else { p->_M_right = x; if (p == header._M_right) header._M_right = x; }
  }
  _Rb_tree_node_base *_Rb_tree_rebalance_for_erase(_Rb_tree_node_base *const z, _Rb_tree_node_base &header) throw() {
    _Rb_tree_node_base *x = z->_M_left ? z->_M_left : z->_M_right;
    if (z->_M_left && z->_M_right) {       // what is behind takes the place
      _Rb_tree_node_base *y = z->_M_right; while (y->_M_left) y = y->_M_left;
      if (y != z->_M_right) {
        y->_M_parent->_M_left = y->_M_right; if (y->_M_right) y->_M_right->_M_parent = y->_M_parent;
        y->_M_right = z->_M_right; z->_M_right->_M_parent = y;
      }
      y->_M_left = z->_M_left; z->_M_left->_M_parent = y; x = y;
    }
    if (z == header._M_left) header._M_left = next_in_tree(z);
    if (z == header._M_right) header._M_right = before_in_tree(z);
    if (x) x->_M_parent = z->_M_parent;
    if (header._M_parent == z) header._M_parent = x;
    else if (z->_M_parent->_M_left == z) z->_M_parent->_M_left = x; else z->_M_parent->_M_right = x;
    return z;
  }
}
namespace std { namespace __detail {
  void _List_node_base::_M_hook(_List_node_base *const p) throw() { _M_next = p; _M_prev = p->_M_prev; p->_M_prev->_M_next = this; p->_M_prev = this; }
  void _List_node_base::_M_unhook() throw() { _M_next->_M_prev = _M_prev; _M_prev->_M_next = _M_next; }
  void _List_node_base::_M_transfer(_List_node_base *const first, _List_node_base *const last) throw() {
    if (this == last) return;
    last->_M_prev->_M_next = this; first->_M_prev->_M_next = last; _M_prev->_M_next = first;
    _List_node_base *const before = _M_prev; _M_prev = last->_M_prev; last->_M_prev = first->_M_prev; first->_M_prev = before;
  }
  void _List_node_base::_M_reverse() throw() { _List_node_base *p = this; do { _List_node_base *q = p->_M_next; p->_M_next = p->_M_prev; p->_M_prev = q; p = q; } while (p != this); }
  void _List_node_base::swap(_List_node_base &a, _List_node_base &b) throw() {
    _List_node_base x = a, y = b; const bool ae = x._M_next == &a, be = y._M_next == &b;
    if (be) a._M_next = a._M_prev = &a; else { a = y; a._M_next->_M_prev = a._M_prev->_M_next = &a; }
    if (ae) b._M_next = b._M_prev = &b; else { b = x; b._M_next->_M_prev = b._M_prev->_M_next = &b; }
  }
} }
