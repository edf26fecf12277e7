// Writes transactions.json: unsigned transactions in hex as the chain's own SDKs make them.
// Copy it and instructions.json into a folder outside of this tree where
//     npm install @solana/web3.js@1 @solana/spl-token@0.4 @solana-program/token-2022@0.20 \
//                 @sqds/multisig@2 @swig-wallet/coder@2 @swig-wallet/lib@2
// has been done:
//     node make_transactions.mjs > transactions.json
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import * as web3 from '@solana/web3.js';
import * as token from '@solana/spl-token';
import * as squads from '@sqds/multisig';
import * as coder from '@swig-wallet/coder';
import * as swig from '@swig-wallet/lib';
import * as token2022 from '@solana-program/token-2022';

const { PublicKey, SystemProgram, ComputeBudgetProgram, TransactionInstruction } = web3;

// Keys that are the same at every run.
const key = (name) => new PublicKey(createHash('sha256').update(name).digest());
const [payer, alice, bob, nonce, programOwner] = ['payer', 'alice', 'bob', 'nonce', 'owner program'].map(key);
const [source, destination, delegate, mint, table] = ['source', 'destination', 'delegate', 'mint', 'table'].map(key);
const members = ['member 1', 'member 2'].map(key);
const usdc = new PublicKey('EPjFWdd5AufqSSqeM2qN1xzybapC8G4wEGGkZwyTDt1v');
const recentBlockhash = key('block').toBase58();

const message = (instructions) => new web3.TransactionMessage({ payerKey: payer, recentBlockhash, instructions });
const hex = (compiled) => Buffer.from(new web3.VersionedTransaction(compiled).serialize()).toString('hex');
const legacy = (...instructions) => hex(message(instructions).compileToLegacyMessage());
const v0 = (tables, ...instructions) => hex(message(instructions).compileToV0Message(tables));

const lookupTable = (...addresses) =>
    new web3.AddressLookupTableAccount({ key: table, state: { deactivationSlot: 2n ** 64n - 1n, lastExtendedSlot: 0,
                                                              lastExtendedSlotStartIndex: 0, addresses } });
const raw = (programId, data, ...keys) =>
    new TransactionInstruction({ programId, data: Buffer.from(data, 'hex'),
                                 keys: keys.map((pubkey) => ({ pubkey, isSigner: false, isWritable: false })) });

const solTransfer = SystemProgram.transfer({ fromPubkey: payer, toPubkey: bob, lamports: 1_500_000_000 });
const tokenTransfer = token.createTransferCheckedInstruction(source, usdc, destination, payer, 2_500_000, 6);
const seeded = { basePubkey: payer, seed: 'savings\n"x"', programId: programOwner };

// Token-2022's instructions with encrypted amounts; a proof has an offset, or an account when the offset is 0.
const confidential = (make, accounts, values) => {
    const signer = { address: payer.toBase58(), signTransactions() {} };
    const texts = Object.fromEntries(Object.entries(accounts).map(([name, pubkey]) => [name, pubkey.toBase58()]));
    const { programAddress, data, accounts: metas } = make({ ...texts, ...values, authority: signer });
    return new TransactionInstruction({
        programId: new PublicKey(programAddress), data: Buffer.from(data),
        keys: metas.filter(({ address }) => address !== programAddress).map(({ address, role }) =>
            ({ pubkey: new PublicKey(address), isSigner: role >= 2, isWritable: role % 2 === 1 })) });
};
const balance = new Uint8Array(36).fill(7);
const ciphertext = (byte) => new Uint8Array(64).fill(byte);
const withdraw = (accounts, equalityProofInstructionOffset, rangeProofInstructionOffset) =>
    confidential(token2022.getConfidentialWithdrawInstruction, { token: source, mint, ...accounts },
                 { amount: 1_500_000n, decimals: 6, newDecryptableAvailableBalance: balance,
                   equalityProofInstructionOffset, rangeProofInstructionOffset });
