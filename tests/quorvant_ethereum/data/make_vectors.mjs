// Writes vectors.json: transactions and calldata as viem encodes them, and hostile calldata made by changing single words.
// Run it in a folder outside of this tree where `npm install viem@2 @noble/curves@1` has been done:
//     node make_vectors.mjs > vectors.json
import { createHash } from 'node:crypto';
import { secp256k1 } from '@noble/curves/secp256k1';
import { concat, encodeAbiParameters, encodeFunctionData, encodePacked, numberToHex, parseAbi, parseAbiParameters,
         parseEther, parseGwei, serializeTransaction } from 'viem';
import { privateKeyToAccount } from 'viem/accounts';

const USDC = '0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48';
const WETH = '0xc02aaa39b223fe8d0a0e5c4f27ead9083c756cc2';
const DAI = '0x6b175474e89094c44da98b954eedeac495271d0f';
const NATIVE = '0x0000000000000000000000000000000000000000';
const SIGNER = '0x0000000000000000000000000000000000000001';
const ROUTER = '0x0000000000000000000000000000000000000002';
const ALICE = '0x52908400098527886e0f7030069857d2e4169ee7';
const BOB = '0xde709f2102306220921060314715629080e2fb77';
const WHOLE_BALANCE = 2n ** 255n;
const MAX = 2n ** 256n - 1n;

// Transactions.
const transfer = { chainId: 1, nonce: 7, gas: 21000n, to: ALICE, value: parseEther('1'),
                   maxFeePerGas: parseGwei('30'), maxPriorityFeePerGas: parseGwei('1.5') };
const accessList = [{ address: USDC, storageKeys: [numberToHex(1, { size: 32 }), numberToHex(2, { size: 32 })] },
                    { address: WETH, storageKeys: [] }];
const legacy = { nonce: 300, gas: 60000n, gasPrice: parseGwei('20'), to: BOB, value: 0n, data: '0x1234' };
const authorization = { address: ALICE, chainId: 1, nonce: 0, r: numberToHex(1, { size: 32 }),
                        s: numberToHex(2, { size: 32 }), yParity: 0 };
const account = privateKeyToAccount(numberToHex(1, { size: 32 }));
const transactions = {
    eip1559_transfer: serializeTransaction(transfer),
    eip1559_access_list: serializeTransaction({ ...transfer, accessList, data: '0x' + 'ab'.repeat(300) }),
    eip1559_creation: serializeTransaction({ ...transfer, to: undefined, value: 0n, data: '0x6000' }),
    eip1559_signed: await account.signTransaction(transfer),
    legacy_eip155: serializeTransaction({ ...legacy, chainId: 137 }),
    legacy_any_chain: serializeTransaction({ ...legacy, type: 'legacy' }),
    legacy_signed: await account.signTransaction({ ...legacy, chainId: 137 }),
    eip2930: serializeTransaction({ ...legacy, chainId: 1, accessList }),
    eip4844: serializeTransaction({ ...transfer, maxFeePerBlobGas: 1n, blobVersionedHashes: [numberToHex(1n << 248n, { size: 32 })] }),
    eip7702: serializeTransaction({ ...transfer, authorizationList: [authorization] }),
};

// Calls by their signature.
const call = (signature, ...args) => {
    const abi = parseAbi(['function ' + signature]);
    return encodeFunctionData({ abi, functionName: abi[0].name, args });
};
const parameters = (types, ...values) => encodeAbiParameters(parseAbiParameters(types), values);

// Writes a 32-byte word over the one that begins at a byte of the calldata.
const patch = (data, byte, word) => {
    const at = 2 + 2 * byte;
    return data.slice(0, at) + numberToHex(word, { size: 32 }).slice(2) + data.slice(at + 64);
};

const permit = 'permit(address owner, ((address token, uint160 amount, uint48 expiration, uint48 nonce) details, '
    + 'address spender, uint256 sigDeadline) permitSingle, bytes signature)';
const permitSingle = (amount, expiration, sigDeadline) =>
    ({ details: { token: USDC, amount, expiration, nonce: 3 }, spender: BOB, sigDeadline });

