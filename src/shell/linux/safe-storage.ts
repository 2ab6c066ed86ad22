import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { SafeStorage, ShellOptions } from '../api.ts'
import { ShellError } from '../errors.ts'
import type { Bus, BusObject } from './bus.ts'

type Named = Pick<ShellOptions, 'id' | 'name'>

const CIPHER = 'aes-256-gcm'
const KEY_LENGTH = 32
const NONCE_LENGTH = 12
const TAG_LENGTH = 16
const NOTHING = '/'

const secrets = (path: string, face: string): BusObject => ({
  name: 'org.freedesktop.secrets',
  path,
  interface: `org.freedesktop.Secret.${face}`,
})
const SERVICE = secrets('/org/freedesktop/secrets', 'Service')

/** Some requests ask the user first, for the keyring's password as a rule. */
async function settle(bus: Bus, prompt: string): Promise<unknown> {
  if (prompt === NOTHING) return undefined
  const asked = secrets(prompt, 'Prompt')
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  bus.on(asked, 'Completed', (dismissed, result) => {
    if (dismissed) reject(new ShellError('ERR_SHELL_KEYRING', 'the user declined'))
    else resolve(result)
  })
  await bus.call(asked, 'Prompt', 's', '')
  return promise
}

async function unlock(bus: Bus, paths: readonly string[]): Promise<void> {
  const [, prompt] = await bus.call(SERVICE, 'Unlock', 'ao', paths)
  await settle(bus, String(prompt))
}

async function collection(bus: Bus): Promise<string> {
  const [path] = await bus.call(SERVICE, 'ReadAlias', 's', 'default')
  if (path !== NOTHING) return String(path)
  const label = [['org.freedesktop.Secret.Collection.Label', ['s', 'Default']]]
  const [made, prompt] = await bus.call(SERVICE, 'CreateCollection', 'a{sv}s', label, 'default')
  const prompted = await settle(bus, String(prompt))
  return String(prompted ?? made)
}

/** The key that the user's keyring keeps for the program, made at its first start. */
async function readKey(bus: Bus, { id, name }: Named): Promise<Buffer> {
  const attributes = [['application', id]]
  const [, session] = await bus.call(SERVICE, 'OpenSession', 'sv', 'plain', ['s', ''])

  async function find(): Promise<Buffer | undefined> {
    const found = await bus.call(SERVICE, 'SearchItems', 'a{ss}', attributes)
    const [items, locked] = found as [string[], string[]]
    if (locked.length > 0) await unlock(bus, locked)
    // Two that started at once may have made two: both take the first.
    const [first] = [...items, ...locked].sort((a, b) =>
      a.localeCompare(b, 'en', { numeric: true }),
    )
    if (first === undefined) return undefined
    const [secret] = await bus.call(secrets(first, 'Item'), 'GetSecret', 'o', session)
    return (secret as [string, Buffer, Buffer, string])[2]
  }

  const known = await find()
  if (known) return known
  const path = await collection(bus)
  // A locked keyring takes nothing new, and some kinds don't tell what they have.
  await unlock(bus, [path])
  const hidden = await find()
  if (hidden) return hidden
  const properties = [
    ['org.freedesktop.Secret.Item.Label', ['s', name]],
    ['org.freedesktop.Secret.Item.Attributes', ['a{ss}', attributes]],
  ]
  const secret = [session, [], [...randomBytes(KEY_LENGTH)], 'application/octet-stream']
  const made = await bus.call(
    secrets(path, 'Collection'),
    'CreateItem',
    'a{sv}(oayays)b',
    properties,
    secret,
    false,
  )
  await settle(bus, String(made[1]))
  const key = await find()
  if (!key) throw new ShellError('ERR_SHELL_KEYRING', 'the key was not kept')
  return key
}

/** Encrypts with the key: nonce, tag, then the text. */
function encryption(key: Buffer) {
  return {
    encryptString(text: string): Uint8Array {
      const nonce = randomBytes(NONCE_LENGTH)
      const cipher = createCipheriv(CIPHER, key, nonce)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([nonce, cipher.getAuthTag(), body])
    },
    decryptString(bytes: Uint8Array): string {
      const nonce = bytes.subarray(0, NONCE_LENGTH)
      const tag = bytes.subarray(NONCE_LENGTH, NONCE_LENGTH + TAG_LENGTH)
      const decipher = createDecipheriv(CIPHER, key, nonce, { authTagLength: TAG_LENGTH })
      decipher.setAuthTag(tag)
      const body = bytes.subarray(NONCE_LENGTH + TAG_LENGTH)
      return Buffer.concat([decipher.update(body), decipher.final()]).toString()
    },
  }
}

/** The key is read once, so that texts can be encrypted without waiting. */
export function openSafeStorage(bus: Bus, program: Named) {
  let opened: ReturnType<typeof encryption> | undefined

  const demand = () => {
    if (opened) return opened
    throw new ShellError('ERR_SHELL_KEYRING', 'there is no open keyring')
  }
  const safe: SafeStorage = {
    isEncryptionAvailable: () => opened !== undefined,
    getSelectedStorageBackend: () => (opened ? 'gnome_libsecret' : 'unknown'),
    encryptString: (text) => demand().encryptString(text),
    decryptString: (bytes) => demand().decryptString(bytes),
  }
  const settled = readKey(bus, program).then(
    (key) => {
      opened = encryption(key)
    },
    () => {}, // without a keyring it stays unavailable
  )
  return { safe, settled }
}
