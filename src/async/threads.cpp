#include "async/threads.hpp"

#include <pthread.h>

namespace zelto::async {

std::string short_thread_name(std::string_view name) {
  constexpr std::size_t longest = 15;
  constexpr std::string_view product = "zelto-";
  if (name.size() > longest && name.starts_with(product)) name.remove_prefix(product.size());
  if (name.size() <= longest) return std::string(name);
  return std::string(name.substr(0, 7)) + std::string(name.substr(name.size() - 8));
}

void name_this_thread(std::string_view name) {
  pthread_setname_np(pthread_self(), short_thread_name(name).c_str());
}

}  // namespace zelto::async
