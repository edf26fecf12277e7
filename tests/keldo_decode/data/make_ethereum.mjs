// Writes ethereum.json: requests as the SDKs of Ethereum and of Safe make them, each with the digest that these would
// have signed.
// Run it in a folder outside of this tree where `npm install viem@2 @safe-global/protocol-kit@8 @safe-global/safe-deployments@1` has been done:
//     node make_ethereum.mjs > ethereum.json
import { encodeMultiSendData, generateTypedData } from '@safe-global/protocol-kit';
import { getMultiSendCallOnlyDeployments, getMultiSendDeployments } from '@safe-global/safe-deployments';
import { concat, encodeAbiParameters, encodeFunctionData, encodePacked, hashTypedData, keccak256, numberToHex, parseAbi,
         parseAbiParameters, parseEther, parseGwei, serializeTransaction, toHex } from 'viem';

const USDC = '0xa0b86991c6218b36c1d19d4a2e9eb0ce3606eb48';
const ALICE = '0x52908400098527886e0f7030069857d2e4169ee7';
const ZERO = '0x0000000000000000000000000000000000000000';
const BOB = '0xde709f2102306220921060314715629080e2fb77';

const request = (chain, kind, path, publicKeyHex) => (payloadHex, digest, more = {}) => ({
    request: { chain, kind, payloadHex: payloadHex.slice(2), publicKeyHex, path, ...more }, digest: digest?.slice(2),
});
const key = '0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798';

// Ethereum's transactions.
const transactionRequest = request('ethereum', 'transaction', "m/44'/60'/0'/0/0", key);
const ethereum = (bytes, more) => transactionRequest(bytes, keccak256(bytes), { chainId: 1, ...more });

const call = (signature, ...args) => {
    const abi = parseAbi(['function ' + signature]);
    return encodeFunctionData({ abi, functionName: abi[0].name, args });
};

const transaction = more => serializeTransaction({
    chainId: 1, nonce: 7, gas: 21000n, to: ALICE, maxFeePerGas: parseGwei('30'), maxPriorityFeePerGas: parseGwei('1.5'), ...more,
});
const ether = transaction({ value: parseEther('1') });
const accessList = [{ address: USDC, storageKeys: [numberToHex(1, { size: 32 }), numberToHex(2, { size: 32 })] },
                    { address: BOB, storageKeys: [] }];
const legacy = { nonce: 300, gas: 60000n, gasPrice: parseGwei('20'), to: BOB, value: 5n, chainId: 10 };


// The Universal Router's commands, each a byte and its input.
const ROUTER = '0x66a9893cc07d91d95644aedd05d03f95e1dba8af';
const OLDER_ROUTER = '0x3fc91a3afd70395cd496c647d5a6cc9d4b2b7fad';
const WETH = '0xc02aaa39b223fe8d0a0e5c4f27ead9083c756cc2';
const SIGNER = '0x0000000000000000000000000000000000000001';
const HELD_BY_ROUTER = '0x0000000000000000000000000000000000000002';
const parameters = (types, ...values) => encodeAbiParameters(parseAbiParameters(types), values);
const wrap = [0x0b, parameters('address, uint256', HELD_BY_ROUTER, parseEther('1'))];
const swap = token => [0x00, parameters('address, uint256, uint256, bytes, bool', SIGNER, parseEther('1'), 2500000000n,
                                        encodePacked(['address', 'uint24', 'address'], [WETH, 500, token]), false)];
const unknown = [0x10, '0x1234'];

// The same swap with its output in the router, which pays a part of it to others; and one for an exact output.
const swapWithin = [0x00, parameters('address, uint256, uint256, bytes, bool', HELD_BY_ROUTER, parseEther('1'), 0n,
                                     encodePacked(['address', 'uint24', 'address'], [WETH, 500, USDC]), false)];
const portion = [0x06, parameters('address, address, uint256', USDC, BOB, 25n)];
const sweep = [0x04, parameters('address, address, uint256', USDC, SIGNER, 2500000000n)];
const swapForExactly = [0x01, parameters('address, uint256, uint256, bytes, bool', SIGNER, 2500000000n, parseEther('1'),
                                         encodePacked(['address', 'uint24', 'address'], [USDC, 500, WETH]), false)];
