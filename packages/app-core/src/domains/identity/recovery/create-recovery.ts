/*
 * Turns a proven login back into an account: the login yields a wrap key, the wrap key and
 * password open the stored backup, and the backup yields the account key and a salt. From there
 * `restore` checks for revocation and makes this installation a device, while `identify` hands the
 * key itself to the caller. Both share `open`, which zeroes the wrap key it is given, so a key
 * serves for one opening unless it is copied first. The account key is wiped here in every path
 * but `identify`, where that duty passes to the caller.
 */
import {
  CryptoError,
  deriveContentKey,
  type KeyPair,
  openBackup,
  wipeAccountIk,
} from '@quorl/crypto-app-sdk'
import type {
  AccountGateway,
  BackupBlobs,
  BackupGating,
  ThresholdClient,
  ThresholdNode,
} from '../../../gateways/index.ts'
import {
  AppCoreError,
  b64ToHex,
  bytesToHex,
  didFromAccountSeed,
  messageOf,
  type OidcKind,
} from '../../../lib/index.ts'
import type {
  DeviceEnrollment,
  DeviceSession,
  DeviceSessionManager,
  RemarkKeyStore,
} from '../device/index.ts'
import {
  type BackupOwner,
  type LoginMaterial,
  type OidcLogin,
  oidcLogin,
  type ProvenLogin,
  proveOidc,
  proveWallet,
  type Quorum,
  toStoreWalletGating,
  type WalletLogin,
  walletSigner,
} from './logins.ts'

export interface RecoveryPorts
  extends Pick<
      ThresholdClient,
      'buildOidcGate' | 'buildWeb3Gate' | 'recoverSharesOidc' | 'recoverSharesWeb3'
    >,
    Pick<
      AccountGateway,
      'storeGetBackup' | 'storeDeleteBackup' | 'putPasswordHint' | 'storeGetAccountIK'
    >,
    Pick<DeviceSessionManager, 'deviceSessionForDid' | 'recoverSuspendedDevice' | 'publishDevice'>,
    Pick<DeviceEnrollment, 'buildFirstDevice' | 'revokeSupersededDevice'>,
    Pick<RemarkKeyStore, 'cacheRemarkPdk'> {
  /** Serve where the nodes cannot be found by name. */
  readonly THRESHOLD_NODES: readonly ThresholdNode[]
  /**
   * `k` goes into each quorum, next to the nodes found at that moment.
   */
  readonly THRESHOLD_META: { readonly k: number; readonly n: number }
  resolveThresholdNodes(fallback: readonly ThresholdNode[]): Promise<readonly ThresholdNode[]>
  t(text: string): string
}

/** The backup is sealed with a second password, and none or another was given. */
class NeedPasswordError extends Error {
  override readonly name = 'NeedPasswordError'
}

/** The account's own key. Whoever gets it overwrites it with zeros. */
export interface RecoveredIdentity {
  readonly ik: KeyPair
  /** A decimal text. */
  readonly salt: string
  /**
   * The gating that read the backup. For a wallet, writing takes another one, from
   * `buildStoreWriteGating`.
   */
  readonly gating: BackupGating
  readonly index: string
}

/** Null where the login has no account. */
export type RecoveredSession =
  | {
      /**
       * Computed from the login and the salt inside the backup, so it is unknown until the backup
       * is open.
       */
      readonly did: string
      /** Still to be saved as the device in use. */
      readonly session: DeviceSession
    }
  | null
  | 'revoked'

export type IdentityRecovery = ReturnType<typeof createRecovery>

