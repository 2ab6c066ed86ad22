/*
 * Reads and changes the settings record of an account, part of which is readable by the store and
 * part sealed with the account's data key. An update waits its turn for the account, reads the
 * current record, lets the caller derive a patch from it and writes the result under the next
 * version. If the store reports a stale version, the whole round is run once more from a new read.
 * The caller's activity check is repeated around each wait, so that work for an identity that has
 * changed is broken off.
 */
import { openSettingsBlob, sealSettingsBlob } from '../../../crypto/index.ts'
import type { AppSettingsRecord, SettingsGateway } from '../../../gateways/index.ts'
import {
  asRecord,
  createKeyedQueue,
  didKey,
  isStaleVersion,
  type JsonRecord,
  messageOf,
} from '../../../lib/index.ts'
import type { RemarkKeyStore } from '../device/index.ts'

export interface AccountSettingsView {
  readonly wire: AppSettingsRecord
  /** What only the account's devices can read; null where this device cannot. */
  readonly blob: JsonRecord | null
  /**
   * True when the key is there and the present blob could be read. A device with the wrong key
   * must not replace a blob it cannot see.
   */
  readonly canEncrypt: boolean
}

/**
 * The two parts behave differently: switches left out of `plaintext` keep their value, while
 * entries left out of `blob` are lost.
 */
export interface AccountSettingsPatch {
  readonly plaintext?: Partial<
    Pick<AppSettingsRecord, 'notifyOn' | 'notifyDm' | 'notifyGroup' | 'notifyCall'>
  >
  /** The whole of it. */
  readonly blob?: JsonRecord
}

export interface AccountSettingsPorts
  extends SettingsGateway,
    Pick<RemarkKeyStore, 'loadRemarkPdk'> {}

/**
 * Used where the store has no record yet. Version 0 makes the first write version 1.
 */
const NO_SETTINGS: AppSettingsRecord = {
  settingsEnc: '',
  notifyOn: true,
  version: 0,
  updatedAt: 0,
}

export type AccountSettings = ReturnType<typeof createAccountSettings>

/** What all devices of an account share at its store, changed by one of them at a time. */
export function createAccountSettings(ports: AccountSettingsPorts) {
  const inTurn = createKeyedQueue()

  async function read(did: string) {
    const { settings } = await ports.getAppSettings(did)
    const wire = settings ?? NO_SETTINGS
    // A failing key store is taken as having no key, so the readable switches can still be read
    // and changed.
    const pdk = await ports.loadRemarkPdk(did).catch((error) => {
      console.warn('[account-settings] encryption key unavailable', {
        did,
        message: messageOf(error),
      })
      return null
    })
    // Without ciphertext the blob is empty rather than null, even when the key is missing;
    // `canEncrypt` is what tells such a device that it may not seal one.
    const blob = wire.settingsEnc ? pdk && openSettingsBlob(pdk, wire.settingsEnc) : {}
    const view: AccountSettingsView = { wire, blob, canEncrypt: pdk !== null && blob !== null }
    return { view, pdk }
  }

  async function tryToUpdate(
    did: string,
    change: (current: AccountSettingsView) => AccountSettingsPatch | undefined,
    assertActive: () => void,
  ): Promise<AccountSettingsView> {
    assertActive()
    const { view, pdk } = await read(did)
    // The identity may have changed during the read, and `change` must not then act on it.
    assertActive()
    const patch = change(view)
    // No patch means no put, so the version stays as it was.
    if (!patch) return view

    const { wire, blob, canEncrypt } = view
    let { settingsEnc } = wire
    if (patch.blob) {
      if (!pdk || !canEncrypt) {
        throw new Error('Account settings encryption key unavailable or ciphertext unreadable')
      }
      settingsEnc = sealSettingsBlob(pdk, patch.blob)
    }
    // The patch is spread before `settingsEnc` and `version`, so it cannot override either. A
    // record read at version 1 is sent as version 2, which the store can refuse if another device
    // got there first.
    const next = { ...wire, ...patch.plaintext, settingsEnc, version: wire.version + 1 }
    assertActive()
    await ports.putAppSettings(next, did)
    // By now the store has the change; failing here merely keeps the result from a caller whose
    // identity has changed.
    assertActive()
    return { wire: next, blob: patch.blob ?? blob, canEncrypt }
  }

  return {
    // Reads do not wait in the queue, so one may still see the record from before an update that
    // is under way.
    readAccountSettings: async (did: string): Promise<AccountSettingsView> =>
      (await read(did)).view,

    /**
     * `change` sees what the store has, and answers nothing where nothing is to be written. It is
     * asked again when another device was faster.
     */
    updateAccountSettings: (
      did: string,
      change: (current: AccountSettingsView) => AccountSettingsPatch | undefined,
      isActive: () => boolean = () => true,
    ): Promise<AccountSettingsView> =>
      inTurn(didKey(did), async () => {
        const assertActive = () => {
          if (isActive()) return
          throw new Error('Account settings operation cancelled: identity changed')
        }
        try {
          // The `await` is needed for the `catch` to see the rejection; a bare `return` would pass
          // it straight to the caller.
          return await tryToUpdate(did, change, assertActive)
        } catch (error) {
          if (!isStaleVersion(error)) throw error
          const { code, status } = asRecord(error)
          console.warn('[account-settings] version conflict; reloading', { did, code, status })
          // Still within the same turn, so no other update from this instance comes in between.
          // `change` runs again on the new view and should therefore work from its argument, not
          // from what it saw before. A second conflict goes to the caller.
          return tryToUpdate(did, change, assertActive)
        }
      }),
  }
}
