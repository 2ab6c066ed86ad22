import { hash } from 'node:crypto'
import { shortDid } from '@quorl/app-core/lib'

export interface Person {
  readonly did: string
  readonly remark?: string
  readonly nickname?: string
  readonly username?: string
}

/** How the page names a contact of the owner. Both DIDs are canonical. */
export const desktopContactId = (owner: string, peer: string): string =>
  hash('sha256', `${owner}/${peer}`)

/** What stands for a person in two lines, of which the second never repeats the first. */
export function contactLines({ did, remark, nickname, username }: Person): {
  readonly title: string
  readonly subtitle: string | null
} {
  const name = remark?.trim() || nickname?.trim()
  const user = username?.trim() && `@${username.trim()}`
  const short = shortDid(did)
  if (name) return { title: name, subtitle: user || short }
  return user ? { title: user, subtitle: short } : { title: short, subtitle: null }
}
