// What the commands tell a host of the sequence and of the held picture.
#pragma once

#include "hevcin.h"

void describe_sequence(const sps_t& sps, sequence_info& out);
// Display aspect, timing and sub-layers, where describe_sequence() has filled in the size. The VPS may be
// null.
void describe_sequence_details(const sps_t& sps, const vps_t* vps, sequence_info& out);

void describe_picture(const picture_frame_info& picture, picture_info& out);
// How fields and frames are to be shown.
void describe_picture_details(const picture_frame_info& picture, const sei_message_list& messages,
                              picture_info& out);
