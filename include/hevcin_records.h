/* What the decoder read from the stream, as the host gets to see it.
 *
 * The records are plain memory with fixed offsets; multi-byte fields are in the processor's byte order.
 * Fields carry the names of ITU-T H.265: a syntax element keeps its own, and one that is stored as its value
 * plus a constant loses the "minus" part of its name (sps_max_sub_layers is sps_max_sub_layers_minus1 + 1).
 * Where the stream leaves an element out and the field names no other value, the field means nothing: look at
 * the flag that announces it first. Fields called reserved are never used.
 */
#ifndef HEVCIN_RECORDS_H
#define HEVCIN_RECORDS_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct nal_header_t {
    uint8_t nal_unit_type;
    int8_t TemporalId; /* nuh_temporal_id_plus1 - 1 */
} nal_header_t;

/* ---- Profile, tier and level ---- */

typedef struct profile_tier_level_entry_t {
    uint8_t profile_space;
    uint8_t tier_flag;
    uint8_t profile_idc;
    uint8_t level_idc;                    /* 30 times the level */
    uint32_t profile_compatibility_flags; /* flag j in bit 31 - j */
    uint32_t progressive_source_flag;
    uint32_t interlaced_source_flag;
    uint32_t non_packed_constraint_flag;
    uint32_t frame_only_constraint_flag;
} profile_tier_level_entry_t;

typedef struct profile_tier_level_t {
    profile_tier_level_entry_t general;
    profile_tier_level_entry_t sub_layer[6]; /* only what the present flags announce */
    uint8_t sub_layer_profile_present_flag[6];
    uint8_t sub_layer_level_present_flag[6];
} profile_tier_level_t;

/* ---- Video parameter set ---- */

typedef struct vps_t {
    uint8_t vps_video_parameter_set_id; /* 0 to 15 */
    uint8_t vps_temporal_id_nesting_flag;
    uint8_t vps_reserved_three_2bits; /* 3 */
    uint8_t vps_reserved_zero_6bits;  /* more layers, which are not decoded */
    uint8_t vps_max_sub_layers;       /* 1 to 7 */
    profile_tier_level_t profile_tier_level;
    uint8_t reserved0[108];
    uint8_t vps_sub_layer_ordering_info_present_flag;
    uint8_t vps_max_num_reorder_pics[7];   /* by sub-layer, as the next two */
    uint8_t vps_max_dec_pic_buffering[7];  /* pictures */
    uint32_t vps_max_latency_increase[7];  /* vps_max_latency_increase_plus1 - 1; 0 also for no limit */
    uint8_t vps_num_hrd_parameters;        /* low 8 bits */
    uint8_t vps_max_layer_id;              /* 0 to 63 */
    uint8_t vps_num_layer_sets;            /* low 8 bits of 1 to 1024 */
    uint8_t layer_id_included_flags[1024]; /* by layer set: bit j for layer j, of the layers 0 to 7 */
    uint8_t vps_timing_info_present_flag;  /* the next four fields mean something */
    uint32_t vps_num_units_in_tick;        /* of a clock of vps_time_scale Hz */
    uint32_t vps_time_scale;               /* Hz */
    uint8_t vps_poc_proportional_to_timing_flag;
    uint8_t vps_num_ticks_poc_diff_one_minus1; /* low 8 bits */
    uint8_t hrd_layer_set_idx[1024];           /* low 8 bits, by HRD parameter structure */
    uint8_t cprms_present_flag[1024];          /* likewise; [0] is 1 */
    uint8_t vps_extension_flag;
    uint8_t reserved1[4];
    uint32_t sequence_number; /* counts the sets that were received */
    uint8_t activated;        /* 1 once a slice has referred to the set */
    uint32_t use_count;       /* the decoder's; changes at any time */
} vps_t;

/* ---- Sequence parameter set ---- */

