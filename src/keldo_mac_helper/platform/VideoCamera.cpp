#include "keldo_mac_helper/platform/VideoCamera.h"

#include <algorithm>
#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>
#include <zbar.h>

namespace keldo_mac_helper::platform
{
namespace
{

constexpr unsigned preferredWidth = 1280;
constexpr unsigned preferredHeight = 720;
constexpr int maxDevices = 64;
constexpr int stopCheckMilliseconds = 100;

using Video = std::unique_ptr<zbar::zbar_video_t, void (*)(zbar::zbar_video_t*)>;
using Frame = std::unique_ptr<zbar::zbar_image_t, void (*)(zbar::zbar_image_t*)>;

std::vector<std::string> devicePaths()
{
    std::vector<std::string> paths;
    for (int i = 0; i < maxDevices; ++i) {
        auto path = fmt::format("/dev/video{}", i);
        if (access(path.c_str(), F_OK) == 0)
            paths.push_back(std::move(path));
    }
    return paths;
}

struct VideoDevice final : CaptureDevice {
    Video video{zbar::zbar_video_create(), zbar::zbar_video_destroy};
};

class VideoSession final : public CaptureSession
{
public:
    ~VideoSession() override { stopRunning(); }

    bool addInput(CaptureDevice& device) override
    {
        video_ = static_cast<VideoDevice&>(device).video.get();
        zbar::zbar_video_request_size(video_, preferredWidth, preferredHeight);
        return zbar::zbar_negotiate_format(video_, nullptr) == 0;
    }

    bool addOutput(OnFrame onFrame) override
    {
        onFrame_ = std::move(onFrame);
        return true;
    }

    void startRunning() override
    {
        if (zbar::zbar_video_enable(video_, 1) != 0)
            return;
        running_ = true;
        thread_ = std::thread([this] { deliverFrames(); });
    }

    bool isRunning() const override { return running_; }

    void stopRunning() override
    {
        running_ = false;
        if (!thread_.joinable())
            return;
        thread_.join();
        zbar::zbar_video_enable(video_, 0);
    }

private:
    void deliverFrames()
    {
        pollfd ready{zbar::zbar_video_get_fd(video_), POLLIN, 0};
        while (running_) {
            if (poll(&ready, 1, stopCheckMilliseconds) <= 0)
                continue;
            const Frame frame(zbar::zbar_video_next_image(video_), zbar::zbar_image_destroy);
            if (!frame)
                return;
            deliver(*frame);
        }
    }

    void deliver(const zbar::zbar_image_t& frame)
    {
        const Frame grey(zbar::zbar_image_convert(&frame, zbar_fourcc('Y', '8', '0', '0')), zbar::zbar_image_destroy);
        if (!grey)
            return;
        Image image{zbar::zbar_image_get_width(grey.get()), zbar::zbar_image_get_height(grey.get())};
        const auto* const pixels = static_cast<const std::uint8_t*>(zbar::zbar_image_get_data(grey.get()));
        const std::size_t length = zbar::zbar_image_get_data_length(grey.get());
        if (length < image.width * image.height)
            return;
        image.luminance.assign(pixels, pixels + image.width * image.height);
        onFrame_(image);
    }

    zbar::zbar_video_t* video_ = nullptr;
    OnFrame onFrame_;
    std::atomic<bool> running_ = false;
    std::thread thread_;
};

} // namespace

void VideoCamera::requestAccess(std::function<void(bool granted)> answer)
{
    const auto paths = devicePaths();
    const auto allowed = [](const std::string& path) { return access(path.c_str(), R_OK | W_OK) == 0; };
    answer(paths.empty() || std::ranges::any_of(paths, allowed));
}

Result<std::unique_ptr<CaptureDevice>> VideoCamera::openDefaultDevice()
{
    Result<std::unique_ptr<CaptureDevice>> device;
    for (const auto& path : devicePaths()) {
        auto candidate = std::make_unique<VideoDevice>();
        if (zbar::zbar_video_open(candidate->video.get(), path.c_str()) == 0)
            return candidate;
        device = failure(zbar::zbar_video_error_string(candidate->video.get(), 0));
    }
    return device;
}

std::unique_ptr<CaptureSession> VideoCamera::makeSession()
{
    return std::make_unique<VideoSession>();
}

} // namespace keldo_mac_helper::platform