const confidentialTransfer = confidential(
    token2022.getConfidentialTransferInstruction,
    { sourceToken: source, mint, destinationToken: destination, equalityRecord: key('equality'),
      ciphertextValidityRecord: key('validity'), rangeRecord: key('range') },
    { newSourceDecryptableAvailableBalance: balance, transferAmountAuditorCiphertextLo: ciphertext(0),
      transferAmountAuditorCiphertextHi: ciphertext(1), equalityProofInstructionOffset: 0,
      ciphertextValidityProofInstructionOffset: 0, rangeProofInstructionOffset: 0 });
const proofProgram = new PublicKey('ZkE1Gama1Proof11111111111111111111111111111');
const new2022 = token.TOKEN_2022_PROGRAM_ID;

// A vault's transaction, kept for its members to vote on.
const multisigPda = key('multisig');
const [vaultPda] = squads.getVaultPda({ multisigPda, index: 2 });
const vaultTransaction = (instructions, addressLookupTableAccounts = []) =>
    squads.instructions.vaultTransactionCreate({
        multisigPda, transactionIndex: 7n, creator: payer, vaultIndex: 2, ephemeralSigners: 0, memo: 'rent\nfor "May"',
        addressLookupTableAccounts,
        transactionMessage: new web3.TransactionMessage({ payerKey: vaultPda, recentBlockhash, instructions }) });
const vaultTransfer = SystemProgram.transfer({ fromPubkey: vaultPda, toPubkey: bob, lamports: 2_000_000_000 });
const nested = (depth) => (depth === 0 ? vaultTransfer : vaultTransaction([nested(depth - 1)]));
const withByteBehindMessage = (instruction) => {
    const end = 14 + instruction.data.readUInt32LE(10);
    const data = Buffer.concat([instruction.data.subarray(0, end), Buffer.from([0]), instruction.data.subarray(end)]);
    data.writeUInt32LE(end - 14 + 1, 10);
    return new TransactionInstruction({ ...instruction, data });
};

// A Swig wallet's instructions; those that it signs refer to the accounts of the one that carries them.
const [wallet, assets] = [key('swig wallet'), key('swig assets')];
const swigInstruction = (data, ...keys) => raw(new PublicKey(swig.SWIG_PROGRAM_ADDRESS_STRING),
                                               Buffer.from(data).toString('hex'), wallet, assets, ...keys);
const inner = (instructions) => {
    const accounts = [wallet, assets].map((pubkey) => swig.SolAccountMeta.from({ pubkey, isSigner: false, isWritable: true }));
    const compact = swig.compactInstructions(
        wallet, accounts, instructions.map(({ programId, data, keys }) => new swig.SolInstruction({
            program: new swig.SolPublicKey(programId), data, accounts: keys.map((meta) => swig.SolAccountMeta.from(meta)) })));
    return { keys: compact.accounts.slice(2).map((meta) => new PublicKey(meta.publicKey.toBytes())),
             compactInstructions: compact.compactIxs };
};
const swigSign = (codec, instructions, payload) => {
    const { keys, compactInstructions } = inner(instructions);
    return swigInstruction(codec(payload.length).encoder.encode({ roleId: 1, compactInstructions, authorityPayload: payload }), ...keys);
};
const bytes = (...parts) => new Uint8Array(Buffer.concat(parts.map((part) => Buffer.from(part))));
const slotAndCounter = [64, 226, 1, 0, 0, 0, 0, 0, 3, 0, 0, 0];
const passkey = bytes(slotAndCounter, [2, 0, 0, 0, 0], await swig.getWebAuthnPrefix(
    new TextEncoder().encode('{"type":"webauthn.get","challenge":"AA","origin":"https://example.org","crossOrigin":false}'),
    new Uint8Array(37).fill(1)));
