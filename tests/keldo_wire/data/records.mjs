// Writes one valid body of every record, with all its fields and with as few as it needs, into records/.
// Run it in a folder of its own:  npm install cbor2@2 && cp .../records.mjs . && node records.mjs TARGET
import { encode, Tag } from "cbor2";
import { mkdirSync, writeFileSync } from "node:fs";

const target = process.argv[2];
mkdirSync(target, { recursive: true });

const bytes = (size, first = 1) => Uint8Array.from({ length: size }, (_, i) => (first + i) & 0xff);
const from = (text, size = 0) => Uint8Array.from([...Buffer.from(text, "latin1"), ...bytes(size)]);
const map = (fields) => new Map(Object.entries(fields).map(([key, value]) => [Number(key), value]));
const id = new Tag(37, bytes(16));
const path = (...numbers) => new Tag(304, map({ 1: numbers.flatMap((n) => [Math.abs(n), n < 0 || Object.is(n, -0)]) }));
const evm = path(-44, -60, -0, 0, 7);
const marked = new Tag(304, map({ 1: [44, true, 501, true], 2: 0xdeadbeef, 3: 2 }));

const p256 = Buffer.from("036b17d1f2e12c4247f8bce6e563a440f277037d812deb33a0f4a13945d898c296", "hex"); // the base point

const records = {
  envelope: [
    { 1: 1, 2: "eth-signature", 3: bytes(70), 4: bytes(16) },
    { 1: 1, 2: "keldo-refusal", 4: bytes(16), 5: 2, 6: "declined" },
  ],
  "crypto-psbt": [from("psbt\xff", 300)],
  psbt: [from("psbt\xff")],
  "zcash-pczt": [{ 1: from("PCZT", 300) }, { 1: from("PCZT") }],
  "zcash-accounts": [
    {
      1: bytes(32),
      2: [new Tag(49203, map({ 1: "uview1abc", 2: 2 ** 32 - 1, 3: "Savings" })), new Tag(49203, map({ 1: "", 2: 0 }))],
    },
    { 1: bytes(0), 2: [] },
  ],
  "sui-sign-request": [
    { 1: id, 2: bytes(70), 3: [path(-44, -784), marked], 4: [bytes(32), bytes(0)], 5: "origin" },
    { 2: bytes(0), 3: [path()], 4: [] },
  ],
  "sui-signature": [{ 1: id, 2: bytes(64), 3: new Uint8Array(p256) }, { 2: bytes(64), 3: bytes(32) }],
  "eth-sign-request": [
    { 1: id, 2: bytes(40), 3: 4, 4: 2n ** 64n - 1n, 5: evm, 6: bytes(20), 7: "https://app.example" },
    { 2: bytes(0), 3: 1, 5: path() },
  ],
  "eth-signature": [{ 1: id, 2: bytes(65), 3: "phone" }, { 2: bytes(65) }],
  "sol-sign-request": [
    { 1: id, 2: bytes(300), 3: marked, 4: bytes(32), 5: "", 6: 1 },
    { 2: bytes(0), 3: path(-44, -501), 6: 2 },
  ],
  "sol-signature": [{ 1: id, 2: bytes(64) }, { 2: bytes(64) }],
  "near-sign-request": [
    { 1: id, 2: [bytes(3), bytes(0)], 3: path(-44, -397, -0), 4: "alice.near", 5: "https://app.example" },
    { 2: bytes(0), 3: path(-44) },
  ],
  "near-signature": [{ 1: id, 2: [bytes(64), bytes(3310, 2)] }, { 2: [bytes(64)] }],
  "keldo-near-nep413-request": [
    {
      1: id, 2: "Grüße", 3: bytes(32), 4: "intents.near", 5: "https://app.example/done", 6: path(-44, -397), 7: "alice.near",
      8: "origin",
    },
    { 1: id, 2: "", 3: bytes(32), 4: "", 6: path(), 7: "" },
  ],
  "keldo-near-nep413-signature": [{ 1: id, 2: bytes(64), 3: bytes(32) }],
  "cosmos-sign-request": [
    { 1: id, 2: bytes(90), 3: 2, 4: [path(-44, -118), marked], 5: ["cosmos1abc", ""], 6: "origin" },
    { 2: bytes(0), 3: 1, 4: [path()], 5: [] },
  ],
  "cosmos-signature": [{ 1: id, 2: bytes(64), 3: bytes(33) }, { 2: bytes(64), 3: bytes(0) }],
  "tron-sign-request": [
    { 1: id, 2: bytes(80), 3: 2, 4: path(-44, -195), 5: bytes(21), 6: "origin" },
    { 2: bytes(0), 3: 1, 4: path() },
  ],
  "tron-signature": [{ 1: id, 2: bytes(65) }, { 2: bytes(65) }],
  "keldo-pq-signature": [{ 1: id, 2: 1, 3: bytes(3309), 4: bytes(1952) }],
  "keldo-pq-public-key": [{ 1: 1, 2: bytes(1952), 3: path(-44, -118), 4: "Savings" }],
};

for (const [name, bodies] of Object.entries(records))
  bodies.forEach((body, i) => writeFileSync(`${target}/${name}${i ? ".least" : ""}`, encode(body instanceof Uint8Array ? body : map(body))));
