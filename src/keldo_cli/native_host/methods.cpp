/*
 * Carries out the requests of the extension. The dispatcher finds the row of a method by its name,
 * and the function in that row turns the JSON parameters into the handler's struct, applies the
 * row's guards and calls the handler. What has to last from one request to the next stands in the
 * host: an invitation between pairQr and pairStart, a prepared request or a QR session until its
 * signature comes, and slots that gather scanned frames. Handlers take such state out or leave it
 * in place on failure, which decides whether the extension may try again.
 */
#include "base/json_record.h"
#include "keldo_cli/account_sync.h"
#include "keldo_cli/bluetooth.h"
#include "keldo_cli/cancel.h"
#include "keldo_cli/clock.h"
#include "keldo_cli/coordinator.h"
#include "keldo_cli/coordinator/receive.h"
#include "keldo_cli/files.h"
#include "keldo_cli/hypercore.h"
#include "keldo_cli/identifier.h"
#include "keldo_cli/native_host/accounts.h"
#include "keldo_cli/native_host/host.h"
#include "keldo_cli/native_host/pairing.h"
#include "keldo_cli/pin.h"
#include "keldo_cli/text.h"
#include "keldo_cli/version.h"
#include "keldo_wire/entropy.h"

#include <algorithm>
#include <iterator>
#include <memory>

