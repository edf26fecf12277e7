// Makes actions.json with a published client of the exchange, in a folder where its packages are installed:
//   npm install @nktkas/hyperliquid@0.33.3 viem && node make_actions.mjs > actions.json
import * as exchange from "@nktkas/hyperliquid/api/exchange";
import { createL1ActionHash, signMultiSigL1, signMultiSigUserSigned, signUserSignedAction } from "@nktkas/hyperliquid/signing";
import { hashTypedData } from "viem";
import { privateKeyToAccount } from "viem/accounts";

const nonce = 1700000000000;
const multiSigUser = "0x1111111111111111111111111111111111111111";
const other = "0x2222222222222222222222222222222222222222";
const cloid = "0x0000000000000000000000000000abcd";

// Accounts whose keys are 1, 2 and 3, and which remember what they signed last.
const signers = [1, 2, 3].map((number) => {
  const account = privateKeyToAccount("0x" + number.toString(16).padStart(64, "0"));
  const signer = { address: account.address.toLowerCase() };
  signer.signTypedData = (data) => {
    signer.digests = [...(signer.digests ?? []), hashTypedData(data)];
    return account.signTypedData(data);
  };
  return signer;
});

const limit = { a: 3, b: true, p: "30.5", s: "0.1", r: false, t: { limit: { tif: "Gtc" } }, c: cloid };
const trigger = {
  a: 110000, b: false, p: "1", s: "12", r: true, t: { trigger: { isMarket: true, triggerPx: "103000", tpsl: "sl" } },
};
const exchangeActions = [
  { type: "order", orders: [limit, trigger], grouping: "na", builder: { b: other, f: 10 } },
  { type: "cancel", cancels: [{ a: 0, o: 123456789012 }] },
  { type: "cancelByCloid", cancels: [{ asset: 1, cloid }] },
  { type: "batchModify", modifies: [{ oid: 5000000000, order: limit }, { oid: cloid, order: trigger }] },
  { type: "scheduleCancel", time: 1700000010000 },
  { type: "scheduleCancel" },
  { type: "updateLeverage", asset: 200, isCross: true, leverage: 20 },
  { type: "updateIsolatedMargin", asset: 70000, isBuy: true, ntli: -5000000000 },
  { type: "updateIsolatedMargin", asset: 70000, isBuy: false, ntli: -33 },
];

const newSigners = signers.map(({ address }) => `"${address}"`).sort().join(", ");
const userSignedActions = [
  ["UsdSend", "usdSend", { destination: other, amount: "1.5", time: nonce }],
  ["Withdraw3", "withdraw3", { destination: other, amount: "1.5", time: nonce }],
  ["SpotSend", "spotSend",
    { destination: other, token: "PURR:0xc4bf3f870c0e9465323c0b6ed28096c2", amount: "1.5", time: nonce }],
  ["UsdClassTransfer", "usdClassTransfer", { amount: "1.5", toPerp: true, nonce }],
  ["SendAsset", "sendAsset",
    { destination: other, sourceDex: "", destinationDex: "spot", token: "USDC", amount: "1.5", fromSubAccount: "", nonce }],
  ["TokenDelegate", "tokenDelegate", { validator: other, wei: 100000000, isUndelegate: false, nonce }],
  ["ApproveAgent", "approveAgent", { agentAddress: other, agentName: "", nonce }],
  ["ApproveBuilderFee", "approveBuilderFee", { maxFeeRate: "0.01%", builder: other, nonce }],
  ["ConvertToMultiSigUser", "convertToMultiSigUser",
    { signers: `{"authorizedUsers": [${newSigners}], "threshold": 2}`, nonce }],
];

async function vector(network, action, envelope, sign) {
  signers.forEach((signer) => delete signer.digests);
  const signed = await sign();
  const [memberDigest, leaderDigest] = signers[0].digests;
  return { network, ...envelope, action, memberDigest, leaderDigest, envelope: signed.action };
}

const vectors = [];
async function addExchange(network, action, envelope = {}) {
  const args = { nonce, ...envelope };
  const made = await vector(network, action, envelope, () =>
    signMultiSigL1({ signers, multiSigUser, signatureChainId: "0x66eee", action, isTestnet: network === "testnet", ...args }));
  vectors.push({ ...made, actionHash: createL1ActionHash({ action, ...args }) });
}
async function addUserSigned(network, [name, type, fields]) {
  const hyperliquidChain = network === "testnet" ? "Testnet" : "Mainnet";
  const action = { type, signatureChainId: "0x66eee", hyperliquidChain, ...fields };
  const types = exchange[name + "Types"];
  const made = await vector(network, action, {}, () => signMultiSigUserSigned({ signers, multiSigUser, action, types }));
  delete signers[0].digests;
  await signUserSignedAction({ wallet: signers[0], action, types });
  vectors.push({ ...made, ownDigest: signers[0].digests[0] });
}

const vaultAddress = other;
const expiresAfter = nonce + 60000;
for (const action of exchangeActions) {
  await addExchange("mainnet", action);
  await addExchange("testnet", action, { vaultAddress, expiresAfter });
}
await addExchange("mainnet", exchangeActions[0], { vaultAddress });
await addExchange("mainnet", exchangeActions[0], { expiresAfter });
for (const action of userSignedActions) {
  await addUserSigned("mainnet", action);
  await addUserSigned("testnet", action);
}
console.log(`[\n${vectors.map((made) => JSON.stringify(made)).join(",\n")}\n]`);
