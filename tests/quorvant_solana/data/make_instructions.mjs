// Writes instructions.json: instructions of DeFi programs as their own clients make them.
// Run it in a folder outside of this tree where
//     npm install --legacy-peer-deps @jup-ag/lend@0.0.107 @kamino-finance/klend-sdk@8.0.2 @orca-so/whirlpools-client@7 \
//                 @coral-xyz/anchor@0.30.1 @solana/web3.js@1 @solana/spl-token@0.4
// has been done:
//     node make_instructions.mjs .../data/idl > instructions.json
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import anchor from '@coral-xyz/anchor';
import * as earn from '@jup-ag/lend/earn';
import { getSwapV2Instruction } from '@orca-so/whirlpools-client';
import { TOKEN_PROGRAM_ID, getAssociatedTokenAddressSync } from '@solana/spl-token';
import { Keypair, PublicKey } from '@solana/web3.js';

const { BN, Program } = anchor;
const klend = (name) =>
    createRequire(import.meta.url)(`@kamino-finance/klend-sdk/dist/@codegen/klend/instructions/${name}`)[name];

// Keys that are the same at every run. The names say in the expected texts whose they are.
const digest = (name) => createHash('sha256').update(name).digest();
const key = (name) => new PublicKey(digest(name));
const signer = Keypair.fromSeed(digest('signer')).publicKey;
const usdc = new PublicKey('EPjFWdd5AufqSSqeM2qN1xzybapC8G4wEGGkZwyTDt1v');
const sol = new PublicKey('So11111111111111111111111111111111111111112');
const delegate = key('delegate');
const own = (mint, owner = signer) => getAssociatedTokenAddressSync(mint, owner);

// Anchor's client, with the program's document in the form that the client reads.
function program(name) {
    const { address, version, instructions, types } = JSON.parse(readFileSync(join(process.argv[2], `${name}.json`)));
    const modern = (member, value) =>
        value === 'publicKey' ? 'pubkey' : member === 'defined' && !value.name ? { name: value } : value;
    const account = ({ name, accounts, isMut, isSigner, isOptional }) => accounts
        ? { name, accounts: accounts.map(account) }
        : { name, writable: isMut, signer: isSigner, optional: isOptional };
    const snake = (text) => text.replace(/[A-Z]/g, (letter) => '_' + letter.toLowerCase());
    return new Program(JSON.parse(JSON.stringify({
        address, metadata: { name, version, spec: '0.1.0' }, types,
        instructions: instructions.map(({ name, discriminator, accounts, args }) => ({
            name, args, accounts: accounts.map(account),
            discriminator: discriminator ?? [...digest('global:' + snake(name)).subarray(0, 8)],
        })),
    }), modern), { publicKey: signer });
}

// An account that isn't given has a key made of its name; null stands for one that is left out.
async function call(document, name, args, accounts = {}, remaining = []) {
    const client = program(document);
    const fill = (list) => Object.fromEntries(list.map((account) => [account.name,
        account.accounts ? fill(account.accounts)
            : account.name in accounts ? accounts[account.name] : account.optional ? null : key(account.name)]));
    const described = client.idl.instructions.find((instruction) => instruction.name === name);
    return client.methods[name](...args).accountsStrict(fill(described.accounts))
        .remainingAccounts(remaining.map((pubkey) => ({ pubkey, isSigner: false, isWritable: true }))).instruction();
}

// Jupiter. Its route goes through one exchange.
const route = [{ swap: { raydium: {} }, percent: 100, inputIndex: 0, outputIndex: 1 }];
const routeV2 = [{ swap: { raydium: {} }, bps: 10000, inputIndex: 0, outputIndex: 1 }];
const amounts = [new BN(1_500_000), new BN(7_250_000_000)];
const swapper = { userTransferAuthority: signer, userSourceTokenAccount: own(usdc), tokenProgram: TOKEN_PROGRAM_ID,
                  userDestinationTokenAccount: own(sol), sourceMint: usdc, destinationMint: sol };
const lend = { asset: usdc, signer, connection: { getAccountInfo: async () => ({ owner: TOKEN_PROGRAM_ID }) } };
const lender = { signer, mint: usdc, fTokenMint: new PublicKey('9BEcn9aPEmhSPbPQeFGjidRiEKki46fVQDyPpSQXPA2D'),
                 tokenProgram: TOKEN_PROGRAM_ID };
const everything = new BN('18446744073709551615');

const kitSigner = (address) => ({ address: address.toBase58(), signTransactions() {} });
const text = (name) => key(name).toBase58();
const some = (value) => ({ __option: 'Some', value });

