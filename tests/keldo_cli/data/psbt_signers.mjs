// Makes psbt_signers.json: PSBTs as rust-bitcoin writes them, with what BDK answers and what phones could make of that.
// npm install @bitgo/wasm-miniscript@1 @metamask/bitcoindevkit@0.1 @scure/bip32@2
// node --experimental-wasm-modules psbt_signers.mjs
import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import { Descriptor, Psbt } from "@bitgo/wasm-miniscript";
import * as bdk from "@metamask/bitcoindevkit";
import { HDKey } from "@scure/bip32";

const bytes = (...parts) => Buffer.concat(parts.map((part) => (typeof part === "string" ? Buffer.from(part, "hex") : Buffer.from(part))));
const hex = (data) => Buffer.from(data).toString("hex");
const u32 = (number) => new Uint8Array(Uint32Array.of(number).buffer);
const u64 = (number) => new Uint8Array(BigUint64Array.of(BigInt(number)).buffer);
const sized = (data) => bytes(data.length < 0xfd ? [data.length] : [0xfd, data.length & 255, data.length >> 8], data);
const sha256 = (data) => createHash("sha256").update(data).digest();

// Three people, and ways to hold coins: a descriptor has the private key of whoever signs by it.
const test_network = { private: 0x04358394, public: 0x043587cf };
const [own, other, third] = [1, 2, 3].map((number) => HDKey.fromMasterSeed(new Uint8Array(32).fill(number), test_network));
const nobody = "50929b74c1a04954b78b4b6035e97a5e078a5a0f28ec96d547bfee9ace803ac0"; // a key that has no private one
const by = {
    "P2PKH": (key) => `pkh(${key(own)})`,
    "P2WPKH": (key) => `wpkh(${key(own)})`,
    "P2WPKH in P2SH": (key) => `sh(wpkh(${key(own)}))`,
    "P2WPKH of another": (key) => `wpkh(${key(other)})`,
    "P2WPKH in P2SH of another": (key) => `sh(wpkh(${key(other)}))`,
    "two of three": (key) => `wsh(sortedmulti(2,${key(own)},${key(other)},${key(third)}))`,
    "two of three by leaves": (key) =>
        `tr(${nobody},{multi_a(2,${key(own)},${key(other)}),{multi_a(2,${key(own)},${key(third)}),multi_a(2,${key(other)},${key(third)})}})`,
    "Taproot": (key) => `tr(${key(own)})`,
    "Taproot by a key's hash": (key) => `tr(${key(third)},{pkh(${key(own)}),pk(${key(other)})})`,
};
const descriptor = (kind, chain, signer) =>
    by[kind]((key) => `${key === signer ? key.privateExtendedKey : key.publicExtendedKey}/${chain}/*`);
const first = (kind, chain) => Descriptor.fromString(descriptor(kind, chain), "derivable").atDerivationIndex(0);

// The document as maps from keys to values, which the libraries don't let anybody touch.
function change(psbt, edit) {
    let at = 5;
    const take = (size) => psbt.subarray(at, (at += size));
    const take_sized = () => {
        const size = take(1)[0];
        return hex(take(size < 0xfd ? size : Buffer.from(take(2)).readUInt16LE()));
    };
    const maps = [];
    while (at < psbt.length) {
        const map = new Map();
        for (let key; (key = take_sized()) !== ""; )
            map.set(key, take_sized());
        maps.push(map);
    }
    edit(...maps);
    return write(maps);
}
const write = (maps) =>
    bytes("70736274ff", ...maps.flatMap((map) => [...[...map].flat().map((part) => sized(bytes(part))), [0]]));

const coin = (kind) => bytes(u64(100_000), sized(first(kind, 0).scriptPubkey()));
// The transaction that made it.
const previous = (coin) => bytes(u32(2), [1], new Uint8Array(36), [0], u32(1), [1], coin, u32(0));

// Spends a coin of each kind, and has change of the first.
function request(...kinds) {
    const coins = kinds.map(coin);
    const outputs = [bytes(u64(60_000), "16", "0014", "07".repeat(20)), bytes(u64(30_000), sized(first(kinds[0], 1).scriptPubkey()))];
    const transaction = bytes(u32(2), [kinds.length],
        ...coins.flatMap((each) => [sha256(sha256(previous(each))), u32(0), [0], u32(0xfffffffd)]), [outputs.length], ...outputs, u32(800_000));
    const inputs = kinds.map((kind, i) => new Map([kind === "P2PKH" ? ["00", hex(previous(coins[i]))] : ["01", hex(coins[i])]]));
    const psbt = Psbt.deserialize(write([new Map([["00", hex(transaction)]]), ...inputs, ...outputs.map(() => new Map())]));
    kinds.forEach((kind, i) => psbt.updateInputWithDescriptor(i, first(kind, 0)));
    psbt.updateOutputWithDescriptor(1, first(kinds[0], 1));
    return psbt.serialize();
}

