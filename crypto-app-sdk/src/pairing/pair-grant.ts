/*
 * Turns a grant into the JSON bytes that get sealed for the new device, and back. Both directions
 * end in `knownFields`, so unknown fields are dropped on the way out as well as on the way in.
 * Parsing checks structure only and reports failures as INVALID_INPUT; it verifies no signature.
 */
import { CryptoError } from '../errors.ts'
import { failingAs } from '../failing-as.ts'
import type { DeviceCert, Grant } from '../identity/index.ts'
import { bytesToUtf8, utf8ToBytes } from '../primitives/index.ts'
import { hasTexts } from '../records.ts'

const APP_DATA_MAX_BYTES = 16384

/** What makes a new device one of the account's. */
export interface PairGrant {
  did: string
  accountIkPub: string
  deviceCert: DeviceCert
  grant: Grant
  appData?: string
}

function assertAppData(appData: unknown): asserts appData is string | undefined {
  // Absent data is fine, but null is not: it falls through to the type check and is refused.
  if (appData === undefined) return
  if (typeof appData !== 'string') {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 的 appData 必须为字符串。')
  }
  // The limit is on UTF-8 bytes, so a character such as '数' counts as 3.
  if (utf8ToBytes(appData).length > APP_DATA_MAX_BYTES) {
    throw new CryptoError(
      'INVALID_INPUT',
      `PairGrant 的 appData 超过 ${APP_DATA_MAX_BYTES} 字节上限。`,
    )
  }
}

/** These fields, in this order, and no others. */
const knownFields = ({ did, accountIkPub, deviceCert, grant, appData }: PairGrant): PairGrant => ({
  did,
  accountIkPub,
  deviceCert: {
    deviceId: deviceCert.deviceId,
    ikPub: deviceCert.ikPub,
    did: deviceCert.did,
    sigAcctIK: deviceCert.sigAcctIK,
  },
  grant: { signerPub: grant.signerPub, did: grant.did, sigAcctIK: grant.sigAcctIK },
  ...(appData !== undefined && { appData }),
})

export function serializePairGrant(pairGrant: PairGrant): Uint8Array {
  assertAppData(pairGrant.appData)
  return utf8ToBytes(JSON.stringify(knownFields(pairGrant)))
}

export function parsePairGrant(bytes: Uint8Array): PairGrant {
  const parsed: unknown = failingAs('INVALID_INPUT', 'PairGrant 反序列化失败', () =>
    JSON.parse(bytesToUtf8(bytes)),
  )
  if (!hasTexts(parsed, 'did', 'accountIkPub')) {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 缺少 did / accountIkPub。')
  }
  const { did, accountIkPub, deviceCert, grant, appData } = parsed
  // Has to come before `knownFields`, which reads the members of both objects without looking
  // whether they exist.
  if (
    !hasTexts(deviceCert, 'deviceId', 'ikPub', 'did', 'sigAcctIK') ||
    !hasTexts(grant, 'signerPub', 'did', 'sigAcctIK')
  ) {
    throw new CryptoError('INVALID_INPUT', 'PairGrant 的 deviceCert / grant 结构非法。')
  }
  assertAppData(appData)
  // Builds a new object, so nothing else that the sender put into the JSON reaches the caller.
  return knownFields({ did, accountIkPub, deviceCert, grant, appData })
}
