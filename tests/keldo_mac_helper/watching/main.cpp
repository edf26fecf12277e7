// The companion in front of a phone's screen, on a machine whose video devices are the files of the folder CAMERAS. A
// file holds the lines that the phone shows as codes, one after the other, or what is wrong with the camera: "busy",
// "damaged" for pictures that can't be read, "gone" when it is unplugged, or "none" for a device that is no camera.
// Someone holds the phone: it turns, it is out of focus, and at times it is out of the picture.

#include "keldo_mac_helper/Program.h"
#include "keldo_mac_helper/platform/QRCode.h"
#include "keldo_mac_helper/platform/ThisMachine.h"
#include "tests/socket_pair.h"

#include <array>
#include <cerrno>
#include <cmath>
#include <cstdarg>
#include <cstdlib>
#include <fstream>
#include <queue>
#include <thread>
#include <tuple>

#include <linux/videodev2.h>

namespace
{

using namespace keldo_mac_helper;
using platform::Image;

constexpr std::chrono::milliseconds betweenPictures{33};
constexpr std::size_t picturesOfACode = 4;
constexpr std::size_t side = 960; // of the square pictures

struct Hold {
    double degrees;
    int blur; // the radius in pixels, of which a module has ten
    bool inPicture = true;
};
constexpr Hold holds[] = {{4, 2}, {0, 40}, {-12, 3}, {0, 0, false}, {25, 4}, {185, 1}, {0, 15}};

Image turned(const Image& image, double degrees)
{
    Image out{side, side, base::Bytes(side * side, 200)};
    const double angle = degrees / 180 * std::acos(-1);
    const double middle = static_cast<double>(side) / 2, from = static_cast<double>(image.width) / 2;
    for (std::size_t i = 0; i < out.luminance.size(); ++i) {
        const double x = static_cast<double>(i % side) - middle, y = static_cast<double>(i / side) - middle;
        const double column = from + x * std::cos(angle) - y * std::sin(angle);
        const double row = from + x * std::sin(angle) + y * std::cos(angle);
        const auto last = static_cast<double>(image.width - 1);
        if (column >= 0 && row >= 0 && column <= last && row <= last)
            out.luminance[i] =
                image.luminance[static_cast<std::size_t>(row) * image.width + static_cast<std::size_t>(column)];
    }
    return out;
}

// The mean of each pixel's neighbours along one direction.
void blur(Image& image, int radius, std::size_t step)
{
    const base::Bytes before = image.luminance;
    const auto reach = static_cast<std::size_t>(radius) * step;
    for (std::size_t i = reach; i + reach < before.size(); ++i) {
        int sum = 0;
        for (std::size_t at = i - reach; at <= i + reach; at += step)
            sum += before[at];
        image.luminance[i] = static_cast<std::uint8_t>(sum / (2 * radius + 1));
    }
}

Image picture(const std::string& text, const Hold& hold)
{
    auto image = turned(platform::drawQRCode(text).value(), hold.degrees);
    if (!hold.inPicture)
        image.luminance.assign(image.luminance.size(), 90);
    blur(image, hold.blur, 1);
    blur(image, hold.blur, image.width);
    return image;
}

// The video device that is open.
struct Device {
    std::string shown() const { return lines.at(pictures / picturesOfACode % lines.size()); }

    std::vector<std::string> lines;
    std::size_t pictures = 0;
    base::Descriptor camera, plug; // the companion waits for pictures at the first
    std::array<base::Bytes, 4> buffers;
    std::queue<std::uint32_t> queued;
} device;

int fail(int number)
{
    errno = number;
    return -1;
}

int nextPicture(std::uint32_t& buffer)
{
    std::this_thread::sleep_for(betweenPictures);
    const auto shown = device.shown();
    if (shown == "gone") {
        device.plug.close();
        return fail(ENODEV);
    }
    const auto& hold = holds[device.pictures++ % std::size(holds)];
    if (shown == "damaged")
        return fail(EIO);
    buffer = device.queued.front();
    device.queued.pop();
    std::ranges::copy(picture(shown, hold).luminance, device.buffers.at(buffer).begin());
    return 0;
}

int describe(v4l2_pix_format& format)
{
    format = {};
    format.width = format.height = side;
    format.pixelformat = V4L2_PIX_FMT_YUV420;
    format.field = V4L2_FIELD_NONE;
    format.sizeimage = side * side * 3 / 2;
    return 0;
}

int answer(unsigned long request, void* argument)
{
    auto* const buffer = static_cast<v4l2_buffer*>(argument);
    switch (request) {
    case VIDIOC_QUERYCAP:
        static_cast<v4l2_capability*>(argument)->device_caps =
            V4L2_CAP_STREAMING | (device.shown() == "none" ? V4L2_CAP_META_CAPTURE : V4L2_CAP_VIDEO_CAPTURE);
        return 0;
    case VIDIOC_ENUM_FMT:
        static_cast<v4l2_fmtdesc*>(argument)->pixelformat = V4L2_PIX_FMT_YUV420;
        return static_cast<v4l2_fmtdesc*>(argument)->index == 0 ? 0 : fail(EINVAL);
    case VIDIOC_G_FMT:
    case VIDIOC_S_FMT:
        return describe(static_cast<v4l2_format*>(argument)->fmt.pix);
    case VIDIOC_REQBUFS:
        if (static_cast<v4l2_requestbuffers*>(argument)->memory != V4L2_MEMORY_MMAP)
            return fail(EINVAL);
        static_cast<v4l2_requestbuffers*>(argument)->count = std::size(device.buffers);
        return device.shown() == "busy" ? fail(EBUSY) : 0;
    case VIDIOC_QUERYBUF:
        buffer->length = side * side * 3 / 2;
        buffer->m.offset = buffer->index;
        return 0;
    case VIDIOC_QBUF:
        device.queued.push(buffer->index);
        return 0;
    case VIDIOC_DQBUF:
        return nextPicture(buffer->index);
    case VIDIOC_STREAMON:
    case VIDIOC_STREAMOFF:
        return 0;
    default:
        return fail(EINVAL);
    }
}

struct Machine final : platform::ThisMachine {
    platform::Camera& camera() override { return watching; }
    platform::VideoCamera watching{std::getenv("CAMERAS")};
};

} // namespace

// In place of the system's library for video devices.
extern "C" {

int v4l2_open(const char* path, int, ...)
{
    device = {};
    std::ifstream screen(path);
    for (std::string line; std::getline(screen, line);)
        device.lines.push_back(line);
    std::tie(device.plug, device.camera) = test::socket_pair();
    return write(device.plug.number(), "", 1) == 1 ? device.camera.number() : -1;
}

int v4l2_close(int)
{
    device.camera.close();
    return 0;
}

int v4l2_ioctl(int, unsigned long request, ...)
{
    va_list arguments;
    va_start(arguments, request);
    void* const argument = va_arg(arguments, void*);
    va_end(arguments);
    return answer(request, argument);
}

void* v4l2_mmap(void*, std::size_t length, int, int, int, std::int64_t offset)
{
    auto& buffer = device.buffers.at(static_cast<std::size_t>(offset));
    buffer.assign(length, 128);
    return buffer.data();
}

int v4l2_munmap(void*, std::size_t)
{
    return 0;
}
}

int main(int argc, char** argv)
{
    Machine machine;
    return runProgram({argv + 1, argv + argc}, machine);
}