const unwrap = [0x0c, parameters('address, uint256', SIGNER, 0n)];

const execute = (commands, { to = ROUTER, value = '1', chainId = 1 } = {}) => ethereum(transaction({
    to, value: parseEther(value), chainId,
    data: call('execute(bytes, bytes[], uint256)', concat(['0x', ...commands.map(([code]) => numberToHex(code, { size: 1 }))]),
               commands.map(([, input]) => input), 2n ** 256n - 1n),
}), { chainId });

// Typed data. Numbers are written as texts, as wallets send them.
const typedDataRequest = request('ethereum', 'typedData', "m/44'/60'/0'/0/0", key);
const typedData = document => {
    const text = JSON.stringify(document, (_, value) => typeof value === 'bigint' ? value.toString() : value);
    return typedDataRequest(toHex(text), hashTypedData(document));
};
const fields = text => text.split(', ').map(field => ({ type: field.split(' ')[0], name: field.split(' ')[1] }));
const domain = { name: 'USD Coin', version: '2', chainId: 1, verifyingContract: USDC };
const domainFields = fields('string name, string version, uint256 chainId, address verifyingContract');

const mail = {
    types: { EIP712Domain: domainFields, Person: fields('string name, address wallet'),
             Mail: fields('Person from, Person to, string contents') },
    primaryType: 'Mail',
    domain: { name: 'Ether Mail', version: '1', chainId: 1, verifyingContract: '0xCcCCccccCCCCcCCCCCCcCcCccCcCCCcCcccccccC' },
    message: { from: { name: 'Cow', wallet: '0xCD2a3d9F938E13CD947Ec05AbC7FE734Df8DD826' },
               to: { name: 'Bob', wallet: '0xbBbBBBBbbBBBbbbBbbBbbbbBBbBbbbbBbBbbBBbB' }, contents: 'Hello, Bob!' },
};
const permit = {
    types: { EIP712Domain: domainFields,
             Permit: fields('address owner, address spender, uint256 value, uint256 nonce, uint256 deadline') },
    primaryType: 'Permit', domain,
    message: { owner: ALICE, spender: BOB, value: 2n ** 256n - 1n, nonce: 0n, deadline: 1700000000n },
};
const everything = {
    types: { EIP712Domain: domainFields, Leaf: fields('bytes32 id, int8 small'), Empty: [],
             All: fields('bool yes, int256 least, uint8[2][] pairs, Leaf[] leaves, Leaf[] none, Empty[] empty, bytes data, bytes4 four, string text') },
    primaryType: 'All', domain,
    message: { yes: true, least: -(2n ** 255n), pairs: [[1, 2], [3, 255]],
               leaves: [{ id: numberToHex(7, { size: 32 }), small: -128 }, { id: numberToHex(8, { size: 32 }), small: 127 }],
               none: [], empty: [{}], data: '0xff00', four: '0x01020304', text: 'two\nlines' },
};

// A Safe's transactions.
const SAFE = '0x5afe5afe5afe5afe5afe5afe5afe5afe5afe5afe';
const MULTI_SEND = '0x38869bf66a61cf6bdb996a6ae40d5853fd43b526';
const safe = more => typedData(generateTypedData({
    safeAddress: SAFE, safeVersion: '1.4.1', chainId: 1n,
    data: { to: BOB, value: '5', data: '0x', operation: 0, safeTxGas: '0', baseGas: '0', gasPrice: '0', gasToken: ZERO,
            refundReceiver: ZERO, nonce: 3, ...more },
}));
const multiSend = calls => ({
    to: MULTI_SEND, value: '0', operation: 1,
    data: call('multiSend(bytes)', encodeMultiSendData(calls.map(one => ({ operation: 0, data: '0x', value: '0', ...one })))),
});
const deployments = ['1.1.1', '1.3.0', '1.4.1', '1.5.0'].flatMap(version => [getMultiSendDeployments, getMultiSendCallOnlyDeployments]
    .flatMap(find => Object.values(find({ version })?.deployments ?? {}).map(({ address }) => address)));