const actions = swig.Actions.set;
const everyAction = actions()
    .solLimit({ amount: 1_500_000_000n }).solRecurringLimit({ recurringAmount: 5n, window: 9n }).programLimit({ programId: programOwner })
    .programScopeBasic({ programId: programOwner, targetAccount: alice }).tokenLimit({ mint, amount: 7n })
    .tokenRecurringLimit({ mint, recurringAmount: 5n, window: 9n }).manageAuthority().subAccount()
    .stakeLimit({ amount: 1n }).stakeRecurringLimit({ recurringAmount: 5n, window: 9n }).stakeAll().programAll().programCurated()
    .allButManageAuthority().solDestinationLimit({ destination: bob, amount: 7n })
    .solRecurringDestinationLimit({ destination: bob, recurringAmount: 5n, window: 9n })
    .tokenDestinationLimit({ mint, destination, amount: 7n })
    .tokenRecurringDestinationLimit({ mint, destination, recurringAmount: 5n, window: 9n }).get().bytes();
// The program steps to the next action by the size of this one, whatever the boundary says.
const hiddenAll = actions().solLimit({ amount: 1n }).all().get().bytes();
hiddenAll[4] = hiddenAll.length;
const create = (authorityType, authorityData, list) => swigInstruction(
    coder.getCreateV1InstructionDataCodec().encoder.encode({ authorityType, authorityData, bump: 255, walletBump: 254,
                                                            id: key('id').toBytes(), actions: list }), payer);
const update = ({ data }) => swigInstruction(coder.getUpdateAuthorityV1InstructionCodec().encoder.encode({
    actingRoleId: 0, authorityToUpdateId: 1, updateActionsPayload: data, authorityPayload: [3] }), payer);
// The public key of the private key 1, whose address is 0x7e5f4552091a69125d5dfcb7b8c2659029395bdf.
const secp256k1Key = '79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798' +
                     '483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8';
const fromWallet = SystemProgram.transfer({ fromPubkey: assets, toPubkey: bob, lamports: 1_000_000_000 });

