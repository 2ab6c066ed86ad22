import type { Accounts } from '../accounts/index.ts'
import { createOwnProfile, type OwnProfileOptions } from '../profile/index.ts'
import { createStore } from '../state/index.ts'

export type SettingsSection = 'profile' | 'card' | 'accounts'

export type SettingsPlace = ReturnType<typeof createSettingsPlace>

/** Where in the settings the user is, even before they are open. */
export const createSettingsPlace = () =>
  createStore<{ readonly section: SettingsSection }>({ section: 'profile' })

interface SettingsOptions extends OwnProfileOptions {
  place: SettingsPlace
  accounts: Accounts
  /** Keeps the settings open that only a way to another account has brought up. */
  keepOpen: () => void
}

export type Settings = ReturnType<typeof createSettings>

/** The open settings, and the ways through them. */
export function createSettings({ place, accounts, keepOpen, ...options }: SettingsOptions) {
  const { toasts, onClose } = options
  const profile = createOwnProfile(options)

  const isEditing = () => profile.view.get().editor.status !== 'closed'

  async function choose(section: SettingsSection): Promise<void> {
    if (isEditing() && !(await profile.leaveEdit())) return
    place.update({ section })
    keepOpen()
    accounts.closeLogin()
  }

  /** One step, and out of the settings from where there is none. */
  async function leave(): Promise<void> {
    if (profile.view.get().cardBusy) return
    const { login } = accounts.view.get()
    if (login?.view.get().channel) await login.showCode()
    else if (login) await choose('accounts')
    else if (isEditing()) await profile.leaveEdit()
    else onClose()
  }

  return {
    place,
    accounts,
    profile,
    toasts,
    choose,
    leave,
    close: profile.close,
  }
}
