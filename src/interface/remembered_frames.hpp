// The records in which hosts have got the decoder's own planes.
//
// Hosts keep their records from one picture, and from one stream object, to the next. A record that comes
// back as describe_native_frame() has left it names planes of ours, maybe long gone, and a copy must not go
// there.
#pragma once

#include "hevcin.h"

void remember_native_frame(const frame_record& record);
bool is_native_frame(const frame_record& record);