const tokens = {
    erc20_name: call('name()'),
    erc20_balance_of: call('balanceOf(address)', ALICE),
    erc20_allowance: call('allowance(address, address)', ALICE, BOB),
    erc20_approve: call('approve(address, uint256)', BOB, MAX),
    erc20_transfer: call('transfer(address, uint256)', ALICE, 1234567n),
    erc20_transfer_from: call('transferFrom(address, address, uint256)', ALICE, BOB, 42n),
    erc1155_transfer: call('safeTransferFrom(address, address, uint256, uint256, bytes)', ALICE, BOB, 42n, 5n, '0x'),
    erc1155_batch: call('safeBatchTransferFrom(address, address, uint256[], uint256[], bytes)', ALICE, BOB, [1n, 2n],
                        [10n], '0x1234'),
    erc1155_empty_batch: call('safeBatchTransferFrom(address, address, uint256[], uint256[], bytes)', ALICE, BOB, [], [],
                              '0x'),
    permit2_approve: call('approve(address, address, uint160, uint48)', USDC, BOB, 1000000n, 1735689600),
    permit2_approve_now: call('approve(address, address, uint160, uint48)', USDC, BOB, 1000000n, 0),
    permit2_permit: call(permit, ALICE, permitSingle(2n ** 160n - 1n, 1735689659, 2n ** 64n - 1n), '0x' + '11'.repeat(65)),
    permit2_permit_forever: call(permit, ALICE, permitSingle(5n, 2 ** 48 - 1, MAX), '0x'),
    permit2_transfer_from: call('transferFrom(address, address, uint160, address)', ALICE, BOB, 2500000n, USDC),
    permit2_lockdown: call('lockdown((address token, address spender)[] approvals)',
                           [1, 2, 3, 4].map(() => ({ token: USDC, spender: BOB }))),
};

// The router's commands: each code with its input.
const path = (...hops) => encodePacked(hops.map(hop => typeof hop === 'number' ? 'uint24' : 'address'), hops);
const v3 = (recipient, a, b, hops, user, tail = '0x') =>
    parameters('address, uint256, uint256, bytes, bool', recipient, a, b, concat([path(...hops), tail]), user);
const v2 = (recipient, a, b, hops, user) => parameters('address, uint256, uint256, address[], bool', recipient, a, b, hops, user);
const payment = (token, recipient, number) => parameters('address, address, uint256', token, recipient, number);
const wrapping = (recipient, number) => parameters('address, uint256', recipient, number);
const execute = (commands, deadline = 1700000000n) => {
    const codes = concat(commands.map(([code]) => numberToHex(code, { size: 1 })));
    const inputs = commands.map(([, input]) => input).filter(input => input !== undefined);
    return deadline === undefined || deadline === null
        ? call('execute(bytes, bytes[])', codes, inputs)
        : call('execute(bytes, bytes[], uint256)', codes, inputs, deadline);
};
const router_permit = parameters('((address, uint160, uint48, uint48), address, uint256), bytes',
                                 [[USDC, 1000000n, 0, 3], BOB, 1700000000n], '0x' + '11'.repeat(65));

const wrap = [0x0b, wrapping(ROUTER, parseEther('1'))];
const unwrap = [0x0c, wrapping(SIGNER, parseEther('0.5'))];
const swap = [0x00, v3(ALICE, 1000000n, 999999999999999999n, [USDC, 500, WETH], true)];
const router = {
    router_wrap_unwrap: execute([wrap, unwrap]),
    router_no_deadline: execute([wrap, unwrap], null),
    router_zero_deadline: execute([wrap], 0n),
    router_endless_deadline: execute([wrap], 2n ** 63n),
    router_far_deadline: execute([wrap], 2n ** 63n - 1n),
    router_v3_in: execute([swap]),
    router_v3_in_whole_balance: execute([[0x00, v3(SIGNER, WHOLE_BALANCE, 1n, [USDC, 3000, DAI, 500, WETH], false)]]),
    router_v3_in_as_much_from_signer: execute([[0x00, v3(ALICE, WHOLE_BALANCE, 0n, [USDC, 500, WETH], true)]]),
    router_v3_in_longer_path: execute([[0x00, v3(ROUTER, 5n, 1n, [USDC, 100, WETH], true, '0x' + '77'.repeat(22))]]),
    router_v3_in_short_path: execute([[0x00, v3(ALICE, 5n, 1n, [USDC, 100], true)]]),
    router_v3_out: execute([[0x01, v3(ALICE, 5n, 2000000n, [WETH, 10000, DAI, 3000, USDC], true)]]),
    router_v2_in: execute([[0x08, v2(ALICE, 0n, 7n, [WETH, USDC], false)]]),
    router_v2_out: execute([[0x09, v2(SIGNER, 7n, 8n, [WETH, BOB, DAI], true)]]),
    router_v2_empty_path: execute([[0x09, v2(SIGNER, 7n, 8n, [], true)]]),
    router_payments: execute([
        [0x02, payment(USDC, ROUTER, 2n ** 160n + 5n)],
        [0x04, payment(NATIVE, SIGNER, 1n)],
        [0x05, payment(DAI, ALICE, 2n ** 160n + 5n)],
        [0x05, payment(BOB, ALICE, WHOLE_BALANCE)],
        [0x06, payment(USDC, ALICE, 25n)],
        [0x06, payment(NATIVE, ALICE, 150n)],
        [0x06, payment(USDC, ALICE, 2n ** 128n)],
        [0x0b, wrapping(ALICE, WHOLE_BALANCE)],
        [0x04, payment(USDC, ALICE, 2n ** 160n)],
    ]),
    router_permit: execute([[0x0a, router_permit], [0x0a, '0x' + '22'.repeat(70)]]),
    router_may_fail: execute([[0x80 + 0x05, payment(USDC, ALICE, 5n)], [0x80, swap[1]]]),
    router_unknown: execute([[0x10, '0x0102'], [0x07, '0x'], [0x45, payment(USDC, ALICE, 5n)], [0xff, '0x01']]),
    router_v4_swap: execute([[0x10, '0x0102']]),
    router_sub_plan: execute([[0x21, parameters('bytes, bytes[]', '0x0b', [wrap[1]])]]),
    // The count of a batch, whose transfers the router reads from behind the input.
    router_batch_behind_its_input: execute([[0x0d, concat([parameters('uint256, uint256', 32n, 1n), '0x00'])]]),
    router_missing_input: execute([swap, [0x04]]),
    router_short_inputs: execute([[0x0b, '0x' + '00'.repeat(63)], [0x00, '0x' + '00'.repeat(10)]]),
    router_ten_commands: execute([[0x0a, router_permit], swap, wrap, swap, swap, [0x06, payment(USDC, ALICE, 25n)], swap,
                                  [0x08, v2(ALICE, 5n, 7n, [WETH, USDC], false)], unwrap, [0x04, payment(USDC, SIGNER, 1n)]]),
};