const transactions = {
    sol_transfer: legacy(solTransfer),
    sol_transfer_v0: v0([], solTransfer),
    token_transfer: legacy(tokenTransfer),
    token_transfer_v0: v0([lookupTable(alice, destination, usdc)], tokenTransfer),
    system: legacy(
        SystemProgram.createAccount({ fromPubkey: payer, newAccountPubkey: alice, lamports: 10_000_000_000, space: 0,
                                      programId: programOwner }),
        SystemProgram.assign({ accountPubkey: payer, programId: programOwner }),
        SystemProgram.createAccountWithSeed({ fromPubkey: payer, newAccountPubkey: alice, lamports: 2039280, space: 165,
                                              ...seeded }),
        SystemProgram.nonceAdvance({ noncePubkey: nonce, authorizedPubkey: payer }),
        SystemProgram.nonceWithdraw({ noncePubkey: nonce, authorizedPubkey: payer, toPubkey: bob, lamports: 5000 }),
        SystemProgram.nonceInitialize({ noncePubkey: nonce, authorizedPubkey: alice }),
        SystemProgram.nonceAuthorize({ noncePubkey: nonce, authorizedPubkey: payer, newAuthorizedPubkey: bob }),
        SystemProgram.allocate({ accountPubkey: payer, space: 165 }),
        SystemProgram.allocate({ accountPubkey: alice, space: 165, ...seeded }),
        SystemProgram.assign({ accountPubkey: alice, ...seeded }),
        SystemProgram.transfer({ fromPubkey: alice, toPubkey: bob, lamports: 10_000, ...seeded }),
        raw(SystemProgram.programId, '0c000000', nonce)),
    compute_budget: legacy(
        ComputeBudgetProgram.setComputeUnitLimit({ units: 200_000 }),
        ComputeBudgetProgram.setComputeUnitPrice({ microLamports: 10_000 }),
        ComputeBudgetProgram.requestHeapFrame({ bytes: 65536 }),
        raw(ComputeBudgetProgram.programId, '0400000100')),
    // The chain ignores the byte behind the limit, so what follows really happens.
    hidden_authority: legacy(
        raw(ComputeBudgetProgram.programId, '0240420f0000'),
        token.createSetAuthorityInstruction(source, payer, token.AuthorityType.AccountOwner, bob)),
    refused_among_others: legacy(solTransfer, raw(SystemProgram.programId, '0e000000', payer), solTransfer),
    dear_priority: legacy(ComputeBudgetProgram.setComputeUnitPrice({ microLamports: 10n ** 12n }), solTransfer),
    spl_token: legacy(
        token.createInitializeMintInstruction(mint, 9, alice, null),
        token.createInitializeAccountInstruction(source, mint, alice),
        token.createInitializeMultisigInstruction(alice, members, 2),
        token.createTransferInstruction(source, destination, alice, 1_000_000, members),
        token.createApproveInstruction(source, delegate, payer, 7),
        token.createRevokeInstruction(source, payer),
        token.createSetAuthorityInstruction(mint, payer, token.AuthorityType.MintTokens, null),
        token.createMintToInstruction(usdc, destination, payer, 1_500_000),
        token.createBurnInstruction(source, mint, payer, 8)),
    spl_token_more: legacy(
        token.createCloseAccountInstruction(source, bob, payer),
        token.createFreezeAccountInstruction(source, mint, payer),
        token.createThawAccountInstruction(source, mint, payer),
        token.createApproveCheckedInstruction(source, mint, delegate, payer, 1_500_000, 6),
        token.createMintToCheckedInstruction(mint, destination, payer, 1000, 2),
        token.createBurnCheckedInstruction(source, usdc, payer, 1, 6),
        raw(token.TOKEN_PROGRAM_ID, '10' + alice.toBuffer().toString('hex'), source, mint, web3.SYSVAR_RENT_PUBKEY),
        token.createSyncNativeInstruction(source),
        token.createInitializeAccount3Instruction(source, mint, alice),
        token.createInitializeMint2Instruction(mint, 9, alice, bob),
        token.createAmountToUiAmountInstruction(mint, 1500),
        raw(token.TOKEN_PROGRAM_ID, '18' + Buffer.from('1.5"\n').toString('hex'), mint)),
    spl_token_refused: legacy(
        raw(token.TOKEN_PROGRAM_ID, '', source),
        raw(token.TOKEN_PROGRAM_ID, '060400', source, payer),                  // no such authority
        raw(token.TOKEN_PROGRAM_ID, '0340420f00000000', source, bob, payer),   // an amount of seven bytes
        raw(token.TOKEN_PROGRAM_ID, 'ff03090340420f0000000000', source, bob, payer)), // a batch with a transfer
    token_2022: legacy(
        token.createTransferInstruction(source, destination, alice, 7, members, new2022),
        token.createTransferCheckedInstruction(source, mint, destination, payer, 1_500_000, 6, [], new2022),
        token.createTransferCheckedWithFeeInstruction(source, mint, destination, payer, 1_500_000n, 6, 15n, [], new2022),
        token.createApproveInstruction(source, delegate, payer, 7, [], new2022),
        token.createApproveCheckedInstruction(source, mint, delegate, payer, 1_500_000, 6, [], new2022),
        token.createRevokeInstruction(source, payer, [], new2022),
        token.createSetAuthorityInstruction(mint, payer, token.AuthorityType.PermanentDelegate, null, [], new2022),
        token.createSetAuthorityInstruction(mint, payer, token.AuthorityType.PermissionedBurn, bob, [], new2022),
        token.createPauseInstruction(mint, payer, [], new2022),
        token.createResumeInstruction(mint, payer, [], new2022),
        token.createFreezeAccountInstruction(source, mint, payer, [], new2022),
        token.createCloseAccountInstruction(source, bob, payer, [], new2022)),
    token_2022_supply: legacy(
        token.createMintToInstruction(mint, destination, payer, 8, [], new2022),
        token.createBurnInstruction(source, mint, payer, 9, [], new2022),
        token.createMintToCheckedInstruction(mint, destination, payer, 1000, 2, [], new2022),
        token.createBurnCheckedInstruction(source, mint, payer, 1, 2, [], new2022),
        token.createThawAccountInstruction(source, mint, payer, [], new2022)),
    token_2022_refused: legacy(
        raw(new2022, '', source),
        raw(new2022, '1a00', source),                                      // the settings of a transfer fee
        raw(new2022, '0c60e31600000000001e', source, mint, bob, payer),    // 30 decimals
        raw(new2022, '0c60e316000000000006', source, mint, bob),           // without an owner
        raw(new2022, '0c60e316000000000006', source, mint, bob, payer, alice), // a transfer hook's account
        raw(new2022, 'ff03090340420f0000000000', source, bob, payer),      // a batch with a transfer
        raw(new2022, '2703', source)),
    confidential: legacy(
        withdraw({ equalityRecord: key('equality'), rangeRecord: key('range') }, 0, 0),
        // Its proofs stand in the next two instructions; the second one reads it from a record account.
        withdraw({ instructionsSysvar: web3.SYSVAR_INSTRUCTIONS_PUBKEY, rangeRecord: key('record') }, 1, 2),
        raw(proofProgram, '03' + 'aa'.repeat(40)),
        raw(proofProgram, '0600000000', key('record')),
        confidentialTransfer),
    squads: legacy(
        vaultTransaction([vaultTransfer, token.createTransferCheckedInstruction(source, usdc, destination, vaultPda, 9, 6)]),
        squads.instructions.batchAddTransaction({
            multisigPda, member: payer, batchIndex: 3n, transactionIndex: 1, vaultIndex: 2, ephemeralSigners: 0,
            addressLookupTableAccounts: [],
            transactionMessage: new web3.TransactionMessage({ payerKey: vaultPda, recentBlockhash,
                                                              instructions: [vaultTransfer] }) }),
        squads.instructions.proposalApprove({ multisigPda, transactionIndex: 7n, member: payer, memo: 'fine' }),
        squads.instructions.configTransactionCreate({
            multisigPda, transactionIndex: 8n, creator: payer, memo: undefined,
            actions: [{ __kind: 'ChangeThreshold', newThreshold: 1 }] })),
    squads_lookup_table: v0([], vaultTransaction([
        token.createTransferCheckedInstruction(source, usdc, destination, vaultPda, 9, 6)],
        [lookupTable(alice, destination, usdc)])),
    squads_nested: legacy(nested(5)),
    squads_undecoded: legacy(vaultTransaction([raw(programOwner, 'c0ffee', alice)]),
                             withByteBehindMessage(vaultTransaction([vaultTransfer]))),
    swig_sign: legacy(
        swigSign(coder.getSignV2InstructionCodec, [fromWallet, token.createTransferCheckedInstruction(
            source, usdc, destination, assets, 2_500_000, 6)], new Uint8Array([2])),
        swigSign(coder.getSignV1InstructionCodec, [raw(programOwner, 'c0ffee', alice)],
                 bytes(slotAndCounter, new Uint8Array(65).fill(9))),
        swigSign(coder.getSignV2InstructionCodec, [], passkey)),
    // The payer's accounts, paid out to the wallet and to the payer.
    swig_closing_accounts: legacy(swigSign(coder.getSignV2InstructionCodec, [
        token.createCloseAccountInstruction(source, assets, payer),
        token.createCloseAccountInstruction(source, payer, payer)], new Uint8Array([2]))),
    swig_actions: legacy(create(3, Buffer.from(secp256k1Key, 'hex'), everyAction)),
    swig_roles: legacy(
        create(1, payer.toBytes(), hiddenAll),
        create(7, new Uint8Array(80), actions().all().get().bytes()),
        create(1, payer.toBytes(), new Uint8Array([7, 0, 9, 0, 8, 0, 0, 0])), // an action of nine bytes without them
        swigInstruction(coder.getAddAuthorityV1InstructionCodec(1, 32).encode({
            newAuthorityType: 1, noOfActions: 1, actingRoleId: 0, newAuthorityData: bob.toBytes(),
            actions: actions().closeSwigAuthority().get().bytes(), authorityPayload: [3] }), payer),
        update(swig.updateAuthorityAddActions(actions().all().get())),
        update(swig.updateAuthorityRemoveByType([1, 16])),
        update(swig.updateAuthorityRemoveByIndex([0, 2]))),
    swig_accounts: legacy(
        swigInstruction(coder.getRemoveAuthorityV1InstructionCodec(1).encoder.encode({
            actingRoleId: 0, authorityToRemoveId: 2, authorityPayload: [3] }), payer),
        swigInstruction(coder.getCreateSessionV1InstructionCodec().encoder.encode({
            roleId: 1, sessionDuration: 100n, sessionKey: bob.toBytes(), authorityPayload: [3] }), payer),
        swigInstruction(coder.getSubAccountWithdrawV1InstructionDataCodec().encoder.encode({
            roleId: 1, amount: 5000n, authorityPayload: [3] }), alice, payer, SystemProgram.programId),
        swigInstruction(coder.getSubAccountWithdrawV1InstructionDataCodec().encoder.encode({
            roleId: 1, amount: 5000n, authorityPayload: [3] }), alice, payer, SystemProgram.programId, source, destination,
            token.TOKEN_PROGRAM_ID),
        swigInstruction(coder.getSubAccountToggleV1InstructionDataCodec().encoder.encode({
            enabled: false, subAccountRoleId: 2, actingRoleId: 1, authorityPayload: [3] }), alice),
        swigInstruction(coder.getTransferAssetsV1InstructionDataCodec().encoder.encode({ roleId: 1, authorityPayload: [3] }), payer),
        swigInstruction(coder.getCloseSwigV1InstructionDataCodec().encoder.encode({ roleId: 1, authorityPayload: [3] }), payer),
        swigInstruction([4, 0, 9, 0, 1, 0, 0, 0, 1])),
    associated_accounts: legacy(
        token.createAssociatedTokenAccountInstruction(payer, source, bob, mint),
        token.createAssociatedTokenAccountIdempotentInstruction(payer, source, payer, mint),
        token.createRecoverNestedInstruction(source, usdc, destination, delegate, mint, payer)),
    unknown_program: legacy(raw(programOwner, 'c0ffee', alice, bob), raw(programOwner, '')),
};

