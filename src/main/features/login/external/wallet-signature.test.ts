/*
 * Checks how a wallet's answer becomes a signature or an error, and how a wallet's name becomes an
 * id. A fake provider gives each request the same prepared answer, so no real wallet is needed.
 */
import type { WalletSession } from '@quorl/platform-desktop/login'
import { expect, it } from 'vitest'
import { signWithWallet, walletIdFromName } from './wallet-signature.ts'

/**
 * Stands for a wallet whose owner never answers.
 */
const never = new Promise<never>(() => {})

function ask(answer: Promise<unknown>, signal = new AbortController().signal) {
  const wallet = {
    address: '0xab',
    provider: { request: () => answer },
  } as unknown as WalletSession
  return signWithWallet(wallet, signal)(Uint8Array.of(1))
}

it('takes 65 bytes for a signature, and tells a refusal from other failures', async () => {
  // 65 pairs of hex digits make 65 bytes, and capital letters are accepted. One byte fewer is
  // refused below.
  expect(await ask(Promise.resolve(`0x${'AB'.repeat(65)}`))).toEqual(new Uint8Array(65).fill(0xab))
  await expect(ask(Promise.resolve(`0x${'ab'.repeat(64)}`))).rejects.toThrow('ERR_WALLET_SIGNATURE')
  const rejected = ask(Promise.reject({ code: 5000, message: 'User rejected' }))
  await expect(rejected).rejects.toThrow('ERR_SIGNATURE_REJECTED')
  // An error that is no refusal must come through unchanged.
  await expect(ask(Promise.reject({ code: -32000 }))).rejects.toEqual({ code: -32000 })
})

it('waits for nobody who has been given up', async () => {
  const attempt = new AbortController()
  const signature = ask(never, attempt.signal)
  // The request is still pending, so only the signal can end the wait.
  attempt.abort()
  await expect(signature).rejects.toThrow('aborted')
})

it.each([
  ['MetaMask Wallet', 'metamask'],
  ['OKX', 'okx'],
  ['Trust Wallet', 'trust'],
  ['Coinbase', 'coinbase'],
  ['Coinbase Wallet', undefined],
  [undefined, undefined],
  [7, undefined],
])('knows the wallet that calls itself %s', (name, id) => {
  expect(walletIdFromName(name)).toBe(id)
})
