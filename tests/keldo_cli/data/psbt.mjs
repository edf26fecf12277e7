// Makes psbt.json: PSBTs as a desktop sends them, with the answers of honest and of dishonest signers.
// npm install @scure/btc-signer@2; node psbt.mjs
import { writeFileSync } from "node:fs";
import * as btc from "@scure/btc-signer";
import { pubECDSA, pubSchnorr } from "@scure/btc-signer/utils.js";

const { SigHash } = btc;
const secret = (number) => new Uint8Array(32).fill(number);
const [own, other, third] = [1, 2, 3].map(secret);
const key = (of) => pubECDSA(of);
const x = (of) => pubSchnorr(of);
const hex = (bytes) => Buffer.from(bytes).toString("hex");

const two_of_three = btc.p2ms(2, [own, other, third].map(key));
const leaf = btc.p2tr(x(third), btc.p2tr_pk(x(own)), btc.NETWORK, true);
const spends = {
    "P2PKH": btc.p2pkh(key(own)),
    "P2WPKH": btc.p2wpkh(key(own)),
    "P2WPKH in P2SH": btc.p2sh(btc.p2wpkh(key(own))),
    "two of three in P2SH": btc.p2sh(two_of_three),
    "two of three in P2WSH": btc.p2wsh(two_of_three),
    "Taproot by key": btc.p2tr(x(own)),
    "Taproot by script": leaf,
};

// The output that an input spends, within its whole transaction: older scripts want to see that.
function previous(script) {
    const transaction = new btc.Transaction({ allowUnknownOutputs: true });
    transaction.addInput({ txid: "11".repeat(32), index: 0, finalScriptSig: new Uint8Array(), sequence: 1 });
    transaction.addOutput({ script: btc.p2wpkh(key(third)).script, amount: 5n });
    transaction.addOutput({ script, amount: 100_000n });
    return transaction;
}

function input(spend, sighashType) {
    const transaction = previous(spend.script);
    const legacy = !["wpkh", "wsh", "tr"].includes(spend.type) && !spend.witnessScript && spend !== spends["P2WPKH in P2SH"];
    const { script, address, type, hash, ...scripts } = spend;
    return {
        txid: transaction.id, index: 1, sighashType, ...scripts,
        ...(legacy ? { nonWitnessUtxo: transaction.toBytes(true, true) } : { witnessUtxo: { script, amount: 100_000n } }),
    };
}

function transaction(version, inputs, amount = 90_000n) {
    const out = new btc.Transaction({ PSBTVersion: version, lockTime: 800_000, allowUnknownInputs: true });
    for (const each of inputs)
        out.addInput({ sequence: 0xfffffffd, ...each });
    out.addOutput({ script: btc.p2wpkh(key(third)).script, amount });
    out.addOutput({ script: btc.p2tr(x(third)).script, amount: 5_000n });
    return out;
}

const rows = [];
const copy = (psbt) => btc.Transaction.fromPSBT(psbt, { allowUnknownInputs: true });
// `version` is that of the PSBT; `change` does what the signer does.
function add(name, version, inputs, change, refusal = "") {
    const request = transaction(version, inputs).toPSBT(version);
    const answer = copy(request);
    rows.push({ name, request: hex(request), answer: hex((change(answer) ?? answer).toPSBT(version)), refusal });
}
const sign = (with_key, types) => (psbt) => void psbt.sign(with_key, types);

const coins = Object.values(spends).map((spend) => input(spend));
for (const version of [0, 2]) {
    for (const [name, spend] of Object.entries(spends)) {
        add(`${name}, version ${version}`, version, [input(spends.P2WPKH), input(spend)], (psbt) => void psbt.signIdx(own, 1));
        if (!name.startsWith("two"))
            add(`${name}, version ${version}, final`, version, [input(spend)], (psbt) => { psbt.sign(own); psbt.finalize(); });
    }
    add(`all at once, version ${version}`, version, coins, sign(own));
    for (const type of [SigHash.ALL_ANYONECANPAY, SigHash.SINGLE, SigHash.SINGLE_ANYONECANPAY, SigHash.NONE, SigHash.NONE_ANYONECANPAY])
        add(`declared type ${type}, version ${version}`, version,
            [spends.P2PKH, spends.P2WPKH].map((spend) => input(spend, type)), sign(own, [type]));
}
for (const name of ["two of three in P2SH", "two of three in P2WSH"])
    add(`${name}, final`, 0, [input(spends[name])], (psbt) => { psbt.sign(own); psbt.sign(third); psbt.finalize(); });
