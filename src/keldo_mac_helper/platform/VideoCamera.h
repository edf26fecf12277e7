/*
 * Offers the camera found among the numbered device files of a folder, which is /dev unless the
 * constructor gets another.
 */
#pragma once

#include "keldo_mac_helper/platform/Camera.h"

#include <string>
#include <vector>

namespace keldo_mac_helper::platform
{

// The first Video4Linux device that delivers pictures.
class VideoCamera final : public Camera
{
public:
    explicit VideoCamera(std::string folder = "/dev") : folder_(std::move(folder)) {}

    void requestAccess(std::function<void(bool granted)> answer) override;
    std::string_view advice() const override;
    Result<std::unique_ptr<CaptureDevice>> openDefaultDevice() override;
    std::unique_ptr<CaptureSession> makeSession() override;

private:
    // Looks at the folder anew on each call, so a camera plugged in later is found, too.
    std::vector<std::string> devicePaths() const;

    std::string folder_;
};

} // namespace keldo_mac_helper::platform
