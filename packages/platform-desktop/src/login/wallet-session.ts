import type { ApprovedSession } from './wallet-client.ts'

/** The EIP-155 account that the wallet granted first. */
export function accountOf({ namespaces }: ApprovedSession): string | undefined {
  const address = namespaces.eip155?.accounts[0]?.split(':')[2]
  return address && /^0x[0-9a-f]{40}$/i.test(address) ? address : undefined
}

/** The numbers of the chains that it granted, by themselves or through its accounts. */
export function grantedChains({ namespaces }: ApprovedSession): number[] {
  const { chains, accounts = [] } = namespaces.eip155 ?? {}
  const numbers = (chains ?? accounts).map((entry) => Number(entry.split(':')[1]))
  return [...new Set(numbers)].filter((chain) => Number.isSafeInteger(chain) && chain > 0)
}

const REJECTED = [5000, 4001]

export function isRejection(error: unknown): boolean {
  const { code, message } = Object(error)
  return REJECTED.includes(code) || /reject|denied|declin/i.test(String(message))
}
