import { ed25519 } from '@noble/curves/ed25519.js'
import { sealToBox } from '@quorl/crypto-app-sdk'
import type { Call, Row } from '../http/rows.ts'
import { base64, hex } from '../lib/bytes.ts'
import { bytesAt, recordAt } from '../lib/fields.ts'
import { Refusal } from '../lib/refusal.ts'
import { type Gate, openGate } from '../store/gates.ts'
import type { Topology } from '../topology.ts'

/** The login that the body proves, which must be that of the index it names. */
function gated({ body, state }: Call): string {
  const { index } = openGate(recordAt(body, 'gating'), state.issuer.publicKey)
  if (index !== hex(bytesAt(body, 'index', 32))) {
    throw new Refusal(403, 'ERR_BACKUP_GATING_INVALID', 'the backup of another login')
  }
  return index
}

const storeRows: readonly Row[] = [
  {
    path: '/v1/backup/get',
    home: 'index',
    answer(call) {
      const blobs = call.state.backups.get(gated(call))?.blobs
      return { found: blobs !== undefined, blobs }
    },
  },
  {
    path: '/v1/backup/delete',
    home: 'index',
    answer(call) {
      const backup = call.state.backups.get(gated(call))
      const deleted = backup?.blobs !== undefined
      if (backup) backup.blobs = undefined
      return { deleted }
    },
  },
  {
    path: '/v1/pwhint/put',
    home: 'index',
    answer(call) {
      const { state, body, now } = call
      const index = gated(call)
      const hint = recordAt(body, 'hint')
      state.backups.set(index, { ...state.backups.get(index), hint })
      return { storedAt: String(now) }
    },
  },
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
export const backupRows = ({ relays }: Topology): readonly Row[] => [
  ...storeRows,
  ...[1, 2, 3].flatMap((number) => nodeRows(`/t/${number}`, () => number)),
  ...nodeRows(
    '',
    ({ role: { kind, index } }) => 1 + index + (kind === 'store' ? relays.length : 0),
  ),
]