/** Gets an account back by its login, without a device that holds it. */
export function createRecovery(ports: RecoveryPorts) {
  // Looks the nodes up anew for each login. `otherwise` is the error text for when there are none,
  // as callers word it differently.
  async function quorum(otherwise: string): Promise<Quorum> {
    const nodes = await ports.resolveThresholdNodes(ports.THRESHOLD_NODES)
    if (nodes.length === 0) throw new Error(otherwise)
    return { nodes, k: ports.THRESHOLD_META.k }
  }

  /** Uses the wrap key up: with the backup it is as good as the account's own key. */
  function open({ encBlob, encSalt }: BackupBlobs, wrapKey: Uint8Array, password: string) {
    const sealed = { encBlob: b64ToHex(encBlob), encSalt: b64ToHex(encSalt) }
    // Depends on both inputs, so a wrong password and a wrong wrap key look alike: each ends in a
    // failed decryption.
    const contentKey = deriveContentKey(wrapKey, password)
    try {
      return openBackup(sealed, contentKey)
    } catch (error) {
      // Only a failed decryption leads to the password question. A damaged format or another fault
      // passes through unchanged, since no password would help there.
      if (!(error instanceof CryptoError && error.code === 'DECRYPT_FAILED')) throw error
      throw new NeedPasswordError(ports.t('需要两步验证密码'))
    } finally {
      // Runs after success and failure alike. The caller's own array is zeroed, not a copy.
      for (const key of [wrapKey, contentKey]) key.fill(0)
    }
  }

  /** Before somebody is asked for a password that may not exist, the key has to be beyond doubt. */
  function isKeyOf(backup: BackupBlobs, wrapKey: Uint8Array, password: string): boolean {
    try {
      // Opens with a copy, because `open` would zero the key that the caller still needs. The
      // account key that comes out is wiped at once, as only the success counts.
      wipeAccountIk(open(backup, Uint8Array.from(wrapKey), password).ik)
      return true
    } catch (error) {
      if (error instanceof NeedPasswordError) return false
      throw error
    }
  }

  /** A store that merely does not hold the account calls it invalid too, but has no key of it. */
  async function isRevoked(ik: KeyPair, did: string): Promise<boolean> {
    // Three outcomes: valid means not revoked, invalid with this very key means revoked, and
    // invalid with another key or none throws. The throw matters, because on true `restore` goes
    // on to delete the backup.
    const { accountIkPub, valid } = await ports.storeGetAccountIK(did)
    if (valid) return false
    if (accountIkPub === bytesToHex(ik.publicKey)) return true
    throw new AppCoreError('ERR_ACCOUNT_UNCONFIRMED', 'the store does not know the account')
  }

  // An OIDC login writes with the gating it read with. A wallet has to sign once more, for a gate
  // made for writing.
  async function buildStoreWriteGating(
    owner: BackupOwner,
    readGating: BackupGating,
  ): Promise<BackupGating> {
    if (owner.kind === 'oidc') return readGating
    return toStoreWalletGating((await ports.buildWeb3Gate(walletSigner(owner), 'write')).gate)
  }

  /** Frees the login for a new account. After a failure, the next restore tries again. */
  async function clearBackup({ index, gating: readGating }: ProvenLogin, owner: BackupOwner) {
    // Any failure ends as a warning, so `restore` still answers 'revoked'.
    try {
      const gating = await buildStoreWriteGating(owner, readGating)
      const deleted = await ports.storeDeleteBackup({ index, gating })
      // An empty, disabled hint replaces the one that belonged to the deleted backup.
      await ports.putPasswordHint(index, { hintEnc: new Uint8Array(), enabled: false }, gating)
      console.log(`[recover] 已清理注销残留备份(deleted=${deleted}),下次该账号将直接进入全新注册`)
    } catch (error) {
      console.warn(
        '[recover] 清理注销残留备份失败(不影响本次流程,下次发现时会再清):',
        messageOf(error),
      )
    }
  }

  // A suspended device is taken up again as it is, and nothing is built, published or revoked.
  // Otherwise a new one takes the place of the device known here, if there is one.
  async function becomeDevice(ik: KeyPair, did: string): Promise<DeviceSession> {
    const suspended = await ports.recoverSuspendedDevice(did)
    if (suspended) return suspended
    // Asked before the new device exists, so the answer can only be an earlier one.
    const superseded = await ports.deviceSessionForDid(did)
    const { firstDevice, session } = await ports.buildFirstDevice(ik, did)
    const published = await ports.publishDevice(session, firstDevice)
    // Comes after publishing: if that fails, the old device has not been revoked for nothing.
    await ports.revokeSupersededDevice(ik, did, superseded?.signerPub, published)
    return session
  }

  async function restore(
    login: ProvenLogin,
    owner: BackupOwner,
    password: string,
  ): Promise<RecoveredSession> {
    const { index, gating } = login
    // Fetched before the key is recovered: a login without an account ends here, and the check
    // passed to `recoverKey` needs the backup.
    const backup = await ports.storeGetBackup({ index, gating })
    if (!backup) {
      console.log(`[recover-${owner.kind}] store 无该身份备份 → 视为未注册`)
      return null
    }
    // The check tries the given password too, so it answers false for a right key as long as the
    // password is missing or wrong.
    const wrapKey = await login.recoverKey((key) => isKeyOf(backup, key, password))
    const { ik, salt } = open(backup, wrapKey, password)
    try {
      const did = didFromAccountSeed(login.seedFrom(salt))
      if (await isRevoked(ik, did)) {
        console.log(`[recover-${owner.kind}] DID 已注销 → 不恢复,引导创建新身份`)
        await clearBackup(login, owner)
        return 'revoked'
      }
      const session = await becomeDevice(ik, did)
      // A failure here costs only the cached key, not the login. It is still awaited, since the
      // `finally` below would otherwise zero `ik` while it is in use.
      await ports
        .cacheRemarkPdk(ik, did)
        .catch((error) => console.warn('[zklogin] 缓存备注钥 PDK 失败:', messageOf(error)))
      return { did, session }
    } finally {
      wipeAccountIk(ik)
    }
  }

  // Unlike `restore`, throws where there is no backup, and returns the account key unwiped.
  async function identify(login: ProvenLogin, password: string): Promise<RecoveredIdentity> {
    const { index, gating } = login
    const wrapKey = await login.recoverKey()
    const backup = await ports.storeGetBackup({ index, gating })
    if (!backup) throw new Error('store 无该身份的加密备份（GetBackup 未命中）')
    return { ...open(backup, wrapKey, password), gating, index }
  }

  // The error class is not exported, so callers take it from here to recognise the password case
  // with `instanceof`.
  return {
    NeedPasswordError,
    buildStoreWriteGating,

    async recoverOidcSession(
      material: LoginMaterial,
      idToken: string,
      kind: OidcKind,
      issuer: string,
      password = '',
    ): Promise<RecoveredSession> {
      const nodes = await quorum('未配置门限网络，无法登录')
      const input = oidcLogin(material, idToken, kind, issuer)
      const login = proveOidc(ports, input, nodes)
      const { sub, aud, iss } = input
      // The log gets beginnings only: 16 hex digits of the index, 4 characters of `sub` and 8 of
      // `aud`.
      console.log('[recover-oidc] index=', shortIndex(login), sub.slice(0, 4), aud.slice(0, 8), iss)
      return restore(login, { kind: 'oidc' }, password)
    },

    async recoverWalletSession(input: WalletLogin): Promise<RecoveredSession> {
      const nodes = await quorum('未配置门限网络，无法登录')
      const login = await proveWallet(ports, input, nodes)
      console.log('[recover-wallet] index=', shortIndex(login), input.address.slice(0, 12))
      // The owner carries the whole wallet input, because clearing a revoked account's backup
      // needs a signature from the same wallet.
      return restore(login, { kind: 'wallet', ...input }, input.password ?? '')
    },

    /** These two prove who signs in, and change nothing. */
    async recoverOidcIdentity(input: OidcLogin, password = ''): Promise<RecoveredIdentity> {
      const nodes = await quorum('未配置门限节点，无法恢复')
      return identify(proveOidc(ports, input, nodes), password)
    },
    // The password travels inside the input here, and a missing one becomes an empty text, as in
    // the OIDC variants.
    async recoverWalletIdentity(input: WalletLogin): Promise<RecoveredIdentity> {
      const nodes = await quorum('未配置门限节点，无法恢复')
      return identify(await proveWallet(ports, input, nodes), input.password ?? '')
    },
  }
}

/** Enough for a log. */
const shortIndex = ({ index }: ProvenLogin) => b64ToHex(index).slice(0, 16)