/* hrd_parameters(), by sub-layer */
typedef struct hrd_parameters_t {
    uint8_t nal_hrd_parameters_present_flag;
    uint8_t vcl_hrd_parameters_present_flag;
    uint8_t sub_pic_hrd_params_present_flag; /* 0 when neither of the two above is set */
    uint8_t sub_pic_cpb_params_in_pic_timing_sei_flag;
    uint8_t dpb_output_delay_du_length; /* bits, as all lengths */
    uint16_t tick_divisor;
    uint8_t du_cpb_removal_delay_increment_length;
    uint8_t bit_rate_scale;
    uint8_t cpb_size_scale;
    uint8_t cpb_size_du_scale; /* 0 without sub-picture parameters */
    uint8_t initial_cpb_removal_delay_length;
    uint8_t au_cpb_removal_delay_length;
    uint8_t dpb_output_delay_length;
    uint8_t fixed_pic_rate_general_flag[8];
    uint8_t fixed_pic_rate_within_cvs_flag[8];
    uint16_t elemental_duration_in_tc[8]; /* 1 when not coded */
    uint8_t low_delay_hrd_flag[8];        /* 0 when not coded */
    uint8_t CpbCnt[8];                    /* 1 to 32; the first 8 are kept below */
    uint32_t bit_rate_value[8][8][2];     /* [sub-layer][CPB][0 NAL, 1 VCL], as the next four */
    uint32_t cpb_size_value[8][8][2];
    uint32_t cpb_size_du_value[8][8][2];
    uint32_t bit_rate_du_value[8][8][2];
    uint8_t cbr_flag[8][8][2];
} hrd_parameters_t;

/* vui_parameters() */
typedef struct vui_parameters_t {
    uint8_t aspect_ratio_info_present_flag;
    uint8_t aspect_ratio_idc; /* 255: sar_width to sar_height */
    uint16_t sar_width;       /* 0 when not coded */
    uint16_t sar_height;
    uint8_t overscan_info_present_flag;
    uint8_t overscan_appropriate_flag;
    uint8_t video_signal_type_present_flag;
    uint8_t video_format;
    uint8_t video_full_range_flag;
    uint8_t colour_description_present_flag;
    uint8_t colour_primaries;
    uint8_t transfer_characteristics;
    uint8_t matrix_coeffs;
    uint8_t chroma_loc_info_present_flag;
    uint16_t chroma_sample_loc_type_top_field;
    uint16_t chroma_sample_loc_type_bottom_field;
    uint8_t neutral_chroma_indication_flag;
    uint8_t field_seq_flag;
    uint8_t frame_field_info_present_flag;
    uint8_t default_display_window_flag;
    uint8_t def_disp_win_left_offset; /* low 8 bits; 0 without the flag, as the next three */
    uint8_t def_disp_win_right_offset;
    uint8_t def_disp_win_top_offset;
    uint8_t def_disp_win_bottom_offset;
    uint8_t reserved0;
    uint8_t vui_hrd_parameters_present_flag; /* 0 without timing information */
    uint8_t vui_timing_info_present_flag;
    uint32_t vui_num_units_in_tick; /* of a clock of vui_time_scale Hz */
    uint32_t vui_time_scale;        /* Hz */
    hrd_parameters_t hrd;
    uint8_t vui_poc_proportional_to_timing_flag;
    uint16_t vui_num_ticks_poc_diff_one;
    uint8_t bitstream_restriction_flag;
    uint8_t tiles_fixed_structure_flag; /* this and the rest hold H.265's inferred values without the flag */
    uint8_t motion_vectors_over_pic_boundaries_flag;
    uint8_t restricted_ref_pic_lists_flag;
    uint8_t min_spatial_segmentation_idc; /* low 8 bits */
    uint8_t max_bytes_per_pic_denom;
    uint8_t max_bits_per_min_cu_denom;
    uint8_t log2_max_mv_length_horizontal;
    uint8_t log2_max_mv_length_vertical;
} vui_parameters_t;

/* Coefficients in raster order: 4x4 for sizeId 0, else 8x8, which the larger sizes repeat. */
typedef struct scaling_list_t {
    uint8_t list[4][6][64]; /* [sizeId][matrixId]; sizeId 3 has matrixId 0 (intra) and 1 (inter) */
    uint8_t dc[4][6];       /* used for sizeId 2 and 3 */
} scaling_list_t;

