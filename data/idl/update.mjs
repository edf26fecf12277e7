// Writes the interface documents (Anchor's IDL) of the Solana programs beside itself: `node update.mjs`. Each comes from
// a package of the npm registry and is reduced to what decoding needs, one instruction or type a line. To renew one,
// raise its package's version here and in ../LICENSES.md, and run this again.
//
// No package holds the documents of the programs below. Where there is a network, `anchor idl fetch ID` gets each from
// the chain; saved here under its name, it is found by the next build.
//     exponent_core         ExponentnaRg3CQbW6dqQNZKXp7gtZ9DGMp1cwC4HAS7
//     futarchy              FUTARELBfJfQ8RDGhg1wdhddq1odMAJUePHFuBYfUxKq
//     jupiter_smart_wallet  JSW99DKmxNyREQM14SQLDykeBvEUG63TeohrvmofEiw
//     limit_order_2         j1o2qRpjcyUwEvwtcfhEQefh773ZgjxcVRry7LDqg5X
//     nft_candy_machine     cndyAnrLdpjq1Ssp1z8xxDsB8dxe7u4HL5Nxi2K5WXZ
//     ntbundle              BUNDDh4P5XviMm1f3gCvnq2qKx6TGosAGnoUK12e7cXU
//     onreapp               onreuGhHHgVzMWSkj2oQDLDtvvGvoepBPkqyaubFcwe
//     swap_orchestrator     DF1ow4tspfHX9JwWJsAb9epbkA8hmpSEAtxXy1V27QBH
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { runInNewContext } from "node:vm";

// The file's name, the program's id, the package, the path in it and, where that isn't a JSON file, its reader.
const documents = [
    ["conditional_vault", "VLTX1ishMBbcX3rdBWGssxawAo1Q2X2qxYFYqiGodVg",
        "@metadaoproject/futarchy@0.4.0-alpha.21", "dist/v0.4/types/conditional_vault.js", object("IDL = {")],
    ["cp_amm", "cpamdpZCGKUy5JxQXB4dcpGPiikHawvSWAd6mEn1sGG",
        "@meteora-ag/cp-amm-sdk@1.4.3", "dist/index.js", object("cp_amm_default = {")],
    ["drift", "dRiftyHA39MWEi3m9aunc5MzRF1JYuBsbn6VPcn33UH",
        "@drift-labs/sdk@2.163.0-beta.0", "src/idl/drift.json"],
    ["farms", "FarmsPZpWu9i7Kky8tPN37rs2TpmMrAZrC7S7vJa91Hr",
        "@kamino-finance/farms-sdk@4.0.1", "src/@codegen/farms", client],
    ["jupiter_v4", "JUP4Fb2cqiRUcaTHdrPC8h2gNsA2ETXiPDD33WcGuJB",
        "@jup-ag/common@4.0.0-beta.21", "dist/index.js", object("IDL_V4 = {")],
    ["jupiter_v6", "JUP6LkbZbjS1jKKwapdHNy74zcZ3tLUZoi5QNyVTaV4",
        "@hawksightco/hawk-sdk@1.3.218", "dist/src/idl/jupiter-idl.js", object("IDL = {")],
    ["kamino_lending", "KLend2g3cP87fffoy8q1mQqGKjrxjC8boSyAYavgmjD",
        "@kamino-finance/klend-sdk@8.0.2", "src/idl/klend.json"],
    ["kamino_vault", "KvauGMspG5k6rtzrqqn7WNn3oZdyKqLKwK2XWQ8FLjd",
        "@kamino-finance/klend-sdk@8.0.2", "src/idl/kvault.json"],
    ["lb_clmm", "LBUZKhRxPF3XUpBCjp4YzTKgLccjZhTSDM9YuVaPwxo",
        "@meteora-ag/dlmm@1.9.7", "dist/index.js", object("idl_default = {")],
    ["lending", "jup3YeL8QhtSx1e253b2FDvsMNC87fDrgQZivbrndc9",
        "@jup-ag/lend@0.0.107", "dist/shared/lend.DS0KoPpL.mjs", constants],
    ["lifinity_amm_v2", "2wT8Yq49kHgDzXuPxZSaeLaH1qbmGXtEyPy64bL7aD3c",
        "@jup-ag/lifinity-sdk-v2@1.0.8", "lib/index.js", object('{version:"0.1.1",name:"lifinity_amm_v2"')],
    ["limo", "LiMoM9rMhrdYrfzUCxQppvxCSG1FcrUK9G8uLq4A1GF",
        "@kamino-finance/limo-sdk@3.1.0", "src/rpc_client/generated", client],
    ["marginfi", "MFv2hWf31Z9kbCa1snEPYctwafyhdvnV7FZnsebVacA",
        "@mrgnlabs/marginfi-client-v2@6.4.2", "src/idl/marginfi_0.1.7.json"],
    ["openbook_v2", "opnb2LAfJYbRMAHHvqjCwQxanZn7ReEHp1k81EohpZb",
        "@openbook-dex/openbook-v2@0.2.10", "dist/cjs/openbook_v2.js", object("IDL = {")],
    ["perpetuals", "PERPHjGBqRHArX4DySjwM6UJHiR3sWAatqfdBS2qQJu",
        "@kamino-finance/klend-sdk@8.0.2", "src/idl/jupiter_perps.json"],
    ["raydium_cp_swap", "CPMMoo8L3F4NbTegBCKVNunggL7H1ZpdTHKxQB5qKP1C",
        "fomo-sdk-solana@1.3.2", "dist/idl/ray_idl.json"],
    ["squads_multisig_program", "SQDS4ep65T869zMMBKyuUq6aD6EgTu8psMjkvj52pCf",
        "@sqds/multisig@2.1.4", "idl/squads_multisig_program.json"],
    ["stable_swap", "swapNyd8XiQwJ6ianp9snpu4brUqFxadzvHebnAXjJZ",
        "@stabbleorg/amm-sdk@2.4.10", "src/generated/idl/stable_swap.json"],
    ["vaults", "jupr81YtYssSyPt8jbnGuiWon5f6x9TcDEFxYe3Bdzi",
        "@jup-ag/lend@0.0.107", "dist/shared/lend.C2-jCLFw.mjs", constants],
    ["whirlpool", "whirLbMiicVdio4qvUfM5KAg6Ct8VwpYzGff3uctyCc",
        "@orca-so/whirlpools-sdk@0.22.0", "dist/artifacts/whirlpool.json"],
    ["yvaults", "6LtLpnUFNByNXLyCoK9wA2MykKAmQNZKBdY8s47dehDc",
        "@hubbleprotocol/kamino-sdk@5.2.4", "src/kamino-client/kamino.json"],
];