// Swaps of the payer's tokens, which a wallet makes into an account of its own or of somebody else.
const { jupiter_exact_out: exactOut } = JSON.parse(readFileSync('instructions.json'));
const own = (of, owner) => token.getAssociatedTokenAddressSync(of, owner, true);
const swap = (by, owner = by) => raw(new PublicKey(exactOut.program), exactOut.data, by, own(usdc, payer),
                                     own(token.NATIVE_MINT, owner), ...exactOut.accounts.slice(3).map((text) => new PublicKey(text)));
const approve = (delegate) => token.createApproveInstruction(own(usdc, payer), delegate, payer, 1_500_000);
const swigSwap = (...instructions) => swigSign(coder.getSignV2InstructionCodec, instructions, new Uint8Array([2]));
const swaps = {
    'payer, into its own account': legacy(swap(payer)),
    'payer, into a stranger\'s': legacy(swap(payer, bob)),
    'delegate, into its own': legacy(approve(delegate), swap(delegate)),
    'Swig wallet, into its own': legacy(approve(assets), swigSwap(swap(assets))),
    'Swig wallet, into a stranger\'s': legacy(approve(assets), swigSwap(swap(assets, bob))),
    'payer within a Swig wallet, into its own': legacy(swigSwap(swap(payer))),
    'payer within a Swig wallet, into the wallet\'s': legacy(swigSwap(swap(payer, assets))),
    'vault, into its own': legacy(approve(vaultPda), vaultTransaction([swap(vaultPda)])),
    'vault within a Swig wallet, into its own': legacy(approve(vaultPda), swigSwap(vaultTransaction([swap(vaultPda)]))),
    'Swig wallet within a vault, into its own': legacy(approve(assets), vaultTransaction([swigSwap(swap(assets))])),
    'Swig wallet within another, into its own': legacy(approve(alice), swigSwap(swigSwap(swap(alice)))),
};

