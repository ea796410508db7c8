// Time that other processes don't change.
#pragma once

// Processor time that this thread has used, in seconds.
double thread_time();

// Cycles in a second of processor time, from a loop whose length is known: virtual machines hide their
// counters, and the clock rate changes with the load.
double cycles_per_second();
