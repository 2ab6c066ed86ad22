import type { InitMessage, RatchetHeader, RatchetMessage } from '@quorl/crypto-app-sdk'
import { bytesToHex, hexToBytes } from '../../../../lib/index.ts'
import type { Hello, Wrap } from '../../../../lib/proto/index.ts'

/** For whom a wrap is meant. */
export interface WrapTarget {
  readonly deviceId: Uint8Array
  /** There while the device has not answered the handshake. */
  readonly init?: InitMessage
}

/** The peer's ratchet key, then the two counters with the highest byte first. */
export const WRAP_HEADER_LENGTH = 40

export const helloFromInit = ({ ikPub, ekPub, opkPub }: InitMessage): Hello => ({
  ik: hexToBytes(ikPub),
  spk: hexToBytes(ekPub),
  ...(opkPub === null ? {} : { opk: hexToBytes(opkPub) }),
})

export const initFromHello = ({ ik, spk, opk }: Hello): InitMessage => ({
  ikPub: ik ? bytesToHex(ik) : '',
  ekPub: spk ? bytesToHex(spk) : '',
  opkPub: opk?.length ? bytesToHex(opk) : null,
})

export function packWrap({ header, ct }: RatchetMessage, target?: WrapTarget): Wrap {
  const wrap = new Uint8Array(WRAP_HEADER_LENGTH + ct.length)
  wrap.set(hexToBytes(header.dhPub))
  const counters = new DataView(wrap.buffer, 32)
  counters.setUint32(0, header.pn)
  counters.setUint32(4, header.n)
  wrap.set(ct, WRAP_HEADER_LENGTH)
  return {
    wrap,
    ...(target?.deviceId.length ? { tag: target.deviceId } : {}),
    ...(target?.init ? { hello: helloFromInit(target.init) } : {}),
  }
}

/** One that is too short gives a header that opens nothing. */
export function readWrapHeader({ wrap }: Wrap): RatchetHeader {
  const header = new Uint8Array(WRAP_HEADER_LENGTH)
  header.set(wrap.subarray(0, WRAP_HEADER_LENGTH))
  const counters = new DataView(header.buffer, 32)
  return {
    dhPub: bytesToHex(header.subarray(0, 32)),
    pn: counters.getUint32(0),
    n: counters.getUint32(4),
  }
}

export const unpackWrap = (wrap: Wrap): RatchetMessage => ({
  header: readWrapHeader(wrap),
  ct: wrap.wrap.subarray(WRAP_HEADER_LENGTH),
})
