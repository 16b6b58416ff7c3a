#pragma once

#include <cstdint>
#include <vector>

#include "platform/overlay.hpp"
#include "wire/drawing_message.hpp"

namespace zelto::features {

/// How strokes look on a display of this size.
std::vector<platform::Mark> marks_of(const std::vector<wire::drawing::Stroke>& strokes, std::uint32_t width,
                                     std::uint32_t height);

/// How the place looks at which a viewer points, on a surface that is `pointer_size` wide and high.
std::vector<platform::Mark> pointer_marks();
inline constexpr std::uint32_t pointer_size = 34;

}  // namespace zelto::features
