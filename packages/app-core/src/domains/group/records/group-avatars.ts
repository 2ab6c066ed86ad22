import { asRecord, createListeners, messageOf, parseJson } from '../../../lib/index.ts'
import type { PreferencePort } from '../../../storage/index.ts'

/** Is told before the user gives a group another picture here. */
export interface AvatarPreview {
  reset(): void
  beforeLocalChange(groupId: string, currentRef: string | null): void
}

const keyOf = (account: string): string => `group-avatars.${account}`

const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === 'string'

/**
 * The pictures of an account's groups: by reference those that all members see, and by address those
 * that the user chose on this device. Accounts are named by their hex, and an empty one is nobody.
 */
export function createGroupAvatars(
  storage: Pick<PreferencePort, 'getString' | 'setString' | 'remove'>,
  preview?: AvatarPreview,
) {
  const listeners = createListeners<[]>((error) =>
    console.warn('[group] avatar listener failed:', messageOf(error)),
  )
  const refs = new Map<string, string>()
  let chosen = new Map<string, string>()
  let account = ''
  /** Whether they could be read. They are not written before that, nor otherwise. */
  let reading: Promise<boolean> = Promise.resolve(false)

  function enter(next: string): void {
    account = next
    refs.clear()
    chosen = new Map()
    preview?.reset()
    listeners.emit()
  }

  async function readChosen(): Promise<boolean> {
    const before = chosen
    const text = await storage.getString(keyOf(account))
    if (chosen !== before) return false
    const stored = Object.entries(asRecord(parseJson(text ?? ''))).filter(isText)
    if (stored.length > 0) {
      chosen = new Map([...stored, ...chosen])
      listeners.emit()
    }
    return true
  }

  async function saveChosen(): Promise<void> {
    const owner = account
    if (!(await reading) || owner !== account) return
    await storage.setString(keyOf(owner), JSON.stringify(Object.fromEntries(chosen)))
  }

  return {
    subscribe: listeners.add,
    getLocalAvatar: (groupId: string): string | null => chosen.get(groupId) ?? null,
    getAvatarRef: (groupId: string): string | null => refs.get(groupId) ?? null,

    /** Without a reference, the group has none. */
    setGroupAvatarRef(groupId: string, ref: string | null | undefined): void {
      if ((ref || undefined) === refs.get(groupId)) return
      if (ref) refs.set(groupId, ref)
      else refs.delete(groupId)
      listeners.emit()
    },

    loadGroupAvatarsForDid(next: string): void {
      enter(next)
      reading = next ? readChosen().catch(() => false) : Promise.resolve(false)
    },

    setGroupAvatar(groupId: string, uri: string | null): void {
      preview?.beforeLocalChange(groupId, refs.get(groupId) ?? null)
      if (uri === null) chosen.delete(groupId)
      else chosen.set(groupId, uri)
      listeners.emit()
      saveChosen().catch(() => {})
    },

    async clearGroupAvatarsForDid(removed: string): Promise<void> {
      if (removed === account) enter('')
      await storage.remove(keyOf(removed)).catch(() => {})
    },
  }
}
