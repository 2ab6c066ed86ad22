import { ed25519 } from '@noble/curves/ed25519.js'
import { sealToBox } from '@quorl/crypto-app-sdk'
import { checkForms } from '../http/forms.ts'
import type { Call, Row } from '../http/rows.ts'
import { base64, fromHex } from '../lib/bytes.ts'
import { bytesAt, hexAt, recordAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import type { Json } from '../state.ts'
import { type Gate, openGate } from '../store/gates.ts'
import { shardOf, type Topology } from '../topology.ts'

/** The login that the body proves, which must be that of the index it names. */
function gated({ body, state }: Call): string {
  const { index } = openGate(recordAt(body, 'gating'), state.issuer.publicKey)
  if (index !== hexAt(body, 'index', 32)) {
    throw new Refusal(403, 'ERR_BACKUP_GATING_INVALID', 'the backup of another login')
  }
  return index
}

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
    const index = gated(call)
    return shardOf(fromHex(index), topology) === call.role.index ? handle(call, index) : {}
  },
})

const storeRows = (topology: Topology): readonly Row[] => [
  backupRow(topology, '/v1/backup/get', ({ state }, index) => {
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

const prove = ({ body, state }: Call): Gate => openGate(body, state.issuer.publicKey)

/** A threshold node: `number` tells which, and so which share it holds. */
const nodeRows = (prefix: string, number: (call: Call) => number): readonly Row[] => [
  {
    path: `${prefix}/v2/recover`,
    errorRecord: true,
    answer(call) {
      const { index, ephPk } = prove(call)
      const share = call.state.shares.get(`${number(call)}|${index}`)
      if (!share) return {}
      return { enc_share: base64(sealToBox(ed25519.utils.toMontgomery(ephPk), share)) }
    },
  },
  {
    path: `${prefix}/v2/backup`,
    errorRecord: true,
    answer(call) {
      const { index } = prove(call)
      call.state.shares.set(`${number(call)}|${index}`, bytesAt(call.body, 'share', 33))
      return {}
    },
  },
]

/** Each listener is a node by itself too, for clients that find them by DNS and know no paths. */
export const backupRows = (topology: Topology): readonly Row[] => [
  ...storeRows(topology),
  ...[1, 2, 3].flatMap((number) => nodeRows(`/t/${number}`, () => number)),
  ...nodeRows(
    '',
    ({ role: { kind, index } }) => 1 + index + (kind === 'store' ? topology.relays.length : 0),
  ),
]