/* st_ref_pic_set(). In a slice header the long-term pictures follow behind the short-term ones. */
typedef struct st_ref_pic_set_t {
    uint8_t inter_ref_pic_set_prediction_flag;
    uint8_t abs_delta_rps; /* low 8 bits */
    uint8_t delta_rps_sign;
    int32_t DeltaPoc[17]; /* negative ones from near to far, then positive ones from near to far */
    uint8_t UsedByCurrPic[17];
    uint8_t delta_poc_msb_present_flag[17]; /* long-term pictures: 0 when only the POC's LSBs are known */
    uint8_t inter_rps_flags[17];            /* by entry of the predicting set: 1 used, 2 kept, 0 left out */
    /* In a slice header: how many of the entries are long-term pictures. In an SPS, with inter prediction:
     * how many inter_rps_flags there are. */
    uint8_t num_long_term_or_flags;
    uint8_t num_entries; /* with the long-term pictures, at most 16 */
    uint8_t NumNegativePics;
    uint8_t NumPositivePics;
} st_ref_pic_set_t;

typedef struct sps_t {
    uint8_t sps_video_parameter_set_id; /* 0 to 15 */
    uint8_t sps_max_sub_layers;         /* 1 to 7 */
    uint8_t sps_temporal_id_nesting_flag;
    profile_tier_level_t profile_tier_level;
    uint8_t sps_seq_parameter_set_id; /* 0 to 15 */
    uint8_t chroma_format_idc;        /* 0 monochrome, 1 4:2:0, 2 4:2:2, 3 4:4:4 */
    uint8_t separate_colour_plane_flag;
    uint16_t pic_width_in_luma_samples;
    uint16_t pic_height_in_luma_samples;
    uint8_t conformance_window_flag;
    uint16_t conf_win_left_offset; /* in chroma samples; 0 without the flag, as the next three */
    uint16_t conf_win_right_offset;
    uint16_t conf_win_top_offset;
    uint16_t conf_win_bottom_offset;
    uint8_t BitDepthY;                  /* 8 to 14 */
    uint8_t QpBdOffsetY;                /* 6 * (BitDepthY - 8) */
    uint8_t BitDepthC;                  /* 8 to 14 */
    uint8_t QpBdOffsetC;                /* 6 * (BitDepthC - 8) */
    uint8_t log2_max_pic_order_cnt_lsb; /* 4 to 16 */
    uint8_t sps_sub_layer_ordering_info_present_flag;
    uint8_t sps_max_num_reorder_pics[7];  /* by sub-layer, as the next two */
    uint8_t sps_max_dec_pic_buffering[7]; /* pictures */
    uint32_t sps_max_latency_increase[7]; /* sps_max_latency_increase_plus1 - 1; 0 also for no limit */
    uint8_t MinCbLog2SizeY;               /* 3 to 6 */
    uint8_t log2_diff_max_min_luma_coding_block_size;
    uint8_t MinTbLog2SizeY; /* 2 to 5 */
    uint8_t log2_diff_max_min_luma_transform_block_size;
    uint8_t max_transform_hierarchy_depth_inter;
    uint8_t max_transform_hierarchy_depth_intra;
    uint8_t scaling_list_enabled_flag;
    uint8_t sps_scaling_list_data_present_flag;
    scaling_list_t scaling_list; /* the default lists when enabled without data */
    uint8_t amp_enabled_flag;
    uint8_t sample_adaptive_offset_enabled_flag;
    uint8_t pcm_enabled_flag;
    uint8_t PcmBitDepthY;
    uint8_t PcmBitDepthC;
    uint8_t Log2MinIpcmCbSizeY;
    uint8_t log2_diff_max_min_pcm_luma_coding_block_size;
    uint8_t pcm_loop_filter_disabled_flag; /* 0 without PCM */
    uint8_t num_short_term_ref_pic_sets;   /* 0 to 64 */
    st_ref_pic_set_t st_ref_pic_set[64];
    uint8_t long_term_ref_pics_present_flag;
    uint8_t num_long_term_ref_pics_sps; /* 0 to 32 */
    uint16_t lt_ref_pic_poc_lsb_sps[32];
    uint16_t reserved0;
    uint8_t used_by_curr_pic_lt_sps_flag[32];
    uint8_t reserved1;
    uint8_t sps_temporal_mvp_enabled_flag;
    uint8_t strong_intra_smoothing_enabled_flag;
    uint8_t vui_parameters_present_flag;
    vui_parameters_t vui;
    uint8_t sps_extension_flag;
    uint8_t sps_extension_data_flag; /* the last one */
    /* 1: any of the 44 bits behind the general profile's flags is set. Such a stream follows later editions
     * of H.265, where SAO offsets are not scaled by bit depth. */
    uint8_t profile_reserved_bits;
    uint8_t latency_limited_layers; /* bit i: sps_max_latency_increase_plus1[i] is not 0 */
    uint8_t extension_tools;        /* 1: an extension of later editions changes how samples are decoded */
    uint8_t reserved2[1];
    uint32_t sequence_number; /* counts the sets that were received */
    uint8_t activated;        /* 1 once a slice has referred to the set: the fields below are valid */
    uint32_t use_count;       /* the decoder's; changes at any time */

    /* Derived. "In a CTB" counts blocks of the named minimum size. */
    uint32_t PicSizeInCtbsY;
    uint16_t PicWidthInCtbsY;
    uint16_t PicHeightInCtbsY;
    uint8_t missing_columns; /* luma samples that the last CTB column reaches past the picture */
    uint8_t missing_rows;
    uint16_t min_tbs_in_ctb;
    uint8_t min_cbs_in_ctb;
    uint8_t log2_min_tbs_in_ctb;
    uint8_t log2_min_cbs_in_ctb;
    uint8_t min_tbs_per_ctb_side;
    uint8_t min_cbs_per_ctb_side;
    uint8_t CtbLog2SizeY;       /* 4 to 6 */
    uint8_t MaxTbLog2SizeY;     /* 2 to 5 */
    uint8_t Log2MaxIpcmCbSizeY; /* with PCM only, as the two Ipcm sizes below */
    uint8_t MinCbSizeY;
    uint8_t CtbSizeY;
    uint8_t MinIpcmCbSizeY;
    uint8_t MaxIpcmCbSizeY;
    uint8_t MinTbSizeY;
    uint8_t MaxTbSizeY;
    uint8_t log2_samples_in_min_tb;
    uint8_t log2_min_tbs_in_min_cb;
    uint8_t log2_min_tbs_per_ctb_side;
    uint8_t log2_motion_units_per_ctb_side; /* a motion unit is half a minimum coding block wide and high */
    uint8_t motion_units_per_ctb_side;
    const uint8_t* cb_z_to_raster; /* minimum coding blocks in a CTB */
    const uint8_t* cb_raster_to_z;
    const uint8_t* tb_z_to_raster; /* minimum transform blocks in a CTB */
    const uint8_t* tb_raster_to_z;
    /* For every corner of the CTB's 8x8 grid, its right and bottom edge included, in raster order: the blocks
     * above left, above, left and below right of it. What lies in a neighbouring CTB is counted there. */
    const uint8_t (*tb_corners)[4];     /* minimum transform blocks, z-order */
    const uint8_t (*cb_corners)[4];     /* minimum coding blocks, z-order */
    const uint8_t (*motion_corners)[4]; /* motion units, raster order */
    uint8_t grid_size;                  /* CtbSizeY / 8 */
    uint8_t sao_luma_line;              /* CtbSizeY + 9 with SAO, else 0 */
    uint8_t sao_chroma_line;            /* CtbSizeY / 2 + 9 with SAO, else 0 */
    uint16_t sao_lines;                 /* sao_luma_line + 2 * sao_chroma_line */
    uint8_t luma_corners_per_side;      /* of the 8x8 grid */
    uint8_t luma_corners;
    uint8_t chroma_corners_per_side; /* of the 16x16 grid */
    uint8_t chroma_corners;
} sps_t;

