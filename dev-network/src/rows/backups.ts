import { ed25519 } from '@noble/curves/ed25519.js'
import { sealToBox } from '@quorl/crypto-app-sdk'
import { checkForms } from '../http/forms.ts'
import type { Call, Row } from '../http/rows.ts'
import { base64, fromHex, hex } from '../lib/bytes.ts'
import { bytesAt, hexAt, recordAt } from '../lib/fields.ts'
import type { Json } from '../lib/json.ts'
import { Refusal } from '../lib/refusal.ts'
import { type Gate, openGate } from '../store/gates.ts'
import { shardOf, type Topology } from '../topology.ts'

const checkOf = ({ state, now }: Call, writes: boolean) => ({
  issuerKey: state.issuer.publicKey,
  now,
  writes,
})

/** The login that the body proves, which must be that of the index it names. */
function gated(call: Call, writes: boolean): string {
  const { body } = call
  const { index } = openGate(recordAt(body, 'gating'), checkOf(call, writes))
  if (index !== hexAt(body, 'index', 32)) {
    throw new Refusal(403, 'ERR_BACKUP_GATING_INVALID', 'the backup of another login')
  }
  return index
}

const READ_PATH = '/v1/backup/get'

/**
 * Clients go through all stores that they know for a backup, and give up at the first refusal. So a
 * store that it does not belong on answers as one that holds nothing.
 */
const backupRow = (
  topology: Topology,
  path: string,
  handle: (call: Call, index: string) => Json,
): Row => ({
  path,
  answer(call) {
    checkForms(call.body)
    const index = gated(call, path !== READ_PATH)
    return shardOf(fromHex(index), topology) === call.role.index ? handle(call, index) : {}
  },
})

const storeRows = (topology: Topology): readonly Row[] => [
  backupRow(topology, READ_PATH, ({ state }, index) => {
    const blobs = state.backups.get(index)?.blobs
    return { found: blobs !== undefined, blobs }
  }),
  backupRow(topology, '/v1/backup/delete', ({ state }, index) => {
    const backup = state.backups.get(index)
    const deleted = backup?.blobs !== undefined
    if (backup) backup.blobs = undefined
    return { deleted }
  }),
  backupRow(topology, '/v1/pwhint/put', ({ state, body, now }, index) => {
    state.backups.set(index, { ...state.backups.get(index), hint: recordAt(body, 'hint') })
    return { storedAt: String(now) }
  }),
]

/**
 * A threshold node: `number` tells which, and so which share it holds. It takes each signature of a
 * wallet once.
 */
function nodeRows(prefix: string, number: (call: Call) => number): readonly Row[] {
  const keyOf = (call: Call, { ephPk }: Gate) => `${number(call)}|${hex(ephPk)}`

  function prove(call: Call, writes: boolean): Gate {
    const gate = openGate(call.body, checkOf(call, writes))
    if (!call.state.spentSignatures.has(keyOf(call, gate))) return gate
    throw new Refusal(403, 'ERR_BACKUP_GATING_INVALID', 'the signature has been used before')
  }

  function spend(call: Call, gate: Gate): void {
    if (call.body.web3) call.state.spentSignatures.add(keyOf(call, gate))
  }

  return [
    {
      path: `${prefix}/v2/recover`,
      errorRecord: true,
      answer(call) {
        const gate = prove(call, false)
        const share = call.state.shares.get(`${number(call)}|${gate.index}`)
        spend(call, gate)
        if (!share) return {}
        return { enc_share: base64(sealToBox(ed25519.utils.toMontgomery(gate.ephPk), share)) }
      },
    },
    {
      path: `${prefix}/v2/backup`,
      errorRecord: true,
      answer(call) {
        const gate = prove(call, true)
        call.state.shares.set(`${number(call)}|${gate.index}`, bytesAt(call.body, 'share', 33))
        spend(call, gate)
        return {}
      },
    },
  ]
}

/** Each listener is a node by itself too, for clients that find them by DNS and know no paths. */
export const backupRows = (topology: Topology): readonly Row[] => [
  ...storeRows(topology),
  ...[1, 2, 3].flatMap((number) => nodeRows(`/t/${number}`, () => number)),
  ...nodeRows(
    '',
    ({ role: { kind, index } }) => 1 + index + (kind === 'store' ? topology.relays.length : 0),
  ),
]
