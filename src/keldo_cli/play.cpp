#include "keldo_cli/play.h"

#include "base/text.h"
#include "keldo_cli/console.h"
#include "keldo_cli/files.h"
#include "keldo_cli/qrcode.h"
#include "keldo_cli/render.h"
#include "keldo_cli/text.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <csignal>
#include <thread>

#include <fmt/format.h>
#include <sys/ioctl.h>
#include <unistd.h>

namespace keldo_cli
{
namespace
{

// Holds back signals that would end or stop the process, so that a terminal is never left in the middle of a coloured
// line. On a pipe they get through, because a reader that is stuck would keep the process alive.
class WholeFrame
{
public:
    WholeFrame() : held_(::isatty(STDOUT_FILENO) == 1)
    {
        sigset_t signals;
        ::sigemptyset(&signals);
        for (const int signal : {SIGINT, SIGTERM, SIGHUP, SIGQUIT, SIGTSTP})
            ::sigaddset(&signals, signal);
        if (held_)
            ::pthread_sigmask(SIG_BLOCK, &signals, &before_);
    }
    WholeFrame(const WholeFrame&) = delete;
    WholeFrame& operator=(const WholeFrame&) = delete;
    ~WholeFrame()
    {
        if (held_)
            ::pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

private:
    bool held_;
    sigset_t before_{};
};

Outcome<void> print(std::string_view text)
{
    const WholeFrame whole;
    return console::print(text);
}

// What stands behind the first such character; empty when there is none.
std::string_view after(std::string_view text, char mark)
{
    const auto at = text.find(mark);
    return at == std::string_view::npos ? std::string_view() : text.substr(at + 1);
}

// Which part this is and of how many, as in "17-300"; empty for a part that is a whole message.
std::string_view sequence_of(std::string_view part)
{
    const auto rest = after(part, '/');
    const auto sequence = rest.substr(0, rest.find('/'));
    return sequence.contains('-') ? sequence : std::string_view();
}

// The number of frames after which an animation has shown every fragment.
std::uint64_t frames_of_a_pass(std::string_view part)
{
    const auto count = after(sequence_of(part), '-');
    std::uint64_t frames = 1;
    std::from_chars(count.data(), count.data() + count.size(), frames);
    return frames;
}

// Whether a name is one that this program gives to the picture of a frame.
bool is_frame(std::string_view name)
{
    return name.starts_with("frame-") && name.ends_with(".png") && base::is_digits(name.substr(6, name.size() - 10));
}

bool is_own_picture(const Path& file)
{
    base::Bytes head(render::png_head);
    const auto opened = files::open_regular(file, files::Links::Refuse);
    return opened && files::read_into(*opened, head) && render::is_own_png(head);
}

// Creates the folder, and removes the pictures of an earlier code, which would be taken for parts of the new one. A
// picture with such a name that this program didn't make is never removed.
Outcome<void> prepare_folder(const Path& folder)
{
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    for (auto entry = std::filesystem::directory_iterator(folder, error); !error && entry != end(entry);
         entry.increment(error)) {
        if (!is_frame(entry->path().filename().string()))
            continue;
        if (!is_own_picture(entry->path()))
            return refuse(fmt::format("{} isn't from here (choose another --png-dir)", entry->path().string()));
        std::filesystem::remove(entry->path(), error);
    }
    if (error)
        return std::unexpected(Failure(error::Io::of(error.value())).in("creating " + folder.string()));
    return {};
}

// Whoever sees an invitation can pair in the phone's place, so its picture is for nobody else on this machine.
Outcome<void> save_frame(const Path& folder, std::uint64_t number, std::string_view part, const qrcode::QrCode& code)
{
    constexpr int pixels_a_module = 6;
    const auto file = folder / fmt::format("frame-{:04}.png", number);
    const auto mode = part.starts_with("UR:KELDO-PAIR/") ? files::owner_alone : files::ordinary;
    const auto written = files::write(file, render::png(code, pixels_a_module), files::Existing::Keep, mode);
    if (!written)
        return std::unexpected(Failure(written.error().io).in("writing " + file.string()));
    return {};
}

// The text that draws a frame in the place of the one before, which had `lines_before` lines.
std::string drawing(const std::vector<std::string>& lines, std::string_view status, std::size_t lines_before)
{
    std::string out;
    if (lines_before > 0)
        out += fmt::format("\x1b[{}A\x1b[J", lines_before);
    for (const auto& line : lines)
        out += line + '\n';
    return out.append(status) + '\n';
}

std::string status_of(const qrcode::QrCode& code, std::string_view part)
{
    const auto sequence = sequence_of(part);
    if (sequence.empty())
        return fmt::format("QR version {}  single part", code.version);
    return fmt::format("QR version {}  part {}", code.version, sequence);
}

// The advice below a code in a terminal, where it can't scroll away. It warns if the window is too small, because
// nobody notices that the top of a code is missing, and then it can't be scanned.
std::string advice_below(std::size_t columns, std::size_t lines, std::string_view advice)
{
    constexpr std::size_t lines_below = 4; // what a command says about the code
    winsize window = {};
    if (::ioctl(STDOUT_FILENO, TIOCGWINSZ, &window) != 0 || window.ws_row == 0)
        return std::string(advice);
    std::string out(advice);
    if (window.ws_col < columns || window.ws_row < lines + lines_below)
        out += fmt::format("This window may not show the whole code: make it {} columns wide and {} lines high.\n",
                           columns, lines + lines_below);
    return text::wrap(out, window.ws_col);
}

} // namespace

Outcome<void> play(const FrameSource& next_part, std::optional<std::uint64_t> limit, const Show& show, double fps)
{
    const std::chrono::duration<double> period(1 / std::clamp(fps, 0.2, 30.0));
    if (show.png_dir && show.text)
        console::notice("--png-dir ignored with --text: no pictures are written\n");
    else if (show.png_dir)
        TRY(prepare_folder(*show.png_dir));
    const bool endless = !limit && ::isatty(STDOUT_FILENO) == 1;
    const auto advice = endless ? "Scan this with Keldo until it has all parts, then press Ctrl-C here.\n" : "";

    std::size_t lines_drawn = 0;
    for (std::uint64_t frame = 0; !limit || frame < *limit; ++frame) {
        if (lines_drawn > 0)
            std::this_thread::sleep_for(period);
        const auto part = base::uppercase(TRY(next_part()));
        if (show.text) {
            TRY(print(part + '\n'));
            continue;
        }
        const auto code = qrcode::QrCode::encode_text(part, qrcode::ErrorCorrection::L);
        if (!code)
            return refuse(code.error().message);
        if (show.png_dir && (limit || frame < frames_of_a_pass(part)))
            TRY(save_frame(*show.png_dir, frame + 1, part, *code));
        if (show.png_dir && frame == 0)
            console::notice(fmt::format("pictures: {}\n", (*show.png_dir / "frame-0001.png").string()));
        const auto lines = render::half_blocks(*code, !show.no_color);
        const auto below = advice_below(code->size + 8, lines.size() + 1, advice);
        TRY(print(drawing(lines, status_of(*code, part), lines_drawn).append(below)));
        lines_drawn = lines.size() + 1 + static_cast<std::size_t>(std::ranges::count(below, '\n'));
    }
    return {};
}

} // namespace keldo_cli