// Calls of contracts that an ABI describes.
const described = {
    abi_values: call('mix(bool a, int8 b, uint8[] c, bytes4 d, string e, bytes f, (uint256, address)[] g, int256[2] h)',
                     true, -5, [1, 2, 3], '0x01020304', 'tea, \u202e\n', '0x', [[1n, ALICE], [2n, BOB]], [-1n, 0n]),
    abi_nested: call('nested(string[][] a, uint256[] b)', [['a', 'b'], [], ['c']], []),
};

// Calldata that no honest program makes. The head of execute(bytes, bytes[], uint256) is three words behind the selector,
// then the command string, then the inputs.
const two = execute([wrap, unwrap]);
const inputs_at = 4 + 32 * 5;
const hostile = {
    commands_outside: patch(two, 4, 2n ** 20n),
    commands_near_the_end_of_numbers: patch(two, 4, MAX - 31n),
    commands_above_64_bits: patch(two, 4, 2n ** 64n + 96n),
    commands_longer_than_the_call: patch(two, 4 + 32 * 3, 2n ** 20n),
    commands_length_near_the_end_of_numbers: patch(two, 4 + 32 * 3, MAX),
    more_inputs_than_there_are: patch(two, inputs_at, 2n ** 30n),
    inputs_without_end: patch(two, inputs_at, MAX),
    input_outside: patch(two, inputs_at + 32, 2n ** 16n),
    input_before_the_array: patch(two, inputs_at + 32, MAX - 63n),
    input_at_itself: patch(two, inputs_at + 32, 0n),
};

// A thousand inputs that all point at the same large one.
const many = 1000;
const large = '0x' + '5a'.repeat(32 * many);
const offsets = Array.from({ length: many }, () => numberToHex(32 * many, { size: 32 }));
hostile.inputs_at_one_place = concat([
    two.slice(0, 10), numberToHex(96, { size: 32 }), numberToHex(96 + 32 + 1024, { size: 32 }), numberToHex(0, { size: 32 }),
    numberToHex(many, { size: 32 }), '0x' + '10'.repeat(many) + '00'.repeat(1024 - many),
    numberToHex(many, { size: 32 }), ...offsets, numberToHex(32 * many, { size: 32 }), large]);

// An ABI signed for one contract on chain 1, by the layout that signed metadata has.
const lengthOf = part => { const bytes = Buffer.alloc(8); bytes.writeBigUInt64LE(BigInt(part.length)); return bytes; };
const transferAbi = JSON.stringify([{ type: 'function', name: 'transfer', inputs: [{ name: 'to', type: 'address' },
                                                                                  { name: 'amount', type: 'uint256' }] }]);
const hash = createHash('sha256');
for (const part of ['quorvant-metadata-v1', 'ethereum', Buffer.from('0000000000000001' + BOB.slice(2), 'hex'), transferAbi]) {
    const bytes = Buffer.from(part);
    hash.update(lengthOf(bytes)).update(bytes);
}
const secret = Buffer.alloc(32, 1);
const metadata = {
    abi: transferAbi,
    address: BOB,
    public_key: Buffer.from(secp256k1.getPublicKey(secret)).toString('hex'),
    uncompressed_key: Buffer.from(secp256k1.getPublicKey(secret, false)).toString('hex'),
    signature: secp256k1.sign(hash.digest(), secret).toDERHex(),
};

console.log(JSON.stringify({ metadata, transactions, calls: { ...tokens, ...router, ...described }, hostile }, null, 1));
