#pragma once

#include "keldo_mac_helper/platform/Camera.h"

namespace keldo_mac_helper::platform
{

// The first Video4Linux device that delivers pictures.
class VideoCamera final : public Camera
{
public:
    void requestAccess(std::function<void(bool granted)> answer) override;
    Result<std::unique_ptr<CaptureDevice>> openDefaultDevice() override;
    std::unique_ptr<CaptureSession> makeSession() override;
};

} // namespace keldo_mac_helper::platform