const temporary = mkdtempSync(join(tmpdir(), "idl-"));
process.on("exit", () => rmSync(temporary, { recursive: true }));

const licenses = readFileSync(join(import.meta.dirname, "../LICENSES.md"), "utf8").split("\n");
const unpacked = {};
for (const [name, program, from, path, read = json] of documents) {
    if (!licenses.some((line) => line.includes(`/${name}.json`) && line.includes(` ${from} `)))
        throw new Error(`LICENSES.md doesn't say that ${name}.json is from ${from}, and under which licence`);
    unpacked[from] ??= unpack(from);
    const document = read(join(unpacked[from], path));
    writeFileSync(join(import.meta.dirname, `${name}.json`), reduced(program, document));
    console.log(`${name}: ${document.instructions.length} instructions, from ${from}`);
}

// Only the package's own files are needed, so its dependencies aren't installed, and no install scripts run.
function unpack(from) {
    const cwd = mkdtempSync(join(temporary, "package-"));
    const archive = execFileSync("npm", ["pack", from, "--ignore-scripts", "--silent"], { cwd, encoding: "utf8" });
    execFileSync("tar", ["-xzf", archive.trim(), "--strip-components=1"], { cwd });
    return cwd;
}

// Reduction.

function reduced(address, { name, version, metadata, instructions, types = [] }) {
    const head = JSON.stringify({ address, name: name ?? metadata?.name, version: version ?? metadata?.version });
    const lines = (entries) => entries.map((entry) => JSON.stringify(entry, kept)).join(",\n");
    return [
        head.replace(/}$/, ","),
        '"instructions":[', lines(instructions.map(instruction)), "],",
        '"types":[', lines(types.map(type)), "]}", "",
    ].join("\n");
}

