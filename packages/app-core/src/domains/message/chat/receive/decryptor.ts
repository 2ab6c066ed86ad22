/*
 * Opens the messages of one batch against device states that are loaded once and held in memory.
 * Preparing reads the state of each sending device, decrypting then works on those states without
 * waiting for the store, and flushing writes them back. Messages from the same device share one
 * state, so each opening builds on the one before it. What was opened is lasting only after the
 * flush has succeeded.
 */
import { roomOfMissing } from '@quorl/crypto-app-sdk'
import { bytesToHex, coreLog, messageOf } from '../../../../lib/index.ts'
import { hasWrapForDevice } from '../wire/index.ts'
import type { DecryptorDeps } from './decryptor-deps.ts'
import { decryptEnvelope, type Opened, OpenFailure } from './open-message.ts'
import { type FailReason, messageIdOf, type ParsedMessage } from './parsed-message.ts'
import { loadPeerDevice, savePeerDevices, waitingKeysOf } from './peer-device.ts'
import type { ReceiveTiming } from './timing.ts'

export type Opening = Omit<Opened, 'how'> | { readonly failReason: FailReason }

/** Opens the messages of one batch, and keeps to itself what that changes until `flush`. */
export interface PreparedDecryptor {
  decrypt(message: ParsedMessage): Opening
  flush(): Promise<void>
}

const deviceKeyOf = ({ sender, deviceId }: ParsedMessage): string =>
  `${bytesToHex(sender)}|${bytesToHex(deviceId)}`

const short = (bytes: Uint8Array): string => bytesToHex(bytes.subarray(0, 4))

/** Runs under the session lock, like everything that is done with the result. */
export async function prepareDecryptor(
  deps: DecryptorDeps,
  messages: readonly ParsedMessage[],
  timing: ReceiveTiming,
): Promise<PreparedDecryptor> {
  const { sessions } = deps
  // One entry for each device, however many messages it sent. Which message stays in the map does
  // not matter, as only its sender and device are read below.
  const places = new Map(messages.map((message) => [deviceKeyOf(message), message]))
  timing.bumpSync('sessionsLoaded', places.size)

  const devices = await timing.timed('prepareSession', async () => {
    const load = async ([key, { sender, deviceId }]: [string, ParsedMessage]) => {
      const place = [bytesToHex(sender), bytesToHex(deviceId)] as const
      return [key, await loadPeerDevice(sessions, ...place, deps.now())] as const
    }
    return new Map(await Promise.all([...places].map(load)))
  })

  function open(message: ParsedMessage) {
    // This looks only in memory, so the account keys must have been warmed before the batch;
    // otherwise the message fails with 'no-ik'.
    const accountIk = deps.getPeerAccountIk(bytesToHex(message.sender))
    if (!accountIk) throw new OpenFailure('no-ik', '取不到对端 account-IK,跳过')
    const device = devices.get(deviceKeyOf(message))
    if (!device) throw new OpenFailure('storage', '会话存储暂不可读,本批不解')
    if (device.session) timing.noteSkipped(roomOfMissing(device.session))
    const opened = decryptEnvelope(device, message, accountIk, deps)
    // Reached only if the message opened, so a failure does not raise the mark. Messages may open
    // out of turn: after 9, opening 7 leaves it at 9.
    if (device.highWater !== 'unavailable') {
      device.highWater = Math.max(device.highWater, message.seq)
    }
    return opened
  }

  return {
    decrypt(message) {
      const id = messageIdOf(message)
      const start = performance.now()
      const ms = () => Math.round(performance.now() - start)
      try {
        // How it was opened goes to the trace only and is taken out of the result.
        const { how, ...opened } = open(message)
        coreLog().trace('rx.decrypt', { id, ok: true, ms: ms(), how })
        return opened
      } catch (error) {
        // Nothing is thrown to the caller, so one bad message does not stop the batch. An error
        // that is not an OpenFailure counts as 'crypto'.
        const failReason = error instanceof OpenFailure ? error.reason : 'crypto'
        const err = messageOf(error).slice(0, 120)
        const from = `${short(message.sender)}/${short(message.deviceId)}`
        console.warn(`[decrypt] ✗ from=${from} seq=${message.seq} → ${err}`)
        // Tells in the trace whether the sender had wrapped a key for this device at all.
        const mine = hasWrapForDevice(message.bundle, deps.selfDevKeys.deviceId)
        coreLog().trace('rx.decrypt', { id, ok: false, why: failReason, mine, ms: ms(), err })
        return { failReason }
      }
    },

    async flush() {
      // Devices whose state could not be read are null here and are left out, so nothing is
      // written over what the store holds for them.
      const loaded = [...devices.values()].filter((device) => device !== null)
      await savePeerDevices(sessions, loaded, deps.now())
      await sessions.limitStrangerKeys(loaded.map(waitingKeysOf), deps.isStranger)
    },
  }
}