const requests = {
    payment: ethereum(ether),
    payment_elsewhere: ethereum(serializeTransaction(legacy), { chainId: 10 }),
    token_payment: ethereum(transaction({ to: USDC, data: call('transfer(address, uint256)', BOB, 1234567n), accessList })),
    unknown_token_payment: ethereum(transaction({ to: BOB, data: call('transfer(address, uint256)', ALICE, 250750000n) })),
    unknown_token_approval: ethereum(transaction({ to: BOB, data: call('approve(address, uint256)', ALICE, 250750000n) })),
    ether_with_token_call: ethereum(transaction({ to: BOB, value: parseEther('50'), data: call('transfer(address, uint256)', ALICE, 1n) })),
    unknown_call: ethereum(transaction({ to: BOB, data: call('claim(address, uint256)', BOB, 7n) })),
    creation_without_code: ethereum(transaction({ to: undefined, value: parseEther('50') })),
    creation: ethereum(transaction({ to: undefined, data: '0x6000' })),
    nothing: ethereum(transaction({})),
    other_network: ethereum(ether, { chainId: 5 }),
    wrong_path: ethereum(ether, { path: "m/44'/60'/1'/0/0" }),
    trailing_byte: ethereum(concat([ether, '0x00'])),
    access_list_type: ethereum(serializeTransaction({ ...legacy, chainId: 1, accessList })),
    any_network: ethereum(serializeTransaction({ ...legacy, chainId: undefined, type: 'legacy' })),

    swap: execute([wrap, swap(USDC)]),
    swap_for_unknown_token: execute([wrap, swap(BOB)]),
    swap_within_router: execute([wrap, swapWithin, portion, sweep]),
    swap_for_exact_output: execute([wrap, swapForExactly, unwrap]),
    swap_of_open_amount: execute([[0x00, parameters('address, uint256, uint256, bytes, bool', SIGNER, 2n ** 255n, 1n,
                                                    encodePacked(['address', 'uint24', 'address'], [USDC, 500, WETH]), true)]], { value: '0' }),
    left_in_router: execute([], { value: '50' }),
    left_in_router_by_payment: ethereum(transaction({ to: OLDER_ROUTER, value: parseEther('50') })),
    left_in_router_as_token: execute([wrap], { chainId: 137, to: '0x1095692a6237d83c6a72f3f5efedb9a670c49223' }),
    left_in_router_by_small_swap: execute([wrap, swap(USDC)], { value: '50' }),
    left_in_router_by_swap: execute([wrap, swapWithin]),
    left_in_router_if_a_command_fails: execute([wrap, swapWithin, [0x80 + sweep[0], sweep[1]]]),
    swap_and_unknown_command: execute([wrap, unknown]),
    unknown_commands: execute([unknown]),
    unknown_command_of_older_router: execute([unknown], { to: OLDER_ROUTER }),
    unknown_command_of_older_router_elsewhere: execute([unknown], { to: '0xcb1355ff08ab38bbce60111f1bb2b784be25d7e8', chainId: 10 }),

    typed_data_mail: typedData(mail),
    typed_data_permit: typedData(permit),
    typed_data_permit_without_contract: typedData({
        ...permit, domain: { ...domain, verifyingContract: undefined },
        types: { ...permit.types, EIP712Domain: domainFields.slice(0, 3) },
    }),
    typed_data_everything: typedData(everything),
    typed_data_number_for_address: typedDataRequest(toHex(JSON.stringify({ ...mail, message: { from: { name: 'Cow', wallet: 7 } } }))),

    safe_payment: safe({}),
    safe_call: safe({ data: call('claim(address, uint256)', BOB, 7n) }),
    safe_foreign_code: safe({ operation: 1 }),
    safe_batch: safe(multiSend([{ to: ALICE, value: '1' }, { to: BOB, value: '2' }])),
    safe_batch_within_batch: safe(multiSend([{ to: ALICE, value: '1' }, multiSend([{ to: BOB, value: '2' }, { to: BOB, operation: 1 }])])),
    safe_batches_of_all_deployments: safe(multiSend(deployments.map(to => ({ ...multiSend([]), to })))),
    safe_refund: safe({ baseGas: '5000000000000', gasPrice: '1', gasToken: USDC, refundReceiver: BOB }),
};

console.log(JSON.stringify(requests, null, 1));
