// How all but the picture buffer hold a picture.
#pragma once

#include <memory>

namespace dec_hevc_core {

class picture_c;

struct picture_releaser {
    void operator()(picture_c* picture) const noexcept;
};

// One reference to a picture, released with its holder.
using picture_ref = std::unique_ptr<picture_c, picture_releaser>;

// Another reference to the same picture.
picture_ref share(picture_c& picture);

} // namespace dec_hevc_core
