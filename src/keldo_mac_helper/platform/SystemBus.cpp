/*
 * Connects to the system's message bus through sd-bus, with the EventLoop driving the connection,
 * and turns message contents into C++ values. Handlers given to onSignal() and send() are owned by
 * bus slots, and handle() calls them when a message comes. The read functions move a message's
 * read position forward, so they must be called in the order of its contents; a mismatch is thrown
 * by check() and caught in handle().
 */
#include "keldo_mac_helper/platform/SystemBus.h"

#include <system_error>
#include <utility>

namespace keldo_mac_helper::platform
{
namespace
{

// Bounds one turn of handleWaiting(), so that the loop's other sources get theirs.
constexpr int longestBurst = 32;

void check(int result)
{
    if (result < 0)
        throw std::system_error(-result, std::system_category(), "the system's message bus");
}

// The exception ends here as a negative errno value, because it must not unwind through sd-bus, a
// C library. Returning 0 leaves the message to other handlers that match it too.
int handle(sd_bus_message* message, void* handler, sd_bus_error*)
{
    try {
        (*static_cast<SystemBus::OnMessage*>(handler))(message);
        return 0;
    } catch (const std::system_error& error) {
        // The message isn't built as agreed.
        return -error.code().value();
    }
}

// Leaves a handler to its slot, and the slot to the bus.
void handOver(sd_bus_slot* slot, std::unique_ptr<SystemBus::OnMessage> handler)
{
    // From here on, freeing the slot deletes the handler.
    sd_bus_slot_set_destroy_callback(slot, [](void* data) { delete static_cast<SystemBus::OnMessage*>(data); });
    // A floating slot is kept by the bus itself, so no reference to it has to be stored.
    check(sd_bus_slot_set_floating(slot, 1));
    handler.release();
}

// Calls `read` for each entry of the dictionary that stands next, with its key read.
template<class Read>
void readDictionary(sd_bus_message* message, const char* entry, Read read)
{
    check(sd_bus_message_enter_container(message, SD_BUS_TYPE_ARRAY, nullptr));
    // The result is 0 at the end of the array. An entry of another type ends the loop as well, but
    // then leaving the array fails, as part of it is unread.
    while (sd_bus_message_enter_container(message, SD_BUS_TYPE_DICT_ENTRY, entry) > 0) {
        // `read` must consume the whole value, or leaving the entry fails.
        read(readString(message));
        check(sd_bus_message_exit_container(message));
    }
    check(sd_bus_message_exit_container(message));
}

// For strings the value is a pointer into the message, valid only as long as the message;
// readString() copies it at once.
template<class Value>
Value readBasic(sd_bus_message* message, char type)
{
    Value value{};
    check(sd_bus_message_read_basic(message, type, &value));
    return value;
}

base::Bytes readBytes(sd_bus_message* message)
{
    const void* data = nullptr;
    std::size_t length = 0;
    check(sd_bus_message_read_array(message, SD_BUS_TYPE_BYTE, &data, &length));
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    // Copied, because the data belongs to the message.
    return {bytes, bytes + length};
}

Property readValue(sd_bus_message* message, std::string_view type)
{
    // sd-bus stores a boolean as an int, so reading it into a bool would write past it.
    if (type == "b")
        return readBasic<int>(message, SD_BUS_TYPE_BOOLEAN) != 0;
    if (type == "q")
        return readBasic<std::uint16_t>(message, SD_BUS_TYPE_UINT16);
    if (type == "s" || type == "o")
        return readString(message);
    if (type == "as")
        return readStrings(message);
    if (type == "ay")
        return readBytes(message);
    // Types that nobody here reads must still be skipped, or the rest of the message couldn't be
    // read. Such a property stays in the map without a value.
    check(sd_bus_message_skip(message, std::string(type).c_str()));
    return std::monostate{};
}

Property readProperty(sd_bus_message* message)
{
    const char* type = nullptr;
    check(sd_bus_message_peek_type(message, nullptr, &type));
    // A variant carries its own type, which is needed both to enter it and to choose how to read
    // it.
    const std::string contents(type);
    check(sd_bus_message_enter_container(message, SD_BUS_TYPE_VARIANT, contents.c_str()));
    auto value = readValue(message, contents);
    check(sd_bus_message_exit_container(message));
    return value;
}

} // namespace

// Nothing for an ordinary reply. An error without a text gets its name as the message.
std::optional<BusError> errorOf(sd_bus_message* reply)
{
    const sd_bus_error* const error = sd_bus_message_get_error(reply);
    if (error == nullptr)
        return std::nullopt;
    const bool explained = error->message != nullptr && *error->message != '\0';
    return BusError{error->name, explained ? error->message : error->name};
}

std::string readString(sd_bus_message* message)
{
    char type = 0;
    // Object paths and strings are different types on the bus, and a read must name the right one.
    // So this serves the path keys of readObjects() as well as ordinary names.
    check(sd_bus_message_peek_type(message, &type, nullptr));
    return readBasic<const char*>(message, type);
}

std::vector<std::string> readStrings(sd_bus_message* message)
{
    std::vector<std::string> strings;
    check(sd_bus_message_enter_container(message, SD_BUS_TYPE_ARRAY, "s"));
    while (sd_bus_message_at_end(message, 0) == 0)
        strings.push_back(readString(message));
    check(sd_bus_message_exit_container(message));
    return strings;
}

Properties readProperties(sd_bus_message* message)
{
    Properties properties;
    readDictionary(message, "sv", [&](std::string name) { properties[std::move(name)] = readProperty(message); });
    return properties;
}

Interfaces readInterfaces(sd_bus_message* message)
{
    Interfaces interfaces;
    readDictionary(message, "sa{sv}", [&](std::string name) { interfaces[std::move(name)] = readProperties(message); });
    return interfaces;
}

// Reads three nested levels: paths, their interfaces, and the properties of each. If a key occurs
// twice, the later entry replaces the earlier one.
Objects readObjects(sd_bus_message* message)
{
    Objects objects;
    readDictionary(message, "oa{sa{sv}}",
                   [&](std::string path) { objects[std::move(path)] = readInterfaces(message); });
    return objects;
}

Result<std::unique_ptr<SystemBus>> SystemBus::open(EventLoop& loop)
{
    sd_bus* connection = nullptr;
    // Failing to connect is returned as a result, while errors in the constructor are thrown.
    if (const int result = sd_bus_open_system(&connection); result < 0)
        return failure(systemText(-result));
    return std::make_unique<SystemBus>(connection, loop);
}

SystemBus::SystemBus(sd_bus* bus, EventLoop& loop) : bus_(bus)
{
    check(sd_bus_attach_event(bus_, loop.event(), SD_EVENT_PRIORITY_NORMAL));
    const auto afterSignal = [](sd_event_source*, void* self) {
        static_cast<SystemBus*>(self)->handleWaiting();
        return 0;
    };
    // A deferred source starts out as one-shot, so it runs once at first; after that, onSignal()'s
    // handlers arm it.
    check(sd_event_add_defer(loop.event(), &burst_, afterSignal, this));
}

SystemBus::~SystemBus()
{
    // Goes first, since its callback uses this object.
    sd_event_source_disable_unref(burst_);
    sd_bus_detach_event(bus_);
    sd_bus_close_unref(bus_);
}

// Signals come in bursts, and the event loop would come round for each of them.
void SystemBus::handleWaiting()
{
    // Each call handles at most one message; zero means that none is left, and a negative result
    // is an error.
    for (int i = 0; i < longestBurst && sd_bus_process(bus_, nullptr) > 0; ++i) {
    }
    // Signals handled in the loop above have armed the source again. What is left over reaches the
    // loop through the bus's own sources.
    sd_event_source_set_enabled(burst_, SD_EVENT_OFF);
}

void SystemBus::onSignal(const std::string& rule, OnMessage handler)
{
    auto owned = std::make_unique<OnMessage>([this, handler = std::move(handler)](sd_bus_message* signal) {
        // Only arms the source, as sd_bus_process() can't be called from within a handler that it
        // runs itself.
        sd_event_source_set_enabled(burst_, SD_EVENT_ONESHOT);
        handler(signal);
    });
    sd_bus_slot* slot = nullptr;
    // Doesn't wait for the bus to confirm the rule. Without a callback for that answer, sd-bus
    // closes the connection if the rule is refused.
    check(sd_bus_add_match_async(bus_, &slot, rule.c_str(), handle, nullptr, owned.get()));
    handOver(slot, std::move(owned));
}

BusMessage SystemBus::makeCall(const char* service, const std::string& path, const char* interface, const char* method)
{
    sd_bus_message* message = nullptr;
    check(sd_bus_message_new_method_call(bus_, &message, service, path.c_str(), interface, method));
    return BusMessage(message);
}

// The reply may be an error, which errorOf() tells. UINT64_MAX means no time limit, so a slow
// answer still arrives. If the call can't be sent, `onReply` is destroyed without being called.
void SystemBus::send(BusMessage call, OnMessage onReply)
{
    auto owned = std::make_unique<OnMessage>(std::move(onReply));
    sd_bus_slot* slot = nullptr;
    // A connection that broke is reported by its own signal.
    if (sd_bus_call_async(bus_, &slot, call.get(), handle, owned.get(), UINT64_MAX) >= 0)
        handOver(slot, std::move(owned));
}

void SystemBus::send(BusMessage call)
{
    // Tells the receiver not to answer; it has to be set before sending, which seals the message.
    sd_bus_message_set_expect_reply(call.get(), 0);
    sd_bus_send(bus_, call.get(), nullptr);
}

} // namespace keldo_mac_helper::platform