// The intermediate output for a transaction, in borsh. It is put together here by hand, from the layout alone.
const word = (bits, value) => {
    const out = Buffer.alloc(bits / 8);
    out.writeUIntLE(value, 0, bits / 8);
    return out;
};
const text = (value) => Buffer.concat([word(32, Buffer.byteLength(value)), Buffer.from(value)]);
const list = (items) => Buffer.concat([word(32, items.length), ...items]);
const some = (...parts) => Buffer.concat([word(8, 1), ...parts]);
const none = word(8, 0);
const account = (pubkey, isSigner, isWritable) =>
    Buffer.concat([text(pubkey.toBase58()), word(8, isSigner), word(8, isWritable)]);
const lookup = (index, isWritable) => Buffer.concat([text(table.toBase58()), word(32, index), word(8, isWritable)]);
const machineRead = v0([lookupTable(alice, destination, usdc)], tokenTransfer,
                       ComputeBudgetProgram.setComputeUnitLimit({ units: 200_000 }), raw(programOwner, 'c0ffee', alice));
const programs = [ComputeBudgetProgram.programId, token.TOKEN_PROGRAM_ID, programOwner].map((id) => id.toBase58());
const { staticAccountKeys } = web3.VersionedTransaction.deserialize(Buffer.from(machineRead, 'hex')).message;
const keys = staticAccountKeys.map((pubkey) => pubkey.toBase58());
const unread = 'ADDRESS_TABLE_LOOKUP';
const machineOutput = Buffer.concat([
    word(16, 6), word(8, 0), list(keys.map(text)), list(keys.filter((pubkey) => programs.includes(pubkey)).map(text)),
    list([
        Buffer.concat([text(programs[1]), list([account(source, 0, 1), account(payer, 1, 1)]),
                       text('0ca02526000000000006'), list([lookup(2, 0), lookup(1, 1)]), none, none, word(8, 0), none,
                       some(text('native instruction decoding needs the `json-parsed` feature')), none]),
        Buffer.concat([text(programs[0]), list([]), text('02400d0300'), list([]),
                       some(text('setComputeUnitLimit'), text('02'), list([]), text('{"units":200000}'), text(''), text('')),
                       none, word(8, 0),
                       some(text('compute-budget'), text('{"info":{"units":200000},"type":"setComputeUnitLimit"}')),
                       none, none]),
        Buffer.concat([text(programs[2]), list([]), text('c0ffee'), list([lookup(0, 0)]), none, none, word(8, 4), none, none,
                       none]),
    ]),
    list([]),
    list([Buffer.concat([text(source.toBase58()), text(unread), text('2500000'), text(payer.toBase58()), list([]),
                         some(text(unread)), some(text('6')), none])]),
    text(recentBlockhash), list([Buffer.concat([text(table.toBase58()), list([word(32, 1)]), list([word(32, 2), word(32, 0)])])]),
    list([]), some(word(8, 7))]);

console.log(JSON.stringify({ transactions, swaps, machine: { transaction: machineRead, output: machineOutput.toString('hex') } },
                           null, 1));
