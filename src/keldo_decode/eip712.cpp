/*
 * Decodes EIP-712 typed data for Ethereum. read parses the JSON, resolves its types, and has a
 * Renderer walk first the domain and then the message, which yields both the rows and the hashes
 * in one pass. The result is a Typed, from which sign takes the digest and show builds the review.
 * decode_eip712 hands these steps to the store as one entry, while read_typed_data runs only read
 * and returns the digest with the chain id.
 */
#include "keldo_decode/eip712/types.h"
#include "keldo_decode/eip712/value.h"
#include "keldo_decode/ethereum.h"
#include "keldo_decode/review/store.h"
#include "keldo_decode/safe_tx.h"

#include <algorithm>
#include <unordered_map>

#include <fmt/format.h>
#include <nlohmann/json.hpp>

namespace keldo_decode::eip712
{
namespace
{

using namespace review;
using base::json::Value;

// Declared types may lead back to themselves, so the types alone put no bound on the recursion.
// Each field of a record and each level of an array adds one: for a field "uint256[][]" of the
// message, the outer list is at depth 1, the inner lists at 2 and the numbers at 3.
constexpr int deepest = 32;

// Labels repeat the names that lead to a value, so those of a small document could take any amount of memory.
constexpr std::size_t most_label_text = 64 << 20;

// Writes the rows of a record while it hashes it: nothing is hashed that has no row.
class Renderer
{
public:
    // The types aren't const because type_hash keeps its results in them. Both objects have to
    // outlive the renderer, which holds only pointers.
    Renderer(Types& types, Rows& rows) : types_(&types), rows_(&rows) {}

    // The hash covers the type's own hash followed by one 32-byte word for each field. The order
    // is that of the declaration, whatever the order in the JSON, so members are looked up by
    // name.
    Result<base::Digest> render_struct(const StructType& type, const Value& record, const std::string& prefix,
                                       int depth)
    {
        const auto& members = record.get_ref<const Value::object_t&>();
        // The keys are views of names inside the record, which outlives this map.
        std::unordered_map<std::string_view, const Value*> by_name;
        for (const auto& [name, member] : members)
            by_name.emplace(name, &member);
        auto hashed = base::copy(TRY(types_->type_hash(type)));
        for (const auto& field : type.fields) {
            const auto label = prefix + "." + field.name;
            const auto member = by_name.find(field.name);
            // A declared field without a value is refused; no default is hashed in its place.
            if (member == by_name.end())
                return malformed("missing field " + label);
            base::append(hashed, TRY(value(field, 0, *member->second, label, depth + 1)));
        }
        return base::keccak256(hashed);
    }

private:
    // The level says how many brackets of an array's type have been entered.
    Result<base::Digest> value(const Field& field, std::size_t level, const Value& content, const std::string& label,
                               int depth)
    {
        if (depth > deepest)
            return malformed("nesting too deep");
        // For "uint8[2][]", level 0 is the open outer list, level 1 a list of exactly two, and at
        // level 2 the content is a plain uint8.
        if (level < field.lengths.size())
            return array(field, level, content, label, depth);
        // The word and the row's text come out of the same call, so the two can't be taken from
        // different values.
        if (field.record == nullptr) {
            const auto encoded = TRY(encode(field.elementary, field.type, content, label));
            TRY(push(label, encoded.text));
            return encoded.word;
        }
        if (!content.is_object())
            return malformed(label + " not an object");
        // A record without fields still adds its type hash to the digest, so it needs a row that
        // says so.
        if (field.record->fields.empty())
            TRY(push(label, "(no fields)"));
        return render_struct(*field.record, content, label, depth);
    }

    Result<base::Digest> array(const Field& field, std::size_t level, const Value& content, const std::string& label,
                               int depth)
    {
        if (!content.is_array())
            return malformed(label + " not an array");
        // An open level takes the content's own size as its length and so passes. A level of 2
        // with three elements is refused.
        if (field.lengths[level].value_or(content.size()) != content.size())
            return malformed(label + " length mismatch");
        // An empty list is hashed as no bytes at all, and this row keeps it from going unseen.
        if (content.empty())
            TRY(push(label, "(empty list)"));
        // The words of the elements are joined without a count or a type hash. An element that is
        // itself a record or a list adds its own hash as its word.
        base::Bytes hashed;
        for (std::size_t i = 0; i < content.size(); ++i)
            base::append(hashed, TRY(value(field, level + 1, content[i], fmt::format("{}[{}]", label, i), depth + 1)));
        return base::keccak256(hashed);
    }

