import type { ServiceNetwork } from '@quorl/dev-network'
import { expect, onTestFinished, vi } from 'vitest'
import { asRecord, b64ToBytes, bytesToB64 } from '../../lib/index.ts'

/** A service has found that the proof is not one for this request. */
const BAD_PROOF = ['ERR_GRANT_INVALID', 'ERR_SIGNATURE_INVALID', 'ERR_BACKUP_GATING_INVALID']

/** Words that a service knows both of, so that it has no other reason to refuse the exchange. */
const OTHER_WORD: Readonly<Record<string, string>> = {
  COARSE_SEEN_RECENT: 'COARSE_SEEN_ONLINE',
  GROUP_TYPE_NORMAL: 'GROUP_TYPE_PRIVACY',
  GROUP_TYPE_PRIVACY: 'GROUP_TYPE_NORMAL',
  MEMBER_ROLE_MEMBER: 'MEMBER_ROLE_OWNER',
  MEMBER_ROLE_OWNER: 'MEMBER_ROLE_MEMBER',
  MEMBERSHIP_OP_ADD: 'MEMBERSHIP_OP_REMOVE',
  MEMBERSHIP_OP_REMOVE: 'MEMBERSHIP_OP_ADD',
  MEMBERSHIP_OP_SET_ROLE: 'MEMBERSHIP_OP_ADD',
  RELATION_STATE_BLOCKED: 'RELATION_STATE_SINGLE',
  RELATION_STATE_SINGLE: 'RELATION_STATE_BLOCKED',
  get: 'put',
  put: 'get',
}

/** Another value of the same form. Bytes change at their end: the first one decides the store. */
function otherValue(value: unknown): unknown {
  if (typeof value === 'number') return value + 1
  if (typeof value === 'boolean') return !value
  const text = String(value)
  if (Object.hasOwn(OTHER_WORD, text)) return OTHER_WORD[text]
  if (/^\d+$/.test(text)) return String(BigInt(text) + 1n)
  if (text === '') return 'AQ=='
  const bytes = b64ToBytes(text)
  if (bytesToB64(bytes) === text) return bytesToB64(bytes.with(-1, bytes[bytes.length - 1] ^ 1))
  return text.replace(/.(?=..$)/, (character) => (character === '0' ? '1' : '0'))
}

type Change = [name: string, changed: unknown]

/** The value with each of the values in it changed in turn, beside the name of the changed one. */
function changesOf(value: unknown, name = ''): Change[] {
  if (typeof value !== 'object' || value === null) return [[name, otherValue(value)]]
  if (Array.isArray(value)) {
    return value.flatMap((item, place) =>
      changesOf(item, name).map(([inner, to]): Change => [inner, value.with(place, to)]),
    )
  }
  return Object.entries(value).flatMap(([key, item]) =>
    changesOf(item, key).map(([inner, to]): Change => [inner, { ...value, [key]: to }]),
  )
}

/**
 * Plays somebody on the way between device and service. `check` awaits a call, which the network
 * must accept, and sends its last request again with each value changed in turn, each time to the
 * network as it was before the call. Only the values named in `open` may pass the test of the proof.
 */
export function watchProofs(net: ServiceNetwork) {
  const send = globalThis.fetch
  let last: { url: string; body: string; before: ServiceNetwork['state'] }
  const spy = vi.spyOn(globalThis, 'fetch').mockImplementation((url, init) => {
    if (typeof init?.body === 'string' && !String(url).endsWith('/v1/swarm-lookup')) {
      last = { url: String(url), body: init.body, before: structuredClone(net.state) }
    }
    return send(url, init)
  })
  onTestFinished(() => spy.mockRestore())

  async function unprotected(refusals: readonly string[]): Promise<string> {
    const { url, body, before } = last
    const after = { ...net.state }
    const open: string[] = []
    for (const [name, changed] of changesOf(JSON.parse(body))) {
      Object.assign(net.state, structuredClone(before))
      const response = await send(url, { method: 'POST', body: JSON.stringify(changed) })
      const reply = asRecord(await response.json())
      const { code } = asRecord(reply.error ?? reply)
      if (!refusals.includes(String(code))) open.push(name)
    }
    Object.assign(net.state, after)
    return open.join(' ')
  }

  /** `refusals` are further codes that count, for requests that carry a second proof. */
  return async function check<T>(call: Promise<T>, open = '', refusals: string[] = []): Promise<T> {
    const result = await call
    const path = new URL(last.url).pathname
    expect({ path, open: await unprotected([...BAD_PROOF, ...refusals]) }).toEqual({ path, open })
    return result
  }
}
