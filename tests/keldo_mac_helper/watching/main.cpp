// The companion with its camera in front of a phone's screen, which shows the lines of the file SCREEN as codes, one
// after the other. Someone holds the phone: it turns, it is out of focus, and at times it is out of the picture.

#include "keldo_mac_helper/Program.h"
#include "keldo_mac_helper/platform/QRCode.h"
#include "keldo_mac_helper/platform/ThisMachine.h"

#include <atomic>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <thread>

namespace
{

using namespace keldo_mac_helper;
using platform::Image;

constexpr std::chrono::milliseconds betweenPictures{33};
constexpr std::size_t picturesOfACode = 4;

struct Hold {
    double degrees;
    int blur; // the radius in pixels, of which a module has ten
    bool inPicture = true;
};
constexpr Hold holds[] = {{4, 2}, {0, 40}, {-12, 3}, {0, 0, false}, {25, 4}, {185, 1}, {0, 15}};

Image turned(const Image& image, double degrees)
{
    const std::size_t size = image.width * 3 / 2;
    Image out{size, size, base::Bytes(size * size, 200)};
    const double angle = degrees / 180 * std::acos(-1);
    const double middle = static_cast<double>(size) / 2, from = static_cast<double>(image.width) / 2;
    for (std::size_t i = 0; i < out.luminance.size(); ++i) {
        const double x = static_cast<double>(i % size) - middle, y = static_cast<double>(i / size) - middle;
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

class Watching final : public platform::Camera, public platform::CaptureSession
{
public:
    void requestAccess(std::function<void(bool)> answer) override { answer(true); }
    Result<std::unique_ptr<platform::CaptureDevice>> openDefaultDevice() override
    {
        return std::make_unique<platform::CaptureDevice>();
    }
    std::unique_ptr<platform::CaptureSession> makeSession() override { return std::make_unique<Watching>(); }

    ~Watching() override { stopRunning(); }
    bool addInput(platform::CaptureDevice&) override { return true; }
    bool addOutput(OnFrame onFrame) override
    {
        onFrame_ = std::move(onFrame);
        return true;
    }
    void startRunning() override
    {
        running_ = true;
        thread_ = std::thread([this] { watch(); });
    }
    bool isRunning() const override { return running_; }
    void stopRunning() override
    {
        running_ = false;
        if (thread_.joinable())
            thread_.join();
    }

private:
    void watch()
    {
        std::vector<std::string> codes;
        std::ifstream screen(std::getenv("SCREEN"));
        for (std::string line; std::getline(screen, line);)
            codes.push_back(line);
        for (std::size_t i = 0; running_; ++i) {
            onFrame_(picture(codes[i / picturesOfACode % codes.size()], holds[i % std::size(holds)]));
            std::this_thread::sleep_for(betweenPictures);
        }
    }

    OnFrame onFrame_;
    std::atomic<bool> running_ = false;
    std::thread thread_;
};

struct Machine final : platform::ThisMachine {
    platform::Camera& camera() override { return watching; }
    Watching watching;
};

} // namespace

int main(int argc, char** argv)
{
    Machine machine;
    return runProgram({argv + 1, argv + argc}, machine);
}
