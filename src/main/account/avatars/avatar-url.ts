import { didKey } from '@quorl/app-core/lib'

/** Only the account that is signed in can load them. */
const avatarUrl = (account: string, path: string) => `quorl-avatar://${didKey(account)}/${path}`

export const builtinAvatarUrl = (account: string, id: string): string =>
  avatarUrl(account, `builtin/${id}`)

/** For a picked file that no form has saved yet. */
export const draftAvatarUrl = (account: string, grant: string): string =>
  avatarUrl(account, `draft/${grant}`)