    Result<void> push(std::string_view label, std::string_view text)
    {
        // The sum runs over all rows of this renderer, and read uses one renderer for the domain
        // and the message, so they share the limit. It is checked before the row is stored.
        label_text_ += label.size();
        if (label_text_ > most_label_text)
            return malformed("the names of its fields are too long to be shown");
        rows_->push(label, text);
        return {};
    }

    Types* types_;
    Rows* rows_;
    std::size_t label_text_ = 0;
};

// A document of typed data, hashed and ready to be shown.
struct Typed {
    std::string primary_type;
    std::string message_type; // as it is hashed
    std::string domain_type;
    Rows rows = {};
    base::Digest digest = {};
    // Kept because show and read_typed_data look up the domain, and show the message, after read
    // is done.
    Value document = {};
};

// The pointer leads into the document, so it is valid only while the document stays where it is. A
// missing member and one of the wrong kind get the same refusal.
Result<const Value*> member(const Value& document, const char* name, bool (*is_right)(const Value&),
                            std::string_view refusal)
{
    const auto found = document.find(name);
    if (found == document.end() || !is_right(*found))
        return malformed(std::string(refusal));
    return &*found;
}

bool is_object(const Value& value)
{
    return value.is_object();
}

bool is_text(const Value& value)
{
    return value.is_string();
}

// Requests for the HyperCore exchange have a form of their own, which shows all that they do.
bool is_for_the_exchange(std::string_view primary_type, const Value& domain)
{
    const auto name = domain.find("name");
    // The domain name "Exchange" isn't enough by itself, since other contracts could use it; the
    // primary type has to be "Agent" too.
    return primary_type.starts_with("HyperliquidTransaction:") ||
           (name != domain.end() &&
            (*name == "HyperliquidSignTransaction" || (*name == "Exchange" && primary_type == "Agent")));
}

// The domain has some of these fields, in this order, and no others.
bool is_standard(const StructType& domain_type, const Value& domain)
{
    constexpr std::pair<std::string_view, std::string_view> standard[] = {
        {"name", "string"},  {"version", "string"}, {"chainId", "uint256"}, {"verifyingContract", "address"},
        {"salt", "bytes32"},
    };
    // The search goes on from behind the last match, which enforces the order and rules out
    // repeats. The fields name and chainId pass, but chainId followed by name fails, because name
    // is no longer ahead.
    const auto* next = std::begin(standard);
    for (const auto& field : domain_type.fields) {
        next =
            std::find(next, std::end(standard), std::pair<std::string_view, std::string_view>(field.name, field.type));
        if (next == std::end(standard) || !domain.contains(field.name))
            return false;
        ++next;
    }
    // Each declared field was found in the domain and none twice, so equal counts mean that the
    // domain holds no undeclared member.
    return domain.size() == domain_type.fields.size();
}

Result<Typed> read(const Request& request)
{
    auto document = base::json::parse(base::text_of(request.payload), base::json::Numbers::Any);
    if (!document)
        return malformed(std::move(document).error());
    if (!document->is_object())
        return malformed("not an object");
    // This reference and the ones below lead into the document, which therefore may be moved only
    // after their last use.
    const auto& declared = *TRY(member(*document, "types", is_object, "missing types"));
    const auto& primary_type =
        TRY(member(*document, "primaryType", is_text, "missing primaryType"))->get_ref<const std::string&>();
    const auto& domain = *TRY(member(*document, "domain", is_object, "missing domain"));
    const auto& message = *TRY(member(*document, "message", is_object, "missing message"));
    if (is_for_the_exchange(primary_type, domain))
        return unsupported("HyperCore requires the dedicated complete-action request format");

    auto types = TRY(Types::read(declared));
    const auto* domain_type = types.find("EIP712Domain");
    const auto* type = types.find(primary_type);
    if (domain_type == nullptr)
        return malformed("missing EIP712Domain type");
    // The domain's type can't serve as the message's type as well.
    if (type == nullptr || type == domain_type)
        return malformed("primaryType not defined");
    if (!is_standard(*domain_type, domain))
        return unsupported("EIP712Domain is not the standard layout (name, version, chainId, verifyingContract, salt)");

    Typed typed{.primary_type = primary_type,
                .message_type = TRY(types.encode_type(*type)),
                .domain_type = TRY(types.encode_type(*domain_type))};
    // The renderer points at the types and at the rows inside the result, so both are created
    // before it.
    Renderer renderer(types, typed.rows);
    // Rendering the domain first puts its rows above those of the message.
    const auto separator = TRY(renderer.render_struct(*domain_type, domain, "domain", 0));
    const auto hash = TRY(renderer.render_struct(*type, message, "message", 0));
    // EIP-712 hashes the two bytes 0x19 0x01, then the domain's hash, then the message's hash.
    typed.digest = base::keccak256({base::ByteArray<2>{0x19, 0x01}, separator, hash});
    // This comes last because the domain, the message and the primary type were all read through
    // references into the document.
    typed.document = *std::move(document);
    return typed;
}

Result<SignPayload> sign(const Typed& typed, const Request&)
{
    return EthereumHash{typed.digest};
}

// Compared with the whole encoded type, so a Permit with another field name, type or order isn't
// taken for this one.
constexpr std::string_view permit =
    "Permit(address owner,address spender,uint256 value,uint256 nonce,uint256 deadline)";

Result<void> show(const Typed& typed, const Request& request, Review& review)
{
    review.title = "Typed data: " + typed.primary_type;
    review.action = ActionKind::TypedData;
    review.rows.push("Primary type", typed.primary_type);

    const auto& domain = typed.document.at("domain");
    // The message is recognised by its full encoded type and not by its name. Whether the domain's
    // type matches too is passed on to apply as a flag.
    const bool is_safe = typed.message_type == safe_tx::message_type;
    if (is_safe)
        TRY(safe_tx::apply({domain, typed.document.at("message"), typed.domain_type == safe_tx::domain_type}, request,
                           typed.rows, review));
    else
        review.rows.copy(typed.rows);

    // Of other messages the values are known, but not what a contract makes of them.
    const bool is_known = is_safe || typed.message_type == permit;
    // Even a known message stays partial if its domain leaves out the chain or the contract, as it
    // is then open where the message applies.
    if (!is_known || !domain.contains("chainId") || !domain.contains("verifyingContract"))
        review.rows.lower_to(Completeness::Partial);
    return {};
}

constexpr Entry<Typed> typed_data{
    .chain = ChainKind::Ethereum,
    .accounts = ethereum::accounts,
    .read = read,
    .sign = sign,
    .show = show,
};

} // namespace
} // namespace keldo_decode::eip712

