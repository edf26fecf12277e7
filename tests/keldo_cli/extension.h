#pragma once

#include "base/bytes.h"
#include "base/json.h"
#include "tests/keldo_cli/desk.h"

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json.hpp>

namespace test
{

using base::json::Value;

// A browser extension in a conversation with the host.
class Extension
{
public:
    Extension() = default;
    Extension(const Extension&) = delete;
    Extension& operator=(const Extension&) = delete;
    virtual ~Extension() = default;

    virtual Value receive() = 0;

    // Sends a request and returns its id.
    std::string send(std::string_view method, const Value& params = Value::object());

    // The answer to a whole message.
    Value answer_to(const Value& message);

    // The result, or the reason why there is none.
    Value ask(std::string_view method, const Value& params = Value::object());

private:
    virtual void post(const Value& message) = 0;

    int sent_ = 0;
};

// Holds the conversation that a page of docs/ shows, and compares the answers. In an answer, "…" stands for any value,
// and as a name for all members that aren't shown. In a question, it stands for the last value that came under the same
// name, or for the text of a block that begins "```json NAME".
void converse(std::string_view page, const std::function<Value(const Value&)>& ask);

std::string framed(std::string_view text);

// An extension without a browser: the host is started as browsers do it.
class Direct final : public Extension
{
public:
    explicit Direct(const Desk& desk, const Program::Environment& environment = {});

    Value receive() override;
    Program& host() { return host_; }

private:
    void post(const Value& message) override;

    Program host_;
};

// The two words that the extension is asked for, as the phone shows them.
std::string right_words(Desk& desk, const Value& positions);

// What a web site asks of one of the test phone's accounts, with the account as the phone tells it.
struct Asked {
    std::string name;
    std::string chain;
    Value params;
};

std::vector<Asked> asked();
Asked asked(std::string_view name);

} // namespace test