for (const type of [SigHash.ALL, SigHash.ALL_ANYONECANPAY, SigHash.SINGLE, SigHash.NONE_ANYONECANPAY])
    add(`Taproot with declared type ${type}`, 0, [input(spends["Taproot by key"], type), input(spends["Taproot by script"], type)], sign(own, [type]));

const changed = "PSBT response changed original transaction or review metadata";
const uncovered = "an added PSBT signature doesn't cover what its input declares";
const elsewhere = "an added PSBT signature isn't for this transaction";
const stranger = "an added PSBT signature is by a key that can't spend its input";
for (const version of [0, 2]) {
    add(`nothing signed, version ${version}`, version, coins, () => {}, "PSBT response contains no new signature");
    add(`another amount, version ${version}`, version, coins, () => {
        const answer = transaction(version, coins, 89_999n);
        answer.sign(own);
        return answer;
    }, changed);
    add(`one input more, version ${version}`, version, coins.slice(1), () => {
        const answer = transaction(version, coins);
        answer.sign(own);
        return answer;
    }, "PSBT input count changed");
}

// Signatures that are good in themselves, taken from a transaction that isn't the one that was asked for.
function taken(name, spend, made, refusal) {
    const asked = transaction(0, [input(spends[spend])]);
    const signed = made(spends[spend]);
    const answer = copy(asked.toPSBT(0));
    const { partialSig, tapKeySig, tapScriptSig } = signed.getInput(0);
    answer.updateInput(0, { partialSig, tapKeySig, tapScriptSig }, true);
    rows.push({ name, request: hex(asked.toPSBT(0)), answer: hex(answer.toPSBT(0)), refusal });
}
for (const spend of ["P2PKH", "P2WPKH", "two of three in P2WSH", "Taproot by key", "Taproot by script"]) {
    taken(`${spend}, signed for another amount`, spend, (by) => {
        const signed = transaction(0, [input(by)], 80_000n);
        signed.sign(own);
        return signed;
    }, elsewhere);
    taken(`${spend}, signed so that anybody may redirect the coins`, spend, (by) => {
        const signed = transaction(0, [input(by, SigHash.NONE_ANYONECANPAY)]);
        signed.sign(own, [SigHash.NONE_ANYONECANPAY]);
        return signed;
    }, uncovered);
}
taken("signed by somebody else", "P2WPKH", () => {
    const signed = transaction(0, [input(btc.p2wpkh(key(other)))]);
    signed.sign(other);
    return signed;
}, stranger);

// Signed well, but nobody can spend the input like this.
for (const [name, spoil] of Object.entries({
    "its script is missing": () => ({ finalScriptSig: new Uint8Array() }),
    "another script": () => ({ finalScriptSig: btc.Script.encode([btc.p2wpkh(key(other)).script]) }),
    "its key is missing": ({ finalScriptWitness }) => ({ finalScriptWitness: finalScriptWitness.slice(0, 1) }),
}))
    add(`P2WPKH in P2SH, final, ${name}`, 0, [input(spends["P2WPKH in P2SH"])], (psbt) => {
        psbt.sign(own);
        psbt.finalize();
        psbt.updateInput(0, spoil(psbt.getInput(0)), true);
    }, stranger);
add("two of three in P2WSH, final with one", 0, [input(spends["two of three in P2WSH"])], (psbt) => {
    psbt.sign(own);
    psbt.sign(third);
    psbt.finalize();
    const { finalScriptWitness } = psbt.getInput(0);
    psbt.updateInput(0, { finalScriptWitness: finalScriptWitness.toSpliced(1, 1, new Uint8Array()) }, true);
}, "a PSBT input is final with fewer signatures than it needs");
add("Taproot by script, final, with more than any script is given", 0, [input(leaf)], (psbt) => {
    psbt.sign(own);
    psbt.finalize();
    const { finalScriptWitness } = psbt.getInput(0);
    psbt.updateInput(0, { finalScriptWitness: [...Array(1001).fill(new Uint8Array()), ...finalScriptWitness] }, true);
}, "PSBT response contains no new signature");

// A field whose name is longer than it may be.
const taproot = rows.find((row) => row.name === "Taproot by key, version 0");
rows.push({ ...taproot, name: "Taproot by key, misnamed", answer: taproot.answer.replace("011340", "02130040"), refusal: stranger });

writeFileSync("psbt.json", "[\n" + rows.map((row) => JSON.stringify(row)).join(",\n") + "\n]\n");