// What an extension can ask for: the table stands at the end, one row for each method.
namespace keldo_cli::native_host
{
namespace
{

namespace json = base::json;
using account_sync::AccountStore;
using keldo_wire::account_export::ExportRequest;
using keldo_wire::account_sync::AddressSyncRequest;
using keldo_wire::account_sync::AddressSyncRequestV2;
using keldo_wire::account_sync::SharedAddressSync;
using keldo_wire::handshake::PairingInvite;
using keldo_wire::qr::UrType;

// The parameters.

struct Empty {
    static const json::Record record;
};
// The parameters still have to be an object here, because Request::parse asks for one with every
// method.
const json::Record Empty::record{"Empty", {}};

struct Name {
    std::string name;
    static const json::Record record;
};
constexpr json::Field name_fields[] = {json::field<&Name::name>("name")};
const json::Record Name::record{"Name", name_fields};

struct Pair {
    std::string name;
    std::optional<std::string> device;
    static const json::Record record;
};
constexpr json::Field pair_fields[] = {json::field<&Pair::name>("name"), json::field<&Pair::device>("device")};
const json::Record Pair::record{"Pair", pair_fields};

struct PeerTarget {
    std::string peer;
    static const json::Record record;
};
constexpr json::Field peer_fields[] = {json::field<&PeerTarget::peer>("peer")};
const json::Record PeerTarget::record{"PeerTarget", peer_fields};

struct Receive {
    std::string peer;
    std::optional<std::string> device;
    static const json::Record record;
};
constexpr json::Field receive_fields[] = {json::field<&Receive::peer>("peer"), json::field<&Receive::device>("device")};
const json::Record Receive::record{"Receive", receive_fields};

struct BleSign {
    std::string token;
    Receive from;
    static const json::Record record;
};
// Flattened, so token, peer and device stand side by side in one object, with no "from" around the
// last two.
constexpr json::Field ble_sign_fields[] = {json::field<&BleSign::token>("token"), json::flattened<&BleSign::from>()};
const json::Record BleSign::record{"BleSign", ble_sign_fields};

struct SyncReceive {
    Receive from;
    std::optional<bool> include_metadata;
    static const json::Record record;
};
constexpr json::Field sync_receive_fields[] = {json::flattened<&SyncReceive::from>(),
                                               json::field<&SyncReceive::include_metadata>("includeMetadata")};
const json::Record SyncReceive::record{"SyncReceive", sync_receive_fields};

// Its row sets no token guard, as the token belongs to the QR session and not to the prepared
// request; cancel_qr_signing compares it itself.
struct Token {
    std::string token;
    static const json::Record record;
};
constexpr json::Field token_fields[] = {json::field<&Token::token>("token")};
const json::Record Token::record{"Cancel", token_fields};

struct Frame {
    std::string frame;
    static const json::Record record;
};
constexpr json::Field frame_fields[] = {json::field<&Frame::frame>("frame")};
const json::Record Frame::record{"Frame", frame_fields};

// Serves two methods whose tokens differ: for scanResponse, the guard compares it with the
// prepared request, for receiveQrSigning, the handler asks the QR session.
struct Scan {
    std::string token;
    std::string frame;
    static const json::Record record;
};
constexpr json::Field scan_fields[] = {json::field<&Scan::token>("token"), json::field<&Scan::frame>("frame")};
const json::Record Scan::record{"Scan", scan_fields};

struct Import {
    std::string cbor_hex;
    static const json::Record record;
};
constexpr json::Field import_fields[] = {json::field<&Import::cbor_hex>("cborHex")};
const json::Record Import::record{"Import", import_fields};

struct Address {
    std::string account_export_hex;
    std::optional<std::string> prefix;
    static const json::Record record;
};
constexpr json::Field address_fields[] = {json::field<&Address::account_export_hex>("accountExportHex"),
                                          json::field<&Address::prefix>("prefix")};
const json::Record Address::record{"Address", address_fields};

struct ListSynced {
    std::optional<std::uint64_t> offset;
    std::optional<std::uint64_t> limit;
    static const json::Record record;
};
constexpr json::Field list_fields[] = {json::field<&ListSynced::offset>("offset"),
                                       json::field<&ListSynced::limit>("limit")};
const json::Record ListSynced::record{"ListSynced", list_fields};

struct RenameAccount {
    std::string account_id;
    std::optional<std::string> display_name;
    static const json::Record record;
};
constexpr json::Field rename_fields[] = {json::field<&RenameAccount::account_id>("accountId"),
                                         json::field<&RenameAccount::display_name>("displayName")};
const json::Record RenameAccount::record{"RenameAccount", rename_fields};

// Checks of single parameters.

Outcome<void> check_label(std::string_view text, std::size_t max_bytes, std::string_view refusal)
{
    // The limit is in bytes, so a name in a script with longer characters may have fewer than 64
    // of them.
    if (text.empty() || !text::is_plain(text, max_bytes))
        return refuse(refusal);
    return {};
}

Outcome<void> validate_name(std::string_view name)
{
    return check_label(name, 64, "invalid pairing name");
}

Outcome<void> validate_peer(std::string_view peer)
{
    return check_label(peer, 256, "invalid peer");
}

// A phone within reach.
struct Reached {
    home::Pairing pairing;
    std::unique_ptr<transport::Transport> link;
};

// Loads the pairing first, so that one which can't be loaded fails before a connection is tried.
// The connection gets the time that the session has left, and none is tried once that is over.
Outcome<Reached> reach(const Host& host, const Receive& from)
{
    auto pairing = TRY(host.home.load_pairing(from.peer));
    auto link = TRY(transport::BleCentral::connect(from.device, TRY(host.remaining())));
    return Reached{std::move(pairing), std::move(link)};
}

// What a phone's owner chose to share, and whose phone it was.
template<class Record>
struct Shared {
    Record record;
    home::Peer phone;
};

// The caller names both types: Request decides what the phone is asked, Record what its answer is
// read as. Name and device are checked before the home or the radio is touched. The phone comes
// back with the record because save_sync notes its fingerprint as the source.
template<class Record, class Request>
Outcome<Shared<Record>> ask_phone(const Host& host, const Receive& from)
{
    TRY(validate_peer(from.peer));
    TRY(identifier::validate_device(from.device));
    auto [pairing, link] = TRY(reach(host, from));
    keldo_wire::entropy::OsEntropy entropy;
    auto record = TRY(coordinator::receive<Request>(pairing.key, pairing.phone.pin(), *link, entropy));
    return Shared<Record>{std::move(record), std::move(pairing.phone)};
}

Outcome<Value> info(Host&, const Empty&)
{
    auto capabilities = signing::capabilities();
    // Puts the two transports in front: if signing offers "a" and "b", the extension sees "qr",
    // "ble", "a", "b", "hypercore".
    capabilities.insert(capabilities.begin(), {"qr", "ble"});
    capabilities.push_back("hypercore");
    return Value{{"protocolVersion", 1}, {"version", version}, {"capabilities", std::move(capabilities)}};
}

// Phones.

Value peer_entry(const home::Peer& peer)
{
    return {{"name", peer.name}, {"fingerprint", peer.fingerprint_hex()}};
}

Outcome<Value> peer_entries(const Home& home)
{
    auto entries = Value::array();
    const auto book = TRY(home.load_peers());
    for (const auto& peer : book.peers())
        entries.push_back(peer_entry(peer));
    return entries;
}

Outcome<Value> peers(Host& host, const Empty&)
{
    return Value{{"peers", TRY(peer_entries(host.home))}};
}

Outcome<Value> forget_peer(Host& host, const PeerTarget& target)
{
    TRY(validate_peer(target.peer));
    // An invitation goes away when pairStart takes it; a prepared request when bleSign or
    // scanResponse uses it up, or when a token check finds it expired.
    if (host.invitation || host.prepared)
        return refuse("cannot forget a peer while pairing or signing is pending");
    const auto removed = TRY(host.home.forget_peer(target.peer));
    // The list is read again after the removal, so the extension can replace its own with it.
    return Value{{"removed", peer_entry(removed)}, {"peers", TRY(peer_entries(host.home))}};
}

Outcome<Value> pair_qr(Host& host, const Name& asked)
{
    TRY(validate_name(asked.name));
    if (host.invitation)
        return refuse("pairing invitation already pending");
    keldo_wire::entropy::OsEntropy entropy;
    // The first pairing creates the identity, later ones load it; the invitation carries its
    // public key either way.
    const bool is_new = !files::exists(host.home.identity_path()).value_or(false);
    const auto key = is_new ? TRY(host.home.init_identity(false, entropy)) : TRY(host.home.load_identity());
    auto invitation = TRY(PairingInvite::make(key.public_key(), asked.name, entropy));
    auto frames = TRY(keldo_wire::qr::encode_parts(UrType::KeldoPair, TRY(invitation.qr()).to_cbor()));
    // Kept once the frames exist: if encoding fails, nothing is pending and pairQr can be asked
    // again.
    host.invitation = std::move(invitation);
    return Value{{"frames", std::move(frames)}, {"urType", UrType(UrType::KeldoPair).as_str()}};
}

Outcome<Value> pair_start(Host& host, const Pair& asked)
{
    TRY(validate_name(asked.name));
    TRY(identifier::validate_device(asked.device));
    if (!host.invitation)
        return refuse("pairQr required before pairStart");
    // Taken out before the steps that may fail, so an invitation serves one attempt and a failed
    // pairing starts over with pairQr. A bad name or device was refused above and leaves it
    // pending.
    auto invitation = *std::exchange(host.invitation, std::nullopt);
    const auto key = TRY(host.home.load_identity());
    // Stands before the connection, so that a home which can't take the phone is noticed before
    // anybody compares words.
    TRY(check_pinnable(host.home));
    const auto link = TRY(transport::BleCentral::connect(asked.device, TRY(host.remaining())));
    // While the pairing runs, the prompt receives the extension's next messages from the host
    // itself; serve sees none of them until this handler returns.
    NativePrompt prompt(host);
    keldo_wire::entropy::OsEntropy entropy;
    const auto phone = TRY(coordinator::pair(key, invitation, *link, prompt, entropy));
    // The browser may have gone while the phone was answering; the phone isn't pinned then.
    if (cancelled)
        return refuse("native job cancelled");
    const auto pinned = TRY(pin(host.home, key, phone, asked.name));
    return Value{{"stage", "paired"}, {"peer", peer_entry(pinned.peer)}};
}

// Signing.

Outcome<Value> prepare(Host& host, const signing::Prepare& asked)
{
    auto prepared = TRY(signing::Prepared::make(asked, now()));
    const auto& [type, body] = prepared.request.message();
    Value result = {{"token", prepared.token},
                    {"urType", type.as_str()},
                    {"frames", TRY(keldo_wire::qr::encode_parts(type, body))},
                    {"expiresAt", prepared.expires_at}};
    // Stands before the host is changed, so a result that is too large leaves no request pending.
    TRY(qr_signing::check_output(result, "QR request exceeds native output limit"));
    // A new slot for each request, made for the type of code that answers it, so no frames of an
    // earlier request are left in it.
    host.answer = scan::Slot(prepared.request.type().answer.type);
    host.prepared = std::move(prepared);
    // Without this, a request prepared 290 s into a session of 300 s would have 10 s left for its
    // answer.
    host.extend(std::chrono::seconds(signing::lifetime));
    return result;
}

Outcome<Value> ble_sign(Host& host, const BleSign& asked)
{
    TRY(validate_peer(asked.from.peer));
    TRY(identifier::validate_device(asked.from.device));
    // The token guard of the row has made sure that there is a value. Taking it out allows one
    // attempt over Bluetooth: if connecting, the exchange or the check of the answer fails, a new
    // preparation is needed.
    auto prepared = *std::exchange(host.prepared, std::nullopt);
    const auto [pairing, link] = TRY(reach(host, asked.from));
    keldo_wire::entropy::OsEntropy entropy;
    auto answer =
        TRY(coordinator::exchange(pairing.key, pairing.phone.pin(), prepared.request.release(), *link, entropy));
    // The guard compared the time before the phone was reached, and its owner may have taken long
    // to approve, so the expiry is checked again.
    if (now() >= prepared.expires_at)
        return refuse("signing preparation expired");
    return Value{{"signature", TRY(prepared.verify(std::move(answer)))}};
}

// The answer to a frame that was taken but doesn't complete its code yet; the extension goes on
// scanning.
Value incomplete()
{
    return {{"status", "incomplete"}};
}

Outcome<Value> scan_response(Host& host, const Scan& scanned)
{
    // Both the slot and the prepared request have values here: the token guard refuses when
    // nothing is prepared, and prepare sets the two together.
    auto body = TRY(host.answer->receive(scanned.frame));
    if (!body)
        return incomplete();
    // Codes of another request may have come first, so only the right answer ends the waiting.
    const auto type = host.prepared->request.type().answer.type;
    // A failed check returns from here with the request still pending, so that scanning can go on
    // under the same token.
    auto signature = TRY(host.prepared->verify({type, *std::move(body)}));
    host.prepared.reset();
    return Value{{"status", "complete"}, {"signature", std::move(signature)}};
}

Outcome<Value> prepare_qr_signing(Host& host, const qr_signing::Prepare& asked)
{
    auto session = TRY(qr_signing::Session::prepare(host.home, asked, now()));
    // Taken before the session is moved into the host.
    auto offer = session.offer();
    host.qr_session = std::move(session);
    host.extend(std::chrono::seconds(qr_signing::lifetime));
    return offer;
}

Outcome<Value> receive_qr_signing(Host& host, const Scan& scanned)
{
    if (!host.qr_session)
        return refuse("no QR signing pending");
    // Expired sessions are dropped before the token is compared, whatever token came, so that they
    // don't block the next preparation.
    if (host.qr_session->is_expired(now())) {
        host.qr_session.reset();
        return refuse("QR signing expired");
    }
    TRY(host.qr_session->check(scanned.token, now()));
    auto answer = TRY(host.qr_session->receive(scanned.frame));
    if (!answer)
        return incomplete();
    // Removed before finishing: unlike in scan_response, a complete answer uses the session up
    // even if finishing it fails. A wrong token or a refused frame above leaves it pending.
    const auto session = *std::exchange(host.qr_session, std::nullopt);
    return session.finish(host.home, *std::move(answer));
}

Outcome<Value> cancel_qr_signing(Host& host, const Token& asked)
{
    // A missing session and a wrong token get the same refusal. The expiry isn't looked at, so a
    // session that has run out can be cancelled, too.
    if (!host.qr_session || !host.qr_session->has_token(asked.token))
        return refuse("unknown QR signing token");
    host.qr_session.reset();
    return Value{{"cancelled", true}};
}

// Accounts.

Outcome<Value> account_result(const AccountExport& account)
{
    return Value{{"account", TRY(public_account(account))}};
}

Outcome<Value> import_account(Host&, const Import& import)
{
    return account_result(TRY(signing::import(import.cbor_hex)));
}

Outcome<Value> account_address(Host&, const Address& asked)
{
    const auto account = TRY(signing::import(asked.account_export_hex));
    return Value{{"address", TRY(signing::address(account, asked.prefix))}};
}

Outcome<Value> receive_account(Host& host, const Receive& from)
{
    // Passes on the record alone; the answer doesn't say which phone it came from.
    return account_result(TRY(ask_phone<AccountExport, ExportRequest>(host, from)).record);
}

Outcome<Value> import_frame(Host& host, const Frame& scanned)
{
    // The slot is kept in the host, because the frames of one code arrive in separate requests.
    const auto body = TRY(host.accounts.receive(scanned.frame));
    if (!body)
        return incomplete();
    auto account = TRY(public_account(TRY(AccountExport::from_cbor(*body))));
    return Value{{"status", "complete"}, {"account", std::move(account)}};
}

// The last step of all three ways to get a sync. Both checks stand right before the merge, so that
// a job nobody waits for, or one that ran out of time during a transfer, leaves the store as it
// was.
Outcome<Value> save_sync(const Host& host, const SharedAddressSync& sync, const account_sync::ImportSource& source)
{
    if (cancelled)
        return refuse("native job cancelled");
    TRY(host.remaining());
    return json::write(TRY(AccountStore(host.home).merge_shared(sync, source)));
}

Outcome<Value> receive_sync(Host& host, const SyncReceive& asked)
{
    // Both instances have the same signature, so one can be picked as a function pointer. They
    // differ in the question to the phone, not in the type of its answer; without the parameter,
    // the request without metadata is sent.
    const auto ask = asked.include_metadata.value_or(false) ? ask_phone<SharedAddressSync, AddressSyncRequestV2>
                                                            : ask_phone<SharedAddressSync, AddressSyncRequest>;
    const auto [sync, phone] = TRY(ask(host, asked.from));
    return save_sync(host, sync, account_sync::Bluetooth{phone.fingerprint_hex()});
}

Outcome<Value> sync_accounts(Host& host, const Import& import)
{
    // Counts hex digits, two for a byte, so the sync itself may have 131,072 bytes. Checked before
    // anything is decoded.
    constexpr std::size_t max_sync_hex = 262'144;
    if (import.cbor_hex.size() > max_sync_hex)
        return refuse("address sync exceeds size bound");
    const auto body = TRY(signing::bytes(import.cbor_hex));
    return save_sync(host, TRY(SharedAddressSync::from_cbor(body)), account_sync::Qr());
}

Outcome<Value> import_sync_frame(Host& host, const Frame& scanned)
{
    const auto body = TRY(host.syncs.receive(scanned.frame));
    if (!body)
        return incomplete();
    return save_sync(host, TRY(SharedAddressSync::from_cbor(*body)), account_sync::Qr());
}

Outcome<Value> list_synced_accounts(Host& host, const ListSynced& page)
{
    // Without parameters, this is the first page of 25; an offset of 50 alone gives up to 25
    // accounts from there.
    return AccountStore(host.home).list(page.offset.value_or(0), page.limit.value_or(25), sync_browser_account);
}

Outcome<Value> rename_account(Host& host, const RenameAccount& asked)
{
    TRY(AccountStore(host.home).set_display_name(asked.account_id, asked.display_name));
    return Value{{"status", "complete"}};
}

Outcome<Value> hypercore_operation(Host& host, const json::Boxed& operation)
{
    // The parameters are handed on as they came, in a copy because they are const here. The slot
    // comes from the host, so it lasts from one operation to the next.
    return hypercore::dispatch(host.home, Value(*operation), host.hypercore_answers);
}

// What is checked before a method does anything, in this order.
struct Guards {
    bool nothing_pending = false; // no request may wait for its signature; checked before the parameters
    bool token = false;           // the parameters have to hold the token of the prepared request
    // Takes one from a budget that all rows with this guard share for the whole session, whether
    // or not the frame turns out to be useful.
    bool counts_frame = false;
};

struct Method {
    std::string_view name;
    Guards guards;
    // Gets the guards as an argument, because a lambda that captured them couldn't become a plain
    // function pointer.
    Outcome<Value> (*run)(Host& host, const Guards& guards, Value&& params);
};

// Used inside decltype, where matching a handler's signature yields its parameter type: BleSign
// for ble_sign. It is never called and needs no body.
template<class Params>
Params params_of(Outcome<Value> (*)(Host&, const Params&));

// Makes the row of a handler. Parameters are read first, then the token is compared, then a frame
// is spent, so neither malformed parameters nor a wrong token cost a frame. The token guard works
// for parameter types with a member of exactly that name; with others, setting it has no effect.
template<auto Handler>
constexpr Method method(std::string_view name, Guards guards = {})
{
    return {name, guards, [](Host& host, const Guards& needed, Value&& value) -> Outcome<Value> {
                const auto params = TRY(stated(json::from_value<decltype(params_of(Handler))>(std::move(value))));
                if constexpr (requires { params.token; })
                    TRY(needed.token ? host.check_token(params.token) : Outcome<void>());
                if (needed.counts_frame)
                    TRY(host.scanned.spend());
                return Handler(host, params);
            }};
}

// Names are matched exactly and the first match counts, so they have to differ. A handler that
// dereferences the prepared request needs the token guard in its row.
constexpr Method methods[] = {
    method<info>("info"),
    method<peers>("peers"),
    method<forget_peer>("forgetPeer"),
    method<pair_qr>("pairQr"),
    method<pair_start>("pairStart"),
    method<prepare>("prepare", {.nothing_pending = true}),
    method<ble_sign>("bleSign", {.token = true}),
    method<scan_response>("scanResponse", {.token = true, .counts_frame = true}),
    method<prepare_qr_signing>("prepareQrSigning", {.nothing_pending = true}),
    method<receive_qr_signing>("receiveQrSigning"), // its session has a token and a count of its own
    method<cancel_qr_signing>("cancelQrSigning"),
    method<import_account>("importAccount"),
    method<import_frame>("importFrame", {.counts_frame = true}),
    method<receive_account>("receiveAccount"),
    method<account_address>("accountAddress"),
    method<receive_sync>("receiveSync"),
    method<sync_accounts>("syncAccounts"),
    method<import_sync_frame>("importSyncFrame", {.counts_frame = true}),
    method<list_synced_accounts>("listSyncedAccounts"),
    method<rename_account>("companion.accounts.rename"),
    method<hypercore_operation>("hypercore"),
};

} // namespace

Outcome<Value> dispatch(Host& host, Request&& request)
{
    // Requests that were still waiting when the input ended come through here and aren't begun.
    if (cancelled)
        return refuse("native job cancelled");
    TRY(host.remaining());
    const auto* const found = std::ranges::find(methods, request.method, &Method::name);
    if (found == std::end(methods))
        return refuse("unsupported native method");
    // Looks at both kinds of signing, so that a prepared request and a QR session can't be pending
    // together.
    if (found->guards.nothing_pending && (host.prepared || host.qr_session))
        return refuse("a signing request is already pending");
    // Kept for NativePrompt, which sends its question under this id while the job still runs.
    host.request_id = std::move(request.id);
    return found->run(host, found->guards, std::move(*request.params));
}

} // namespace keldo_cli::native_host
