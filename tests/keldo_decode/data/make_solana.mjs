// Writes solana.json: messages as the chain's own SDKs make them, each with the digest by which it is known. Run it in a
// folder outside of this tree where
//     npm install @solana/web3.js@1 @solana/spl-token@0.4 @sqds/multisig@2
// has been done:
//     node make_solana.mjs .../tests/quorvant_solana/data/instructions.json > solana.json
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import * as token from '@solana/spl-token';
import * as web3 from '@solana/web3.js';
import * as squads from '@sqds/multisig';

const { PublicKey, SystemProgram, TransactionInstruction } = web3;

// Keys that are the same at every run.
const sha256 = data => createHash('sha256').update(data).digest();
const key = name => new PublicKey(sha256(name));
const [account, other, bob, table, program, source, destination] =
    ['account', 'other', 'bob', 'table', 'program', 'source', 'destination'].map(key);
const usdc = new PublicKey('EPjFWdd5AufqSSqeM2qN1xzybapC8G4wEGGkZwyTDt1v');
const recentBlockhash = key('block').toBase58();

const request = (bytes, signer = account) => ({
    request: { chain: 'solana', kind: 'transaction', payloadHex: Buffer.from(bytes).toString('hex'),
               publicKeyHex: signer.toBuffer().toString('hex'), path: "m/44'/501'/0'/0'" },
    digest: sha256(bytes).toString('hex'),
});
const message = (instructions, payerKey = account) => new web3.TransactionMessage({ payerKey, recentBlockhash, instructions });
const legacy = (...instructions) => message(instructions).compileToLegacyMessage().serialize();
const v0 = (tables, ...instructions) => message(instructions).compileToV0Message(tables).serialize();
const lookupTable = (...addresses) => new web3.AddressLookupTableAccount({
    key: table, state: { deactivationSlot: 2n ** 64n - 1n, lastExtendedSlot: 0, lastExtendedSlotStartIndex: 0, addresses } });

const transfer = SystemProgram.transfer({ fromPubkey: account, toPubkey: bob, lamports: 1_500_000_000 });
const tokenTransfer = token.createTransferCheckedInstruction(source, usdc, destination, account, 2_500_000, 6);
const unknown = new TransactionInstruction({
    programId: program, data: Buffer.from('c0ffee', 'hex'), keys: [{ pubkey: bob, isSigner: false, isWritable: true }] });

// What a vault is to do, kept for its members to vote on.
const multisigPda = key('multisig');
const [vault] = squads.getVaultPda({ multisigPda, index: 2 });
const vaultTransfer = SystemProgram.transfer({ fromPubkey: vault, toPubkey: bob, lamports: 2_000_000_000 });
const vaultTransaction = (...instructions) => squads.instructions.vaultTransactionCreate({
    multisigPda, transactionIndex: 7n, creator: account, vaultIndex: 2, ephemeralSigners: 0, memo: 'rent',
    addressLookupTableAccounts: [], transactionMessage: message(instructions, vault) });
const batch = transactionMessage => squads.instructions.batchAddTransaction({
    multisigPda, member: account, batchIndex: 3n, transactionIndex: 1, vaultIndex: 2, ephemeralSigners: 0,
    addressLookupTableAccounts: [], transactionMessage });
const withByteBehindMessage = instruction => {
    const end = 14 + instruction.data.readUInt32LE(10);
    const data = Buffer.concat([instruction.data.subarray(0, end), Buffer.from([0]), instruction.data.subarray(end)]);
    data.writeUInt32LE(end - 14 + 1, 10);
    return new TransactionInstruction({ ...instruction, data });
};

// Instructions of programs with clients of their own, which stand in that file with the account that signs them.
const made = JSON.parse(readFileSync(process.argv[2]));
const user = new PublicKey(made.signer);
const call = name => new TransactionInstruction({
    programId: new PublicKey(made[name].program), data: Buffer.from(made[name].data, 'hex'),
    keys: made[name].accounts.map(text => ({ pubkey: new PublicKey(text), isSigner: text === made.signer, isWritable: true })) });