const instructions = {
    jupiter_route: await call('jupiter_v6', 'route', [route, ...amounts, 50, 0], swapper),
    jupiter_route_to_a_stranger: await call('jupiter_v6', 'route', [route, ...amounts, 50, 20],
        { ...swapper, destinationTokenAccount: key('stranger'), platformFeeAccount: key('platformFeeAccount') }),
    jupiter_exact_out: await call('jupiter_v6', 'exactOutRouteV2', [...amounts.toReversed(), 50, 0, 10, routeV2], swapper),
    jupiter_unknown_tokens: await call('jupiter_v6', 'routeV2', [...amounts, 50, 0, 0, routeV2],
        { ...swapper, sourceMint: key('coin'), destinationMint: key('other coin') }),
    jupiter_promising_nothing: await call('jupiter_v6', 'sharedAccountsRoute', [0, route, ...amounts, 10_000, 0],
        { ...swapper, sourceTokenAccount: own(usdc), destinationTokenAccount: own(sol) }),
    jupiter_by_a_delegate: await call('jupiter_v6', 'routeV2', [...amounts, 50, 0, 0, routeV2],
        { ...swapper, userTransferAuthority: delegate, destinationTokenAccount: own(sol, delegate) }),
    jupiter_ledger: await call('jupiter_v6', 'routeWithTokenLedger', [route, amounts[1], 50, 0], swapper),

    jupiter_lend_deposit: await earn.getDepositIx({ ...lend, amount: amounts[0] }),
    jupiter_lend_withdraw_all: await earn.getWithdrawIx({ ...lend, amount: everything }),
    jupiter_lend_redeem: await earn.getRedeemIx({ ...lend, shares: amounts[0] }),
    jupiter_lend_mint_for_a_stranger: await call('lending', 'mintWithMaxAssets', [amounts[0], everything],
        { ...lender, recipientTokenAccount: key('stranger') }),
    jupiter_lend_unknown_token: await call('lending', 'depositWithMinAmountOut', [amounts[0], new BN(5)],
        { ...lender, mint: key('coin'), fTokenMint: key('lent coin') }),
    jupiter_lend_settings: await call('lending', 'updateRebalancer', [key('rebalancer')], { signer }),
    jupiter_borrow: await call('vaults', 'operate', [amounts[0], new BN(-5), { direct: {} }, Buffer.from([1, 2])], { signer }),

    kamino_borrow: klend('borrowObligationLiquidityV2')({ liquidityAmount: amounts[0] }, {
        borrowAccounts: {
            owner: kitSigner(signer), obligation: text('obligation'), lendingMarket: text('lendingMarket'),
            lendingMarketAuthority: text('lendingMarketAuthority'), borrowReserve: text('borrowReserve'),
            borrowReserveLiquidityMint: usdc.toBase58(), reserveSourceLiquidity: text('reserveSourceLiquidity'),
            borrowReserveLiquidityFeeReceiver: text('feeReceiver'), userDestinationLiquidity: text('stranger'),
            referrerTokenState: { __option: 'None' }, tokenProgram: TOKEN_PROGRAM_ID.toBase58(),
            instructionSysvarAccount: 'Sysvar1nstructions1111111111111111111111111',
        },
        farmsAccounts: { obligationFarmUserState: some(text('farmUserState')), reserveFarmState: { __option: 'None' } },
        farmsProgram: text('farmsProgram'),
    }),
    kamino_vault: await call('kamino_vault', 'deposit', [amounts[0]], { user: signer }),
    kamino_farms: await call('farms', 'stake', [amounts[0]], { owner: signer }),
    meteora_dlmm: await call('lb_clmm', 'swap', [...amounts], { user: signer }),
    meteora_damm: await call('cp_amm', 'swap2', [{ amount0: amounts[0], amount1: amounts[1], swapMode: 1 }],
        { payer: signer, referralTokenAccount: key('referral') }),
    orca_whirlpool: getSwapV2Instruction({
        tokenProgramA: TOKEN_PROGRAM_ID.toBase58(), tokenProgramB: TOKEN_PROGRAM_ID.toBase58(),
        memoProgram: 'MemoSq4gqABAXKb96qnH8TysNcWxMyWCqXgDLGmfcHr', tokenAuthority: kitSigner(signer),
        whirlpool: text('whirlpool'), tokenMintA: sol.toBase58(), tokenMintB: usdc.toBase58(),
        tokenOwnerAccountA: own(sol).toBase58(), tokenVaultA: text('vaultA'), tokenOwnerAccountB: own(usdc).toBase58(),
        tokenVaultB: text('vaultB'), tickArray0: text('tick0'), tickArray1: text('tick1'), tickArray2: text('tick2'),
        oracle: text('oracle'), amount: 7_250_000_000n, otherAmountThreshold: 1_400_000n,
        sqrtPriceLimit: 4295048016n, amountSpecifiedIsInput: true, aToB: true, remainingAccountsInfo: null,
    }),
    metadao_split: await call('conditional_vault', 'splitTokens', [amounts[0]], { authority: signer },
        [key('passMint'), key('failMint'), key('user pass'), key('user fail')]),
    drift_deposit: await call('drift', 'deposit', [1, amounts[0], false], { authority: signer }),
    drift_admin: await call('drift', 'updateAdmin', [key('next admin')]),
    drift_oracle: await call('drift', 'updateSpotMarketOracle', [key('oracle'), { pyth: {} }, false]),
    marginfi_withdraw: await call('marginfi', 'lendingAccountWithdraw', [amounts[0], true], { authority: signer },
        [key('bank'), key('price')]),
    stabble_withdraw: await call('stable_swap', 'withdraw', [amounts[0], [new BN(100), new BN(0)]], { user: signer }),
    openbook_events: await call('openbook_v2', 'consumeEvents', [new BN(8)]),
    jupiter_perps: await call('perpetuals', 'addLiquidity',
        [{ tokenAmountIn: amounts[0], minLpAmountOut: new BN(9), tokenAmountPreSwap: null }], { owner: signer }),
};

const accounts = (instruction) => (instruction.accounts ?? instruction.keys).map((account) =>
    account.address ?? account.pubkey.toBase58());
const lines = Object.entries(instructions).map(([name, instruction]) => JSON.stringify(name) + ': ' + JSON.stringify({
    program: instruction.programAddress ?? instruction.programId.toBase58(),
    data: Buffer.from(instruction.data).toString('hex'),
    accounts: accounts(instruction),
}));
console.log(`{"signer": "${signer}",\n${lines.join(',\n')}}`);
process.exit();