/* ---- Picture parameter set ---- */

typedef struct pps_t {
    uint8_t pps_pic_parameter_set_id; /* 0 to 63 */
    uint8_t pps_seq_parameter_set_id; /* 0 to 15 */
    uint8_t dependent_slice_segments_enabled_flag;
    uint8_t sign_data_hiding_enabled_flag;
    uint8_t cabac_init_present_flag;
    uint8_t num_ref_idx_l0_default_active; /* 1 to 15, as the next */
    uint8_t num_ref_idx_l1_default_active;
    int8_t init_qp; /* 26 + init_qp_minus26 */
    uint8_t constrained_intra_pred_flag;
    uint8_t transform_skip_enabled_flag;
    uint8_t cu_qp_delta_enabled_flag;
    uint8_t diff_cu_qp_delta_depth; /* 0 without the flag */
    uint8_t reserved0[2];
    int8_t pps_cb_qp_offset; /* -12 to 12, as the next */
    int8_t pps_cr_qp_offset;
    uint8_t pps_slice_chroma_qp_offsets_present_flag;
    uint8_t weighted_pred_flag;
    uint8_t weighted_bipred_flag;
    uint8_t output_flag_present_flag;
    uint8_t transquant_bypass_enabled_flag;
    uint8_t tiles_enabled_flag;
    uint8_t entropy_coding_sync_enabled_flag;
    uint8_t uniform_spacing_flag;
    uint8_t num_tile_columns;  /* 1 to 20; 1 without tiles */
    uint8_t num_tile_rows;     /* 1 to 22; 1 without tiles */
    uint16_t column_width[20]; /* in CTBs; complete once activated, as the next */
    uint16_t row_height[22];
    uint8_t loop_filter_across_tiles_enabled_flag; /* 0 without tiles */
    uint8_t pps_loop_filter_across_slices_enabled_flag;
    uint8_t deblocking_filter_control_present_flag;
    uint8_t deblocking_filter_override_enabled_flag;
    uint8_t pps_deblocking_filter_disabled_flag;
    int8_t pps_beta_offset; /* 2 * pps_beta_offset_div2 */
    int8_t pps_tc_offset;   /* 2 * pps_tc_offset_div2 */
    uint8_t pps_scaling_list_data_present_flag;
    scaling_list_t scaling_list; /* the default lists without data */
    uint8_t lists_modification_present_flag;
    uint8_t Log2ParMrgLevel; /* 2 to 6 */
    uint8_t num_extra_slice_header_bits;
    uint8_t slice_segment_header_extension_present_flag;
    uint8_t pps_extension_flag;
    uint8_t pps_extension_data_flag; /* the last one */
    uint32_t sps_sequence_number;    /* of the SPS that it was activated with */
    uint32_t sequence_number;        /* counts the sets that were received */
    uint8_t activated;               /* 1 once a slice has referred to the set: the fields below are valid */
    uint32_t use_count;              /* the decoder's; changes at any time */
    const uint8_t (*scaling_factors)[6][64]; /* lists in force, the SPS's or this set's own */
    const uint8_t (*scaling_dc)[6];
    uint8_t scaling_list_enabled_flag; /* the SPS's */
    uint8_t extension_tools;           /* as in the SPS */
    uint8_t reserved1[6];
    uint8_t min_qp_group_depth; /* log2 of the size of a quantization group over MinCbSizeY */
    uint8_t qp_group_size;      /* in luma samples */
    void* tiles;                /* the decoder's */
} pps_t;

