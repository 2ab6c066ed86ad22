import type { AccountGateway, ServerClock } from '../../../gateways/index.ts'

export interface DeviceStorage {
  /** JSON values among the preferences; null where there is none. */
  kvGet(key: string): Promise<unknown>
  kvSet(key: string, value: unknown): Promise<void>
  kvRemove(key: string): Promise<void>
  /** Texts that the system encrypts. */
  secureGet(key: string): Promise<string | null>
  secureSet(key: string, text: string): Promise<void>
  secureRemove(key: string): Promise<void>
  /** Hears of a device before its keys go. What it shared with peers stays, by this identity key. */
  noteReplacedDevice?(did: string, ikPub: string): Promise<void>
}

/** What may be written down of a device's keys. */
export interface PublicKeySnapshot {
  readonly deviceId: string
  readonly spkPub: string
  readonly opks: readonly string[]
}

export interface DeviceSessionPorts
  extends DeviceStorage,
    Pick<ServerClock, 'serverTimeNow' | 'noteClockRejection'>,
    Pick<
      AccountGateway,
      | 'storeListDevices'
      | 'storeLogin'
      | 'storePublishDevice'
      | 'storeReplaceOPK'
      | 'storeReplenishOPK'
      | 'storeRotateSPK'
    > {
  installTagB64(did: string): Promise<string>
  development(): boolean
  /** Whose ratchet sessions are in use: those made under this identity key. */
  setLocalSessionTag(ikPub: string): void
  setPresenceViewer(didHex: string): void
  keyDiagnostic(event: string, snapshot: PublicKeySnapshot): void
}
