#include "platform/process_mutex.hpp"

#include <pthread.h>

constinit std::mutex process_mutex;

[[maybe_unused]] static const int keeps_forks_out = pthread_atfork(
    [] { process_mutex.lock(); }, [] { process_mutex.unlock(); }, [] { process_mutex.unlock(); });
