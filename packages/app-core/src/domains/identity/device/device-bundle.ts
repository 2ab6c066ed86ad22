/** A public prekey as the store takes it. Bytes are base64 here and below. */
export interface WirePrekey {
  readonly id: number
  readonly pub: string
}

export interface WireSignedPrekey extends WirePrekey {
  readonly sig: string
}

/** A device as the store registers it. */
export interface DeviceBundle {
  readonly deviceId: string
  readonly deviceIkPub: string
  readonly signedPrekey: WireSignedPrekey
  readonly oneTimePrekeys: readonly WirePrekey[]
  readonly signerPub: string
  readonly devicecert: {
    readonly deviceIkPub: string
    readonly deviceId: string
    readonly did: string
    readonly sigAcctIk: string
  }
  /** Shown to people, and signed by nobody. */
  readonly deviceLabel: string
  readonly formFactor: string
  /** The store replaces the record with the same tag: this installation's earlier device. */
  readonly installTag: string
}