/* ---- Slice segment header ---- */

typedef struct pred_weight_t {
    int16_t offset;   /* at the picture's bit depth */
    int16_t shift;    /* log2Wd (8-265) */
    int16_t rounding; /* half of 1 << shift */
    int16_t weight;
    uint8_t weight_flag;       /* 0: the default weight 1 << log2_weight_denom */
    uint8_t log2_weight_denom; /* 0 to 7 */
} pred_weight_t;

typedef struct pred_weight_table {
    pred_weight_t entry[2][16][3]; /* [list][reference index][Y, Cb, Cr] */
} pred_weight_table;

typedef struct slice_header_t {
    uint8_t first_slice_segment_in_pic_flag;
    uint8_t no_output_of_prior_pics_flag; /* 0 when not coded */
    uint8_t slice_pic_parameter_set_id;
    uint8_t dependent_slice_segment_flag; /* 1: from slice_type on, the values of the segment before */
    uint32_t slice_segment_address;       /* first CTB, in raster scan */
    uint32_t substream_start[440];        /* bytes from the start of the slice segment data; [0] is 0 */
    uint16_t num_entry_point_offsets;     /* substreams after the first; of more than 439 the first 439 */
    uint8_t offset_len;                   /* bits */
    uint8_t reserved0;
    uint8_t slice_type;                  /* 0 B, 1 P, 2 I */
    uint8_t pic_output_flag;             /* 1 when not coded */
    st_ref_pic_set_t own_set;            /* coded here, or completed with long-term pictures */
    const st_ref_pic_set_t* ref_pic_set; /* in force: own_set or one of the SPS */
    uint32_t slice_pic_order_cnt_lsb;    /* 0 for IDR pictures */
    uint8_t short_term_ref_pic_set_sps_flag;
    uint8_t delta_poc_msb_present_flag[17]; /* by place of the long-term picture in the set, as the next */
    uint16_t DeltaPocMsbCycleLt[16];        /* low 16 bits */
    uint8_t slice_sao_luma_flag;
    uint8_t slice_sao_chroma_flag;
    uint8_t slice_temporal_mvp_enabled_flag;
    uint8_t num_ref_idx_active_override_flag;
    uint8_t num_ref_idx_active[2]; /* by list: 0 to 16 */
    uint8_t ref_pic_list_modification_flag[2];
    uint8_t list_entry[2][32]; /* the first 16 are used */
    uint8_t mvd_l1_zero_flag;
    uint8_t cabac_init_flag;
    uint8_t collocated_from_l0_flag; /* 1 when not coded in a P or B slice */
    uint8_t collocated_ref_idx;      /* 0 to 15 */
    uint8_t MaxNumMergeCand;         /* 1 to 5 */
    pred_weight_table weights;       /* with weighted_pred_flag or weighted_bipred_flag of the PPS */
    int8_t SliceQpY;
    int8_t slice_cb_qp_offset; /* -12 to 12, as the next */
    int8_t slice_cr_qp_offset;
    uint8_t deblocking_filter_override_flag;
    uint8_t slice_deblocking_filter_disabled_flag;
    int8_t slice_beta_offset; /* 2 * slice_beta_offset_div2 */
    int8_t slice_tc_offset;   /* 2 * slice_tc_offset_div2 */
    uint8_t slice_loop_filter_across_slices_enabled_flag;
    nal_header_t nal;
    int32_t prev_tid0_poc; /* PicOrderCntVal of prevTid0Pic (8.3.1) for the next picture */
    int32_t PicOrderCntVal;
} slice_header_t;

/* ---- Pictures ---- */

typedef struct picture_frame_info {
    const sps_t* sps;
    const pps_t* pps;
    const vps_t* vps;
    uint8_t* plane[3];  /* Y, Cb, Cr: first sample of the picture, before cropping */
    uint32_t stride[3]; /* bytes */
    uint32_t slice_segment_count;
    const slice_header_t* slice_header[600]; /* in decoding order */
    int32_t PicOrderCntVal;
    uint8_t damaged; /* 1, once the picture is decoded: parts of it or a whole reference picture are lost, and
                      * others stand in for them */
} picture_frame_info;

/* An SEI message. Its payload follows, and the next record follows the payload without padding. */
#pragma pack(push, 1)
typedef struct sei_message_record {
    uint32_t payload_type;
    uint32_t payload_size;
    const uint8_t* payload; /* the bytes behind this record */
} sei_message_record;
#pragma pack(pop)

typedef struct sei_message_list {
    const sei_message_record* first;
    uint32_t count;
    uint64_t bytes; /* of all records */
} sei_message_list;

#ifdef __cplusplus
}
#endif

#endif