function sign(psbt, kind, { signer = own, final = true } = {}) {
    const wallet = bdk.Wallet.create("regtest", descriptor(kind, 0, signer), descriptor(kind, 1, signer));
    wallet.reveal_next_address("external");
    wallet.reveal_next_address("internal");
    const options = new bdk.SignOptions();
    options.trust_witness_utxo = true;
    options.allow_all_sighashes = true;
    options.try_finalize = final;
    const document = bdk.Psbt.from_string(Buffer.from(psbt).toString("base64"));
    wallet.sign(document, options);
    return Buffer.from(document.toString(), "base64");
}
const partly = { final: false };
const signed = (kind, how) => [request(kind), sign(request(kind), kind, how)];

// An answer that comes as codes is judged like one over a session, unless `byCodes` has another refusal for it.
const rows = [];
const add = (name, [asked, answer], judgement) => rows.push({ name, request: hex(asked), answer: hex(answer), ...judgement });
const changed = "PSBT response changed original transaction or review metadata";
const not_as_codes = { byCodes: changed };

// BDK leaves out whose keys the change has, once everything is signed.
const hashed = "Taproot by a key's hash";
for (const kind of ["P2PKH", "P2WPKH", "P2WPKH in P2SH", "Taproot", hashed])
    add(`${kind}, final`, signed(kind));
add(hashed, signed(hashed, partly));

// What else signers add to what describes a payment, or leave out.
const [payment, paid] = signed("P2WPKH", partly);
const keep = (map, ...types) => [...map.keys()].forEach((key) => types.includes(key.slice(0, 2)) || map.delete(key));
const nameless = change(payment, (global, input, payee, rest) => { keep(input, "01"); keep(rest); });
const noted = change(payment, (global, input) => input.set("fc046465736b00", "01"));
const coinless = change(payment, (global, input) => input.clear());
const with_version = (psbt) => change(psbt, (global) => global.set("fb", "00000000"));
add("forgets whose keys there are before all is signed",
    [payment, change(paid, (global, input, payee, rest) => keep(rest))], not_as_codes);
add("says whose keys there are", [nameless, sign(nameless, "P2WPKH", partly)], not_as_codes);
add("says which coin is spent", [coinless, paid], { ...not_as_codes, unverified: true });
add("drops the notes of others", [noted, sign(noted, "P2WPKH")], not_as_codes);
add("says the usual version", [payment, with_version(paid)]);
add("doesn't say the usual version", [with_version(payment), paid]);
// Electrum does this.
add("says that there is no script beside the witness",
    [payment, change(sign(payment, "P2WPKH"), (global, input) => input.set("07", ""))]);
add("says itself that it may leave the outputs open",
    [payment, sign(change(payment, (global, input) => input.set("03", "82000000")), "P2WPKH", partly)],
    { refusal: "an added PSBT signature doesn't cover what its input declares", ...not_as_codes });

// Scripts that only the answer has. In the second case, somebody else signs the input as if it spent a coin of their
// own.
const scriptless = (kind) => change(request(kind), (global, input) => keep(input, "01"));
const spending = (psbt, kind) => change(psbt, (global, input) => input.set("01", hex(coin(kind))));
const nested = scriptless("P2WPKH in P2SH");
const theirs = sign(spending(nested, "P2WPKH in P2SH of another"), "P2WPKH in P2SH of another", { signer: other, final: false });
add("brings the scripts", [scriptless("two of three"), sign(scriptless("two of three"), "two of three", partly)], not_as_codes);
add("brings a script that isn't the output's", [nested, spending(theirs, "P2WPKH in P2SH")],
    { refusal: "an added PSBT signature is by a key that can't spend its input", ...not_as_codes });

// Others signed before.
const values = (psbt, type) => {
    let found;
    change(psbt, (global, input) => (found = [...input].filter(([key]) => key.startsWith(type)).map(([, value]) => value)));
    return found;
};
const second = (kind) => {
    const begun = sign(request(kind), kind, { signer: other, final: false });
    return [begun, sign(begun, kind)];
};
const [begun] = second("two of three");
const [earlier] = values(begun, "02"), [script] = values(begun, "05");
const [own_one] = values(signed("two of three", partly)[1], "02");
const spent_by = (...signatures) => [begun, change(begun, (global, input) => {
    keep(input, "01");
    input.set("08", hex(bytes([signatures.length + 2, 0], ...[...signatures, script].map((item) => sized(bytes(item))))));
})];
add("two of three, final", second("two of three"));
add("two of three by one of three leaves, final", second("two of three by leaves"));
const too_few = "a PSBT input is final with fewer signatures than it needs";
add("two of three, final without the earlier signature", spent_by(own_one, own_one), { refusal: too_few });
add("two of three, final with the earlier signature alone", spent_by(earlier, earlier), { refusal: too_few });

const joined = sign(request("P2WPKH", "P2WPKH of another"), "P2WPKH of another", { signer: other });
const both = sign(joined, "P2WPKH");
add("beside another's coin", [joined, both]);
add("removes another's witness", [joined, change(both, (global, mine, others) => others.delete("08"))], { refusal: changed });
add("alters another's witness",
    [joined, change(both, (global, mine, others) => others.set("08", others.get("08") + "00"))], { refusal: changed });

writeFileSync("psbt_signers.json", "[\n" + rows.map((row) => JSON.stringify(row)).join(",\n") + "\n]\n");
