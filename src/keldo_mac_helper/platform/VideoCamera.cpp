/*
 * Finds a camera among the numbered video devices and delivers the brightness of its pictures
 * through zbar. A device is opened first, then given to a session together with a frame handler,
 * and only then may the session start. From there a thread of the session's own waits for pictures
 * and calls the handler, until the session is stopped or the device fails.
 */
#include "keldo_mac_helper/platform/VideoCamera.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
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

struct VideoDevice final : CaptureDevice {
    explicit VideoDevice(std::string path) : name(std::move(path)) {}
    std::string name;
    Video video{zbar::zbar_video_create(), zbar::zbar_video_destroy};
};

// Opens a camera; null when the device is none.
Result<std::unique_ptr<VideoDevice>> openDevice(const std::string& path)
{
    auto device = std::make_unique<VideoDevice>(path);
    auto* const video = device->video.get();
    // Has to come before zbar_video_init(), as zbar takes no size request afterwards.
    zbar::zbar_video_request_size(video, preferredWidth, preferredHeight);
    // The system's library converts what cameras deliver to this format. The scanner's own choice of one would crash.
    if (zbar::zbar_video_open(video, path.c_str()) == 0 &&
        zbar::zbar_video_init(video, zbar_fourcc('Y', 'U', '1', '2')) == 0)
        return device;
    // Saved at once, before another call can change errno.
    const int reason = errno;
    // Only a system error is worth reporting. Any other means that this is no usable camera, and
    // the search goes on.
    if (zbar::zbar_video_get_error_code(video) != zbar::ZBAR_ERR_SYSTEM)
        return nullptr;
    return failure(path + ": " + systemText(reason));
}

class VideoSession final : public CaptureSession
{
public:
    ~VideoSession() override { stopRunning(); }

    bool addInput(CaptureDevice& device) override
    {
        // The session doesn't own the device, which has to outlive its run. The cast holds for
        // devices from openDefaultDevice().
        device_ = static_cast<VideoDevice*>(&device);
        return true;
    }

    bool addOutput(OnFrame onFrame) override
    {
        onFrame_ = std::move(onFrame);
        return true;
    }

    void startRunning() override
    {
        // On failure no thread starts and isRunning() keeps answering false.
        if (zbar::zbar_video_enable(video(), 1) != 0)
            return;
        // Set before the thread starts, or its loop could end at once.
        running_ = true;
        thread_ = std::thread([this] { deliverFrames(); });
    }

    bool isRunning() const override { return running_; }

    // Waits for the thread to end, so the frame handler must not call it. A second call, or one
    // without a start, does nothing more.
    void stopRunning() override
    {
        running_ = false;
        if (!thread_.joinable())
            return;
        thread_.join();
        // Only after the join, so that the thread no longer uses the stream.
        zbar::zbar_video_enable(video(), 0);
    }

private:
    zbar::zbar_video_t* video() const { return device_->video.get(); }

    void deliverFrames()
    {
        pollfd ready{zbar::zbar_video_get_fd(video()), POLLIN, 0};
        while (running_) {
            // Without a picture for 100 ms, or when interrupted, looks at running_ again. This
            // bounds how long a stop waits for poll().
            if (poll(&ready, 1, stopCheckMilliseconds) <= 0)
                continue;
            const Frame frame(zbar::zbar_video_next_image(video()), zbar::zbar_image_destroy);
            const int reason = errno;
            // A missing picture after a plain POLLIN is passed over. With any other event, such as
            // POLLERR, the failure is the last thing the handler gets.
            if (frame)
                deliver(*frame);
            else if (ready.revents != POLLIN)
                return onFrame_(failure(device_->name + ": " + systemText(reason)));
        }
    }

    void deliver(const zbar::zbar_image_t& frame)
    {
        Image image{zbar::zbar_image_get_width(&frame), zbar::zbar_image_get_height(&frame)};
        // One byte for each pixel: 921600 for 1280 by 720. A shorter picture is dropped, as the
        // copy below would read past its end.
        const std::size_t size = image.width * image.height;
        if (zbar::zbar_image_get_data_length(&frame) < size)
            return;
        // The format begins with the luminance of all pixels.
        const auto* const pixels = static_cast<const std::uint8_t*>(zbar::zbar_image_get_data(&frame));
        image.luminance.assign(pixels, pixels + size);
        onFrame_(std::move(image));
    }

    VideoDevice* device_ = nullptr;
    OnFrame onFrame_;
    std::atomic<bool> running_ = false;
    std::thread thread_;
};

} // namespace

std::vector<std::string> VideoCamera::devicePaths() const
{
    std::vector<std::string> paths;
    // Tries all 64 numbers, since they may have gaps: video0 and video2 can exist without video1.
    for (int i = 0; i < maxDevices; ++i) {
        auto path = fmt::format("{}/video{}", folder_, i);
        if (access(path.c_str(), F_OK) == 0)
            paths.push_back(std::move(path));
    }
    return paths;
}

// Answers before it returns. Having no device counts as granted, so that a missing camera isn't
// taken for a missing permission; openDefaultDevice() then gives null.
void VideoCamera::requestAccess(std::function<void(bool granted)> answer)
{
    const auto paths = devicePaths();
    const auto allowed = [](const std::string& path) { return access(path.c_str(), R_OK | W_OK) == 0; };
    answer(paths.empty() || std::ranges::any_of(paths, allowed));
}

std::string_view VideoCamera::advice() const
{
    return "add yourself to the group video (sudo usermod -aG video \"$USER\") and log in again";
}

Result<std::unique_ptr<CaptureDevice>> VideoCamera::openDefaultDevice()
{
    Result<std::unique_ptr<CaptureDevice>> none;
    for (const auto& path : devicePaths()) {
        auto device = openDevice(path);
        if (device && *device)
            return *std::move(device);
        // Keeps the first error only. If video0 may not be opened and video1 is no camera, the
        // result is video0's error; without any error it is null.
        if (!device && none)
            none = std::unexpected(device.error());
    }
    return none;
}

std::unique_ptr<CaptureSession> VideoCamera::makeSession()
{
    return std::make_unique<VideoSession>();
}

} // namespace keldo_mac_helper::platform