namespace keldo_decode::ethereum
{

Result<TypedData> read_typed_data(base::ByteView document)
{
    const auto typed = TRY(eip712::read({.payload = document}));
    const auto& domain = typed.document.at("domain");
    const auto chain = domain.find("chainId");
    // The chain id is optional in a domain, and without one the result carries the digest alone.
    if (chain == domain.end())
        return TypedData{typed.digest};
    using quorvant_ethereum::abi::Type;
    // Encoding it the way it was hashed accepts the same forms, such as 1, "1" or "0x1", and gives
    // the same number for each.
    const auto number = TRY(eip712::encode({Type::Kind::Uint, 256}, "uint256", *chain, "domain.chainId")).word;
    // The word is big-endian, so a chain id that fits 64 bits leaves the first 24 bytes at zero.
    // The number 2^64 would set the last of those bytes and is refused below, where otherwise it
    // would be cut down to 0.
    const auto [unused, used] = std::pair(base::ByteView(number).first<24>(), base::ByteView(number).last<8>());
    if (std::ranges::any_of(unused, [](std::uint8_t byte) { return byte != 0; }))
        return malformed("invalid typed data chainId");
    return TypedData{typed.digest, base::read_big_endian<std::uint64_t>(used)};
}

} // namespace keldo_decode::ethereum

namespace keldo_decode::review
{

Result<std::uint64_t> ReviewStore::decode_eip712(const Request& request, std::uint64_t now)
{
    return insert(eip712::typed_data, request, now);
}

} // namespace keldo_decode::review
