// What all decoders of the process share is behind this lock. A child made by fork() finds it open, whatever
// other threads of its parent were about.
#pragma once

#include <mutex>

extern constinit std::mutex process_mutex;
