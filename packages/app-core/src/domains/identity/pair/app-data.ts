/*
 * Writes and reads the JSON that travels with a pairing grant: how the account signs in and,
 * optionally, its recovery key. Decoding goes from the outside in, from the syntax through version
 * and account to the single fields, and throws at the first mismatch. The encoder runs its own
 * output through the decoder, so both sides keep to the same rules. Of the recovery key only the
 * shape is checked here, not whether the signature is right.
 */
import {
  asRecord,
  didKey,
  isWalletCreationChain,
  isWalletId,
  type JsonRecord,
  parseJson,
} from '../../../lib/index.ts'
import type { AccountOrigin } from '../accounts/index.ts'

/** The key that seals the account's data, with the account's signature for this one offer. */
export interface RecoveryKey {
  readonly pdk: string
  readonly signature: string
}

const MAX_OWNER_LENGTH = 320

/**
 * TypeScript does not take a call of this constant for the end of a branch, as the constant itself
 * has no type annotation. Where later code relies on a narrowed type, callers therefore return its
 * result.
 */
const refuse = (why: string): never => {
  throw new Error(why)
}

/** A name, an at sign, and a domain with a dot inside. */
export const isEmailShaped = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)

/**
 * Equality alone is not enough: the body must also be 32 lowercase hex digits after didKey, so two
 * equal but malformed values do not match.
 */
export function isSameDid(a: string, b: string): boolean {
  const body = didKey(a)
  return /^[0-9a-f]{32}$/.test(body) && body === didKey(b)
}

function parseOrigin({ method, owner, walletId, creationChain }: JsonRecord): AccountOrigin {
  if (method !== 'google' && method !== 'apple' && method !== 'wallet') {
    return refuse('扫码身份资料登录方式无效')
  }
  if (
    owner !== undefined &&
    (typeof owner !== 'string' || !owner.trim() || owner.length > MAX_OWNER_LENGTH)
  ) {
    return refuse('扫码身份资料 owner 无效')
  }
  // Google and Apple accounts may come without an owner, but not with wallet members.
  if (method !== 'wallet') {
    if (walletId !== undefined || creationChain !== undefined) {
      return refuse('扫码身份资料字段与登录方式不匹配')
    }
    if (owner !== undefined && !isEmailShaped(owner)) return refuse('扫码身份资料邮箱无效')
    return { method, owner }
  }
  // A wallet needs its owner: a missing one becomes an empty string, which fails the pattern.
  if (!/^0x[0-9a-fA-F]{40}$/.test(owner ?? '')) return refuse('扫码身份资料钱包地址无效')
  if (walletId !== undefined && !isWalletId(walletId)) return refuse('扫码身份资料钱包类型无效')
  if (creationChain !== undefined && !isWalletCreationChain(creationChain)) {
    return refuse('扫码身份资料创建链无效')
  }
  return { method, owner, walletId, creationChain }
}

/**
 * Accepts lowercase hex only, 64 digits for 32 bytes and 128 digits for 64 bytes.
 */
function parseRecoveryKey(value: unknown): RecoveryKey {
  const { pdk, signature } = asRecord(value)
  if (
    typeof pdk !== 'string' ||
    typeof signature !== 'string' ||
    !/^[0-9a-f]{64}$/.test(pdk) ||
    !/^[0-9a-f]{128}$/.test(signature)
  ) {
    return refuse('配对恢复凭据格式无效')
  }
  return { pdk, signature }
}

/** Who signs in, and the account's data key, as they came with the grant for this account. */
export function decodePairData(
  text: string | undefined,
  did: string,
): { identity: AccountOrigin | null; recoveryKey?: RecoveryKey } {
  if (text === undefined) return { identity: null }
  const parsed = parseJson(text)
  // Unparsable text such as a lone brace gives undefined and ends here, whereas the text null
  // parses well and is refused by the next test.
  if (parsed === undefined) refuse('扫码身份资料不是有效 JSON')
  if (typeof parsed !== 'object' || parsed === null || Array.isArray(parsed)) {
    return refuse('扫码身份资料格式无效')
  }
  const data = asRecord(parsed)
  if (data.v !== 1 || typeof data.did !== 'string' || !isSameDid(data.did, did)) {
    refuse('扫码身份资料版本或 DID 不匹配')
  }
  const identity = parseOrigin(data)
  // Only an absent recovery key is left out of the result; an explicit null goes to the parser and
  // is refused.
  return data.recoveryKey === undefined
    ? { identity }
    : { identity, recoveryKey: parseRecoveryKey(data.recoveryKey) }
}

export const decodePairAppData = (text: string, did: string): AccountOrigin | null =>
  decodePairData(text, did).identity

/** Refuses what the new device would refuse. */
export function encodePairAppData(
  did: string,
  { method, owner, walletId, creationChain }: AccountOrigin,
  recoveryKey?: RecoveryKey,
): string {
  // The literal fixes the order of the members, and JSON.stringify leaves out those that are
  // undefined.
  const text = JSON.stringify({ v: 1, did, method, owner, walletId, creationChain, recoveryKey })
  decodePairData(text, did)
  return text
}