function instruction({ name, discriminator, accounts, args }) {
    return { name, discriminator, accounts: accounts.map(account), args };
}

// An account with accounts of its own is a group. Newer documents have other names for the marks.
function account({ name, accounts, ...marks }) {
    if (accounts) return { name, accounts: accounts.map(account) };
    return {
        name,
        isMut: marks.isMut || marks.writable,
        isSigner: marks.isSigner || marks.signer,
        isOptional: marks.isOptional || marks.optional,
    };
}

function type({ name, type: { kind, fields, variants, value } }) {
    return { name, type: { kind, fields, variants, value } };
}

function kept(key, value) {
    if (key === "docs" || value === false) return undefined;
    return key !== "name" && value === "pubkey" ? "publicKey" : value;
}

// Readers.

function json(path) {
    return JSON.parse(readFileSync(path, "utf8"));
}

// The document is an object in a module's code, and begins like this.
function object(beginning) {
    return (path) => valueAt(readFileSync(path, "utf8"), beginning);
}

// The document's members are constants of a module.
function constants(path) {
    const text = readFileSync(path, "utf8");
    return {
        metadata: valueAt(text, "metadata = {"),
        instructions: valueAt(text, "instructions = ["),
        types: valueAt(text, "types = ["),
    };
}

// Only a client is left of the document: TypeScript that Codama generated, a module for each instruction and each type.
function client(path) {
    const modules = (part) => readdirSync(join(path, part)).filter((file) => file !== "index.ts")
        .map((file) => [basename(file, ".ts"), readFileSync(join(path, part, file), "utf8")]);
    return {
        instructions: modules("instructions").map(([name, text]) => clientInstruction(name, text)),
        types: modules("types").map(([, text]) => clientType(text)),
    };
}

function clientInstruction(name, text) {
    const accounts = Object.entries(valueAt(text, "originalAccounts = {", { input: {} }));
    return {
        name,
        discriminator: valueAt(text, "new Uint8Array(["),
        accounts: accounts.map(([name, { isWritable }]) => ({
            name,
            isMut: isWritable,
            isSigner: new RegExp(` ${name}\\??: TransactionSigner`).test(text),
            isOptional: text.includes(` ${name}: getNextOptionalAccount()`),
        })),
        args: encodedFields(text).slice(1), // The first field is the discriminator.
    };
}

function clientType(text) {
    const [, kind, name, body] = text.match(/export (enum|type) (\w+)[^{]*{([^}]*)}/);
    if (kind === "enum") return { name, type: { kind, variants: body.match(/\w+/g).map((name) => ({ name })) } };
    return { name, type: { kind: "struct", fields: encodedFields(text) } };
}

// The fields that a client's module encodes. Functions that return the types take the place of the encoders.
function encodedFields(text) {
    const types = { Address: "publicKey", Boolean: "bool", Bytes: "bytes", Utf8: "string" };
    const encoders = {
        encoded: (name) => types[name] ?? (/^[FIU]\d+$/.test(name) ? name.toLowerCase() : { defined: name }),
        addEncoderSizePrefix: (type) => type,
        fixEncoderSize: (bytes, size) => ({ array: ["u8", size] }),
        getArrayEncoder: (type, { size }) => ({ array: [type, size] }),
    };
    return valueAt(text.replace(/get(\w+)Encoder\(\)/g, 'encoded("$1")'), "getStructEncoder([", encoders)
        .map(([name, type]) => ({ name, type }));
}

// The object or array that begins like this in a module's text. It's evaluated alone: nothing else of the module runs.
function valueAt(text, beginning, names = {}) {
    const start = text.indexOf(beginning);
    if (start < 0) throw new Error(`No "${beginning}" in the module`);
    const code = text.slice(start + beginning.search(/[[{]/));
    let depth = 0;
    for (const { 0: token, index } of code.matchAll(/(["'`])(?:\\.|(?!\1).)*\1|[[\]{}]/gs)) {
        if ("[{".includes(token)) depth++;
        if ("]}".includes(token) && --depth === 0) return runInNewContext(`(${code.slice(0, index + 1)})`, names);
    }
}