const calls = (name, payer = user) => request(message([call(name)], payer).compileToLegacyMessage().serialize(), user);
const raydium = new PublicKey('CPMMoo8L3F4NbTegBCKVNunggL7H1ZpdTHKxQB5qKP1C');
const wrapped = token.getAssociatedTokenAddressSync(token.NATIVE_MINT, user);
const delegate = key('delegate');
const approval = token.createApproveInstruction(token.getAssociatedTokenAddressSync(usdc, user), delegate, user, 1_500_000);

const plain = legacy(transfer);
console.log(JSON.stringify({
    payment: request(plain),
    payment_paid_by_another: request(message([transfer], other).compileToLegacyMessage().serialize()),
    token_payment: request(v0([], tokenTransfer)),
    token_payment_in_base_units: request(legacy(
        token.createTransferInstruction(source, destination, account, 250_750_000),
        token.createTransferInstruction(source, destination, account, 250_750_000, [], token.TOKEN_2022_PROGRAM_ID))),
    closed_token_accounts: request(legacy(
        token.createCloseAccountInstruction(source, bob, account),
        token.createCloseAccountInstruction(source, bob, account, [], token.TOKEN_2022_PROGRAM_ID))),
    new_token_multisig: request(legacy(token.createInitializeMultisigInstruction(program, [bob, account, other], 2))),
    swap_paid_by_another: calls('jupiter_exact_out', other),
    swap_promising_nothing: calls('jupiter_promising_nothing'),
    swap_by_a_delegate: request(
        message([approval, call('jupiter_by_a_delegate')], delegate).compileToLegacyMessage().serialize(), user),
    swap_for_own_sol: request(message([
        token.createAssociatedTokenAccountIdempotentInstruction(user, wrapped, user, token.NATIVE_MINT),
        call('jupiter_route'), token.createCloseAccountInstruction(wrapped, user, user),
    ], user).compileToLegacyMessage().serialize(), user),
    loan_taken_back: calls('jupiter_lend_withdraw_all'),
    lists_of_small_numbers: calls('stabble_withdraw'),
    account_left_out: calls('openbook_events'),
    program_without_document: request(legacy(new TransactionInstruction({
        programId: new PublicKey('MemoSq4gqABAXKb96qnH8TysNcWxMyWCqXgDLGmfcHr'), data: Buffer.from('rent'), keys: [] }))),
    refused_by_programs: request(legacy(
        ...[token.TOKEN_PROGRAM_ID, token.TOKEN_2022_PROGRAM_ID, squads.PROGRAM_ID, raydium].map(programId =>
            new TransactionInstruction({ programId, data: Buffer.from('c0ffee', 'hex'),
                                         keys: [{ pubkey: bob, isSigner: false, isWritable: true }] })))),
    with_lookup_table: request(v0([lookupTable(source, destination, usdc)], tokenTransfer)),
    unknown_program: request(legacy(transfer, unknown)),
    vault_payment: request(legacy(vaultTransaction(vaultTransfer))),
    vault_batch: request(legacy(batch(message([vaultTransfer], vault)))),
    vault_batch_of_a_swap: request(legacy(batch(message([call('jupiter_exact_out')], user)))),
    vault_unknown_program: request(legacy(vaultTransaction(vaultTransfer, unknown))),
    vault_with_trailing_byte: request(legacy(withByteBehindMessage(vaultTransaction(vaultTransfer)))),
    no_signer: request(plain, bob),
    trailing_byte: request(Buffer.concat([plain, Buffer.from([0])])),
    longer_count: request(Buffer.concat([plain.subarray(0, 3), Buffer.from([0x83, 0]), plain.subarray(4)])),
    unknown_version: request(Buffer.concat([Buffer.from([0x81]), plain])),
    no_header: request(Buffer.from([0x80])),
}, null, 1));
